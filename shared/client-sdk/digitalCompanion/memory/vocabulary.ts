/** The words in which facts are described. They stand apart from the schemas, which pages need not load. */

export const companionMemoryKinds = ["preference", "goal", "context"] as const;
export type CompanionMemoryKind = (typeof companionMemoryKinds)[number];

export const companionMemoryStatuses = ["active", "superseded", "expired"] as const;

/** An account's facts are known in each of its workspaces. */
export const companionMemoryScopes = ["account", "workspace"] as const;

/** The user asked for it, a model concluded it, or the user wrote it down. */
export const companionMemorySources = ["explicit", "model", "user-edited"] as const;

export const companionMemoryReasonCodes = [
  "STABLE_PREFERENCE",
  "LONG_TERM_GOAL",
  "REUSABLE_CONTEXT",
  "PROJECT_DECISION",
  "EXPLICIT_REQUEST",
] as const;
export type CompanionMemoryReasonCode = (typeof companionMemoryReasonCodes)[number];

/** An ongoing concern of the member, which a fact may track until it is closed. */
export interface CompanionMatterLifecycle {
  readonly state: "open" | "closed";
  readonly updatedAt?: string;
  /** Learning leaves alone what the user has set by hand. */
  readonly userControlled?: true;
  readonly forgotten?: true;
}

export interface CompanionMatter {
  readonly matterRef?: string;
  readonly lifecycle?: CompanionMatterLifecycle;
}
