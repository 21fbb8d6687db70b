import { failureCode, failureField } from "@corvane/client-sdk/errors/failures.ts";
import type { DesktopSendReceipt } from "@corvane/client-sdk/groupChats/executions.ts";
import { groupChatMessageIntent } from "@corvane/client-sdk/groupChats/intents.ts";
import {
  MAX_ROOM_MESSAGE_LENGTH,
  type GroupChatSendBody,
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

/** What is only shared starts no work. */
function send(
  { executionOrigin, messageWorkbench }: GroupChatContext,
  { api, workspaceId }: WorkspaceApiScope,
  roomId: string,
  body: GroupChatSendBody,
  isShared: boolean,
): Promise<DesktopSendReceipt> {
  const post = async (originAssertion?: OriginAssertion): Promise<DesktopSendReceipt> => {
    const request = present({ ...body, originAssertion });
    if (messageWorkbench && !isShared) return api.registerMessageExecutionV1(roomId, request);
    return { receipt: await api.sendGroupChatMessageV1(roomId, request), execution: null };
  };
  if (!executionOrigin) return post();
  const intent = groupChatMessageIntent(desktopRequestIntentDigest, workspaceId, roomId, body);
  return executionOrigin.withOriginAssertion(workspaceId, intent, post).catch((failure: unknown) => {
    // What a crash has left running may keep this computer from vouching for minutes. Agents in rooms don't need that.
    if (failureCode(failure)?.startsWith("RUNTIME_REGISTRATION_PREVIOUS_BOOT_")) return post();
    throw failure;
  });
}

export interface MessageInput {
  readonly content: string;
  readonly userText?: string | undefined;
  readonly replyTo?: string | undefined;
  readonly attachments: readonly MessageAttachment[];
  readonly clientMessageId?: string | undefined;
  readonly orchestrationInputs: OrchestrationEntryInputs;
  readonly purpose?: "SHARE" | undefined;
  readonly waitedMs?: number | undefined;
}

/** Settles once the work is in this computer's journal, which a restart doesn't lose. */
async function startWork(
  { messageWorkbench }: GroupChatContext,
  { api, tenantId, workspaceId, actorId }: WorkspaceApiScope,
  roomId: string,
  { receipt, execution }: DesktopSendReceipt,
  attachments: readonly MessageAttachment[],
): Promise<void> {
  if (!execution || execution.executionKey === null || !messageWorkbench) return;
  const { id, content, sequence, replyTo } = receipt.message;
  try {
    const workbench = await messageWorkbench.load();
    await workbench.accept({
      owner: { tenantId, workspaceId, actorId },
      roomId,
      execution,
      message: { content, sequence, replyTo, triggers: receipt.agentTriggers },
      attachments: attachments.map(({ fileName, mediaType, bytes }) => ({
        fileName,
        mediaType,
        base64: Buffer.from(bytes).toString("base64"),
      })),
    });
  } catch {
    // The message has been sent; nobody should wait for an answer.
    const { executionKey } = execution;
    const failed = { executionKey, revision: 1, state: "failed", snapshot: "", replies: [] } as const;
    await api.updateMessageExecutionV1(roomId, id, failed).catch(() => undefined);
  }
}

export async function sendMessage(
  core: GroupChatContext,
  workspaceId: string,
  roomId: string,
  input: MessageInput,
): Promise<GroupChatSendResult> {
  const { userText, replyTo, attachments, orchestrationInputs, waitedMs } = input;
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
  const sent = await withUploads(core, scope, attachments, async (fileIds) => {
    const own = { clientMessageId, content, userText, replyTo, fileIds, orchestrationInputs, waitedMs };
    const body = present(own);
    const sent = await send(core, scope, roomId, body, input.purpose === "SHARE").catch(
      (failure: unknown) => {
        throw workMessageFailure(failure);
      },
    );
    return { result: sent, usedIds: sent.receipt.message.attachments.map(({ id }) => id) };
  });
  await startWork(core, scope, roomId, sent, attachments);
  const { message, agentTriggers, orchestrationRuns } = sent.receipt;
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

/** The direct chats with workers among them. */
async function workerChats(api: WorkspaceApiScope["api"], roomIds: readonly string[]): Promise<string[]> {
  const rooms = await Promise.all(roomIds.map((id) => api.getGroupChatV1(id, "", 1, 0, "")));
  return rooms.flatMap(({ group: { id, kind, avatarTargets } }) =>
    kind === "DIRECT" && avatarTargets.every(({ type }) => type !== "MEMBER") ? id : [],
  );
}

/** People and workers get the messages in their direct room, which is opened for them. */
export async function forwardMessages(
  core: GroupChatContext,
  workspaceId: string,
  input: unknown,
): Promise<void> {
  const { recipients = [], roomIds, note, ...forward } = parseGroupChatForwardInput(input);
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
    const targets = [...new Set([...roomIds, ...opened.map(({ id }) => id)])];
    const asked = note === undefined ? [] : await workerChats(api, targets);
    const others = targets.filter((id) => !asked.includes(id));
    if (others.length > 0)
      await api.forwardGroupChatMessagesV1(present({ ...forward, roomIds: others, note }));
    if (note === undefined || asked.length === 0) return;
    await api.forwardGroupChatMessagesV1({ ...forward, roomIds: asked });
    // A worker answers the note like whatever is written in its chat.
    for (const roomId of asked)
      await sendMessage(core, workspaceId, roomId, {
        content: note,
        attachments: [],
        clientMessageId: `forward:${forward.requestId}:note`,
        orchestrationInputs: {},
      });
  } catch (failure) {
    throw workMessageFailure(failure);
  }
}
