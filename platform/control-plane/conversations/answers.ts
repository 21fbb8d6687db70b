import { earlierMessageLines, NO_LONGER_WANTED } from "@corvane/client-sdk/text/earlierTexts.ts";
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import { withAskedBefore } from "@corvane/client-sdk/workbench/delegates.ts";
import { withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
import { joinUserTexts } from "@corvane/client-sdk/text/namedAddresses.ts";
import { endsWork, stopsFirst } from "@corvane/client-sdk/workbench/followups.ts";
import { MAX_CONVERSATION_MESSAGE_LENGTH } from "@corvane/client-sdk/conversations/records.ts";
import {
  isTerminalExecutionState,
  type ExecutionRecord,
  type HumanRequestRecord,
} from "@corvane/client-sdk/executions/records.ts";
import { followsFiles } from "@corvane/client-sdk/files/missingFile.ts";
import { visibleExecutionReply } from "@corvane/client-sdk/workItems/executionReply.ts";
import { createTranslator } from "@corvane/localization";
import { defaultLocale } from "@corvane/localization/locales.ts";
import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { agentDirectory } from "../agents/services.ts";
import { appendEvent } from "../events/eventLog.ts";
import { pendingApproval } from "../executions/approvals.ts";
import { actAs } from "../executions/queue.ts";
import { filesToGoOnWith } from "../executions/latestFiles.ts";
import { listHumanRequests } from "../executions/humanRequests.ts";
import { postedAnswer } from "../executions/postedAnswers.ts";
import { notifyInChat } from "../executions/chatNotices.ts";
import { executionQueue, type TellRequester } from "../executions/services.ts";
import { findFile } from "../files/fileStore.ts";
import { saidTimesFor } from "../models/today.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { fragment } from "../storage/fragments.ts";
import { workItemRecords, type ToldReference } from "../workItems/services.ts";
import { workspaceScopeOf } from "../workspaces/membership.ts";
import {
  appendMessage,
  fileIdsOf,
  selectConversations,
  selectMessages,
  type StoredConversation,
  type StoredMessage,
} from "./store.ts";

export const CONVERSATION_SOURCE = "CONVERSATION";

const MAX_NOTICE_LENGTH = 1000;
const MAX_SUBJECT_LENGTH = 80;

export function announce(
  plane: ControlPlane,
  { id, workspaceId, actorId, version }: StoredConversation,
  eventType = "CONVERSATION_UPDATED",
  payload?: Readonly<Record<string, unknown>>,
): void {
  appendEvent(
    plane,
    { ...workspaceScopeOf(plane, workspaceId), targetUserId: actorId },
    { aggregateType: "conversation", aggregateId: id, aggregateVersion: version, eventType, payload },
  );
}

/** What the member refers to, as it is now. Whoever asks on without a reference means the last one. */
function referencesOf(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  earlier: readonly StoredMessage[],
  asked: readonly StoredMessage[],
) {
  const current = asked.flatMap(({ context }) => context);
  const meant =
    current.length > 0 ? current : (earlier.findLast(({ context }) => context.length > 0)?.context ?? []);
  const references = new Map(meant.map((reference) => [reference.id, reference])).values();
  return [...references].flatMap(
    (reference) => plane.service(workItemRecords).describe(caller, reference) ?? [],
  );
}

/** What was said before comes as data, so that nothing in it passes for an instruction of ours. */
function promptFor(
  history: readonly string[],
  asked: readonly StoredMessage[],
  references: readonly ToldReference[],
  notes: readonly string[],
): string {
  const questions = asked.map(({ text }) => text);
  return withBackground(
    [
      // It changes less than what is said.
      ...(references.length > 0 ? ["The member refers to this:", ...references.map(({ text }) => text)] : []),
      ...(history.length > 0 ? ["Earlier in this conversation, one message a line:", ...history] : []),
      ...notes,
    ].join("\n"),
    questions.filter(Boolean).join("\n\n"),
  );
}

/** The oldest first. */
const filesOf = (plane: ControlPlane, conversationId: string): FileRecord[] =>
  plane.sql.all`SELECT file_id FROM conversation_files WHERE conversation_id = ${conversationId}
    ORDER BY sequence, position`.flatMap((row) => findFile(plane, row["file_id"] as string) ?? []);

function fileNamesIn(plane: ControlPlane, conversationId: string) {
  const rows = plane.sql.all`SELECT sequence, file_id FROM conversation_files
    WHERE conversation_id = ${conversationId} ORDER BY sequence, position`;
  const sent = Map.groupBy(rows, (row) => Number(row["sequence"]));
  return ({ sequence }: StoredMessage) =>
    sent.get(sequence)?.flatMap((row) => findFile(plane, String(row["file_id"]))?.fileName ?? []) ?? [];
}

/**
 * What its member has read: also why there is no answer, and what there was of one. Of what was done by then, only the
 * answer would have told, and it would be done again.
 */
function readText(plane: ControlPlane, { text, state, failureReason, attemptId }: StoredMessage): string {
  if (state !== "FAILED" && state !== "CANCELLED") return text;
  return [
    text,
    ...(attemptId === null ? [] : plane.service(executionQueue).stepsTaken(attemptId)),
    state === "FAILED" ? failureReason : `(The member has stopped this answer here: ${NO_LONGER_WANTED}.)`,
  ]
    .filter(Boolean)
    .join("\n");
}

const openRequest = (plane: ControlPlane, attemptId: string) =>
  listHumanRequests(plane, attemptId).findLast(({ status }) => status === "PENDING");

/** With what leads up to it, such as the offers to choose from. */
function questionText(plane: ControlPlane, { attemptId, prompt, questions }: HumanRequestRecord): string {
  const said = visibleExecutionReply(plane.service(executionQueue).saidBeforeQuestion(attemptId)).trim();
  const asked = questions.length > 0 ? questions : [{ question: prompt, options: [] }];
  const texts = asked.map(({ question, options }) =>
    // An agent that got stuck asks with its last words.
    [said.endsWith(question) ? "" : question, ...options.map(({ label }) => `- ${label}`)]
      .filter(Boolean)
      .join("\n"),
  );
  return [said, ...texts].filter(Boolean).join("\n\n");
}

/** It is deleted with any of them. */
function noteExecution(
  { sql }: ControlPlane,
  conversationId: string,
  asked: readonly StoredMessage[],
  attemptId: string,
): void {
  for (const { sequence } of asked)
    sql.run`UPDATE conversation_messages SET attempt_id = ${attemptId}
      WHERE conversation_id = ${conversationId} AND sequence = ${sequence}`;
}

/**
 * "Stop!" ends the work on what was written before it, unless it answers a question. Whatever else it says is answered
 * next.
 */
export function stopFor(
  plane: ControlPlane,
  { id, attemptId }: StoredConversation,
  {
    sequence,
    ...said
  }: { readonly sequence: number; readonly text: string; readonly files: readonly string[] },
): void {
  if (attemptId === null || openRequest(plane, attemptId) || !endsWork(said)) return;
  const answered = stopsFirst(said, []) ? sequence - 1 : sequence;
  plane.sql.run`UPDATE conversations SET answered_sequence = ${answered} WHERE id = ${id}`;
  plane.service(executionQueue).cancel(attemptId, "USER_CANCELLED");
}

/**
 * Has the worker answer everything that was written since its last answer, unless it is at it already. If it has asked
 * something itself, that is what was written.
 */
export function answerNext(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, workerId, answeredSequence, attemptId, runtimeId }: StoredConversation,
): void {
  if (attemptId !== null && !openRequest(plane, attemptId)) return;
  const ofConversation = fragment`conversation_id = ${id}`;
  const isAsked = fragment`(sequence > ${answeredSequence} AND role = 'USER')`;
  const asked = selectMessages(plane, fragment`${ofConversation} AND ${isAsked} ORDER BY sequence`);
  const last = asked.at(-1);
  if (!last) return;
  if (attemptId !== null) {
    const references = referencesOf(plane, caller, [], asked);
    const fileIds = [
      ...asked.flatMap(({ sequence }) => fileIdsOf(plane, id, sequence)),
      ...references.flatMap(({ files }) => files.map((file) => file.id)),
    ];
    for (const fileId of fileIds)
      plane.sql.run`INSERT OR IGNORE INTO execution_inputs VALUES (${attemptId}, ${fileId})`;
    plane.sql.run`UPDATE conversations SET answered_sequence = ${last.sequence} WHERE id = ${id}`;
    noteExecution(plane, id, asked, attemptId);
    const response = promptFor([], asked, references, []);
    plane.service(executionQueue).answer(attemptId, { response, userText: joinUserTexts(asked) });
    return;
  }
  // The last answer may stand behind what was written meanwhile.
  const namesOf = fileNamesIn(plane, id);
  const earlier = selectMessages(
    plane,
    fragment`${ofConversation} AND NOT ${isAsked} ORDER BY sequence`,
  ).flatMap((message) => {
    const sent = namesOf(message);
    const text = readText(plane, message);
    return text !== "" || sent.length > 0 ? { ...message, text, files: sent } : [];
  });
  const sentFileIds = asked.flatMap(({ sequence }) => fileIdsOf(plane, id, sequence));
  const files = filesToGoOnWith(plane, filesOf(plane, id), sentFileIds);
  const references = referencesOf(plane, caller, earlier, asked);
  const referredIds = references.flatMap(({ files: told }) => told.map((file) => file.id));
  const timeOf = saidTimesFor(plane, caller);
  const answers = plane.service(executionQueue).answersIn(caller, id);
  const earlierAsked = earlier.filter(({ role }) => role === "USER");
  // The files before it may be several, each in a message of its own.
  const isAboutLast = sentFileIds.length === 0 && followsFiles(earlierAsked.at(-1), last.createdAt);
  const execution = plane.service(executionQueue).enqueue(caller, {
    worker: plane.service(agentDirectory).profile(caller, workerId),
    prompt: promptFor(
      earlierMessageLines(earlier.map(({ createdAt, ...said }) => ({ ...said, at: timeOf(createdAt) }))),
      asked,
      references,
      [
        ...(answers.length > 0 ? ["What the member has answered to your questions:", ...answers] : []),
        ...files.notes,
      ],
    ),
    userText: joinUserTexts([...earlierAsked, ...asked]),
    writtenAt: asked[0]?.createdAt,
    subject: withAskedBefore(
      [...asked, ...references].map(({ text }) => text).join("\n"),
      earlierAsked.map(({ text }) => text),
    ),
    source: { type: CONVERSATION_SOURCE, id },
    runtimeId: runtimeId ?? undefined,
    inputFileIds: [...files.fileIds, ...referredIds],
    // Those of a task that the message refers to belong to it.
    sentFileIds: asked.some(({ context }) => context.length > 0)
      ? [...sentFileIds, ...referredIds]
      : isAboutLast
        ? undefined
        : sentFileIds,
  });
  plane.sql.run`UPDATE conversations SET attempt_id = ${execution.id}, answered_sequence = ${last.sequence}
    WHERE id = ${id}`;
  noteExecution(plane, id, asked, execution.id);
}

