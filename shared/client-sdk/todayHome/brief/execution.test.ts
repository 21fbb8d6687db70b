import { expect, test, vi } from "vitest";
import { createTodayBriefExecutionClient } from "./execution.ts";

/** A record in the control plane, and a model that writes until the test ends its answer. */
async function openExecution() {
  let status = "running";
  let renewals = 0;
  // Hands the stream's controller out to the test, which decides when the answer ends.
  const writing = Promise.withResolvers<ReadableStreamDefaultController<Uint8Array>>();
  const execution = await createTodayBriefExecutionClient({
    baseUrl: "http://plane.test",
    workspaceId: "w",
    ref: { id: "e", leaseToken: "l" },
    surface: "test",
    bearer: async () => "token",
    async fetch(input, init) {
      const signal = init?.signal;
      if (new Request(input).url.endsWith("/model")) {
        const start = (controller: ReadableStreamDefaultController<Uint8Array>) => {
          // A real fetch breaks off its body on abort. This stream has to do so itself, or the
          // second reading would never settle.
          signal?.addEventListener("abort", () => controller.error(signal.reason));
          writing.resolve(controller);
        };
        return new Response(new ReadableStream({ start }));
      }
      if (init?.method === "POST") renewals += 1;
      return Response.json({ id: "e", status, attempts: 1, checkpoints: {} });
    },
  });
  return {
    execution,
    writing: writing.promise,
    renewals: () => renewals,
    stop: () => void (status = "cancelled"),
  };
}

test("the lease is kept while a model writes, and stopping the brief ends its answer", async () => {
  vi.useFakeTimers();
  try {
    const first = await openExecution();
    const answer = await first.execution.fetch("http://plane.test/model");
    // Renewals are due every 5000 ms, so a minute has room for 12 and the bound of 2 leaves slack.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(first.renewals()).toBeGreaterThan(2);
    (await first.writing).close();
    // The renewal timer is cleared when the closed stream has been flushed, so the answer is read
    // to its end before counting.
    await answer.text();
    const { renewals } = first;
    const count = renewals();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(renewals()).toBe(count);

    const second = await openExecution();
    const reading = (await second.execution.fetch("http://plane.test/model")).text();
    // Attached before the clock moves, so that the rejection already has a handler when it comes.
    const failed = expect(reading).rejects.toMatchObject({ name: "AbortError" });
    second.stop();
    // The next renewal learns of the cancelled status and aborts the execution.
    await vi.advanceTimersByTimeAsync(60_000);
    await failed;
    expect(second.execution.signal.aborted).toBe(true);
  } finally {
    vi.useRealTimers();
  }
});
