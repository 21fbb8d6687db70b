import { isRoomConversation } from "@corvane/client-sdk/workbench/sessions.ts";
import type { ConversationReaders } from "../../agentRuntime/executionHost.ts";
import type { WorkbenchRequest } from "../ports.ts";

/** Decides what an agent may find, and what it is told of that. */
export function conversationReaders(
  sessionId: string,
  { assistantConversation, isOwnChat }: Pick<WorkbenchRequest, "assistantConversation" | "isOwnChat">,
): ConversationReaders {
  if (isRoomConversation(sessionId)) return isOwnChat ? "user" : "room";
  return assistantConversation ? "phone" : "user";
}
