import { expect, test } from "vitest";
import { resolveValue } from "./values.ts";

const values = new Map<string, unknown>([
  ["said", 'He said "hi",\nthen \\o/'],
  ["count", 5],
  ["rows", [{ id: 1 }]],
]);
const resolve = (text: string) => resolveValue(text, ([, name = ""]) => values.get(name));

test("what is filled into JSON leaves it JSON", () => {
  const text = resolve(
    '{"note": "A \\"note\\": {{input.said}}", "n": {{input.count}}, "all": {{input.rows}}}',
  );
  expect(JSON.parse(String(text))).toEqual({
    note: `A "note": ${String(values.get("said"))}`,
    n: 5,
    all: [{ id: 1 }],
  });
  // These are no JSON.
  for (const [before, after] of [
    ["Note: ", ""],
    ["[", "]"],
  ])
    expect(resolve(`${before}{{input.said}}${after}`)).toBe(`${before}${String(values.get("said"))}${after}`);
});
