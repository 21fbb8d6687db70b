export type UsageTokenField =
  | "inputTokens"
  | "outputTokens"
  | "cacheReadTokens"
  | "cacheWriteTokens"
  | "totalTokens";

interface Completeness {
  /** Tokens without a price. */
  readonly unpricedTokens: number;
  /** Whether the cost covers all usage. */
  readonly costComplete: boolean;
  /** Counts that the control plane did not determine. */
  readonly unknownFields: readonly UsageTokenField[];
}

interface TokenParts {
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadTokens: number;
  readonly cacheWriteTokens: number;
  readonly cost: number;
  /** Negative when the cache has cost more than it saved. */
  readonly cacheSavings: number;
}

export interface WorkspaceUsageDay extends TokenParts, Completeness {
  readonly date: string;
  readonly tokens: number;
  readonly elapsedMillis: number;
}

export interface WorkspaceUsageModel extends TokenParts, Completeness {
  readonly provider: string;
  readonly model: string;
  readonly tokens: number;
  readonly pricingStatus: "PRICED" | "FREE" | "PARTIAL" | "UNPRICED";
}

/** A worker, runtime or project. */
export interface WorkspaceUsageDimension extends Completeness {
  readonly id: string;
  readonly tokens: number;
  readonly elapsedMillis: number;
  readonly cost: number;
}

/** What a workspace used in the days from `from` to the one before `to`. */
export interface WorkspaceUsage extends TokenParts, Completeness {
  readonly zone: string;
  readonly from: string;
  readonly to: string;
  readonly totalTokens: number;
  readonly elapsedMillis: number;
  readonly currency: string;
  readonly daily: readonly WorkspaceUsageDay[];
  readonly byWorker: readonly WorkspaceUsageDimension[];
  readonly byRuntime: readonly WorkspaceUsageDimension[];
  readonly byProject: readonly WorkspaceUsageDimension[];
  readonly byModel: readonly WorkspaceUsageModel[];
}
