/*
 * Checks that simultaneous reads are shared, that an unchanged run keeps its very object, and that
 * a mismatched answer empties the cache. The cache lives in its module and outlasts a test, so
 * each case uses a key of its own.
 */
import { expect, test, vi } from "vitest";
import { readOrchestrationRunDebugSnapshot as load } from "./runReadCache.ts";
import type { OrchestrationRunDebugView } from "./runRecords.ts";

const snapshot = (runId: string, revision?: string) => ({
  kind: "SNAPSHOT" as const,
  revision,
  debug: { runId } as OrchestrationRunDebugView,
});

test("one read serves all who ask meanwhile, and an unchanged run keeps its snapshot", async () => {
  const read = vi.fn(async (_known?: string) => snapshot("r", "1"));
  const [one, other] = await Promise.all([load("a", "r", read), load("a", "r", read)]);
  // Nothing was known yet, so the single call got undefined.
  expect([one === other, read.mock.calls]).toEqual([true, [[undefined]]]);
  const again = vi.fn(async () => ({ kind: "UNCHANGED" as const, runId: "r", revision: "1" }));
  expect(await load("a", "r", again)).toBe(one);
  expect(again).toHaveBeenCalledWith("1");
  // The second load doesn't join the pending one, so two calls join the first: three in all.
  await Promise.all([load("a", "r", read), load("a", "r", read, { sharePending: false })]);
  expect(read).toHaveBeenCalledTimes(3);
});

test.each([
  [
    "an unknown revision",
    { kind: "UNCHANGED" as const, runId: "r", revision: "2" },
    "RUN_TRACE_REVISION_MISMATCH",
  ],
  ["another run", snapshot("s", "2"), "RUN_TRACE_ID_MISMATCH"],
])("after an answer about %s everything is read again", async (key, answer, code) => {
  // `held` is used again at the end, which keeps the snapshot reachable: the undefined below then
  // comes from the dropped entry, not from garbage collection.
  const held = await load(key, "r", async () => snapshot("r", "1"));
  await expect(load(key, "r", async () => answer)).rejects.toThrow(code);
  // A snapshot without a revision isn't stored, so the second load knows none either.
  const read = vi.fn(async () => snapshot("r"));
  await load(key, "r", read);
  await load(key, "r", read);
  expect([held.runId, read.mock.calls]).toEqual(["r", [[undefined], [undefined]]]);
});
