import type { WorkbenchApprovalPolicy } from "../workbench/sessions.ts";
import { canonicalText } from "./canonical.ts";

/** The body of `POST /v2/tenants/{tenantId}/executions`, without its origin assertion. */
export interface DirectExecutionBody {
  readonly workerId: string;
  readonly idempotencyKey: string;
  readonly request: {
    readonly workItemId: string | null;
    readonly priority: number;
    readonly requiredCapabilities: readonly string[];
    readonly repository: string;
    readonly workingDirectory: string;
    /** An ISO 8601 duration in seconds, like `queueTimeout`. */
    readonly timeout: string;
    readonly knowledge: readonly { readonly skillId: string; readonly version: number }[];
    readonly taskBrief: string;
    readonly queueTimeout: string;
  };
  readonly agentInvocation?: {
    readonly prompt: string;
    /** What the member has typed of the prompt. Older control planes don't know it, so no digest covers it. */
    readonly userText: string;
    /** Whether others than its member read the answer, or an outside service gets it. No digest covers this either. */
    readonly isReadByOthers?: boolean | undefined;
    /** The workbench conversation that it belongs to, if any, and is deleted with. No digest covers this either. */
    readonly conversationId?: string | undefined;
    /** Of the conversation that it belongs to, if any. No digest covers this either. */
    readonly approvalPolicy?: WorkbenchApprovalPolicy | undefined;
    readonly expectedWorkerVersion: number;
    readonly attachmentIds: readonly string[];
    readonly agentTestRun: boolean;
    readonly modelSelection: { readonly provider: string; readonly model: string };
  };
}

export function durationIso(milliseconds: number): string {
  const seconds = milliseconds / 1000;
  return `PT${Number.isInteger(seconds) ? seconds : seconds.toFixed(3)}S`;
}

/** The reverse of `durationIso`; NaN for any other form. */
export const durationMs = (duration: string): number =>
  Math.round(Number(/^PT(\d+(?:\.\d{1,3})?)S$/.exec(duration)?.[1]) * 1000);

/** Its SHA-256 is the intent digest of a direct execution. */
export function directExecutionIntentText({
  workerId,
  request,
  agentInvocation,
}: DirectExecutionBody): string {
  if (agentInvocation) {
    const { prompt, expectedWorkerVersion, attachmentIds, agentTestRun, modelSelection } = agentInvocation;
    return canonicalText([
      "v2-agent-intent",
      workerId,
      prompt,
      expectedWorkerVersion,
      attachmentIds,
      agentTestRun,
      modelSelection.provider,
      modelSelection.model,
    ]);
  }
  return canonicalText([
    "v2-direct-intent",
    workerId,
    request.workItemId,
    request.priority,
    request.requiredCapabilities,
    request.repository,
    request.workingDirectory,
    durationMs(request.timeout),
    request.knowledge.map(({ skillId, version }) => `${skillId}:${version}`),
    request.taskBrief,
    durationMs(request.queueTimeout),
  ]);
}
