/*
 * Checks that a component comes first for its words in either case, even without a catalogue.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { paletteChoices } from "./choices.ts";

test.each(["Squad", "AGENT SQUAD", "squad"])("a component is found by %j", (query) => {
  const [found] = paletteChoices(undefined, [], query, createTranslator("en-US"));
  expect(found?.key).toBe("native.squad");
});
