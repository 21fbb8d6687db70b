import type {
  GroupChatSendBody,
  GroupChatSendReceipt,
  RoomMessage,
} from "@corvane/client-sdk/groupChats/records.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { actAs } from "../../executions/queue.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import {
  orchestrationRunsOfSource,
  startMentioned,
  type FinishedRun,
} from "../../orchestrations/services.ts";
import { postAsWorker } from "../messages.ts";

const plainText = (content: string) => content.replaceAll(MENTION_TOKEN, "").trim();

/** Starts the orchestrations that a member's message mentions. */
export const startOrchestrations = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, mentions, content }: RoomMessage,
  { fileIds, orchestrationInputs }: GroupChatSendBody,
): GroupChatSendReceipt["orchestrationRuns"] =>
  startMentioned(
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

/** What came of a run stands below the message that asked for it. */
export function answerWithRun(plane: ControlPlane, run: FinishedRun): void {
  const { source, sourceId, id, orchestrationId, workspaceId, startedBy: actorId, locale } = run;
  if (source !== "GROUP_CHAT" || !sourceId) return;
  const message = plane.sql.get`SELECT room_id AS roomId FROM chat_messages WHERE id = ${sourceId}`;
  const result = plane
    .service(orchestrationRunsOfSource)(run, sourceId)
    .find(({ runId }) => runId === id)?.outputPayload;
  if (!message || !result) return;
  postAsWorker(plane, actAs(plane, { actorId, workspaceId, locale }), message["roomId"] as string, {
    type: "ORCHESTRATION",
    id: orchestrationId,
    content: result.slice(0, MAX_ANSWER_LENGTH).toWellFormed(),
    replyTo: sourceId,
    key: `orchestration-run:${id}`,
  });
}

const MAX_ANSWER_LENGTH = 20_000;
