import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";

/** An agent, digital employee or squad that a turn may pass work on to, as it was when the turn began. */
export interface AgentDelegate {
  readonly id: string;
  readonly name: string;
  readonly participantType?: "SQUAD";
  readonly workerKind: "AGENT" | "DIGITAL_EMPLOYEE";
  /** The people who work for a digital employee, or a squad's members. */
  readonly directReports?: readonly AgentDelegate[];
  /** The model of the conversation, for a delegate that has none of its own. */
  readonly modelFallback?: WorkbenchModelSelection;
  /** The worker that does the work, where that is not the delegate itself. */
  readonly executionTargetId?: string;
  readonly skills?: readonly { readonly id: string; readonly version: number }[];
  readonly squadRouting?: object;
  /** These three are the host's and never travel. */
  readonly employeeInvocation?: { readonly rootWorkerId: string; readonly rootVersion: number };
  readonly coordinationModel?: { readonly provider: string; readonly model: string };
  readonly mcpServerIds?: readonly string[];
}
