import { setTimeout as sleep } from "node:timers/promises";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";

const FIRST_PAUSE_MS = 1000;
const MAX_PAUSE_MS = 60_000;

/** Without a connection it tries again until there is one, as long as somebody waits for it. */
export async function onceConnected<Result>(
  action: () => Promise<Result>,
  isAwaited: () => boolean | Promise<boolean>,
): Promise<Result> {
  for (let pause = FIRST_PAUSE_MS; ; pause = Math.min(pause * 2, MAX_PAUSE_MS)) {
    try {
      return await action();
    } catch (failure) {
      if (!isNetworkConnectionFailure(failure) || !(await isAwaited())) throw failure;
      await sleep(pause, undefined, { ref: false });
    }
  }
}
