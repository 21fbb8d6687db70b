import type { ApprovalStep } from "../executions/approvalCard.ts";
import type { ActionCard } from "../toolCalls/actionCard.ts";
import type { WorkbenchAgentActor, WorkbenchToolCall } from "./history.ts";
import type { WorkbenchRunMode } from "./sessions.ts";

export const workbenchCommandSources = ["builtin", "custom", "personal-skill", "quick", "skill"] as const;
export const workbenchSkillLayers = ["builtin", "personal", "workspace"] as const;

/** A slash command that people can begin a message with. */
export interface AvailableCommand {
  readonly name: string;
  readonly description: string;
  readonly source: (typeof workbenchCommandSources)[number];
  readonly inputHint?: string;
  readonly skillLayer?: (typeof workbenchSkillLayers)[number];
  /** What the command stands for, where that isn't its name. */
  readonly invocation?: string;
}

/**
 * Whether the agent runtime can run. A ready detection is also the permission to start it, for one
 * operation and as the very object that `detect` gave.
 */
export type AgenticCliDetection = ReadyAgenticCli | MissingAgenticCli;

export interface ReadyAgenticCli {
  readonly kind: "ready";
  readonly executable: string;
  readonly version: string;
  readonly trust: "bundled" | "approved";
}

export interface MissingAgenticCli {
  /** There and not to be started, or not there. */
  readonly kind: "unverified" | "missing" | "version-mismatch";
  readonly reason?: "timeout";
  readonly message: string;
}

/** What the agent runtime can run. */
export interface RuntimeCapabilities {
  readonly supportedRunModes: readonly WorkbenchRunMode[];
  readonly graph?: { readonly maxParallelNodes: number; readonly maxNodes: number };
  readonly goalRuntime?: {
    readonly version: number;
    readonly persisted: boolean;
    readonly automaticContinuation: boolean;
    readonly tokenBudget: boolean;
  };
}

export const workbenchPermissionKinds = [
  "allow_once",
  "allow_always",
  "reject_once",
  "reject_always",
] as const;

export interface WorkbenchPermissionOption {
  readonly id: string;
  readonly name: string;
  readonly kind: (typeof workbenchPermissionKinds)[number];
}

/** The tool call as an agent's session knows it. */
export type AcpToolCall = Omit<WorkbenchToolCall, "clarificationChannel" | "decision">;

/** An agent asks whether it may go on with a tool call. */
export interface AgentPermissionRequest {
  readonly requestId: string;
  readonly actor?: WorkbenchAgentActor;
  readonly toolCall: AcpToolCall;
  /** What the host asks about. The card of an agent's request is made from its call. */
  readonly card?: ActionCard;
  /** The step of a formal run that waits for approval. */
  readonly step?: ApprovalStep;
  /** Never one that allows for good: people are asked each time. */
  readonly options: readonly WorkbenchPermissionOption[];
  /** Milliseconds since the epoch. */
  readonly requestedAt: number;
}

export interface WorkbenchPermissionRequest extends AgentPermissionRequest {
  readonly sessionId: string;
}
