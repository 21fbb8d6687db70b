import type { WorkerKind } from "../agents/workers.ts";
import type { RoomAttachment } from "../groupChats/records.ts";

/** One-to-one conversations with a worker, kept and answered by the control plane. Times are ISO 8601. */

export const CONVERSATION_CONTEXT_KINDS = ["WORK_ITEM", "PROJECT"] as const;
export type ConversationContextKind = (typeof CONVERSATION_CONTEXT_KINDS)[number];

export const MAX_CONVERSATION_TITLE_LENGTH = 200;
export const MAX_CONVERSATION_MESSAGE_LENGTH = 200_000;

export interface ConversationPreference {
  readonly muted: boolean;
}

export interface Conversation {
  readonly id: string;
  readonly title: string;
  readonly target: { readonly workerId: string };
  readonly version: number;
  readonly unreadCount: number;
  readonly preference: ConversationPreference;
  readonly updatedAt: string;
  readonly latestMessage?:
    | {
        readonly id: string;
        readonly sequence: number;
        readonly role: ConversationRole;
        readonly content: string;
        readonly createdAt: string;
      }
    | undefined;
}

export type ConversationRole = "USER" | "ASSISTANT";

export interface ConversationContext {
  readonly kind: ConversationContextKind;
  readonly id: string;
  readonly title?: string | undefined;
}

export interface ConversationMessage {
  readonly id: string;
  readonly clientMessageId?: string | undefined;
  readonly role: ConversationRole;
  readonly text: string;
  readonly state: "COMMITTED" | "COMPLETED" | "FAILED" | "CANCELLED";
  readonly sequence: number;
  readonly context: readonly ConversationContext[];
  readonly attachments: readonly RoomAttachment[];
  readonly failureReason?: string | undefined;
  readonly createdAt: string;
}

/** An answer that is still being written. */
export interface PendingAnswer {
  readonly streamId: string;
  readonly startedAt: string;
  readonly progress: readonly {
    readonly sequence: number;
    readonly kind: string;
    readonly content: string;
    readonly occurredAt: string;
  }[];
  readonly attemptId?: string | undefined;
  readonly workItemId?: string | undefined;
  /** It waits for the member, who answers a question here, and allows a step on the run's page. */
  readonly asks?: boolean | undefined;
  /** What it says so far, up to this message of the attempt. */
  readonly written?: { readonly text: string; readonly seq: number } | undefined;
}

export interface ConversationDetail {
  readonly session: Conversation;
  /** In ascending order. */
  readonly messages: readonly ConversationMessage[];
  readonly next?: { readonly beforeSequence: number } | undefined;
  readonly pending?: PendingAnswer | undefined;
  readonly messageVisibilityVersion: number;
}

export interface ConversationWorker {
  readonly id: string;
  readonly name: string;
  readonly workerKind: WorkerKind;
  readonly roleTitle?: string | undefined;
  readonly onlineState?: string | undefined;
  readonly avatarObjectId?: string | undefined;
}

/** The result of `directChat:load`. */
export interface DirectChatPageData {
  readonly agents: readonly ConversationWorker[];
  /** What a message can refer to. */
  readonly contexts: readonly Required<ConversationContext>[];
  readonly sessions: readonly Conversation[];
  /** From here on: the open conversation's. */
  readonly activeSession?: Conversation | undefined;
  readonly messages: readonly ConversationMessage[];
  readonly latestSequence: number;
  readonly nextBeforeSequence?: number | undefined;
  readonly pending?: PendingAnswer | undefined;
}
