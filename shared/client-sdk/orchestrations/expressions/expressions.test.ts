/*
 * Pins down the expression language from text to value: which texts parse, how a step's output
 * compares with literals, what `[]` reads, how the builder's tree and its text convert both ways,
 * and how placeholders are filled. Small functions and plain objects stand in for a run's data, so
 * the tests share no changing state.
 */
import { expect, test } from "vitest";
import { compileOrchestrationConditionExpression, readConditionExpression } from "./conditions.ts";
import { checkOrchestrationExpressionSyntax, evaluateOrchestrationExpression } from "./syntax.ts";
import { readOrchestrationExpressionPath, resolveOrchestrationExpressionTemplates } from "./templates.ts";

/**
 * Begins with a digit, so the rows that use it show an id being read as a name and not cut off
 * after the number 3.
 */
const id = "3FA85F64-5717-4562-b3fc-2c963f66afa6";

// The 5000 brackets must come back as false through the nesting limit, not as a stack overflow. `a
// b` and `a(1)` fail because tokens are left over after a complete expression.
test.each([
  [`{{upstream.${id}.outputs.text}} == "a \\"b\\""`, true],
  ["loop.index >= 3 && !(loop.state.done || false)", true],
  [`${id}.out[0].name != null`, true],
  ["a == -1.5e3", true],
  ["2e60bcd1-346b-4347-8a6a-1f29a93e4a68.out == 2e6", true],
  ["a ==", false],
  ["a = b", false],
  ["(a", false],
  ["a b", false],
  ["", false],
  ["(".repeat(5000), false],
  ["a(1)", false],
])("%s is an expression: %s", (text, isValid) => {
  expect(checkOrchestrationExpressionSyntax(text)).toBe(isValid);
});

test.each([
  ["9", "{{a}} >= 8", true],
  ["10", `{{a}} > "9"`, true],
  ["8\n", "{{a}} == 8", true],
  ["true", "{{a}} == true", true],
  ["up\n", `{{a}} == "up"`, true],
  [[{ type: "text", text: "done" }], `{{a}} != "done"`, false],
  ["none", "{{a}} < 8", false],
  [null, "{{a}} < 8", false],
  ["007", `{{a}} == "7"`, false],
])("of what a step gives as %j, %s is %s", (a, text, holds) => {
  // The reader ignores the path, so `{{a}}` is whatever the row gives. "10" is above "9" as a
  // number, while "007" and "7", both texts, are tested for equality as words.
  expect(evaluateOrchestrationExpression(text, () => a)).toBe(holds);
});

test("empty brackets read a field of every row", () => {
  const rows = [
    { name: "a", tags: [{ id: 1 }, { id: 2 }] },
    { name: "b", tags: [] },
  ];
  const read = (segments: readonly string[]) =>
    segments.reduce<unknown>((value, key) => (value as Record<string, unknown>)[key], { rows });
  const evaluate = (text: string) => evaluateOrchestrationExpression(text, read);
  expect(evaluate("rows[].name")).toEqual(["a", "b"]);
  // One list per row, not flattened; a row without tags keeps its place as an empty list.
  expect(evaluate("{{rows[].tags[].id}}")).toEqual([[1, 2], []]);
  expect(evaluate("rows[1].name")).toBe("b");
  expect(evaluate("rows[0].name[]")).toBeNull();
});

test("the condition builder's tree becomes a text and comes back from it", () => {
  const tree = {
    logic: "and",
    conditions: [
      { source: "a", operator: ">=", value: 3 },
      {
        logic: "or",
        conditions: [
          { source: "{{b.c}}", operator: "==", value: 'x"' },
          { source: "d", operator: "<", reference: "e" },
        ],
      },
    ],
  } as const;
  const text = compileOrchestrationConditionExpression(tree);
  expect(text).toBe('(a >= 3 && ({{b.c}} == "x\\"" || d < e))');
  expect(readConditionExpression(text)).toEqual(tree);
  expect(readConditionExpression("!a")).toBeUndefined();
});

// The last row has a source and a known operator, but its text `a || b == c) || (d` closes a
// bracket that was never opened, so the final parse refuses it.
test.each([
  [
    {
      logic: "and",
      conditions: [
        { source: "a", operator: "==", value: 1 },
        { logic: "or", conditions: [] },
      ],
    },
    "EMPTY_CONDITION_GROUP",
  ],
  [{ source: "a", operator: "eq", value: 1 }, "INVALID_CONDITION_RULE"],
  [{ source: " ", operator: "==", value: 1 }, "INVALID_CONDITION_RULE"],
  [{ source: "a", operator: "==", value: Number.NaN }, "INVALID_CONDITION_VALUE"],
  [{ source: "a || b", operator: "==", reference: "c) || (d" }, "INVALID_CONDITION_RULE"],
] as const)("%j is refused as %s", (condition, code) => {
  expect(() => compileOrchestrationConditionExpression(condition)).toThrow(code);
});

test("placeholders keep the type of a whole text and only take texts within one", () => {
  const resolve = (value: unknown) =>
    resolveOrchestrationExpressionTemplates(value, { n: 7, s: "x", list: [{ name: "a" }] }, { k: "c" });
  expect(resolve({ a: "{{input.n}}", b: ["${in.s}-{{k}}-{{input.none}}"], c: "{{in.list.0.name}}" })).toEqual(
    {
      a: 7,
      b: ["x-c-"],
      c: "a",
    },
  );
  for (const broken of ["n: {{input.n}}", "{{input.n", "a ${"]) expect(() => resolve(broken)).toThrow();
  const nested = (levels: number): unknown => (levels === 0 ? 1 : { a: nested(levels - 1) });
  // The outermost value has depth 0, so the innermost 1 sits at depth 32, the deepest allowed.
  expect(resolve(nested(32))).toEqual(nested(32));
  expect(() => resolve(nested(33))).toThrow();
  expect(readOrchestrationExpressionPath(["constructor"], {}, {})).toBeNull();
  expect(readOrchestrationExpressionPath(["input", "list", "first"], { list: [1] })).toBeNull();
});
