/*
 * Checks by identity which parts of the old data survive a merge with equal, moved or changed
 * data, and by strict equality that the result still says what the new data says.
 */
import { expect, test } from "vitest";
import { keepEqual } from "./keepEqual.ts";

const room = (id: string, text: string) => ({ id, latest: { text, files: [] } });

test("what has stayed equal stays the same, also below an entry that has moved", () => {
  const previous = {
    rooms: [room("a", "one"), room("b", "two"), room("c", "three")],
    names: ["x"],
    at: null,
  };
  // A clone shares no object with its source, so only returning `previous` itself can pass.
  expect(keepEqual(previous, structuredClone(previous))).toBe(previous);
  const next = {
    rooms: [room("c", "news"), room("a", "one"), room("b", "two")],
    names: ["x", "y"],
    at: undefined,
  };
  const kept = keepEqual(previous, next) as typeof previous;
  expect(kept).toStrictEqual(next);
  expect(kept.rooms[1]).toBe(previous.rooms[0]);
  expect(kept.rooms[2]).toBe(previous.rooms[1]);
});

test("what isn't plain data is taken as it is", () => {
  const [previous, next] = [{ at: new Map([["a", 1]]) }, { at: new Map([["a", 2]]) }];
  expect(keepEqual(previous, next)).toStrictEqual(next);
  // Both have one key and `previous.b` reads as undefined too, so only the own-key check tells
  // them apart.
  expect(keepEqual({ a: 1 }, { b: undefined })).toStrictEqual({ b: undefined });
  expect(keepEqual([room("a", "one")], [])).toStrictEqual([]);
});
