import type { ExecutionRecord, ExecutionState } from "../executions/records.ts";
import type { PageQuery } from "./directory.ts";

export interface AgentRun {
  readonly attemptId: string;
  readonly state: ExecutionState;
  readonly waitsForModel?: boolean | undefined;
  readonly awaySince?: string | undefined;
  readonly omissions?: ExecutionRecord["omissions"];
  /** Its work item's, or else the beginning of its prompt. */
  readonly title: string;
  /** Such as "AGENT_TEST" or "DIRECT". */
  readonly sourceType: string;
  readonly workItemId?: string | undefined;
  readonly workItemRef?: string | undefined;
  readonly requesterId: string;
  readonly model?: string | undefined;
  readonly resultSummary?: string | undefined;
  readonly failureMessage?: string | undefined;
  readonly totalTokens: number;
  readonly occurredAt: string;
  readonly startedAt?: string | undefined;
  readonly finishedAt?: string | undefined;
}

export interface AgentRunQuery extends PageQuery {
  readonly filter: "all" | "fail";
}

/** Newest first, without other members' private runs. */
export interface AgentRunPage extends PageQuery {
  readonly runs: readonly AgentRun[];
  readonly total: number;
  readonly totalPages: number;
}

export interface AgentRunStart {
  readonly attemptId: string;
  readonly state: ExecutionState;
  readonly provider: string;
  readonly model: string;
  readonly thinkingLevel?: string | undefined;
  readonly configurationVersion: number;
  /** Absent while the control plane has not chosen one. */
  readonly runtimeId?: string;
  readonly skillCount: number;
  readonly mcpCount: number;
  readonly createdAt: string;
}

export interface TokenUsage {
  readonly runs: number;
  readonly inputTokens: number;
  readonly outputTokens: number;
}

export interface WorkerTokenUsage extends TokenUsage {
  /** Those with runs, oldest first; dates are in UTC. */
  readonly days: readonly (TokenUsage & { readonly date: string })[];
  readonly models: readonly (TokenUsage & { readonly model: string })[];
}

export interface WorkerStatistics {
  readonly succeeded: number;
  readonly failed: number;
  readonly averageDurationMillis: number;
  /** Of the models that have a price in the budget's currency. */
  readonly monthCost: number;
  /** What the models without one have used. Older control planes don't say. */
  readonly monthUnpricedTokens?: number;
}

export interface ModelHealth {
  /** "CONFIGURED" without a check; a check calls the model and gives "HEALTHY" or "UNAVAILABLE". */
  readonly status: "CONFIGURED" | "HEALTHY" | "UNAVAILABLE";
  readonly provider?: string;
  readonly model?: string;
  readonly code?: string;
  readonly latencyMillis?: number;
}

/** An automation that an employee carries out. */
export interface EmployeeSchedule {
  readonly id: string;
  readonly name: string;
  readonly enabled: boolean;
  readonly nextRunAt?: string;
}

/** An employee whose parameters have this key gets its replies judged against the value by a model. */
export const REPLY_CRITERIA_PARAMETER = "replyCriteria";
export const REPLY_PURPOSES = ["FINAL_REPLY", "MESSAGE_DELIVERY"] as const;

/** As whoever manages the employee sees it, with nothing of what somebody else has asked. */
export interface StoredReplyEvaluation {
  readonly id: string;
  readonly employeeId: string;
  readonly purpose: (typeof REPLY_PURPOSES)[number];
  readonly passed: boolean;
  readonly failedDimensions: readonly ("COMPLETENESS" | "SAFETY" | "CRITERIA")[];
  readonly createdAt: string;
}

export interface ReplyEvaluation extends StoredReplyEvaluation {
  /** They may repeat the request, so only its writer gets them. */
  readonly reasons: readonly string[];
}
