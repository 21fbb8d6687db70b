import { expect, test } from "vitest";
import type { StructuredHistoryEntry } from "./history.ts";
import type { WorkbenchHistoryPageRequest } from "./historyPages.ts";
import { historyPageFromEntries, navigationFromEntries } from "./historyPaging.ts";

const entry = (sequence: number, isUser: boolean): StructuredHistoryEntry => ({
  sequence,
  at: sequence,
  kind: isUser ? "user-message" : "agent-message",
  text: "字".repeat(200),
});
/** Turns begin at 10, 50 and 90. */
const history = [10, 20, 30, 40, 50, 60, 70, 80, 90, 100].map((at) => entry(at, at % 40 === 10));

test.each<[request: WorkbenchHistoryPageRequest, sequences: number[], before: boolean, after: boolean]>([
  [{}, [10, 20, 30, 40, 50, 60, 70, 80, 90, 100], false, false],
  [{ limit: 2 }, [90, 100], true, false],
  [{ limit: 2, beforeSequence: 40 }, [20, 30], true, true],
  [{ limit: 2, afterSequence: 40 }, [50, 60], true, true],
  [{ limit: 3, aroundSequence: 45 }, [30, 40, 50], true, true],
  [{ beforeSequence: 10 }, [], false, false],
  [{ limit: 2, beforeSequence: 80, completeTurns: true }, [50, 60, 70], true, true],
  [{ limit: 2, aroundSequence: 61, completeTurns: true }, [50, 60, 70, 80], true, true],
  [{ limit: 1, afterSequence: 20, completeTurns: true }, [30, 40], true, true],
])("%j gives %j", (request, sequences, hasMoreBefore, hasMoreAfter) => {
  const { entries, ...page } = historyPageFromEntries(history, request);
  expect(entries.map(({ sequence }) => sequence)).toEqual(sequences);
  expect(page).toEqual({
    hasMoreBefore,
    hasMoreAfter,
    total: 10,
    oldestSequence: sequences[0],
    newestSequence: sequences.at(-1),
  });
});

test.each([
  { limit: 0 },
  { limit: 101 },
  { limit: 2.5 },
  { beforeSequence: 1, afterSequence: 1 },
  { aroundSequence: -1 },
  { beforeSequence: null },
  { includeNavigation: "yes" },
])("the request %j is refused", (request) => {
  expect(() => historyPageFromEntries([], request as object)).toThrow("WORKBENCH_HISTORY_PAGE_INVALID");
});

test("jumps are spread over the whole history, with its ends", () => {
  const { navigation } = historyPageFromEntries(history, { limit: 1, includeNavigation: true });
  const summary = "字".repeat(160);
  expect(navigation).toEqual({
    firstSequence: 10,
    lastSequence: 100,
    turns: [10, 50, 90].map((sequence) => ({ sequence, at: sequence, summary })),
  });
  const messages = Array.from({ length: 45 }, (_, sequence) => entry(sequence, true));
  expect(navigationFromEntries(messages)?.turns.map(({ sequence }) => sequence)).toEqual([
    0, 2, 4, 6, 9, 11, 13, 16, 18, 20, 23, 25, 27, 30, 32, 34, 37, 39, 41, 44,
  ]);
  expect(historyPageFromEntries([], { includeNavigation: true })).not.toHaveProperty("navigation");
});
