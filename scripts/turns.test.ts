/*
 * Tests the mark file by which processes take turns: it exists just while the work runs, a living
 * owner is waited for as long as it beats, and a dead or reused process number delays nobody.
 */
import { existsSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../src/host/testing/temporaryFolder.ts";
import { inTurn } from "./turns.mjs";

const HOUR_MS = 60 * 60_000;

test("a start waits for one that works, however long it takes, and not for a killed one's number", async () => {
  const mark = path.join(await temporaryFolder(), "builds", ".preparing");
  let inside = "";
  await inTurn(mark, () => void (inside = String(existsSync(mark))));
  expect([inside, existsSync(mark)]).toEqual(["true", false]);

  vi.useFakeTimers();
  // Another program's, which lives on.
  writeFileSync(mark, String(process.ppid));
  const beat = setInterval(() => utimesSync(mark, Date.now() / 1000, Date.now() / 1000), 1000);
  const work = vi.fn<() => void>();
  const turn = inTurn(mark, work);
  // An hour holds 18,000 polls of 200 ms, far more than the 300 silent ones allowed, but the beat
  // changes the file's time each second and so restarts that count.
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(work).not.toHaveBeenCalled();

  // The parent process still lives, so it is the unchanged time of the file that ends the wait.
  clearInterval(beat);
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  await turn;
  expect(work).toHaveBeenCalledOnce();
});

test.each([
  ["the same number", process.pid],
  ["no process", 2 ** 30],
])("a mark with %s delays nobody", async (_, owner) => {
  const mark = path.join(await temporaryFolder(), ".preparing");
  writeFileSync(mark, String(owner));
  vi.useFakeTimers();
  const turn = inTurn(mark, () => undefined);
  await vi.advanceTimersByTimeAsync(1000);
  await turn;
});
