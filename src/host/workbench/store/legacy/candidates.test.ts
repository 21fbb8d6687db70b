/*
 * Checks how copies of a conversation are ranked and how file names are told apart, without
 * touching a disk.
 */
import { expect, test } from "vitest";
import {
  isCanonicalWorkbenchSessionFilename,
  isWorkbenchPendingSessionSnapshot,
  latestWorkbenchSession,
} from "./candidates.ts";

test("the newest copy of a conversation is the last that was changed, then written, then the longest", () => {
  const copy = (updatedAt: number, modifiedAt: number, length = 0) => ({
    session: { updatedAt, history: Array(length).fill(undefined) },
    modifiedAt,
  });
  const [old, written, longest] = [copy(1, 9, 9), copy(2, 1, 9), copy(2, 2, 2)];
  // Change time 1 loses despite its 9 and 9; write time 2 then beats 1 despite nine entries; two
  // entries beat one.
  expect(latestWorkbenchSession([undefined, old, written, longest, copy(2, 2, 1)])).toBe(longest);
  // In a full tie the first stays, which toBe proves by identity.
  expect(latestWorkbenchSession([longest, copy(2, 2, 2)])).toBe(longest);
  expect(latestWorkbenchSession([undefined])).toBeUndefined();
});

test("a record that waits for its place is not taken for one that has it", () => {
  const pending = `a%3Ab.json.1700000000000.${crypto.randomUUID()}.pending.json`;
  expect([pending, "a.JSON", "a.json.tmp"].map(isWorkbenchPendingSessionSnapshot)).toEqual([
    true,
    false,
    false,
  ]);
  // The pending name ends in .json too, so the ending alone cannot decide.
  expect([pending, "a.JSON", "a.json.tmp"].map(isCanonicalWorkbenchSessionFilename)).toEqual([
    false,
    true,
    false,
  ]);
});
