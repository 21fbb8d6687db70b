import { createRetryKeys } from "@corvane/client-sdk/controlPlane/retryKeys.ts";
import { groupChatCollaborationIntent } from "@corvane/client-sdk/groupChats/intents.ts";
import { NEWEST_SEQUENCE } from "@corvane/client-sdk/groupChats/records.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import { desktopRequestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { groupChatCode, requireId, type GroupChatContext } from "../context.ts";
import { workMessageFailure } from "../messages.ts";

export interface CollaborationInput {
  readonly prompt: string;
  /** What of it was typed. */
  readonly userText: string;
  readonly coordinatorId: string;
  readonly coordinatorType: "AGENT" | "DIGITAL_EMPLOYEE";
  readonly maxTurns: number;
  readonly timeoutSeconds: number;
  readonly tokenBudget: number;
  readonly allowWriteTools: boolean;
  readonly allowedSkillIds: readonly string[];
}

/** Another try after a lost response starts no second one. */
const startOnce = createRetryKeys();

/** The control plane runs it; here it is only vouched for. */
export async function startCollaboration(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  input: CollaborationInput,
): Promise<void> {
  requireId(roomId, "ID_INVALID");
  requireId(input.coordinatorId, "PARTICIPANT_INVALID");
  if (!input.allowedSkillIds.every(isUuid)) throw new Error(groupChatCode("SKILL_INVALID"));
  const { api } = await core.context(workspaceId);
  const start = async (clientMessageId: string) => {
    const body = { ...input, allowedSkillIds: [...input.allowedSkillIds], clientMessageId };
    const post = (originAssertion?: OriginAssertion) =>
      api.startGroupChatCollaborationV1(roomId, present({ ...body, originAssertion }));
    const intent = groupChatCollaborationIntent(desktopRequestIntentDigest, workspaceId, roomId, body);
    await (core.executionOrigin?.withOriginAssertion(workspaceId, intent, post) ?? post());
  };
  try {
    await startOnce(JSON.stringify([workspaceId, roomId, input]), start);
  } catch (failure) {
    throw workMessageFailure(failure);
  }
}

/** One that has ended meanwhile needs no stop. */
export async function stopCollaboration(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  sourceMessageId: string,
): Promise<void> {
  requireId(roomId, "ID_INVALID");
  requireId(sourceMessageId, "ID_INVALID");
  const { api } = await core.context(workspaceId);
  const { collaborations } = await api.getGroupChatV1(roomId, NEWEST_SEQUENCE, 1, 0, "");
  const running = collaborations.find((each) => each.sourceMessageId === sourceMessageId);
  if (running) await api.cancelGroupChatCollaborationV1(roomId, running.id);
  else if (collaborations.some((each) => each.sourceMessageId === undefined))
    throw new Error(groupChatCode("COLLABORATION_UNKNOWN"));
}
