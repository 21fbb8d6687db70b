/*
 * Feeds a mounted list successive snapshots of its entries and checks what the hook hands to
 * `announce` after each. That function is mocked, so neither its timers nor its memory of ids play
 * a part.
 */
import { act, useState } from "react";
import { expect, test, vi } from "vitest";
import { show } from "../../../../src/renderer/testing/page.tsx";
import { announce } from "./announce.ts";
import { useSaidEntries } from "./useSaidEntries.ts";

vi.mock(import("./announce.ts"), () => ({ announce: vi.fn<typeof announce>() }));

/** An answer that is being written has no text yet, and "me" is the reader. */
type Entry = readonly [id: string, by: string, text?: string];

test("what others add while a list is open is said once, when it is complete", async () => {
  // Replaced by the state setter when List renders, which lets the test change the entries from
  // outside; the list must be shown first.
  let load: (entries: readonly Entry[]) => void = () => undefined;
  function List() {
    const [entries, setEntries] = useState<readonly Entry[]>();
    load = setEntries;
    useSaidEntries(entries, ([id, by, text]) => ({
      id,
      text: by === "me" || text === undefined ? undefined : () => `${by}: ${text}`,
    }));
    return undefined;
  }
  await show(<List />);
  const [first, own, answer]: Entry[] = [
    ["1", "Ben", "Hi"],
    ["2", "me", "Why?"],
    ["3", "Agent"],
  ];
  const done: Entry = ["3", "Agent", "Because."];
  const said: unknown[] = [];
  // In turn: the first load, an own and an unfinished entry, a new one, an earlier entry together
  // with the finished answer, a different list, and four at once, which exceeds the limit of three
  // and becomes a count.
  for (const entries of [
    [first],
    [first, own, answer],
    [first, own, answer, ["4", "Ben", "I see"]],
    [["0", "Ben", "Earlier"], first, own, done, ["4", "Ben", "I see"]],
    [["8", "Ben", "Another list"]],
    [["8", "Ben", "Another list"], ...["5", "6", "7", "9"].map((id) => [id, "Ben", id])],
  ] as Entry[][]) {
    // `act` flushes the effect, so the calls are there to read; `splice(0)` then empties them, so
    // each step sees only its own.
    await act(async () => load(entries));
    said.push(
      vi
        .mocked(announce)
        .mock.calls.splice(0)
        .map(([, text]) => text),
    );
  }
  expect(said).toEqual([[], [], ["Ben: I see"], ["Agent: Because."], [], ["4 new messages"]]);
});
