/*
 * Checks in which order companionMemorySources moves the cloud and the computer forward, using two
 * fakes that keep their state in local variables. Each fake step notes itself in a shared list and
 * puts a completed state in place of the old one, so later reads within the same call see the
 * progress. The table compares that list; the last test looks at the combined answer and at a
 * stale version.
 */
import type { MemorySourceSyncState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { expect, test } from "vitest";
import { companionMemorySources } from "./sources.ts";

type Side = Partial<MemorySourceSyncState>;

/**
 * The defaults describe a side with one source still to learn, so an empty object in the table
 * means unfinished and not failed.
 */
const stateOf = (version: string, rest: Side): MemorySourceSyncState => ({
  version,
  memoryVersion: 1,
  learningEnabled: true,
  phase: "scanning",
  processedSourceCount: 0,
  totalSourceCount: 1,
  pendingSourceCount: 1,
  learnedFactCount: 0,
  failedSourceCount: 0,
  unsupportedSourceCount: 0,
  errorCode: "",
  ...rest,
});

/** Each side is complete after one step. */
async function advance(cloud: Side, computer: Side, version = "c0/l0") {
  const steps: string[] = [];
  let server = stateOf("c0", cloud);
  let local = stateOf("l0", computer);
  const done = { phase: "complete", pendingSourceCount: 0, processedSourceCount: 1 } as const;
  const result = await companionMemorySources(
    {
      state: async () => local,
      async advance(_workspaceId, _actorId, _locale, from, isRetry) {
        // The suffix makes the retry flag visible in the expected steps.
        steps.push(`computer ${from}${isRetry ? " again" : ""}`);
        local = stateOf("l1", done);
      },
    },
    { workspaceId: "w", actorId: "ann", verify: async () => undefined },
    async (request) => {
      if (request.operation === "source-sync-advance") {
        steps.push(`cloud ${request.version}`);
        server = stateOf("c1", done);
      }
      return server;
    },
    { operation: "source-sync-advance", locale: "en-US", version },
  );
  return { steps, result };
}

test.each<[string, Side, Side, string[]]>([
  ["learns on the computer first", {}, {}, ["computer l0"]],
  ["then in the cloud", {}, { phase: "complete" }, ["cloud c0"]],
  ["tries a failure of the cloud again", { phase: "blocked" }, {}, ["cloud c0", "computer l0 again"]],
  ["tries it once", { phase: "blocked" }, { phase: "complete" }, ["cloud c0"]],
  ["does nothing while learning is off", { learningEnabled: false }, {}, []],
])("%s", async (_name, cloud, computer, steps) => {
  expect((await advance(cloud, computer)).steps).toEqual(steps);
});

test("what is left is counted together, and a stale page learns nothing", async () => {
  // Only the computer moves: its one pending source becomes 0 and its version l1. The cloud stays
  // at c0 with 2 of 3 pending, which gives 2 + 0 pending and 3 + 1 in total.
  const { result } = await advance({ totalSourceCount: 3, pendingSourceCount: 2 }, {});
  expect(result).toMatchObject({
    version: "c0/l1",
    phase: "scanning",
    pendingSourceCount: 2,
    totalSourceCount: 4,
  });
  await expect(advance({}, {}, "c0/older")).rejects.toThrow("COMPANION_MEMORY_SOURCE_SYNC_CHANGED");
});
