/// <reference lib="esnext.temporal" />
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { ModelPricing } from "@corvane/client-sdk/modelProviders/pricing.ts";
import { USAGE_TIME_ZONE } from "@corvane/client-sdk/runtimes/records.ts";
import type { UsageSource } from "@corvane/client-sdk/usage/reportQuery.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import { fragment, type Fragment } from "../storage/fragments.ts";

/** Of all prices. */
export const PRICE_CURRENCY = "USD";

/** Budgets begin anew with the month of the bill. */
export function billedMonth({ now }: Pick<ControlPlane, "now">) {
  const today = Temporal.Instant.fromEpochMilliseconds(now()).toZonedDateTimeISO(USAGE_TIME_ZONE);
  const first = today.with({ day: 1 }).startOfDay();
  return { name: first.toPlainDate().toString().slice(0, 7), startedAt: first.epochMilliseconds };
}

export interface CallTokens {
  /** Without those that the provider had cached. */
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadTokens: number;
  readonly cacheWriteTokens: number;
}

export interface ModelCall {
  readonly provider: string;
  readonly model: string;
  readonly pricing: ModelPricing | undefined;
  readonly source: UsageSource;
  /** What the client says of whom the model works for. */
  readonly usageContext?: unknown;
}

/** The agent or digital employee that a call works for, and the run that the call belongs to. */
export interface WorkerRun {
  readonly workerId: string;
  readonly runId?: string | undefined;
}

export interface RecordedCall extends WorkerRun {
  readonly provider: string;
  readonly model: string;
  readonly startedAt: number;
  readonly endedAt: number;
  /** In US dollars; undefined without a price. */
  readonly cost: number | undefined;
  /** The run is an execution, which counts itself. */
  readonly isExecution: boolean;
}

/**
 * Every call to a model passes here: call it before the request, and what it returns once the tokens are known.
 * Throws if the call is refused, as for an agent without a budget.
 */
export const beginModelCall =
  serviceKey<(caller: WorkspaceCaller, call: ModelCall) => (tokens: CallTokens) => void>("beginModelCall");

/** Provided by the domain that owns agents. Throwing refuses the call. */
export const modelCallWorkers =
  serviceKey<
    (
      caller: WorkspaceCaller,
      usageContext: unknown,
      execution: ExecutionRecord | undefined,
    ) => WorkerRun | undefined
  >("modelCallWorkers");

/** Called in the transaction that records a worker's call. */
export const modelCallObservers =
  serviceKey<(caller: WorkspaceCaller, call: RecordedCall) => void>("modelCallObservers");

/** Called in the transaction that records any call, with its cost in US dollars if the model has a price. */
export const modelCostObservers =
  serviceKey<(caller: WorkspaceCaller, cost: number | undefined) => void>("modelCostObservers");

/** What a worker or a runtime has used, as a table for a FROM clause. Times are in milliseconds. */
export const callsOf = (
  owner: "worker" | "runtime",
  id: string,
  from: number,
  to = Number.MAX_SAFE_INTEGER,
): Fragment => fragment`(SELECT used_at, provider, model, input_tokens, output_tokens, cache_read_tokens,
    cache_write_tokens, unpriced_tokens, elapsed_ms, cost
  FROM usage_subjects JOIN model_calls ON subject_id = usage_subjects.id
  WHERE ${owner === "worker" ? fragment`worker_id` : fragment`runtime_id`} = ${id}
    AND used_at >= ${from} AND used_at < ${to})`;
