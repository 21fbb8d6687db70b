/*
 * Pins down what is read in place of the JSON that flows and steps give. The first table goes
 * through `readableResult`, which hands the raw result back unless a more readable text was found.
 * The second calls `readableText` directly for the "asked" audience, which also looks into a
 * string that holds JSON.
 */
import { createTranslator } from "@corvane/localization/translator.ts";
import { expect, test } from "vitest";
import { readableResult, readableText } from "./resultTexts.ts";

/**
 * `readableResult` takes an object whose keys are all shaped like UUIDs for results by step, and a
 * file counts only with such an id.
 */
const [one, other] = [crypto.randomUUID(), crypto.randomUUID()];

// Extra fields are dropped only if the text has each as a paragraph of its own: "sum: 5" does,
// "Taxi for 5" doesn't, so that result stays JSON. The 20-digit id must come back unrounded,
// though a JavaScript number can't hold it.
test.each([
  ["Plain [text]", "Plain [text]"],
  ['["One", "Two"]', "One\n\nTwo"],
  [JSON.stringify({ [one]: "Cheap", [other]: "Good" }), "Cheap\n\nGood"],
  ['{"text": "Said", "files": [], "body": ""}', "Said"],
  [JSON.stringify({ text: '{"text": "Said", "files": [], "body": ""}', files: [] }), "Said"],
  [JSON.stringify({ text: '["One", {"text": "Two", "files": []}]', files: [] }), "One\n\nTwo"],
  ['{"text": "Said", "files": [{"id": "1", "name": "a.md"}]}', "Said\n\n- [a.md](attachment://1)"],
  ['{"text": "", "files": [{"id": "1", "name": "a.md"}], "body": ""}', "- [a.md](attachment://1)"],
  [JSON.stringify({ text: "Taxi\n\nsum: 5", files: [], input: "Taxi", [one]: { sum: 5 } }), "Taxi\n\nsum: 5"],
  [JSON.stringify({ text: "Taxi\n\nMap", files: [], input: '{"text":"Taxi","files":[]}' }), "Taxi\n\nMap"],
  ['{"text":"Taxi for 5","files":[],"sum":5}', '{"text":"Taxi for 5","files":[],"sum":5}'],
  [JSON.stringify([{ id: one, name: "a.md", mediaType: "text/markdown" }]), `[a.md](attachment://${one})`],
  [
    JSON.stringify([
      { title: "A_1", content: "High", score: 1, source: { libraryName: "Sea", route: "/1" } },
    ]),
    "**A\\_1** (Sea)\n\nHigh",
  ],
  ['[{"id": 12345678901234567890}]', '[{"id": 12345678901234567890}]'],
])("people read %j", (result, text) => {
  expect(readableResult(result, createTranslator("en-US"))).toBe(text);
});

// Without `kindOf`, a record such as {"sum":5} isn't laid out as labelled lines.
test.each([
  ['{"text":"Said","files":[],"body":""}', "Said"],
  ['{"sum":5}', '{"sum":5}'],
])("whom a called flow asks reads %j, which another one has given it", (input, text) => {
  const reading = { audience: "asked", t: createTranslator("en-US"), isStep: () => false } as const;
  expect(readableText(input, reading)).toBe(text);
});
