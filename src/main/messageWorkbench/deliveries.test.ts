/*
 * Drives the delivery queue on a fake clock, marking one message as changed every 50 ms, and
 * counts the attempts to see which pauses hastening ends.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { Deliveries } from "./deliveries.ts";

test("what is refused is sent ever more rarely, whatever changes, and only a connection that is back cuts that short", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sent: number[] = [];
  let failure: Error | undefined = new Error("REFUSED");
  const deliveries = new Deliveries<string>({
    nameOf: (name) => name,
    async deliver() {
      sent.push(Date.now());
      if (failure) throw failure;
    },
    onFailure: async () => true,
    isRefusal: ({ message }) => message === "REFUSED",
    firstRetryMs: 2000,
    report: () => undefined,
  } as ConstructorParameters<typeof Deliveries<string>>[0]);
  /** While the next answer is being written. */
  async function pass(milliseconds: number) {
    for (let at = 0; at < milliseconds; at += 50) {
      deliveries.schedule("m1");
      await vi.advanceTimersByTimeAsync(50);
    }
  }
  await pass(20_000);
  deliveries.hasten("m1");
  await vi.advanceTimersByTimeAsync(200);
  // Attempts fall near 0.1, 2.2, 6.3 and 14.4 s: pauses of 2, 4 and 8 s, each followed by 100 ms
  // of bundling. The 16 s pause now running outlasts the hastening.
  expect(sent).toHaveLength(4);
  failure = new Error("fetch failed");
  await pass(15_000);
  expect(sent).toHaveLength(5);
  failure = undefined;
  // The fifth attempt failed without a refusal, so its pause can be cut.
  deliveries.hasten("m1");
  await vi.advanceTimersByTimeAsync(200);
  expect(sent).toHaveLength(6);
});
