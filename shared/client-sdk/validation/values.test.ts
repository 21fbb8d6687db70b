import { expect, test } from "vitest";
import { hasExactKeys, isRecord, isUuid, parseGivenJson } from "./values.ts";

test("only plain key-value objects are records", () => {
  expect([{}, { a: undefined }].map(isRecord)).toEqual([true, true]);
  expect([null, undefined, [], "a", 1, new Uint8Array(), new ArrayBuffer(1)].map(isRecord)).not.toContain(
    true,
  );
});

test("a key that holds no value counts as present", () => {
  expect(hasExactKeys({ a: undefined }, ["a"])).toBe(true);
  expect(hasExactKeys({ a: 1, b: 2 }, ["a"])).toBe(false);
  expect(hasExactKeys({ b: 1 }, ["a"])).toBe(false);
});

test("UUIDs have a version from 1 to 8 and the standard variant", () => {
  const uuid = (version: string, variant: string) => `0b5a7d1c-9d0e-${version}a11-${variant}b22-0123456789AB`;
  expect([uuid("1", "8"), uuid("8", "B"), uuid("7", "a")].every(isUuid)).toBe(true);
  expect([uuid("0", "8"), uuid("9", "8"), uuid("4", "c")].some(isUuid)).toBe(false);
});

test("JSON from outside keeps each digit of a long number", () => {
  const json = `{"order": 6222021234567890123, "items": [-6222021234567890123, 9007199254740991, 0.5], "e": 1e300}`;
  expect(parseGivenJson(json)).toEqual({
    order: "6222021234567890123",
    items: ["-6222021234567890123", 9007199254740991, 0.5],
    e: 1e300,
  });
  expect(parseGivenJson("6222021234567890123")).toBe("6222021234567890123");
  expect(parseGivenJson("{6222021234567890123}")).toBeUndefined();
});
