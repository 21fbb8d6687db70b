import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { ErrorTable } from "../data/errorMessage.ts";

const GONE = /^(?:GROUPCHAT|CONVERSATION)_(?:NOT_FOUND|ACCESS_DENIED)$/;

/** The conversation has been deleted, or the reader has been taken out of it. */
export const isChatGone = (error: unknown): boolean => GONE.test(failureCode(error) ?? "");

/** What people are told when something in a chat has failed. */
export const chatErrors: ErrorTable = {
  CHAT_FILES_LOST: "groupChat.error.filesLost",
  DESKTOP_GROUP_CHAT_ATTACHMENT_SIZE_INVALID: "groupChat.error.emptyFile",
  DESKTOP_GROUP_CHAT_MESSAGE_INVALID: "groupChat.error.tooLong",
  // Archived or deleted since the list was read.
  DESKTOP_DIRECT_CHAT_AGENT_SCOPE_DENIED: "common.error.notFound",
  DESKTOP_DIRECT_CHAT_MESSAGE_INVALID: "groupChat.error.tooLong",
  DESKTOP_GROUP_CHAT_PARTICIPANT_STALE: "groupChat.error.participantGone",
  DESKTOP_GROUP_CHAT_CANDIDATE_STALE: "groupChat.error.participantGone",
  DESKTOP_WORK_MESSAGE_RATE_LIMITED: "groupChat.error.rateLimited",
  GROUPCHAT_ACCESS_DENIED: "common.error.denied",
  GROUPCHAT_EXTERNAL_CHAT_NOT_CONFIGURED: "groupChat.error.externalNotConfigured",
  GROUPCHAT_FULL: "groupChat.error.full",
  GROUPCHAT_MESSAGE_NOT_FOUND: "groupChat.error.messageGone",
  GROUPCHAT_NOT_FOUND: "groupChat.error.roomGone",
  GROUPCHAT_TITLE_EXISTS: "groupChat.error.titleExists",
};
