import type { ConversationContext } from "@corvane/client-sdk/conversations/records.ts";
import type { RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";
import type { ShownMessage } from "@corvane/client-sdk/groupChats/views.ts";
import type { WorkItemFullText, WorkItemHumanDecision } from "@corvane/client-sdk/workItems/records.ts";
import type { HumanDecision } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { createContext, use } from "react";
import type { InvalidationSource } from "../data/invalidation.ts";

/** A message of a room, or of a conversation with a worker. */
export interface ChatMessage extends ShownMessage {
  /** What it refers to, in conversations with workers. */
  readonly contexts?: readonly ConversationContext[] | undefined;
  /** The worker gave no answer, and why. */
  readonly problem?: string | undefined;
  /** Shown in full however long it is, as it was while it was written. */
  readonly unfolded?: boolean | undefined;
}

/** A work item that was shared into a chat. */
export interface SharedTask {
  readonly identifier: string;
  readonly title: string;
  readonly status: string;
  readonly assigneeName?: string | undefined;
  readonly dueDate?: string | undefined;
  /** What the item waits for, when its reader is the one who decides. */
  readonly decision?: WorkItemHumanDecision | undefined;
  readonly fullText?: WorkItemFullText | undefined;
  readonly version: number;
}

/** What the messages of a chat need of the application around them. Keep it stable. */
export interface ChatScope {
  readonly viewerId: string;
  readonly workspaceId: string;
  readonly avatarHref: (fileId: string) => string;
  /** For pictures in the conversation. */
  readonly inlineHref: (file: RoomAttachment) => string;
  readonly downloadHref: (file: RoomAttachment) => string;
  readonly openFile: (file: RoomAttachment) => void;
  readonly loadTask: (taskId: string) => Promise<SharedTask>;
  readonly onTaskChanged: (taskId: string) => InvalidationSource;
  readonly openTask: (taskId: string) => void;
  readonly decideTask: (
    taskId: string,
    version: number,
    decision: HumanDecision,
    comment: string,
  ) => Promise<unknown>;
  /** Shows the steps of a run, its questions and its approvals. */
  readonly openRun: (attemptId: string) => void;
}

const ChatScopeContext = createContext<ChatScope | undefined>(undefined);

export const ChatScopeProvider = ChatScopeContext.Provider;

export function useChatScope(): ChatScope {
  const scope = use(ChatScopeContext);
  if (!scope) throw new Error("CHAT_SCOPE_MISSING");
  return scope;
}
