/*
 * Checks that a daily schedule reads as a single date when its last day leaves room for one run.
 */
import { createFormatter, createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { startsText } from "./texts.ts";

const daily = { kind: "SCHEDULE", enabled: true, schedule: "0 20 * * *", timezone: "Asia/Tokyo" } as const;

test.each([
  ["2027-01-02T14:59:59Z", /^Sat, Jan 2, (2027, )?8:00\sPM \(/],
  ["2027-01-03T14:59:59Z", /^Daily 8:00\sPM/],
  [undefined, /^Daily 8:00\sPM/],
])("an automation whose last day is %s says when it is done", (expiresAt, text) => {
  // Created at noon in Tokyo, it first runs at 11:00Z that day; the later end admits a second run.
  const automation = { triggers: [daily], createdAt: "2027-01-02T03:00:00Z", expiresAt };
  expect(startsText(automation, createTranslator("en-US"), createFormatter("en-US"), "en-US")).toMatch(text);
});
