import { setTimeout as delay } from "node:timers/promises";
import { awakeTimeout, sleepCount } from "@corvane/client-sdk/async/sleep.ts";
import {
  isLastingModelFailure,
  isPassingModelFailure,
} from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { OrchestrationWorkspacePolicy } from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { downtime } from "../../executions/services.ts";
import { ProviderFailure } from "../../models/upstream/http.ts";
import { NodeFailure, type CallComponent, type NodeContext, type NodeResult } from "./component.ts";

/** Failures that may pass by themselves. */
const PASSING = [
  "MODEL_ANSWER_INVALID",
  "ORCHESTRATION_ADDRESS_UNREACHABLE",
  "ORCHESTRATION_DATABASE_UNREACHABLE",
  "ORCHESTRATION_NODE_TIMED_OUT",
  "ORCHESTRATION_SEARCH_FAILED",
];
const MAX_DELAY_MS = 30_000;
const MODEL_WAIT_MS = 30 * 60_000;
/** One that is out of reach has failed by then. */
const AT_WORK_MS = 20_000;
/** Once the computer has slept, since the network takes its time to come back. */
const WOKEN_RETRIES = 4;

const mayPass = (failure: unknown) =>
  failure instanceof ProviderFailure
    ? !isLastingModelFailure(failure.message)
    : failure instanceof NodeFailure &&
      (PASSING.includes(failure.message) || /^HTTP (?:429|5\d\d)$/.test(failure.details));

/** The model is busy or out of reach. */
const lacksModel = (failure: unknown) =>
  failure instanceof ProviderFailure && isPassingModelFailure(failure.message);

/**
 * Where a node's own settings say nothing of time and retries, the workspace's policy holds. Waiting for a model
 * counts towards neither.
 */
export async function callWithinLimits(
  context: NodeContext,
  component: CallComponent,
  signal: AbortSignal,
  { defaultTimeoutSeconds, defaultRetryCount }: OrchestrationWorkspacePolicy,
  noteModelWait: (waits: boolean) => void,
): Promise<NodeResult> {
  const { plane, config } = context;
  const hasOwnLimit = Number(config["timeoutSeconds"]) > 0;
  // What changes something outside may have done so before it failed.
  const mayRepeat = !component.acts?.(context);
  let retries = mayRepeat ? Math.min(10, Number(config["retryCount"] ?? defaultRetryCount) || 0) : 0;
  let attempt = 0;
  let waits = false;
  const noteWait = (now: boolean) => {
    if (waits !== now) noteModelWait((waits = now));
  };
  let modelWait: { readonly until: number; attempts: number } | undefined;
  for (;;) {
    const limit = hasOwnLimit ? undefined : awakeTimeout(defaultTimeoutSeconds * 1000);
    const sleeps = sleepCount();
    let failures;
    const answering = modelWait && setTimeout(noteWait, AT_WORK_MS, false);
    try {
      return await component.run(context, limit ? AbortSignal.any([signal, limit]) : signal);
    } catch (thrown) {
      signal.throwIfAborted();
      const failure = limit?.aborted ? new NodeFailure("ORCHESTRATION_NODE_TIMED_OUT") : thrown;
      if (lacksModel(failure)) {
        noteWait(true);
        const now = plane.now() - plane.service(downtime)();
        modelWait ??= { until: now + MODEL_WAIT_MS, attempts: 0 };
        if (now >= modelWait.until) throw failure;
        failures = modelWait.attempts++;
      } else {
        if (mayRepeat && sleepCount() !== sleeps) retries = Math.max(retries, attempt + WOKEN_RETRIES);
        if (attempt >= retries || !mayPass(failure)) throw failure;
        failures = attempt++;
      }
    } finally {
      clearTimeout(answering);
    }
    await delay(Math.min(MAX_DELAY_MS, 1000 * 2 ** failures), undefined, { signal });
  }
}
