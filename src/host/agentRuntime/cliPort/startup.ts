import { ACP_STARTUP_MAX_ATTEMPTS } from "../../acp/protocol.ts";
import { abortRequested, isAcpStartupTimeout } from "../../acp/runtimeHelpers.ts";

export function refuseWhenStopping(signal: AbortSignal | undefined): void {
  if (abortRequested(signal)) throw new Error("WORKBENCH_SHUTTING_DOWN");
}

async function waitForStartupTurn(turn: Promise<void>, signal: AbortSignal | undefined): Promise<void> {
  if (!signal) return turn;
  refuseWhenStopping(signal);
  const stopped = Promise.withResolvers<void>();
  const stop = () => stopped.resolve();
  signal.addEventListener("abort", stop);
  try {
    await Promise.race([turn, stopped.promise]);
  } finally {
    signal.removeEventListener("abort", stop);
  }
}

/** Lets one start-up run at a time, in the order in which they came. */
export class StartupSlot {
  #startupTail = Promise.resolve();

  async run<Result>(signal: AbortSignal | undefined, operation: () => Promise<Result>): Promise<Result> {
    const previous = this.#startupTail;
    const turn = Promise.withResolvers<void>();
    // Whoever gives up lets nobody past those before them.
    this.#startupTail = previous.then(() => turn.promise);
    try {
      await waitForStartupTurn(previous, signal);
      refuseWhenStopping(signal);
      return await operation();
    } finally {
      turn.resolve();
    }
  }
}

/** A runtime that timed out is retried once; any other failure would recur. */
export async function withAcpStartupRetry<Result>(
  signal: AbortSignal | undefined,
  attempt: () => Promise<Result>,
): Promise<Result> {
  for (let count = 1; ; count += 1) {
    refuseWhenStopping(signal);
    try {
      return await attempt();
    } catch (failure) {
      if (count >= ACP_STARTUP_MAX_ATTEMPTS || !isAcpStartupTimeout(failure)) throw failure;
    }
  }
}
