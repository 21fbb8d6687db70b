/** Conversations that the member had with other coding agents on this computer. */

/** In the order in which pages list them. */
export const TODAY_DESKTOP_AGENT_PROVIDERS = [
  { id: "claude-code", name: "Claude Code" },
  { id: "codex", name: "Codex" },
  { id: "cursor", name: "Cursor" },
  { id: "qoder", name: "Qoder" },
  { id: "gemini-cli", name: "Gemini CLI" },
  { id: "workbuddy", name: "WorkBuddy" },
  { id: "codebuddy", name: "CodeBuddy" },
] as const;

/**
 * Follows the list above: an entry added there also adds its id to those that a provider's status
 * accepts.
 */
export type TodayAgentProviderId = (typeof TODAY_DESKTOP_AGENT_PROVIDERS)[number]["id"];

export interface TodayAgentMessage {
  readonly id: string;
  readonly role: "user" | "assistant";
  readonly text: string;
  /**
   * May be absent, so code that orders or dates messages needs an answer for those without a time.
   */
  readonly occurredAt?: string;
}

export interface TodayAgentConversation {
  readonly id: string;
  /** The agent's name. */
  readonly origin: string;
  readonly title: string;
  readonly updatedAt?: string;
  readonly messages: readonly TodayAgentMessage[];
  readonly excerpt: string;
  /**
   * Required like `excerpt`, so a conversation with nothing from the member needs an empty text
   * here, not a missing field.
   */
  readonly userExcerpt: string;
}

export interface TodayAgentProviderStatus {
  readonly id: TodayAgentProviderId;
  /**
   * The literal type means that a provider that is switched off can't be described by an entry.
   */
  readonly enabled: true;
  readonly status: "ready" | "not-found" | "unsupported" | "failed";
  readonly conversations: number;
  readonly memories: 0;
  readonly updatedAt?: string;
}

export interface TodayAgentSourceCoverage {
  readonly purpose: "brief";
  readonly conversationsExamined: number;
  readonly conversationsSelected: number;
  /**
   * Typed as zero, in line with the snapshot's `memories`, which can hold no element: another
   * count fails to compile, so these types have to change together.
   */
  readonly memoriesExamined: 0;
  readonly memoriesSelected: 0;
  readonly memoryCharactersRead: 0;
  readonly memoryCharactersSelected: 0;
  readonly transcriptBytesRead: number;
  readonly truncatedTranscripts: number;
  readonly userCharactersSelected: number;
}

export interface TodayAgentSourceSnapshot {
  readonly providers: readonly TodayAgentProviderStatus[];
  readonly conversations: readonly TodayAgentConversation[];
  /** Agents' memories are never read. */
  readonly memories: readonly never[];
  /** Absent without the member's consent. */
  readonly coverage?: TodayAgentSourceCoverage;
}
