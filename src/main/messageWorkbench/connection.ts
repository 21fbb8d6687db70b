import { setTimeout as sleep } from "node:timers/promises";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isRetryableWorkspaceSessionStartup } from "../agentRuntime/startupFailures.ts";

const FIRST_PAUSE_MS = 1000;
const MAX_PAUSE_MS = 60_000;
/** Of starting the agent runtime; a minute in all. */
const MAX_STARTS = 7;
/** The message is in the conversation, and would get there twice. */
const BEGUN = /^WORKBENCH_(?:LAUNCH_FAILED|MODEL_CONFIGURATION_REQUIRED|CONTEXT_RECOVERY_REQUIRED)\b/;

export type IsAwaited = () => boolean | Promise<boolean>;

async function repeat<Result>(
  action: () => Promise<Result>,
  isAwaited: IsAwaited,
  mayPass: (failure: unknown, attempt: number) => boolean,
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await action();
    } catch (failure) {
      if (!mayPass(failure, attempt) || !(await isAwaited())) throw failure;
      const pause = Math.min(FIRST_PAUSE_MS * 2 ** (attempt - 1), MAX_PAUSE_MS);
      await sleep(pause, undefined, { ref: false });
    }
  }
}

/** Without a connection it tries again until there is one, as long as somebody waits for it. */
export const onceConnected = <Result>(action: () => Promise<Result>, isAwaited: IsAwaited): Promise<Result> =>
  repeat(action, isAwaited, isNetworkConnectionFailure);

/** Begins a turn. Right after a start, neither the connection nor the agent runtime may be there yet. */
export const onceRuntimeStarts = <Result>(
  action: () => Promise<Result>,
  isAwaited: IsAwaited,
): Promise<Result> =>
  repeat(action, isAwaited, (failure, attempt) => {
    if (BEGUN.test(failureText(failure))) return false;
    const isStarting = attempt < MAX_STARTS && isRetryableWorkspaceSessionStartup(failure);
    return isStarting || isNetworkConnectionFailure(failure);
  });
