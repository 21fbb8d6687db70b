/*
 * Declares the assistant's requests for loading its data, selecting a conversation, changing a
 * preference and sending a message. Each starts with the workspace id, and the two id fields are
 * shared between requests. Loading, selecting and sending are all typed to return the same
 * AssistantData, so a page can treat their answers alike. Patches and attachments are checked by
 * the descriptions that direct and group chats supply, so a change there also affects the
 * assistant.
 */
import type { AssistantData, AssistantRecentData } from "@corvane/client-sdk/conversations/assistant.ts";
import type { Conversation, ConversationPreference } from "@corvane/client-sdk/conversations/records.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { readConversationPatch } from "../directChat/requests.ts";
import { messageAttachments } from "../groupChats/attachments.ts";
import {
  byDefault,
  flag,
  integer,
  oneOf,
  optional,
  orNull,
  parsed,
  request,
  requestGroup,
  spread,
  text,
} from "../ipc/contract.ts";

const workspaceId = text("workspaceId");
/**
 * Required when selecting a conversation or changing its preference, but wrapped in orNull by
 * `send`, where a message may come without a conversation.
 */
const conversationId = text("conversationId");

/** What the messages drawer shows beside every page. */
export const assistantRequests = requestGroup("assistant", {
  loadRecent: request(workspaceId, oneOf("locale", supportedLocales))
    .as("recent")
    .returns<AssistantRecentData>(),
  load: request(workspaceId, byDefault(false, flag("refreshAgents"))).returns<AssistantData>(),
  selectWorkerConversation: request(workspaceId, text("workerId"))
    .as("select-worker")
    .returns<AssistantData>(),
  selectConversation: request(workspaceId, conversationId, optional(integer("beforeSequence")))
    .as("select")
    .returns<AssistantData>(),
  searchConversations: request(workspaceId).returns<readonly Conversation[]>(),
  updatePreference: request(
    workspaceId,
    conversationId,
    parsed("patch", readConversationPatch),
  ).returns<ConversationPreference>(),
  send: request(
    workspaceId,
    spread(
      text("workerId"),
      text("prompt"),
      orNull(conversationId),
      flag("resetConversation"),
      messageAttachments,
    ),
  ).returns<AssistantData>(),
});
