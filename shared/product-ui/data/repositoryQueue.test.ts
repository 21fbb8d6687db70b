/*
 * Fills the queue of one function with promises that the test settles by hand, so it can see which
 * calls have started from the keys of `results`.
 */
import { expect, test, vi } from "vitest";
import { enqueueRepositoryQuery } from "./repositoryQueue.ts";

test("eight queries of a function run at once; aborts free no slot, and waiting ones never start", async () => {
  const results = new Map<string, PromiseWithResolvers<string>>();
  const run = (id: string) => {
    if (id === "throws") throw new Error("BROKEN");
    results.set(id, Promise.withResolvers());
    return results.get(id)!.promise;
  };
  const abort = new AbortController();
  const started = enqueueRepositoryQuery(run, "0", {}, abort.signal);
  for (const id of "1234567") void enqueueRepositoryQuery(run, id, {});
  const waiting = enqueueRepositoryQuery(run, "aborted", {}, abort.signal);
  // Waits as the tenth call. Its synchronous throw must reject its own promise and still let
  // "last" start.
  const throwing = enqueueRepositoryQuery(run, "throws", {}).catch((error: Error) => error.message);
  void enqueueRepositoryQuery(run, "last", {});
  // Another function has its own queue, so this finishes while all eight slots of `run` are taken.
  expect(await enqueueRepositoryQuery(async () => "other", "0", {})).toBe("other");

  abort.abort();
  await Promise.all(
    [started, waiting].map((query) => expect(query).rejects.toMatchObject({ name: "AbortError" })),
  );
  // The abort has rejected "0", but its call is still running, so nothing new has started.
  expect(results.size).toBe(8);
  results.get("0")!.resolve("late");
  expect(await throwing).toBe("BROKEN");
  await vi.waitFor(() => expect([...results.keys()].slice(8)).toEqual(["last"]));
});
