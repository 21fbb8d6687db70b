import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { groupChatMessageIntent } from "@corvane/client-sdk/groupChats/intents.ts";
import {
  MAX_ROOM_MESSAGE_LENGTH,
  type GroupChatSendBody,
  type GroupChatSendReceipt,
  type GroupChatSendResult,
} from "@corvane/client-sdk/groupChats/records.ts";
import {
  parseGroupChatForwardInput,
  parseWorkMessageDeleteInput,
  type WorkMessageDeletionResult,
} from "@corvane/client-sdk/groupChats/selections.ts";
import type { OrchestrationEntryInputs } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { isString, present } from "@corvane/client-sdk/validation/values.ts";
import type { MessageAttachment } from "../../shared/groupChats/attachments.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { desktopRequestIntentDigest } from "../runtimeIdentity/digests.ts";
import { requireId, requireText, type GroupChatContext } from "./context.ts";
import { withUploads } from "./files.ts";

const MAX_MESSAGE_ID_LENGTH = 200;

/** Pages word this one code, whichever limit was reached. */
export function workMessageFailure(failure: unknown): unknown {
  const code = failureField(failure, "code");
  return isString(code) && code.startsWith("WORK_MESSAGE_") && code.endsWith("RATE_LIMITED")
    ? new Error("DESKTOP_WORK_MESSAGE_RATE_LIMITED", { cause: failure })
    : failure;
}

export const requireMessageId = (id: unknown): string =>
  requireText(id, MAX_MESSAGE_ID_LENGTH, "MESSAGE_ID_INVALID");

function send(
  { executionOrigin }: GroupChatContext,
  { api, workspaceId }: WorkspaceApiScope,
  roomId: string,
  body: GroupChatSendBody,
): Promise<GroupChatSendReceipt> {
  const post = (originAssertion?: OriginAssertion) =>
    api.sendGroupChatMessageV1(roomId, present({ ...body, originAssertion }));
  if (!executionOrigin) return post();
  const intent = groupChatMessageIntent(desktopRequestIntentDigest, workspaceId, roomId, body);
  return executionOrigin.withOriginAssertion(workspaceId, intent, post);
}

export interface MessageInput {
  readonly content: string;
  readonly replyTo?: string | undefined;
  readonly attachments: readonly MessageAttachment[];
  readonly clientMessageId?: string | undefined;
  readonly orchestrationInputs: OrchestrationEntryInputs;
}

export async function sendMessage(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  input: MessageInput,
): Promise<GroupChatSendResult> {
  const { replyTo, attachments, orchestrationInputs } = input;
  requireId(roomId, "ID_INVALID");
  if (replyTo !== undefined) requireId(replyTo, "REPLY_INVALID");
  const content = requireText(
    input.content,
    MAX_ROOM_MESSAGE_LENGTH,
    "MESSAGE_INVALID",
    attachments.length === 0 ? 1 : 0,
  );
  const clientMessageId = requireMessageId(input.clientMessageId ?? core.createMessageId());
  const scope = await core.context(workspaceId);
  const { message, agentTriggers, orchestrationRuns } = await withUploads(
    core,
    scope,
    attachments,
    async (fileIds) => {
      const body = present({ clientMessageId, content, replyTo, fileIds, orchestrationInputs });
      const receipt = await send(core, scope, roomId, body).catch((failure: unknown) => {
        throw workMessageFailure(failure);
      });
      return { result: receipt, usedIds: receipt.message.attachments.map(({ id }) => id) };
    },
  );
  return {
    agentTriggerCount: agentTriggers.length,
    orchestrationRunCount: orchestrationRuns.length,
    ...(message.id && { message }),
  };
}

export async function deleteMessages(
  core: GroupChatContext,
  workspaceId: string,
  input: unknown,
): Promise<WorkMessageDeletionResult> {
  const { channel, conversationId, messageIds } = parseWorkMessageDeleteInput(input);
  const { api } = await core.context(workspaceId);
  return channel === "GROUP"
    ? api.deleteGroupChatMessagesV1(conversationId, { messageIds })
    : api.deleteConversationMessagesV1(conversationId, { messageIds });
}

/** People and workers get the messages in their direct room, which is opened for them. */
export async function forwardMessages(
  core: GroupChatContext,
  workspaceId: string,
  input: unknown,
): Promise<void> {
  const { recipients = [], roomIds, ...forward } = parseGroupChatForwardInput(input);
  const { api } = await core.context(workspaceId);
  try {
    const opened = await Promise.all(
      recipients.map((recipient) =>
        api.createGroupChatV1({
          title: "-",
          description: "",
          visibility: "PRIVATE",
          invocationPolicy: "EXPLICIT_MENTION",
          kind: "DIRECT",
          participants: [recipient],
        }),
      ),
    );
    const targets = new Set([...roomIds, ...opened.map(({ id }) => id)]);
    await api.forwardGroupChatMessagesV1({ ...forward, roomIds: [...targets] });
  } catch (failure) {
    throw workMessageFailure(failure);
  }
}
