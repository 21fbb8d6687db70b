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

/** Those that each prompt tells, with who asks. The others are the session's, or a delegate's own. */
export interface RequesterContext extends Pick<AgentWorkSettings, "enterpriseContext" | "aboutMe"> {
  readonly locale?: string;
  readonly displayName: string;
}
