import { expect, test } from "vitest";
import { earlierTexts } from "./earlierTexts.ts";

test("of earlier texts the latest comes whole, and those that are cut say so", () => {
  const [long, longer] = ["a".repeat(30_000), "b".repeat(60_000)];
  const [first = "", second, last] = earlierTexts([long, "Yes", longer]);
  expect([second, last]).toEqual(["Yes", longer]);
  expect(first).toMatch(/^a{19997} \[…\]$/);
  const many = earlierTexts(Array.from({ length: 40 }, () => long));
  expect(many.every((text) => /^a{2000,} \[…\]$/.test(text))).toBe(true);
});
