import type { Locale } from "@corvane/localization";

export const CONVERSATION_SHARE_MAX_FILES = 50;
export const CONVERSATION_SHARE_MAX_FILE_BYTES = 100 * 1024 * 1024;
export const CONVERSATION_SHARE_MAX_MESSAGES = 5000;
/** Of the snapshot's JSON. */
export const CONVERSATION_SHARE_MAX_BYTES = 16 * 1024 * 1024;

/** The session key of a conversation on this machine is this, followed by its id. */
export const LOCAL_SESSION_KEY_PREFIX = "local:";

export const isConversationShareId = (value: string): boolean => /^[A-Za-z0-9_-]{43}$/.test(value);

export interface ConversationShareAttachment {
  readonly name: string;
  readonly mediaType: string;
  readonly size: number;
}

/** One working step of an agent, already worded and redacted. */
export interface ConversationShareStep {
  readonly label: string;
  readonly failed?: boolean | undefined;
  readonly input?: string | undefined;
  readonly output?: string | undefined;
}

export interface ConversationShareMessage {
  readonly role: "user" | "assistant";
  readonly text: string;
  readonly attachments: readonly ConversationShareAttachment[];
  /** The files to publish, in the order of `attachments`. They never reach the public page. */
  readonly attachmentIds?: readonly string[] | undefined;
  readonly process?: readonly ConversationShareStep[] | undefined;
}

export interface ConversationShareSnapshot {
  readonly title: string;
  readonly locale: Locale;
  readonly messages: readonly ConversationShareMessage[];
}

export interface ConversationShare {
  readonly id: string;
  readonly title: string;
  readonly messageCount: number;
  readonly createdAt: string;
}

/** The bridge's `workbench.shares`. */
export interface ConversationSharing {
  readonly create: (sessionKey: string, snapshot: ConversationShareSnapshot) => Promise<ConversationShare>;
  /** Newest first. */
  readonly list: (sessionKey: string) => Promise<readonly ConversationShare[]>;
  readonly revoke: (id: string) => Promise<unknown>;
  readonly url: (id: string) => Promise<string>;
  readonly copy: (url: string) => Promise<unknown>;
  readonly open: (url: string) => Promise<unknown>;
}
