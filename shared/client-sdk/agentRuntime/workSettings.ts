import type { CommandVariables } from "../agents/commandVariables.ts";
import type { WorkbenchApprovalPolicy } from "../workbench/sessions.ts";

/**
 * What people have set for agents. It holds wherever one works: a turn of the desktop and an execution are put together
 * in two places, and both have to fill all of this.
 */
export interface AgentWorkSettings {
  /** What the workspace wants every agent to know. */
  readonly enterpriseContext: string;
  /** What the requester says of themselves. Empty where others read the answer. */
  readonly aboutMe: string;
  /** How hard the agent thinks; without it, as is set for its model. */
  readonly reasoningEffort: string | undefined;
  readonly approvalPolicy: WorkbenchApprovalPolicy;
  /** References to what its commands read of the requester's computer. */
  readonly commandVariables: CommandVariables;
}

/** The agent's own, which each delegate brings into a turn. */
export type DelegateSettings = Pick<AgentWorkSettings, "reasoningEffort" | "commandVariables">;

/** Who asks, with whatever else a turn tells of these. The approval policy is its conversation's. */
export interface RequesterContext extends Omit<AgentWorkSettings, keyof DelegateSettings | "approvalPolicy"> {
  readonly locale?: string;
  readonly displayName: string;
}
