import { hasWaited } from "@corvane/client-sdk/schedules/waited.ts";
import {
  earlierLine,
  earlierText,
  firstWithRoom,
  missingNote,
  quotation,
} from "@corvane/client-sdk/text/earlierTexts.ts";
import { withMentionNames } from "@corvane/client-sdk/text/literalText.ts";
import { joinUserTexts } from "@corvane/client-sdk/text/namedAddresses.ts";
import { withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
import type { AttachmentVersion } from "@corvane/client-sdk/workItems/attachments.ts";
import { commentPlainText } from "@corvane/client-sdk/workItems/comments.ts";
import type { Readers } from "../../audiences/services.ts";
import { readableAnswer } from "../../executions/omissions.ts";
import { memberTimeZone } from "../../account/services.ts";
import { executionQueue, type TaskRequest } from "../../executions/services.ts";
import { stoppedWork } from "../../executions/stopped.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { saidTimesFor } from "../../models/today.ts";
import { orchestrationRunsOfSource } from "../../orchestrations/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { commentFiles, loadComment, type StoredComment } from "../collaboration/commentStore.ts";
import { filesElsewhereNotes } from "../files/versions.ts";
import type { ReferencedDocuments } from "../files/documents.ts";
import { describedAt, hasEntriesSince } from "../activity.ts";
import { presenter } from "../presenter.ts";
import { toldDescription } from "../fullText.ts";
import { toldStatus } from "../requests.ts";
import type { WorkItem } from "../services.ts";
import { readersOfTask } from "../readers.ts";
import { blockersOf, parentOf, projectLines, subtasksOf } from "../relatives.ts";
import { parseRecord } from "../store.ts";
import { textsOf } from "../userTexts.ts";
import { commentTeller } from "./toldComments.ts";

const MAX_TOLD_SUBTASKS = 1000;

/** What each orchestration has brought last that the item, or a comment there, has asked for. */
function flowResultsOf(plane: ControlPlane, item: WorkItem, sourceId = item.id) {
  const runs = plane.services(orchestrationRunsOfSource).flatMap((runsOf) => runsOf(item, sourceId));
  const finished = runs.filter(({ outputPayload }) => outputPayload).toReversed();
  const latest = new Map(
    finished.map((run) => [
      run.orchestrationId,
      readableAnswer(run.outputPayload ?? "", run.omissions ?? [], "en-US"),
    ]),
  );
  return [...latest].map(([id, text]) => ({
    from: item.assignees.find((each) => each.id === id)?.name ?? "orchestration",
    text,
  }));
}

/**
 * What each agent has last made there, as those of a squad have done a part each, with what it has said in replies since:
 * these may hold a new version, or no more than "You're welcome". And what an orchestration has brought. What people say
 * there, which `brief` lacks, decides between an agent's offers, and is all that there is of what they have done themselves.
 */
function reportOf(plane: ControlPlane, item: WorkItem): { readonly whole: string; readonly brief: string } {
  // What was only delivered says nothing, and takes the place of no answer.
  const comments = commentsOf(plane, item).filter(({ isDelivery }) => !isDelivery);
  const latest = new Map(
    comments.flatMap(({ author, parentId }, index) =>
      author.type === "MEMBER" || parentId ? [] : [[author.id, index] as const],
    ),
  );
  const current = comments.filter(({ author }, index) => index >= (latest.get(author.id) ?? 0));
  const ids = new Set(current.map(({ id }) => id));
  const texts = current.map(({ id, parentId, author, blocks }) => {
    const { name: from = "agent", type } = author;
    // "We take this one" is about its file, or about what has a new version since. Agents name their files themselves.
    const files = type === "MEMBER" ? commentFiles(plane, id).map(({ fileName }) => fileName) : [];
    const replaced = parentId === undefined || ids.has(parentId) ? undefined : loadComment(plane, parentId);
    const quoted = replaced && !replaced.deleted ? quotation(commentPlainText(replaced.blocks)) : "";
    const text = [
      ...(quoted ? [`(to an earlier ${JSON.stringify(quoted)})`] : []),
      commentPlainText(blocks),
      ...(files.length > 0 ? [`(with ${JSON.stringify(files)})`] : []),
    ];
    return { from, type, text: text.filter(Boolean).join(" ") };
  });
  const isOfFlow = item.assignees.some(({ type }) => type === "ORCHESTRATION");
  const ofFlow = isOfFlow ? flowResultsOf(plane, item).slice(-1) : [];
  const join = (all: typeof texts) => {
    const said = all.slice(firstWithRoom(all.map(({ text }) => text)));
    const results = [...said, ...ofFlow];
    const missing = missingNote(said.length, all.length, "comments");
    // "I can't come on Monday" is somebody's.
    return results.length + missing.length > 1 || said.some(({ type }) => type === "MEMBER")
      ? [...results.map(({ from, text }) => `${from}: ${text}`), ...missing].join("\n\n")
      : (results[0]?.text ?? "");
  };
  return { whole: join(texts), brief: join(texts.filter(({ type }) => type !== "MEMBER")) };
}

/** For as much room as `others` leave: what agents have brought goes before what people have said about it. */
function tellReports(plane: ControlPlane, items: readonly WorkItem[], others: readonly string[]): string[] {
  const reports = items.map((item) => reportOf(plane, item));
  const first = firstWithRoom([
    ...reports.map(({ whole, brief }) => whole.slice(brief.length)),
    ...reports.map(({ brief }) => brief),
    ...others,
  ]);
  return reports.map(({ whole, brief }, index) =>
    index >= first || whole === brief
      ? whole
      : [brief, "(What people have said there is missing here.)"].filter(Boolean).join("\n\n"),
  );
}

/** What an item's description says. "By tomorrow" counts from when it was written, which is told if that is long ago. */
export function descriptionLine(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  text = earlierText(toldDescription(item)),
): string {
  const at = describedAt(plane, item);
  const isOld = hasWaited(Date.parse(at), plane.now(), plane.service(memberTimeZone)(caller));
  const onDescription = fragment`work_item_id = ${item.id}
    AND record ->> '$.source.type' <> 'WORK_ITEM_COMMENT' ORDER BY position`;
  return earlierLine(item.identifier, text, {
    ...(isOld && { at: saidTimesFor(plane, caller)(at) }),
    ...stoppedWork(plane, onDescription),
  });
}

const section = (heading: string, lines: readonly string[]) =>
  lines.length === 0 ? [] : [`## ${heading}\n${lines.join("\n")}`];

export const commentsOf = (plane: ControlPlane, { id }: WorkItem) =>
  plane.sql.all`SELECT record FROM work_comments
    WHERE work_item_id = ${id} AND NOT record ->> 'deleted' ORDER BY position`.map((row) =>
    parseRecord<StoredComment>(row),
  );

/** What a session that goes on hasn't known until now. */
interface GoingOn {
  /** The comments that it gets as requests of their own, after this one. */
  readonly asked: ReadonlySet<string>;
  /** The files that have a new version, which stands beside them. */
  readonly replaced: readonly Pick<AttachmentVersion, "fileName">[];
}

function changesIn(
  plane: ControlPlane,
  item: WorkItem,
  knownUntil: string,
  said: readonly StoredComment[],
  tell: (comment: StoredComment) => string,
): string[] {
  const texts = [item.title, toldDescription(item), ...item.acceptanceCriteria];
  // What was only taken out would still be done.
  const hasChanged = hasEntriesSince(plane, item, knownUntil, [
    "TITLE_CHANGED",
    "DESCRIPTION_CHANGED",
    "ACCEPTANCE_CRITERIA_CHANGED",
  ]);
  const first = firstWithRoom(said.map(({ blocks }) => commentPlainText(blocks)));
  return [
    ...(hasChanged ? [earlierLine(item.identifier, earlierText(texts.filter(Boolean).join("\n\n")))] : []),
    ...said.slice(first).map((comment) => tell(comment)),
    ...missingNote(said.length - first, said.length, "comments"),
  ];
}

/** Of a task that this one is a part of: people correct there what holds for all of it. */
export function describeChangesAround(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  knownUntil: string,
): string {
  const parent = parentOf(plane, caller, item);
  if (!parent) return "";
  const comments = commentsOf(plane, parent);
  const said = comments.filter(({ author, updatedAt }) => author.type === "MEMBER" && updatedAt > knownUntil);
  const heading = `What people have changed or said meanwhile in ${parent.identifier}, of which this is a part. What is asked there isn't asked of you`;
  const changes = changesIn(plane, parent, knownUntil, said, commentTeller(plane, caller, comments));
  return section(heading, changes).join("");
}

/** What people have changed or said there since an agent was asked, and before it could begin, or go on. */
export function describeChanges(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  knownUntil: string,
  isNew: (comment: StoredComment) => boolean,
  documents: ReferencedDocuments,
  goingOn?: GoingOn,
): string {
  const comments = commentsOf(plane, item);
  const said = comments.filter((comment) => comment.author.type === "MEMBER" && isNew(comment));
  const since = goingOn
    ? "you last read it; what you know of it is older"
    : "you were asked; the request is older";
  const heading = `What people have changed or said here since ${since}. A reply to another agent asks only that one`;
  return section(heading, [
    ...changesIn(plane, item, knownUntil, said, commentTeller(plane, caller, comments, documents)),
    ...(said.some(({ id }) => goingOn?.asked.has(id))
      ? [
          "(Take from these comments what corrects the task. What else they ask of you, you are asked once more when this is done: do it then.)",
        ]
      : []),
    ...(goingOn?.replaced.length
      ? [
          `(These files have a new version, which comes with this message: ${JSON.stringify(goingOn.replaced.map(({ fileName }) => fileName))})`,
        ]
      : []),
  ]).join("");
}

const SAID_ELSEWHERE =
  "with what people have said and agents have last said there. What is asked there isn't asked of you";

/** Other tasks, the oldest first, and from `first` on what was said there. */
const toldTasks = (items: readonly WorkItem[], results: readonly string[], first: number): string[] => [
  ...items.flatMap((item, index) => {
    const report = index < first ? "" : results[index];
    return [
      `- ${item.identifier} (${toldStatus(item)}): ${item.title}`,
      ...(report ? [earlierLine(item.identifier, earlierText(report))] : []),
    ];
  }),
  ...missingNote(results.length - first, results.length, "results"),
];

interface ItemDescription {
  /** What agents are told first of all, which depends on what they are asked. */
  readonly lead: readonly string[];
  readonly filesNote: readonly string[];
  /** Who reads what they answer. */
  readonly readers: Readers | undefined;
  readonly comments?: readonly StoredComment[];
  /** The comment that asks them. */
  readonly commentId?: string | undefined;
  /** What they are asked, if it isn't the item itself. */
  readonly instruction?: string | undefined;
  /** Those of the knowledge centre that are among its files. */
  readonly documents?: ReferencedDocuments | undefined;
}

/** What agents are told about an item. */
export function describeItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  {
    lead,
    filesNote,
    readers,
    comments = commentsOf(plane, item),
    commentId,
    instruction,
    documents,
  }: ItemDescription,
): string {
  const parent = parentOf(plane, caller, item);
  const subtasks = subtasksOf(plane, caller, item, MAX_TOLD_SUBTASKS);
  const blockers = blockersOf(plane, caller, item);
  const asking = comments.filter(({ mentions }) => mentions.some(({ type }) => type === "ORCHESTRATION"));
  const flows = [item, ...asking].flatMap(({ id }) => flowResultsOf(plane, item, id));
  const said = comments.map(({ blocks }) => commentPlainText(blocks));
  // Where there is too much, the discussion matters most.
  const own = [...flows.map(({ text }) => text), ...said];
  const reports = tellReports(plane, [...subtasks, ...blockers], own);
  const results = reports.slice(0, subtasks.length);
  const awaited = reports.slice(subtasks.length);
  const told = [...reports, ...own];
  const first = firstWithRoom(told);
  const around = parent ? commentsOf(plane, parent) : [];
  const firstAround = firstWithRoom([...around.map(({ blocks }) => commentPlainText(blocks)), ...told]);
  const firstAwaited = first - results.length;
  const firstFlow = firstAwaited - awaited.length;
  const firstComment = firstFlow - flows.length;
  const tell = commentTeller(plane, caller, comments, documents, commentId);
  const tellAround = commentTeller(plane, caller, around);
  const askingReply = comments.find(({ id }) => id === commentId);
  const repliedTo = comments.findIndex(({ id }) => id === askingReply?.parentId);
  return [
    ...section(`Work item ${item.identifier}`, lead),
    ...(parent
      ? section(`It is a part of ${parent.identifier}`, [
          parent.title,
          ...(parent.description
            ? [descriptionLine(plane, caller, parent, earlierText(toldDescription(parent, false)))]
            : []),
          // People correct there what the description says.
          ...(around.length > 0
            ? [
                "What was said there since, one comment a line. What is asked there isn't asked of you:",
                ...around.slice(firstAround).map((comment) => tellAround(comment)),
                ...missingNote(around.length - firstAround, around.length, "comments"),
              ]
            : []),
          ...filesElsewhereNotes(plane, caller, item, [parent]),
        ])
      : []),
    ...section(
      "Acceptance criteria",
      item.acceptanceCriteria.map((criterion) => `- ${criterion}`),
    ),
    ...section("Project", projectLines(plane, item, readers)),
    ...section(`It has to wait for, ${SAID_ELSEWHERE}`, [
      ...toldTasks(blockers, awaited, firstAwaited),
      ...filesElsewhereNotes(plane, caller, item, blockers),
    ]),
    ...section("Its files", filesNote),
    ...section("Discussion so far, one comment a line", [
      ...comments.flatMap((comment, index) => (index < firstComment ? [] : [tell(comment)])),
      ...missingNote(comments.length - firstComment, comments.length, "comments"),
    ]),
    ...section(
      "What was answered to agents' questions here",
      plane.service(executionQueue).answersIn(caller, item.id, told),
    ),
    ...section(
      "What people said when they sent an agent's work here back, which results after that may have settled",
      plane.service(executionQueue).sentBackIn(caller, item.id, instruction),
    ),
    ...section(
      "Why agents couldn't go on here, which comments after that may answer",
      plane.service(executionQueue).blockedIn(caller, item.id),
    ),
    ...section(
      "What was done here by agents that were then stopped or have failed",
      plane.service(executionQueue).cutOffIn(caller, { workItemId: item.id }),
    ),
    ...section("What orchestrations have brought here", [
      ...flows.flatMap(({ from, text }, index) =>
        index < firstFlow ? [] : [earlierLine(from, earlierText(text))],
      ),
      ...missingNote(flows.length - firstFlow, flows.length, "results"),
    ]),
    ...section(`Subtasks, the oldest first, ${SAID_ELSEWHERE}`, [
      ...(subtasks.length === MAX_TOLD_SUBTASKS ? ["There may be older ones than these."] : []),
      ...toldTasks(subtasks, results, first),
    ]),
    ...section(
      "The request is a reply to this comment",
      comments.slice(repliedTo, repliedTo + 1).map((comment) =>
        // The discussion has the whole.
        tell(comment, repliedTo < firstComment ? undefined : quotation(said[repliedTo] ?? "")),
      ),
    ),
  ].join("\n\n");
}

