import { isAskingExecutionState, type ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { AgentTrigger } from "@corvane/client-sdk/workItems/collaboration.ts";
import { MENTION_TOKEN, withoutAddressees } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { earlierLines } from "@corvane/client-sdk/text/earlierTexts.ts";
import { withMentionNames } from "@corvane/client-sdk/text/literalText.ts";
import { userTextOf } from "@corvane/client-sdk/text/namedAddresses.ts";
import { endsWork, stopsAll, stopsFirst } from "@corvane/client-sdk/workbench/followups.ts";
import { commentPlainText, commentRequest } from "@corvane/client-sdk/workItems/comments.ts";
import type { TaskExecutionIntent } from "@corvane/client-sdk/workItems/taskCollaboration.ts";
import { isInactiveWorkStatus } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { actAs } from "../../executions/queue.ts";
import { executionQueue, type Requester } from "../../executions/services.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { orchestrationLauncher } from "../../orchestrations/services.ts";
import { addEntry, announceCollaboration, type StoredEntry } from "../activity.ts";
import { commentFiles, loadComment, type StoredComment } from "../collaboration/commentStore.ts";
import { referencesIn } from "../files/documents.ts";
import { isWorker } from "../presenter.ts";
import type { WorkItem } from "../services.ts";
import { parseRecord } from "../store.ts";
import { requireSquad, unfinishedExecutions } from "../writes.ts";
import { partToGoOnWith } from "./delegationStore.ts";
import { enqueueWork, isAtWork, squadBriefing, type WorkerReference } from "./start.ts";
import { REQUEST_DELETED } from "./status.ts";

interface AddressedWorker extends WorkerReference {
  readonly briefing?: string | undefined;
  /** The members of its squad, if they take turns. */
  readonly inTurnWith?: readonly string[] | undefined;
  /** Its execution that waits for the author's answer, which the comment then is. */
  readonly asksIn?: string | undefined;
}

/** A comment's request to an agent. It is kept while the agent is busy on the item, and when it has failed. */
interface Trigger {
  readonly commentId: string;
  readonly worker: AddressedWorker;
  readonly requester: Omit<Requester, "workspaceId">;
  readonly runtimeId: string | undefined;
}

/** The executions there that wait for what the member answers. */
const askingExecutions = (plane: ControlPlane, { actorId }: WorkspaceCaller, item: WorkItem) =>
  unfinishedExecutions(plane, item).filter(
    ({ state, requesterId }) => isAskingExecutionState(state) && requesterId === actorId,
  );

/** Whether the execution's question stands in the comment's thread. */
const isAskedNear = (plane: ControlPlane, { threadRootId }: StoredComment, { source }: ExecutionRecord) =>
  source.type === "WORK_ITEM_COMMENT" && loadComment(plane, source.id)?.threadRootId === threadRootId;

/**
 * Those it mentions. Without any mention: the agent that it replies to, or else those that wait for the author's answer,
 * below a comment only the ones that ask there. Where none does, the item's agents, but once it is finished only if the
 * author wants that.
 */
export function addressedWorkers(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  { blocks, mentions }: Pick<StoredComment, "blocks" | "mentions">,
  parent: StoredComment | undefined,
  intent: TaskExecutionIntent | undefined,
): AddressedWorker[] {
  const asking = askingExecutions(plane, caller, item);
  const implied = (): (string | undefined)[] => {
    if (intent?.mode === "COMMENT_ONLY") return [];
    if (parent && isWorker(parent.author)) return [parent.author.id];
    const near = parent ? asking.filter((each) => isAskedNear(plane, parent, each)) : asking;
    if (parent || near.length > 0) return near.map(({ workerId }) => workerId);
    if (isInactiveWorkStatus(item.status) && intent?.mode !== "AUTO") return [];
    return [
      item.conversationExecutorId,
      ...(item.taskCollaboration?.workerIds ?? []),
      ...item.assignees.filter(isWorker).map(({ id }) => id),
    ];
  };
  const mentioned = mentions.flatMap(({ type, targetId }): AddressedWorker[] => {
    if (type === "MEMBER" || type === "ORCHESTRATION") return [];
    if (type !== "SQUAD") return [{ id: targetId }];
    const request = blocks.map(({ text }) => text.replace(MENTION_TOKEN, ""));
    const squad = requireSquad(plane, caller, targetId, [...request, item.title].join("\n"));
    const memberIds = squad.members.map(({ workerId }) => workerId);
    return squad.members.map(({ workerId, role }) => ({
      id: workerId,
      viaSquad: true,
      briefing: squadBriefing(squad, role),
      inTurnWith: squad.inSequence ? memberIds : undefined,
    }));
  });
  const workers = mentions.length > 0 ? mentioned : implied().flatMap((id) => (id ? [{ id }] : []));
  return [...new Map(workers.map((worker) => [worker.id, worker])).values()].map((worker) => ({
    ...worker,
    asksIn: asking.find(({ workerId }) => workerId === worker.id)?.id,
  }));
}

/** Names what came with a comment. */
const sentNames = (plane: ControlPlane, { id, blocks }: Pick<StoredComment, "id" | "blocks">): string[] => [
  ...commentFiles(plane, id).map(({ fileName }) => fileName),
  ...referencesIn({ blocks }).map(() => "a document of the knowledge centre"),
];

/** What the comment says to the agent's question. */
function answerQuestion(plane: ControlPlane, attemptId: string, commentId: string): void {
  const comment = loadComment(plane, commentId);
  if (!comment) return;
  // They may have been uploaded before it asked.
  for (const { fileId } of commentFiles(plane, commentId))
    plane.sql.run`INSERT OR IGNORE INTO execution_inputs VALUES (${attemptId}, ${fileId})`;
  const text = commentPlainText(comment.blocks);
  const userText = withMentionNames(userTextOf({ text, userText: comment.userText }));
  const response = text || sentNames(plane, comment).join(", ");
  plane.service(executionQueue).answer(attemptId, { response, userText });
}

function keep(plane: ControlPlane, item: WorkItem, trigger: Trigger, failureCode?: string): void {
  const id = newId();
  plane.sql
    .run`INSERT INTO work_triggers VALUES (${id}, ${item.id}, ${trigger.commentId}, ${Number(failureCode !== undefined)}, ${JSON.stringify(trigger)})`;
  if (failureCode)
    addEntry(
      plane,
      item,
      { type: "AGENT", id: trigger.worker.id },
      "COLLABORATION_DECISION_FAILED",
      failureCode,
      id,
    );
}

function dispatch(plane: ControlPlane, item: WorkItem, trigger: Trigger): "DISPATCHED" | "ALREADY_RUNNING" {
  const { commentId, worker, requester, runtimeId } = trigger;
  if (worker.asksIn !== undefined) {
    answerQuestion(plane, worker.asksIn, commentId);
    return "DISPATCHED";
  }
  if (isAtWork(plane, item, worker.id)) {
    keep(plane, item, trigger);
    return "ALREADY_RUNNING";
  }
  const caller = actAs(plane, { ...requester, workspaceId: item.workspaceId });
  const instruction = commentPlainText(loadComment(plane, commentId)?.blocks ?? []);
  // Not always the member before it, which may be busy and take its turn later.
  const after = unfinishedExecutions(plane, item).find(
    ({ source, workerId }) => source.id === commentId && worker.inTurnWith?.includes(workerId),
  )?.id;
  // "Go on" doesn't say with what.
  const part = partToGoOnWith(plane, item, worker.id);
  const briefing = worker.briefing ?? (part && plane.service(executionQueue).briefingOf(part.attemptId));
  enqueueWork(
    plane,
    caller,
    item,
    { ...worker, after },
    { type: "WORK_ITEM_COMMENT", id: commentId },
    { runtimeId, instruction, briefing },
  );
  return "DISPATCHED";
}

/** An agent that can't start doesn't cost the comment. */
export function triggerWorker(plane: ControlPlane, item: WorkItem, trigger: Trigger): AgentTrigger {
  const agentId = trigger.worker.id;
  try {
    return { agentId, outcome: plane.transaction(() => dispatch(plane, item, trigger)) };
  } catch (failure) {
    if (!(failure instanceof ApiError)) throw failure;
    const isDenied = failure.status === 403 || failure.status === 404;
    if (!isDenied) keep(plane, item, trigger, failure.message);
    return { agentId, outcome: isDenied ? "DENIED" : "SKIPPED", reasonCode: failure.message };
  }
}

/**
 * "Stop!" ends what its author has asked of these agents there, unless it answers a question. Where it names nobody and they
 * are at nothing, it means those who were asked by name, below a comment only the ones asked there. Returns those who are
 * still to answer the comment.
 */
export function stopFor(
  plane: ControlPlane,
  { actorId }: WorkspaceCaller,
  item: WorkItem,
  comment: StoredComment,
  workers: readonly AddressedWorker[],
  intent: TaskExecutionIntent | undefined,
): readonly AddressedWorker[] {
  const { id, blocks, userText, mentions, threadRootId } = comment;
  if (mentions.length === 0 && intent?.mode === "COMMENT_ONLY") return workers;
  const said = { text: commentRequest(blocks), files: commentFiles(plane, id) };
  // It may begin with what somebody else has written.
  if (userText !== undefined && !endsWork({ ...said, text: withoutAddressees(userText) })) return workers;
  // Where nobody is named, "Never mind" and "不用了" may be for colleagues.
  if (!endsWork(said) || (mentions.length === 0 && !stopsAll(said.text))) return workers;
  const own = unfinishedExecutions(plane, item).filter(({ requesterId }) => requesterId === actorId);
  const answering = workers.filter(({ asksIn }) => asksIn !== undefined);
  let meant = own.filter(({ workerId }) =>
    workers.some((worker) => worker.id === workerId && !answering.includes(worker)),
  );
  if (meant.length === 0 && mentions.length === 0 && answering.length === 0)
    meant = own.filter((run) =>
      threadRootId === id
        ? ["WORK_ITEM_COMMENT", "WORK_DELEGATION"].includes(run.source.type)
        : isAskedNear(plane, comment, run),
    );
  for (const run of meant) plane.service(executionQueue).cancel(run.id, "USER_CANCELLED", actorId);
  return meant.length === 0 || stopsFirst(said, []) ? workers : answering;
}

const UNANSWERED = "Asked of you before that, and not answered yet:";

/** In the discussion alone they would stand before the agent's answer, as if that had dealt with them. */
function withUnanswered(plane: ControlPlane, triggers: readonly Trigger[], last: Trigger): Trigger {
  const said = triggers
    .filter(({ commentId }) => commentId !== last.commentId)
    .map(({ commentId }) => {
      const { blocks = [] } = loadComment(plane, commentId) ?? {};
      const files = sentNames(plane, { id: commentId, blocks });
      return { from: "member", text: commentPlainText(blocks), files };
    })
    .filter(({ text, files }) => text !== "" || files.length > 0);
  if (said.length === 0) return last;
  const lines = earlierLines(said);
  const unanswered = [UNANSWERED, ...lines].join("\n");
  const briefing = [last.worker.briefing, unanswered].filter(Boolean).join("\n\n");
  return { ...last, worker: { ...last.worker, briefing } };
}

/** Nobody goes on with what a comment has asked for that is deleted, unless the same run answers others, too. */
export function endWorkOn(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  commentId: string,
): void {
  plane.sql.run`DELETE FROM work_triggers WHERE comment_id = ${commentId}`;
  const queue = plane.service(executionQueue);
  for (const { id, source } of unfinishedExecutions(plane, item))
    if (source.id === commentId && !queue.briefingOf(id)?.includes(UNANSWERED))
      queue.cancel(id, REQUEST_DELETED);
  for (const launcher of plane.services(orchestrationLauncher)) launcher.cancel(caller, commentId);
}

/** Whether comments ask the agent for something that it answers after what it is at. */
export const hasWaitingTriggers = ({ sql }: ControlPlane, item: WorkItem, workerId: string): boolean =>
  sql.get`SELECT 1 FROM work_triggers
    WHERE work_item_id = ${item.id} AND NOT failed AND record ->> '$.worker.id' = ${workerId}` !== undefined;

/**
 * Once the agent's run has ended. After a success, or when its request was deleted, it takes up each requester's comments
 * in one run, which answers the last; after a failure or a stop nothing starts unless somebody asks again.
 */
export function releaseTriggers(
  plane: ControlPlane,
  item: WorkItem,
  { workerId, state, cancelReason }: ExecutionRecord,
): void {
  const waiting = plane.sql.all`DELETE FROM work_triggers
    WHERE work_item_id = ${item.id} AND NOT failed AND record ->> '$.worker.id' = ${workerId} RETURNING rowid, record`
    .toSorted((one, other) => Number(one["rowid"]) - Number(other["rowid"]))
    .map((row) => parseRecord<Trigger>(row));
  for (const [actorId, trigger] of new Map(waiting.map((each) => [each.requester.actorId, each]))) {
    const own = waiting.filter(({ requester }) => requester.actorId === actorId);
    if (state === "SUCCEEDED" || cancelReason === REQUEST_DELETED)
      triggerWorker(plane, item, withUnanswered(plane, own, trigger));
    else keep(plane, item, trigger, `EXECUTION_${state}`);
  }
}

export const failedTriggerEntries = ({ sql }: ControlPlane, item: WorkItem): StoredEntry[] =>
  sql.all`SELECT entry.record FROM work_triggers JOIN work_timeline AS entry USING (id, work_item_id)
    WHERE work_item_id = ${item.id} ORDER BY position`.map((row) => parseRecord(row));

/** Only for whoever signed the comment, and on the desktop where they signed it. */
export function retryTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  eventId: string,
): void {
  const row = plane.sql
    .get`DELETE FROM work_triggers WHERE id = ${eventId} AND work_item_id = ${item.id} AND failed RETURNING record`;
  if (!row) throw new ApiError(404, "COLLAB_DECISION_NOT_FOUND");
  const trigger = parseRecord<Trigger>(row);
  if (trigger.requester.actorId !== caller.actorId) throw new ApiError(403, "COLLAB_COMMENT_FORBIDDEN");
  dispatch(plane, item, trigger);
  const type = "COLLABORATION_DECISION_RETRIED";
  plane.sql
    .run`UPDATE work_timeline SET type = ${type}, record = json_set(record, '$.type', ${type}) WHERE id = ${eventId}`;
  announceCollaboration(plane, item, type, { eventId });
}
