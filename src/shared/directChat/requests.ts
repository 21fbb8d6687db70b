/*
 * Declares the calls a page can make about conversations with one worker, as a table of argument
 * readers and result types. The workspace comes first in each call, and renaming and deleting also
 * carry the version that the caller expects. A change of preference goes through
 * `readConversationPatch`, so what arrives is rebuilt from its known key and not passed on as it
 * came.
 */
import {
  CONVERSATION_CONTEXT_KINDS,
  type ConversationPreference,
  type DirectChatPageData,
} from "@corvane/client-sdk/conversations/records.ts";
import { readClientMessageId } from "../groupChats/payloads.ts";
import {
  argument,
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
import { assertRequiredAndOptionalKeys, readBoolean, readRecord } from "../ipc/payload.ts";

const workspaceId = text("workspaceId");
const conversationId = text("conversationId");

export function readConversationPatch(value: unknown): Partial<ConversationPreference> {
  const patch = readRecord(value);
  assertRequiredAndOptionalKeys(patch, [], ["muted"]);
  // The test is for the key and not for its value, so `{ muted: false }` is kept, while `{}` gives
  // `{}` and not a `muted` of undefined.
  return Object.hasOwn(patch, "muted") ? { muted: readBoolean(patch, "muted") } : {};
}

/** Conversations with one worker. */
export const directChatRequests = requestGroup("directChat", {
  load: request(
    workspaceId,
    orNull(conversationId),
    orNull(integer("beforeSequence")),
  ).returns<DirectChatPageData>(),
  create: request(workspaceId, text("workerId"), text("title")).returns<string>(),
  rename: request(workspaceId, conversationId, integer("expectedVersion"), text("title")),
  delete: request(workspaceId, conversationId, integer("expectedVersion")),
  send: request(
    workspaceId,
    conversationId,
    spread(
      text("message"),
      orNull(text("userText")),
      orNull(oneOf("contextKind", CONVERSATION_CONTEXT_KINDS)),
      orNull(text("contextId")),
    ),
    optional(argument("clientMessageId", readClientMessageId)),
    optional(integer("waitedMs")),
  ),
  cancel: request(workspaceId, text("streamId")),
  markRead: request(workspaceId, conversationId, integer("sequence")),
  updatePreference: request(
    workspaceId,
    conversationId,
    parsed("patch", readConversationPatch),
  ).returns<ConversationPreference>(),
});
