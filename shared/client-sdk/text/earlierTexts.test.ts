import { expect, test } from "vitest";
import { earlierLine, earlierTexts, readableEarlierLines } from "./earlierTexts.ts";

test("of earlier texts the latest comes whole, and those that are cut say so", () => {
  const [long, longer] = ["a".repeat(30_000), "b".repeat(60_000)];
  const [first = "", second, last] = earlierTexts([long, "Yes", longer]);
  expect([second, last]).toEqual(["Yes", longer]);
  expect(first).toMatch(/^a{19997} \[…\]$/);
  const many = earlierTexts(Array.from({ length: 40 }, () => long));
  expect(many.every((text) => /^a{2000,} \[…\]$/.test(text))).toBe(true);
});

test("people read who has said what, not the form that agents get", () => {
  const lines = [earlierLine("Ann", 'A "big"\nstand'), '{"from": 1', '{"from":'];
  expect(readableEarlierLines(`Go on\n${lines.join("\n")}`)).toBe(
    'Go on\nAnn: A "big"\nstand\n{"from": 1\n{"from":',
  );
});
