import { createOperationClient } from "../../controlPlane/client.ts";
import {
  todayBriefExecutionOperations,
  withBriefProgress,
  type TodayBriefExecutionCommand,
  type TodayBriefExecutionState,
} from "../../controlPlane/operations/todayBriefExecutions.ts";
import { failureChain, failureField } from "../../errors/failures.ts";
import { parseJson, valueAt } from "../../validation/values.ts";
import { classifyTodayBriefFailure, type TodayBriefFailure } from "../briefFailure.ts";
import type { TodayBriefExecutionRef } from "./executionRef.ts";

export type { TodayBriefExecutionRef } from "./executionRef.ts";

/** The run of one edition, which the control plane records: whoever continues it pays for no finished stage again. */
export interface TodayBriefExecution {
  readonly ref: TodayBriefExecutionRef;
  /** As of the last update. */
  readonly state: TodayBriefExecutionState;
  /** Records the command. Fails with TODAY_BRIEF_LEASE_LOST once another desktop composes the edition. */
  readonly update: (command: TodayBriefExecutionCommand) => Promise<TodayBriefExecutionState>;
}

export interface TodayBriefExecutionClient extends TodayBriefExecution {
  /** For every request under the execution: keeps the lease while it runs, and ends it with the execution. */
  readonly fetch: typeof fetch;
  /** Aborted when the member stops the brief or the lease is lost. */
  readonly signal: AbortSignal;
}

export interface TodayBriefExecutionOptions {
  readonly baseUrl: string;
  readonly workspaceId: string;
  readonly ref: TodayBriefExecutionRef;
  readonly surface: string;
  readonly fetch?: typeof fetch | undefined;
  /** Called for each request, since a brief may outlast a token. */
  readonly bearer: () => Promise<string>;
}

const RENEW_MS = 5000;

const isLeaseLost = (failure: unknown) =>
  failureChain(failure).some((each) => failureField(each, "code") === "TODAY_BRIEF_LEASE_LOST");

export async function createTodayBriefExecutionClient({
  baseUrl,
  workspaceId,
  ref,
  surface,
  bearer,
  fetch: send = globalThis.fetch,
}: TodayBriefExecutionOptions): Promise<TodayBriefExecutionClient> {
  const api = createOperationClient(todayBriefExecutionOperations, { baseUrl, surface, fetch: send });
  const ended = new AbortController();
  let state = await api.getTodayBriefExecutionV1(workspaceId, ref.id, ref.leaseToken, await bearer());

  async function update(command: TodayBriefExecutionCommand): Promise<TodayBriefExecutionState> {
    ended.signal.throwIfAborted();
    try {
      const progress = await api.updateTodayBriefExecutionV1(
        workspaceId,
        ref.id,
        ref.leaseToken,
        command,
        await bearer(),
      );
      state = withBriefProgress(state, command, progress);
    } catch (failure) {
      if (isLeaseLost(failure)) ended.abort(failure);
      throw failure;
    }
    if (state.status !== "running" && command.action !== "finish") {
      const isStopped = state.status === "cancelled";
      ended.abort(
        isStopped
          ? new DOMException("The brief was stopped.", "AbortError")
          : new Error("TODAY_BRIEF_LEASE_LOST"),
      );
      ended.signal.throwIfAborted();
    }
    return state;
  }

  return {
    ref,
    get state() {
      return state;
    },
    update,
    signal: ended.signal,
    async fetch(input, init) {
      // A model may think and write for minutes. A lost connection is no reason to give its answer up.
      const renewal = setInterval(() => void update({ action: "renew" }).catch(() => {}), RENEW_MS);
      const stop = () => clearInterval(renewal);
      ended.signal.addEventListener("abort", stop, { once: true });
      try {
        const signal = init?.signal ? AbortSignal.any([init.signal, ended.signal]) : ended.signal;
        const response = await send(input, { ...init, signal });
        if (!response.body) stop();
        const end = { flush: stop, cancel: stop };
        return new Response(response.body?.pipeThrough(new TransformStream(end)) ?? null, response);
      } catch (failure) {
        stop();
        throw failure;
      }
    },
  };
}

/** The failure that a response reports, whether the control plane or a model's provider has refused. */
export async function readTodayBriefHttpFailure(response: Response): Promise<TodayBriefFailure> {
  const body = parseJson(await response.text().catch(() => ""));
  const code = valueAt(body, "error", "code") ?? valueAt(body, "code");
  const seconds = Number(response.headers.get("retry-after") ?? NaN);
  return classifyTodayBriefFailure({
    code: typeof code === "string" ? code : `CONTROL_PLANE_HTTP_${response.status}`,
    status: response.status,
    details: valueAt(body, "details"),
    ...(Number.isFinite(seconds) && { retryAfterMs: seconds * 1000 }),
  });
}

/** Puts a failure on the execution's record and returns it as recorded. */
export async function recordTodayBriefFailure(
  execution: TodayBriefExecution,
  failure: unknown,
  defaultStage?: string,
): Promise<TodayBriefFailure> {
  const classified = classifyTodayBriefFailure(failure, defaultStage);
  const { code, stage, details } = classified;
  await execution.update({ action: "failure", stage, failure: { code, details: { ...details } } });
  return classified;
}