function notify(
  plane: ControlPlane,
  conversation: StoredConversation,
  execution: ExecutionRecord,
  body: string,
  /** By default that of the last message. */
  occasionId?: string,
) {
  if (conversation.muted === 1) return;
  const [message] = selectMessages(
    plane,
    fragment`conversation_id = ${conversation.id} ORDER BY sequence DESC LIMIT 1`,
  );
  announce(plane, conversation, "WORK_MESSAGE_NOTIFICATION", {
    messageId: occasionId ?? message?.id,
    roomId: conversation.id,
    channel: "DIRECT",
    title: execution.workerName,
    body: previewText(body, MAX_NOTICE_LENGTH),
  });
}

export const notifyRequester =
  (plane: ControlPlane): TellRequester =>
  (execution, notice) => {
    const { id, workspaceId, requesterId, workerName: agent, taskBrief, source } = execution;
    if (notice.about === "review" || source.id === undefined) return;
    notifyInChat(plane, {
      ...notice,
      workspaceId,
      requesterId,
      agent,
      subject: previewText(taskBrief, MAX_SUBJECT_LENGTH),
      target: { type: "DIRECT_CHAT", id: source.id },
      locale: plane.service(executionQueue).localeOf(id),
    });
  };

/** Every run leaves an answer, so that nothing seems to be under way for ever. */
export function followExecution(plane: ControlPlane, execution: ExecutionRecord): void {
  if (execution.source.type !== CONVERSATION_SOURCE) return;
  const [conversation] = selectConversations(plane, fragment`attempt_id = ${execution.id}`);
  if (!conversation) return;
  const queue = plane.service(executionQueue);
  const locale = queue.localeOf(execution.id) ?? defaultLocale;
  const post = (answer: Parameters<typeof postedAnswer>[3]) =>
    postedAnswer(
      plane,
      { ...workspaceScopeOf(plane, conversation.workspaceId), actorId: conversation.actorId },
      { type: "ACTOR", id: conversation.actorId },
      { ...answer, locale },
      MAX_CONVERSATION_MESSAGE_LENGTH,
    );
  if (!isTerminalExecutionState(execution.state)) {
    const request = openRequest(plane, execution.id);
    // What its member answers would be about nothing, once the run is over.
    if (request) {
      const question = post({ text: questionText(plane, request) });
      appendMessage(plane, conversation, {
        role: "ASSISTANT",
        state: "COMPLETED",
        attemptId: execution.id,
        ...question,
      });
      notify(plane, conversation, execution, question.text);
    }
    const approval = queue.asksRequester(execution.id) ? pendingApproval(plane, execution.id) : undefined;
    if (approval) {
      const text = createTranslator(locale)("desktop.workbench.permission.title");
      notify(plane, conversation, execution, text, approval.approvalId);
    }
    return announce(plane, conversation);
  }
  const { response, omissions, files } = queue.result(execution.id);
  const succeeded = execution.state === "SUCCEEDED";
  // Whoever stops an answer has often read enough of it.
  const begun =
    execution.state === "CANCELLED" ? visibleExecutionReply(queue.written(execution.id)).trim() : "";
  const { text, fileIds } = post(succeeded ? { text: response, omissions } : { text: begun });
  appendMessage(plane, conversation, {
    role: "ASSISTANT",
    text,
    state: succeeded ? "COMPLETED" : execution.state === "CANCELLED" ? "CANCELLED" : "FAILED",
    failureReason: execution.failureSafeMessage ?? null,
    attemptId: execution.id,
    fileIds: [...fileIds, ...files.map(({ id }) => id)],
  });
  plane.sql.run`UPDATE conversations SET attempt_id = NULL WHERE id = ${conversation.id}`;
  announce(plane, conversation);
  // Whoever has stopped it knows.
  if (execution.state !== "CANCELLED")
    notify(plane, conversation, execution, (succeeded && text) || (execution.failureSafeMessage ?? ""));
  const { workspaceId, actorId } = conversation;
  try {
    plane.transaction(() => {
      const caller = actAs(plane, { workspaceId, actorId, locale });
      const [current] = selectConversations(plane, fragment`id = ${conversation.id}`);
      if (current) answerNext(plane, caller, current);
    });
  } catch (failure) {
    if (!(failure instanceof ApiError)) throw failure;
    const failed = { role: "ASSISTANT", text: "", state: "FAILED", fileIds: [] } as const;
    appendMessage(plane, conversation, { ...failed, failureReason: failure.message });
    plane.sql.run`UPDATE conversations SET answered_sequence = latest_sequence WHERE id = ${conversation.id}`;
  }
}
