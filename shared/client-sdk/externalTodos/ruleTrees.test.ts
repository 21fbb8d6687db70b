import { expect, test } from "vitest";
import { evaluateRules, type RuleGroup, type RuleOperator } from "./ruleTrees.ts";

test.each<[actual: string, operator: RuleOperator, expected: string, result: boolean | undefined]>([
  ["2,999.50", "<=", "3000", true],
  ["12,000", "<=", "3000", false],
  ["12000元", "<=", "3000", undefined],
  ["1.2万", "<=", "3000", undefined],
  ["12 000.00", "<=", "3000", undefined],
  ["12.000,00", "<=", "3000", undefined],
  ["12.000", "<=", "3000", undefined],
  ["12.000", "!=", "12.000,00", undefined],
  ["0.125", "<=", "3000", true],
  ["1,2", "<=", "3000", undefined],
  ["12000元", "!=", "12000", undefined],
  ["2026-9-30", "<", "2026/10/01", true],
  ["2026-10-01 09:00", ">", "2026-10-01", true],
  ["2026-10-01", "<", "3000", undefined],
  ["年假", "=", "事假", false],
  ["V2", "=", "V2", true],
])("%s %s %s is %s, also within other groups", (actual, operator, value, result) => {
  const leaf = { field: "field:it", operator, value };
  const judge = (tree: RuleGroup) => evaluateRules(tree, () => actual);
  expect(judge({ combinator: "and", rules: [leaf] })).toBe(result);
  expect(judge({ combinator: "and", not: true, rules: [leaf] })).toBe(
    result === undefined ? result : !result,
  );
  const holds = { field: "field:it", operator: "notNull", value: "" } as const;
  expect(judge({ combinator: "or", rules: [holds, leaf] })).toBe(result === undefined ? result : true);
});