/**
 * Every run starts afresh, so the request comes last: what stands before it changes little from one to the next, and the
 * model's provider needn't read it anew. Colleagues write into the item, too: `userText` has only the caller's own words.
 */
export function workPrompt(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  workerName: string,
  {
    askedBy,
    instruction,
    filesNote = [],
    commentId,
    documents,
  }: TaskRequest & {
    readonly filesNote?: readonly string[];
    readonly commentId?: string | undefined;
    /** Those of the knowledge centre that are among its files. */
    readonly documents?: ReferencedDocuments;
  },
) {
  const { title, dueDate, assignees } = item;
  const description = toldDescription(item);
  const { actor } = presenter(plane, caller);
  const comments = commentsOf(plane, item);
  const lead = [
    title,
    // Whoever asks in a comment hasn't written it now, so what the workspace's rules refuse there can be left out.
    ...(instruction && description ? [descriptionLine(plane, caller, item, description)] : []),
    ...(dueDate ? [`Due: ${dueDate}`] : []),
    // Those who have written there may not be all.
    ...(assignees.length > 0
      ? [`Assigned to: ${assignees.map((each) => actor(each).displayName ?? "").join(", ")}`]
      : []),
    ...(item.humanDecision ? [`Status: ${toldStatus(item)}`] : []),
    // One comment may ask something of each of several agents.
    `You are ${workerName} here. What is asked of others by their names, they do themselves.`,
  ];
  const background = describeItem(plane, caller, item, {
    lead,
    filesNote,
    readers: readersOfTask(plane, item.id),
    comments,
    commentId,
    instruction,
    documents,
  });
  // A comment may be no more than its files.
  const prompt = withBackground(background, instruction || description || title).toWellFormed();
  const own = comments
    .filter(({ author }) => author.id === caller.actorId)
    .map(({ blocks, userText }) => ({
      text: commentPlainText(blocks),
      userText: userText === undefined ? undefined : withMentionNames(userText),
    }));
  const asked =
    askedBy === caller.actorId && instruction
      ? (own.find(({ text }) => text === instruction) ?? { text: instruction })
      : undefined;
  const ownWords = [
    ...(asked ? [asked] : []),
    ...textsOf(plane, caller, item),
    ...own.filter((each) => each !== asked),
  ];
  const asking = comments.find(({ id }) => id === commentId);
  // What is said to start the work has just been written.
  const writtenAt = asking ? asking.updatedAt : instruction ? undefined : describedAt(plane, item);
  return {
    prompt,
    userText: joinUserTexts(ownWords, "first"),
    ...(writtenAt !== undefined && { writtenAt: Date.parse(writtenAt) }),
  };
}
