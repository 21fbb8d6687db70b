import { expect, test } from "vitest";
import { resolveValue } from "./values.ts";

const values = new Map<string, unknown>([
  ["said", 'He said "hi",\nthen \\o/'],
  ["count", 5],
  ["rows", [{ id: 1 }]],
  ["who", { actorId: "01a2ca9b-4b02-790e-aa2d-1f2d400a3b8e", displayName: "Ann" }],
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

test("members stand in texts by their names, and go on whole where nothing else stands", () => {
  expect(resolve("Dear {{input.who}},")).toBe("Dear Ann,");
  expect(resolve('{"text": "Dear {{input.who}}"}')).toBe('{"text": "Dear Ann"}');
  expect(resolve("{{input.who}}")).toEqual(values.get("who"));
});
