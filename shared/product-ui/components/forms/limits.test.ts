/*
 * Checks which texts the limit functions accept, and which message they give for the others.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { linesError, numberError } from "./limits.ts";

const t = createTranslator("en-US");

// "0x10" would convert to 16 and "" to 0, so the pattern has to refuse them. "1.2.3" passes the
// looser pattern for fractions, but converts to NaN, which fails each comparison.
test.each([
  ["30", { min: 1, max: 365 }, undefined],
  ["0", { min: 1, max: 365 }, "Enter a whole number from 1 to 365."],
  ["1.5", { min: 1, max: 365 }, "Enter a whole number from 1 to 365."],
  ["", { min: 1, max: 365 }, "Enter a whole number from 1 to 365."],
  ["0x10", { min: 1, max: 365 }, "Enter a whole number from 1 to 365."],
  ["0.25", { min: 0, allowsFractions: true }, undefined],
  ["-1", { min: 0, allowsFractions: true }, "Enter a number that is at least 0."],
  ["1.2.3", { min: 0, allowsFractions: true }, "Enter a number that is at least 0."],
])("%o within %o", (text, limits, error) => expect(numberError(text, limits, t)).toBe(error));

test("of many lines, the one that is too long is named", () => {
  const limits = { lines: 3, length: 4 };
  expect(linesError(["four", "five"], limits, t)).toBeUndefined();
  expect(linesError(["four", "seven"], limits, t)).toContain("Line 2");
  expect(linesError(["a", "b", "c", "d"], limits, t)).toContain("At most 3 lines");
});
