/*
 * Checks, with fake timers and scripted answers, that runs are read again while they go on and no
 * longer once they have ended or access is denied.
 */
import type { WorkbenchOrchestrations } from "@corvane/product-ui/workbench/orchestrations.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { polledOrchestrations } from "./orchestrations.ts";

test("runs are followed through a lost connection, until they have ended", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const answers: (string | Error)[] = [
    "RUNNING",
    new Error("CONTROL_PLANE_UNREACHABLE"),
    "RUNNING",
    "COMPLETED",
  ];
  const load = vi.fn<() => Promise<unknown>>(async () => {
    const status = answers.shift();
    if (status instanceof Error) throw status;
    return [{ run: { status } }];
  });
  const polled = polledOrchestrations({ load } as unknown as WorkbenchOrchestrations);
  polled.subscribe("session", () => void polled.load("session").catch(() => undefined));
  await polled.load("session");
  await vi.advanceTimersByTimeAsync(60_000);
  // One direct read and three timed ones, at 2, 4 and 6 seconds, use up the four answers.
  // `COMPLETED` sets no timer, so the rest of the minute stays quiet.
  expect(load).toHaveBeenCalledTimes(4);

  load.mockRejectedValue(new Error("ORCHESTRATION_ACCESS_DENIED"));
  await expect(polled.load("session")).rejects.toThrow("DENIED");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(load).toHaveBeenCalledTimes(5);
});
