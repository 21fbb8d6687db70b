import * as z from "zod/mini";
import {
  CONVERSATION_CONTEXT_KINDS,
  MAX_CONVERSATION_MESSAGE_LENGTH,
  MAX_CONVERSATION_TITLE_LENGTH,
  type Conversation,
  type ConversationDetail,
  type ConversationMessage,
  type ConversationPreference,
} from "../../conversations/records.ts";
import { MAX_SELECTED_MESSAGES, type WorkMessageDeletionResult } from "../../groupChats/selections.ts";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import {
  boundedString,
  count,
  line,
  list,
  multiline,
  normalizedUuid,
  uniqueBy,
} from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";

const CONVERSATIONS = "/v1/workspaces/{workspaceId}/conversations";
const CONVERSATION = `${CONVERSATIONS}/{conversationId}` as const;
const conversation = ["workspaceId", "conversationId"] as const;

const title = () => multiline(MAX_CONVERSATION_TITLE_LENGTH, 1);

const sendSchema = z.lazy(() =>
  z.object({
    clientMessageId: line(200),
    text: multiline(MAX_CONVERSATION_MESSAGE_LENGTH),
    userText: z.optional(boundedString(MAX_CONVERSATION_MESSAGE_LENGTH)),
    context: list(z.object({ kind: z.enum(CONVERSATION_CONTEXT_KINDS), id: normalizedUuid }), 1),
    fileIds: list(normalizedUuid, 100).check(uniqueBy()),
    /** How long it has waited to be sent. */
    waitedMs: z.optional(count),
    originAssertion: z.optional(originAssertionSchema),
  }),
);

export type ConversationSend = z.infer<typeof sendSchema>;

export interface ConversationPage {
  readonly items: readonly Conversation[];
  /** Of all the conversations that the caller has not muted. */
  readonly unreadCount: number;
}

/** Conversations with workers, each of one member. */
export const conversationOperations = {
  /** Latest first, from those last written before the cursor. */
  listConversationsV1: operation(
    `GET ${CONVERSATIONS}`,
    "workspaceId",
    "updatedBefore",
    "cursorId",
    "limit",
  ).returns<ConversationPage>(),
  findWorkerConversationV1: operation(
    `GET ${CONVERSATIONS}:of-worker`,
    "workspaceId",
    "workerId",
  ).returns<ConversationPage>(),
  /** Pages as `getGroupChatV1` does. */
  getConversationV1: operation(
    `GET ${CONVERSATION}`,
    ...conversation,
    "beforeSequence",
    "limit",
    "afterSequence",
    "search",
  ).returns<ConversationDetail>(),
  createConversationV1: operation(
    `POST ${CONVERSATIONS}`,
    "workspaceId",
    body(z.lazy(() => z.object({ workerId: normalizedUuid, title: title() }))),
  )
    .creates()
    .returns<Conversation>(),
  renameConversationV1: operation(
    `PATCH ${CONVERSATION}`,
    ...conversation,
    entityTag,
    body(z.lazy(() => z.object({ title: title() }))),
  ).returns<Conversation>(),
  deleteConversationV1: operation(`DELETE ${CONVERSATION}`, ...conversation, entityTag),
  /** Only for the caller, who is the only one there. */
  deleteConversationMessagesV1: operation(
    `POST ${CONVERSATION}/messages:delete`,
    ...conversation,
    body(z.lazy(() => z.object({ messageIds: list(normalizedUuid, MAX_SELECTED_MESSAGES, 1) }))),
  ).returns<WorkMessageDeletionResult>(),
  /** The worker answers through the execution queue. */
  sendConversationMessageV1: operation(
    `POST ${CONVERSATION}/messages`,
    ...conversation,
    body(sendSchema),
  ).returns<{ readonly message: ConversationMessage; readonly streamId: string }>(),
  cancelConversationStreamV1: operation(
    "POST /v1/workspaces/{workspaceId}/conversation-streams/{streamId}:cancel",
    "workspaceId",
    "streamId",
  ),
  markConversationReadV1: operation(
    `POST ${CONVERSATION}:read`,
    ...conversation,
    body(z.lazy(() => z.object({ sequence: count }))),
  ).role("VIEWER"),
  updateConversationPreferenceV1: operation(
    `PATCH ${CONVERSATION}/preference`,
    ...conversation,
    body(z.lazy(() => z.object({ muted: z.optional(z.boolean()) }))),
  )
    .role("VIEWER")
    .returns<ConversationPreference>(),
};
