import type { WorkspaceModelProvider } from "../modelProviders/chatProviders.ts";

export const workbenchReasoningEfforts = [
  "none",
  "minimal",
  "low",
  "medium",
  "high",
  "xhigh",
  "max",
] as const;
export type WorkbenchReasoningEffort = (typeof workbenchReasoningEfforts)[number];

export interface WorkbenchModelSelection {
  readonly provider: WorkspaceModelProvider;
  readonly model: string;
}

/** Where the used tokens went; the five add up to `usedTokens`. */
export interface WorkbenchContextBreakdown {
  readonly systemPromptTokens: number;
  readonly toolsAndAgentsTokens: number;
  readonly conversationTokens: number;
  readonly connectorsAndMcpTokens: number;
  readonly skillsTokens: number;
}

/** How full a model's context window is. */
export interface WorkbenchContextUsage {
  readonly model?: WorkbenchModelSelection;
  /** Milliseconds since the epoch. */
  readonly observedAt?: number;
  readonly usedTokens: number;
  readonly limitTokens: number;
  readonly remainingTokens: number;
  readonly usedPercent: number;
  readonly remainingPercent: number;
  readonly breakdown?: WorkbenchContextBreakdown;
  readonly breakdownEstimated?: boolean;
  readonly autoCompactTokenLimit?: number;
  readonly autoCompactEnabled?: boolean;
  readonly autoCompactThresholdPercent?: number;
  readonly estimationScale?: number;
  readonly estimated: boolean;
}
