import { setTimeout } from "node:timers/promises";
import type { OrchestrationWorkspacePolicy } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import {
  NodeFailure,
  type CallComponent,
  type NodeContext,
  type NodeResult,
  type ShowProgress,
} from "./component.ts";

/** Failures that may pass by themselves. */
const PASSING = [
  "ORCHESTRATION_ADDRESS_UNREACHABLE",
  "ORCHESTRATION_DATABASE_UNREACHABLE",
  "ORCHESTRATION_NODE_TIMED_OUT",
  "ORCHESTRATION_SEARCH_FAILED",
];

const mayPass = (failure: unknown) =>
  failure instanceof NodeFailure &&
  (PASSING.includes(failure.message) || /^HTTP (?:429|5\d\d)$/.test(failure.details));

/** Where a node's own settings say nothing of time and retries, the workspace's policy holds. */
export async function callWithinLimits(
  context: NodeContext,
  component: CallComponent,
  signal: AbortSignal,
  { defaultTimeoutSeconds, defaultRetryCount }: OrchestrationWorkspacePolicy,
  show: ShowProgress,
): Promise<NodeResult> {
  const { config } = context;
  const hasOwnLimit = Number(config["timeoutSeconds"]) > 0;
  // What changes something outside may have done so before it failed.
  const retries = config["retryCount"] !== undefined || component.acts?.(context) ? 0 : defaultRetryCount;
  for (let attempt = 0; ; attempt += 1) {
    const limit = hasOwnLimit ? undefined : AbortSignal.timeout(defaultTimeoutSeconds * 1000);
    try {
      return await component.run(context, limit ? AbortSignal.any([signal, limit]) : signal, show);
    } catch (thrown) {
      signal.throwIfAborted();
      const failure = limit?.aborted ? new NodeFailure("ORCHESTRATION_NODE_TIMED_OUT") : thrown;
      if (attempt >= retries || !mayPass(failure)) throw failure;
    }
    await setTimeout(Math.min(30_000, 1000 * 2 ** attempt), undefined, { signal });
  }
}
