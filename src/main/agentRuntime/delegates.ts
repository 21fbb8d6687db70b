import type { AgentWorkSettings, DelegateSettings } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { AcpAgentDelegate, DelegateModel } from "@corvane/client-sdk/workbench/delegates.ts";
import type { PromptAttachment, PromptSource } from "./agentSession.ts";

/** A delegate's snapshot with the fields that only the host may know. */
export interface AgentDelegate extends AcpAgentDelegate {
  readonly directReports?: readonly AgentDelegate[];
  /** The digital employee through whose direct reports it was reached. */
  readonly employeeInvocation?: { readonly rootWorkerId: string; readonly rootVersion: number };
  /** Its own resolved model, with which it runs inside the agent runtime. */
  readonly coordinationModel?: DelegateModel;
  readonly mcpServerIds?: readonly string[];
  readonly settings?: DelegateSettings;
  readonly ownerId?: string;
}

export type BoundAgentDelegate = AgentDelegate & DelegateModel & { readonly configurationVersion: number };

export const hasAgentRunBinding = (delegate: AgentDelegate): delegate is BoundAgentDelegate =>
  delegate.provider !== undefined &&
  delegate.model !== undefined &&
  delegate.configurationVersion !== undefined;

/** The squad or supervisor under whose authority the control plane lets the caller reach the delegate. */
export const invocationOf = ({ employeeInvocation, squadRouting }: AgentDelegate) =>
  employeeInvocation ??
  (squadRouting && { squadId: squadRouting.squadId, squadVersion: squadRouting.squadVersion });

/** Sets the fallback on the delegate and on everybody below it. */
export const applyAgentModelFallback = (
  delegate: AgentDelegate,
  modelFallback: DelegateModel | undefined,
): AgentDelegate => ({
  ...delegate,
  ...(modelFallback && { modelFallback }),
  ...(delegate.directReports && {
    directReports: delegate.directReports.map((report) => applyAgentModelFallback(report, modelFallback)),
  }),
});

/** Every delegate with its reports after it, depth first, repeats included. */
export const withDirectReports = (delegates: readonly AgentDelegate[]): AgentDelegate[] =>
  delegates.flatMap((delegate) => [delegate, ...withDirectReports(delegate.directReports ?? [])]);

/** What one poll of a formal run brought. */
export interface AgentRunProgress {
  readonly attemptId: string;
  readonly fencingToken?: number | undefined;
  readonly progressSummary: string;
  readonly messages: readonly ExecutionMessage[];
}

/** What a delegate is to do. */
export interface AgentRunRequest extends Pick<AgentWorkSettings, "approvalPolicy"> {
  readonly prompt: string;
  /** What the user has typed of the message that the turn answers. */
  readonly userText: string;
  /** A room gets the answer. */
  readonly isReadByOthers: boolean;
  readonly attachments?: readonly PromptAttachment[];
  /** Names the message that the turn answers. A turn that is run again finds its work by it. */
  readonly source?: PromptSource | undefined;
}

/** The user's answer to the question on which an attempt waits. */
export interface AgentRunReply {
  readonly attemptId: string;
  readonly humanRequestId: string;
  readonly response: string;
  /** What the user has typed of it. */
  readonly userText: string;
  readonly attachments?: readonly PromptAttachment[];
}

/** With what ran the attempt. */
export interface AgentRunResumption extends AgentRunReply, DelegateModel {
  readonly runtimeId: string;
}
