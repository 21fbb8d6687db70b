import type { FileRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { CommentBody } from "@corvane/client-sdk/controlPlane/operations/workCollaboration.ts";
import { addedText } from "@corvane/client-sdk/text/addedText.ts";
import { isStillNew } from "@corvane/client-sdk/files/missingFile.ts";
import { missingNote } from "@corvane/client-sdk/text/earlierTexts.ts";
import { joinUserTexts } from "@corvane/client-sdk/text/namedAddresses.ts";
import { labelledText, textBetween } from "@corvane/client-sdk/text/textBetween.ts";
import { commentTextKind, descriptionTextKind } from "@corvane/client-sdk/text/textKind.ts";
import {
  entryInputWithFiles,
  inputsWithoutOwnFiles,
} from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { commentPlainText, commentRequest } from "@corvane/client-sdk/workItems/comments.ts";
import { workItemRequest } from "@corvane/client-sdk/workItems/fallbackTitle.ts";
import type { WorkExecutionLocationOverride } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import { agentDirectory, squadAccess } from "../../agents/services.ts";
import { isRepository } from "../../executions/latestFiles.ts";
import { listHumanRequests } from "../../executions/humanRequests.ts";
import { actAs } from "../../executions/queue.ts";
import { SANDBOX_RUNTIME_ID } from "../../executions/sandboxRuntime.ts";
import {
  executionQueue,
  OUTPUT_OWNER,
  unattended,
  type ExecutionTask,
  type TaskNews,
  type TaskRequest,
} from "../../executions/services.ts";
import { newId } from "../../ids.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { orchestrationRunsOfSource, repliedToText, startMentioned } from "../../orchestrations/services.ts";
import { commentFiles, loadComment, type StoredComment } from "../collaboration/commentStore.ts";
import {
  copyReferencedDocuments,
  earlierCopies,
  referencesIn,
  type ReferencedDocuments,
} from "../files/documents.ts";
import {
  listCurrentFiles,
  listInputFiles,
  listVersions,
  listWorkerFiles,
  missingFilesNote,
} from "../files/versions.ts";
import { isWorker } from "../presenter.ts";
import { automationModels, type WorkItem, type WorkItemStart } from "../services.ts";
import { findItem, requireItem, urgencyOf } from "../store.ts";
import { textsOf } from "../userTexts.ts";
import { followExecution, requireSquad, unfinishedExecutions } from "../writes.ts";
import { delegationTable, partOf, type Delegation } from "./delegationStore.ts";
import { commentsOf, describeChanges, describeChangesAround, workPrompt } from "./prompt.ts";

export interface WorkerReference {
  readonly id: string;
  /** The right to use the squad stands in for the right to use the worker. */
  readonly viaSquad?: boolean;
  /** The execution whose result it goes on from. */
  readonly after?: string | undefined;
}

/** The sandbox's runtime, if that is where work on the item runs. */
export const sandboxRuntimeFor = (item: WorkItem, override: WorkExecutionLocationOverride = "INHERIT") =>
  (override === "INHERIT" ? item.executionLocationPreference : override) === "CLOUD_SANDBOX"
    ? SANDBOX_RUNTIME_ID
    : undefined;

/** What a member of a squad is told beside the request, also when its work is sent back. */
export const squadBriefing = (
  { name, instructions }: Pick<ReturnType<typeof requireSquad>, "name" | "instructions">,
  part: string,
): string =>
  [
    instructions && `The instructions of the squad ${name}:\n${instructions}`,
    part && `Your part in the squad ${name}: ${part}`,
  ]
    .filter(Boolean)
    .join("\n\n");

export const isAtWork = (plane: ControlPlane, item: WorkItem, workerId: string): boolean =>
  unfinishedExecutions(plane, item, workerId).length > 0;

/**
 * The ids of the files that came with a comment. Unknown where it has none but may be about others: a task's own files
 * belong to whoever is asked first, and some are uploaded before it is said what they are for.
 */
function sentWith(
  plane: ControlPlane,
  item: WorkItem,
  comment: StoredComment,
  files: readonly FileRecord[],
  documents: ReferencedDocuments,
): string[] | undefined {
  const sent = [
    ...commentFiles(plane, comment.id).map(({ fileId }) => fileId),
    ...referencesIn(comment).flatMap((reference) => documents.get(reference)?.id ?? []),
  ];
  const lastAskedAt = plane.sql.get`SELECT max(record ->> 'createdAt') AS at FROM executions
    WHERE work_item_id = ${item.id} AND source_id IS NOT ${comment.id}
      AND record ->> 'createdAt' < ${comment.createdAt}`?.["at"] as string | null | undefined;
  const isAbout = (file: FileRecord) =>
    file.ownerType !== OUTPUT_OWNER && isStillNew(file.createdAt, comment.createdAt, lastAskedAt ?? "");
  return sent.length === 0 && (!lastAskedAt || files.some(isAbout)) ? undefined : sent;
}

/** What an agent is told about the item as it is now, and given of it. */
function describeTask(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  workerId: string,
  source: ExecutionRecord["source"],
  request: TaskRequest,
) {
  const directory = plane.service(agentDirectory);
  // Earlier results are among them, so that the agent can go on from there.
  const { files, missing } = listWorkerFiles(plane, caller, item);
  const comments = commentsOf(plane, item);
  const documents = copyReferencedDocuments(plane, caller, item, comments);
  const inputFileIds = [
    ...[...files, ...documents.values()].map((file) => file.id),
    ...(request.inputFileIds ?? []),
  ];
  const asking = comments.find(({ id }) => id === source.id);
  const { originType, originId = "" } = item;
  const [model] =
    originType === "AUTOMATION"
      ? plane.services(automationModels).map((modelOf) => modelOf(caller, originId, workerId))
      : [];
  const worker =
    model ??
    (request.viaSquad ? directory.delegatedProfile(caller, workerId) : directory.profile(caller, workerId));
  return {
    worker,
    ...workPrompt(plane, caller, item, worker.name, {
      ...request,
      filesNote: missingFilesNote(plane, caller, item, files.length, files.length + missing),
      commentId: source.id,
      documents,
    }),
    inputFileIds,
    sentFileIds: asking && sentWith(plane, item, asking, files, documents),
  };
}

export function enqueueWork(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  { id, viaSquad, after }: WorkerReference,
  source: ExecutionRecord["source"],
  {
    runtimeId,
    inputFileIds,
    adapt = (task) => task,
    instruction,
    briefing,
  }: WorkItemStart & Pick<ExecutionTask, "briefing">,
): ExecutionRecord {
  const request = { askedBy: caller.actorId, instruction, inputFileIds, viaSquad };
  const task: ExecutionTask = {
    ...describeTask(plane, caller, item, id, source, request),
    briefing,
    request,
    source,
    workItemId: item.id,
    runtimeId,
    after,
    priority: urgencyOf(item.priority),
  };
  return plane.service(executionQueue).enqueue(caller, adapt(task));
}

/** The result of the agent before it is by now among the item's comments and files. */
export function renewTask(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { workItemId, workerId, requesterId, source }: ExecutionRecord,
  { request, isUnwatched }: ExecutionTask,
): Partial<ExecutionTask> {
  if (!request || workItemId === null) return {};
  const comment = source.type === "WORK_ITEM_COMMENT" ? loadComment(plane, source.id) : undefined;
  const instruction = comment && !comment.deleted ? commentPlainText(comment.blocks) : request.instruction;
  const item = requireItem(plane, caller, workItemId);
  // Colleagues need a right of their own, to the agent or to a squad of it.
  const viaSquad =
    request.viaSquad &&
    (requesterId === caller.actorId ||
      plane.services(squadAccess).some((squads) => squads.reaches(caller, workerId)));
  const task = describeTask(plane, caller, item, workerId, source, { ...request, instruction, viaSquad });
  const { prompt, inputFileIds, worker } = task;
  // What starts by itself keeps to what its automation allows.
  return {
    ...(isUnwatched ? { prompt, inputFileIds, worker: unattended(worker) } : task),
    after: undefined,
  };
}

/**
 * Whoever works in turn, or waits for a free computer or an answer, may begin or go on long after the item was corrected.
 * With `knownUntil` it goes on, and knows the item as it was then.
 */
export function newsOfTask(
  plane: ControlPlane,
  { id: attemptId, workItemId, workspaceId, requesterId: actorId, workerId, createdAt }: ExecutionRecord,
  knownUntil?: string,
): TaskNews {
  // What was asked for goes on when its requester may only read by now.
  const caller = actAs(plane, { workspaceId, actorId, locale: "en-US" }, "VIEWER");
  const item = workItemId === null ? undefined : findItem(plane, caller, workItemId);
  if (!item) return { text: "", fileIds: [], replacedIds: [] };
  // What is asked of it there gets a run of its own after this one, and would be done twice.
  const asked = new Set(
    plane.sql.all`SELECT comment_id FROM work_triggers
      WHERE work_item_id = ${item.id} AND record ->> '$.worker.id' = ${workerId}`.map((row) =>
      String(row["comment_id"]),
    ),
  );
  // But the answer that it waited for may be about that.
  const later = knownUntil === undefined ? asked : new Set<string>();
  const laterFiles = new Set([...later].flatMap((id) => commentFiles(plane, id).map(({ fileId }) => fileId)));
  const since = knownUntil ?? createdAt;
  const added = listCurrentFiles(plane, caller, item).filter(
    (file) => file.createdAt > since && file.ownerType !== OUTPUT_OWNER && !laterFiles.has(file.id),
  );
  const answers = new Set(listHumanRequests(plane, attemptId).map(({ response }) => response));
  // It gets the answer by itself, but not what came with that.
  const isAnswer = (comment: StoredComment) =>
    answers.has(commentPlainText(comment.blocks)) &&
    commentFiles(plane, comment.id).length + referencesIn(comment).length === 0;
  const isNew = (comment: StoredComment) =>
    comment.updatedAt > since && !later.has(comment.id) && !isAnswer(comment);
  const versions = added.flatMap((file) => listVersions(plane, caller, item, file));
  const heard = commentsOf(plane, item).filter(({ id }) => !later.has(id));
  const newReferences = new Set(heard.filter(isNew).flatMap(referencesIn));
  // Those to which earlier comments refer may have a new version.
  const documents = new Map(
    [...copyReferencedDocuments(plane, caller, item, heard)].filter(
      ([reference, { createdAt: copiedAt }]) => newReferences.has(reference) || copiedAt > since,
    ),
  );
  const changed = [...documents].filter(([reference]) => !newReferences.has(reference));
  const fileIds = [...added, ...documents.values()].map(({ id }) => id);
  const replaced = versions.filter(({ fileId }) => !fileIds.includes(fileId));
  // What a new repository means for whoever is at work in the earlier one, its folder tells.
  const told = [...replaced.filter((file) => !isRepository(file)), ...changed.map(([, copy]) => copy)];
  const goingOn = knownUntil === undefined ? undefined : { asked, replaced: told };
  return {
    text: [
      describeChangesAround(plane, caller, item, since),
      describeChanges(plane, caller, item, since, isNew, documents, goingOn),
    ]
      .filter(Boolean)
      .join("\n\n"),
    fileIds,
    replacedIds: [
      ...replaced.map(({ fileId }) => fileId),
      ...changed.flatMap((document) => earlierCopies(plane, caller, item, document)),
    ],
  };
}

/** Words say what to do with the task; without any, it is all that it asks for. */
function flowRequest(caller: WorkspaceCaller, item: WorkItem, words = "", parent?: StoredComment) {
  const task = workItemRequest(item);
  const repliedTo =
    parent && !parent.deleted
      ? repliedToText(
          caller,
          parent.author.name ?? "",
          addedText(commentPlainText(parent.blocks)),
          commentTextKind({ authorType: parent.author.type }),
        )
      : "";
  const taskKind = descriptionTextKind(item);
  return words === ""
    ? { text: task, inputKind: taskKind, about: repliedTo || undefined }
    : {
        text: words,
        about: [
          repliedTo,
          labelledText(createTranslator(caller.locale)("runs.task"), textBetween(task, taskKind)),
        ]
          .filter(Boolean)
          .join("\n\n"),
      };
}

/** The orchestrations that the item is assigned to, unless they are at it already. */
function startFlows(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  assignees: WorkItem["assignees"],
  { instruction, runtimeId, orchestrationEntryInput: entry }: WorkItemStart,
): void {
  const ids = assignees.flatMap(({ type, id }) => (type === "ORCHESTRATION" ? id : []));
  if (ids.length === 0) return;
  const isAtIt = (id: string) =>
    plane
      .service(orchestrationRunsOfSource)(item, item.id)
      .some((run) => run.orchestrationId === id && !isFinishedRunStatus(run.status));
  const fileIds = listInputFiles(plane, caller, item).map(({ id }) => id);
  const filesNote = missingNote(fileIds.length, listCurrentFiles(plane, caller, item).length, "files");
  // An empty input stays empty, since a form may require one.
  const withNote = (text: string) => (text.trim() === "" ? text : [text, ...filesNote].join("\n\n"));
  const asked = [instruction, entry?.input, ...Object.values(entry?.fields ?? {})];
  const said = [...asked.flatMap((text) => (text ? { text } : [])), ...textsOf(plane, caller, item)];
  const { text, ...request } = flowRequest(caller, item, instruction);
  const started = startMentioned(
    plane,
    caller,
    ids.filter((id) => !isAtIt(id)),
    {
      ...request,
      text: withNote(text),
      userText: joinUserTexts(said, "first"),
      ...(entry && {
        inputs: {
          [entry.orchestrationId]: entryInputWithFiles({ ...entry, input: withNote(entry.input) }, fileIds),
        },
      }),
      fileIds,
      source: { type: "WORK_ITEM", id: item.id },
      runtimeId,
    },
  );
  const flow = item.assignees.find(({ id }) => id === started[0]?.orchestrationId);
  if (flow && item.status === "TODO") followExecution(plane, item, flow, "IN_PROGRESS", caller.actorId);
}

/** Those that a comment names. */
export function startMentionedFlows(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  { blocks, mentions, id, parentId }: StoredComment,
  { userText, attachmentIds, orchestrationInputs = {} }: CommentBody,
  runtimeId: string | undefined,
): void {
  const ids = mentions.flatMap(({ type, targetId }) => (type === "ORCHESTRATION" ? targetId : []));
  if (ids.length === 0) return;
  const written = commentRequest(blocks);
  const task = workItemRequest(item);
  const hasFiles = attachmentIds.length > 0;
  const entries = hasFiles ? orchestrationInputs : inputsWithoutOwnFiles(orchestrationInputs);
  const inputs = Object.entries(entries).map(
    ([flowId, entry]) => [flowId, { ...entry, input: entry.input || task }] as const,
  );
  startMentioned(plane, caller, ids, {
    ...flowRequest(caller, item, written, loadComment(plane, parentId)),
    ...(inputs.some(([id]) => !entries[id]?.input) && { inputKind: descriptionTextKind(item) }),
    userText: joinUserTexts([{ text: written, userText }, ...textsOf(plane, caller, item)], "first"),
    inputs: Object.fromEntries(inputs),
    fileIds: hasFiles ? attachmentIds : listInputFiles(plane, caller, item).map((file) => file.id),
    source: { type: "TASK_COMMENT", id },
    runtimeId,
  });
}

export function startItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  options: WorkItemStart = {},
): ExecutionRecord[] {
  const { conversationExecutorId, taskCollaboration, parentId } = item;
  const { onlyId } = options;
  const isWanted = (id: string) => onlyId === undefined || id === onlyId;
  const assignees = item.assignees.filter(({ id }) => isWanted(id));
  const started: ExecutionRecord[] = [];

  function start(
    worker: WorkerReference,
    delegation?: Pick<
      Delegation,
      "workItemId" | "childWorkItemId" | "planId" | "squadId" | "squadName" | "task"
    >,
    briefing = "",
  ) {
    if (isAtWork(plane, item, worker.id)) return;
    const earlier = delegation && partOf(plane, item, worker.id);
    // Nobody has decided on that yet, and now it is done again.
    const isResumed =
      isOneOf(earlier?.status, ["SUBMITTED", "FAILED"]) && earlier?.squadId === delegation?.squadId;
    const id = (isResumed && earlier?.id) || newId();
    const source = delegation
      ? ({ type: "WORK_DELEGATION", id } as const)
      : ({ type: "WORK_ITEM", id: item.id } as const);
    const execution = enqueueWork(plane, caller, item, worker, source, {
      ...options,
      runtimeId: sandboxRuntimeFor(item, options.location) ?? options.runtimeId,
      briefing,
    });
    started.push(execution);
    if (!delegation) return;
    const delegate = {
      delegateId: worker.id,
      delegateName: execution.workerName,
      delegateType: execution.workerKind,
    };
    const part = { ...delegation, ...delegate, status: "RUNNING", attemptId: execution.id } as const;
    if (isResumed)
      delegationTable.update(plane, caller, { id, tag: null, eventType: "DELEGATION_UPDATED" }, part);
    else delegationTable.create(plane, caller, "DELEGATION_CREATED", { ...part, reworkCount: 0 }, id);
  }

  const parent = parentId === undefined ? undefined : findItem(plane, caller, parentId);
  const fromParent = parent && { workItemId: parent.id, childWorkItemId: item.id, task: item.title };
  for (const assignee of assignees.filter(isWorker)) start(assignee, fromParent);
  startFlows(plane, caller, item, assignees, options);
  for (const { id } of assignees.filter(({ type }) => type === "SQUAD")) {
    const request = options.instruction ?? item.title;
    const squad = requireSquad(plane, caller, id, `${request}\n${item.description}`);
    const { members, inSequence } = squad;
    const plan = { workItemId: item.id, planId: newId(), squadId: id, squadName: squad.name };
    const first = started.length;
    for (const { workerId, role } of members) {
      start(
        { id: workerId, viaSquad: true, after: inSequence ? started.slice(first).at(-1)?.id : undefined },
        { ...plan, task: role || item.title },
        squadBriefing(squad, role),
      );
    }
  }
  if (conversationExecutorId && isWanted(conversationExecutorId)) start({ id: conversationExecutorId });
  const { workerIds = [], immediateExecution, attachmentsPending } = taskCollaboration ?? {};
  if (onlyId !== undefined || (immediateExecution && !attachmentsPending))
    for (const id of workerIds.filter(isWanted)) start({ id });
  return started;
}
