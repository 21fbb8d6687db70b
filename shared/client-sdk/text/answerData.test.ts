/*
 * Tests how JSON is found in a model's answer and brought into the form of a schema. The first
 * tests call `answerData` directly; the last goes through `fit`, where undefined means that the
 * data were refused.
 */
import { expect, test } from "vitest";
import * as z from "zod/mini";
import { list, trimmed } from "../validation/schemas.ts";
import { answerData, withExpectedForms } from "./answerData.ts";

// The first case has braces on both sides, so that a cut from the first to the last one is no JSON
// and the fence must help. A thought taken for the answer would show as 2.
test.each([
  ["in a fence, after a sentence", 'Here it is {as asked}:\n```json\n{"a": 1}\n```\nGood luck :}'],
  ["after a thought", '<think>{"a": 2}</think>{"a": 1}'],
  ["after a thought whose beginning is missing", 'Maybe {"a": 2}?\n</think>\n\n{"a": 1}'],
  ["with a comma too many", '{"a": 1,}'],
])("an answer's data is found %s", (_, answer) => expect(answerData(answer)).toEqual({ a: 1 }));

test("texts stay as they are, and half an answer is none", () => {
  // Commas before a bracket go, but the same signs within a text must stay.
  expect(answerData('{"a": "one,\n]two, }\\" ,]", "b": [1, 2, ],}')).toEqual({
    a: 'one,\n]two, }" ,]',
    b: [1, 2],
  });
  // The last one would take hours if its lines were tried in all ways.
  for (const answer of ['{"a": [{"b": 1}, {"b"', "I can't.", "", `\`\`\`json${"\n".repeat(30_000)}`])
    expect(answerData(answer)).toBeUndefined();
});

/**
 * `tags` and `people` complain of null with different codes, so both ways to an empty list are
 * covered.
 */
const schema = z.object({
  tags: list(trimmed(10), 3),
  people: z.array(z.string()),
  line: z.int(),
  done: z.boolean(),
  level: z.enum(["high", "low"]),
  owner: z.optional(z.string()),
});
/**
 * Parses twice: the first time for the issues, then to see whether the changed data fit.
 */
const fit = (data: object) => {
  const whole = { tags: [], people: [], line: 1, done: true, level: "low", ...data };
  const { error } = schema.safeParse(whole);
  return schema.safeParse(withExpectedForms(whole, error?.issues ?? [])).data;
};

test("data get the form that a schema expects, and nothing that wasn't said", () => {
  // The null of `owner` is deleted, which only an optional field survives; `line: null` below
  // fails for that reason.
  const loose = { people: null, line: "3", done: "True", level: "High", owner: null };
  expect(fit(loose)).toEqual({ tags: [], people: [], line: 3, done: true, level: "high" });
  expect(fit({ people: "Ann" })?.people).toEqual(["Ann"]);
  expect(fit({ tags: null })?.tags).toEqual([]);
  for (const other of [
    { line: "third" },
    { line: null },
    { done: "maybe" },
    { level: "huge" },
    { people: undefined },
  ])
    expect(fit(other)).toBeUndefined();
});
