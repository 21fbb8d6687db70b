import type {
  GroupChatSendBody,
  GroupChatSendReceipt,
  MessageProgress,
  RoomMessage,
} from "@corvane/client-sdk/groupChats/records.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { actAs } from "../../executions/queue.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import {
  orchestrationRunsOfSource,
  startMentioned,
  type FinishedRun,
} from "../../orchestrations/services.ts";
import { isParticipant } from "../access.ts";
import { postAsWorker, updateProgress } from "../messages.ts";
import { findMessage, findRoom, type Room } from "../store.ts";

const plainText = (content: string) => content.replaceAll(MENTION_TOKEN, "").trim();

/** Starts the orchestrations that a member's message mentions. */
export function startOrchestrations(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  room: Room,
  { id, mentions, content }: RoomMessage,
  { fileIds, orchestrationInputs }: GroupChatSendBody,
): GroupChatSendReceipt["orchestrationRuns"] {
  const runs = startMentioned(
    plane,
    caller,
    mentions.flatMap((mention) => (mention.type === "ORCHESTRATION" ? mention.id : [])),
    {
      text: plainText(content),
      inputs: orchestrationInputs,
      fileIds,
      source: { type: "GROUP_CHAT", id },
    },
  );
  if (runs.length > 0)
    updateProgress(plane, caller, room, id, { state: "STREAMING", targetType: "ORCHESTRATION", runs });
  return runs;
}

/** Of all runs that one message has started. */
function progressOf(statuses: readonly string[]): MessageProgress["state"] {
  if (!statuses.every(isFinishedRunStatus)) return "STREAMING";
  if (statuses.includes("FAILED")) return "FAILED";
  return statuses.includes("CANCELLED") ? "CANCELLED" : "COMPLETED";
}

/** What came of a run stands below the message that asked for it. */
export function answerWithRun(plane: ControlPlane, run: FinishedRun): void {
  const { source, sourceId, id, orchestrationId, workspaceId, startedBy: actorId, locale } = run;
  if (source !== "GROUP_CHAT" || !sourceId) return;
  const message = plane.sql.get`SELECT room_id AS roomId FROM chat_messages WHERE id = ${sourceId}`;
  const room = message && findRoom(plane, workspaceId, message["roomId"] as string);
  if (!room) return;
  const runs = plane.service(orchestrationRunsOfSource)(run, sourceId);
  const state = progressOf(runs.map(({ runId, status }) => (runId === id ? run.status : status)));
  updateProgress(plane, run, room, sourceId, {
    state,
    targetType: "ORCHESTRATION",
    runs: findMessage(plane, room.id, sourceId)?.details.progress?.runs,
  });
  const result = runs.find(({ runId }) => runId === id)?.outputPayload;
  if (!result || !isParticipant(plane, room.id, actorId)) return;
  postAsWorker(plane, actAs(plane, { actorId, workspaceId, locale }), room.id, {
    type: "ORCHESTRATION",
    id: orchestrationId,
    content: result.slice(0, MAX_ANSWER_LENGTH).toWellFormed(),
    replyTo: sourceId,
    key: `orchestration-run:${id}`,
  });
}

const MAX_ANSWER_LENGTH = 20_000;
