import { expect, test } from "vitest";
import { compare } from "./flow.ts";

const ann = { actorId: "01a2ca9b-4b02-790e-aa2d-1f2d400a3b8e", displayName: "Ann" };

test.each([
  ["eq", ann, "Ann", true],
  ["eq", ann, ann.actorId, true],
  ["eq", ann, { ...ann, status: "ACTIVE" }, true],
  ["contains", [ann], "Ann", true],
  ["contains", [ann], "An", false],
  ["eq", "6222021234567890123", "6222021234567890124", false],
  ["lt", "6222021234567890123", "6222021234567890124", true],
  ["eq", true, "Yes", true],
  ["eq", false, "Yes", false],
  ["ne", false, "否", false],
  ["eq", true, "true", true],
  ["eq", "Yes.", "yes", true],
  ["ne", "否。", "no", false],
  ["eq", "Yes, but later", "yes", false],
  ["eq", 5, "5.0", true],
  ["gt", "10", "9", true],
  ["gt", "b", "a", true],
  ["gt", "100,000", "20000", true],
  ["gt", "100.000,00 €", "20000", true],
  ["gt", "100.000 EUR", "20000", true],
  ["gt", "1 250,50", "300", true],
  ["lt", "12,5", "100", true],
  ["lt", "€0.125", "1", true],
  ["gt", "1.250", "2", false],
  ["lte", "¥9,500.50", "10000", true],
  ["lt", "80 %", "9", false],
  ["gt", "15万元", "20000", true],
  ["gte", "2.3 万", "23000", true],
  ["eq", "1,200\n", "1200", true],
  ["eq", "¥100", "$100", false],
  ["is_empty", [{ type: "text", text: "[]" }], "", true],
  ["gt", "2026-05-04", "2026-04-30", true],
  ["lt", "2026/9/30", "2026-10-01", true],
  ["eq", "2026年5月4日", "2026-05-04", true],
  ["eq", "2026-1-0012", "2026-01-0012", false],
])("%s %s %s: %s", (operator, left, right, holds) => {
  expect(compare(operator, left, right)).toBe(holds);
});
