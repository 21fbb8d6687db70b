import { expect, test } from "vitest";
import { compare } from "./flow.ts";

test.each([
  ["eq", "6222021234567890123", "6222021234567890124", false],
  ["lt", "6222021234567890123", "6222021234567890124", true],
  ["eq", 5, "5.0", true],
  ["gt", "10", "9", true],
  ["gt", "b", "a", true],
])("%s %s %s: %s", (operator, left, right, holds) => {
  expect(compare(operator, left, right)).toBe(holds);
});
