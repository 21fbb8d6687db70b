/*
 * Covers both ways out when a host won't stop, and the case where the caller gives up first.
 */
import { expect, test } from "vitest";
import { prepareDesktopHostForUpdate } from "./hostDrain.ts";

const never = () => new Promise<never>(() => undefined);
const state = (each: "stopped" | "running") => async () => ({ state: each });

// Each row holds the stop call, whether the installer may clean up, and the result: a boolean is
// returned, a text is the error thrown. The `never` rows end through the 50 ms deadline.
test.each([
  [state("stopped"), false, true],
  [state("running"), false, "UPDATE_HOST_DRAIN_FAILED"],
  [state("running"), true, false],
  [never, false, "UPDATE_HOST_DRAIN_FAILED"],
  [never, true, false],
])("a host that doesn't stop blocks the installation unless the installer ends it (%#)", async (...row) => {
  const [stop, allowInstallerProcessCleanupFallback, outcome] = row;
  const { signal } = new AbortController();
  const options = { allowInstallerProcessCleanupFallback, signal, timeoutMs: 50 };
  const drained = prepareDesktopHostForUpdate(stop, options);
  if (typeof outcome === "string") await expect(drained).rejects.toThrow(outcome);
  else expect(await drained).toBe(outcome);
});

test("a preparation that is called off is no failure of the host", async () => {
  const controller = new AbortController();
  const options = { allowInstallerProcessCleanupFallback: true, signal: controller.signal };
  const drained = prepareDesktopHostForUpdate(never, options);
  // This abort comes before the deadline helper's zero-delay timer, so `stop` isn't called, and
  // even the allowed fallback can't turn it into false.
  controller.abort(new Error("UPDATE_PREPARATION_TIMEOUT"));
  await expect(drained).rejects.toThrow("UPDATE_PREPARATION_TIMEOUT");
});
