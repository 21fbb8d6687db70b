import * as z from "zod/mini";
import { boundedString, list } from "../validation/schemas.ts";

/** Conditions as a tree: groups joined by "and" or "or", whose leaves compare one field. */

export const ruleOperators = [
  "=",
  "!=",
  "<",
  "<=",
  ">",
  ">=",
  "contains",
  "doesNotContain",
  "beginsWith",
  "endsWith",
  "null",
  "notNull",
] as const;
export type RuleOperator = (typeof ruleOperators)[number];

export interface RuleLeaf {
  readonly field: string;
  readonly operator: RuleOperator;
  readonly value: string;
  /** "field" compares with the field that `value` names. */
  readonly valueSource?: "value" | "field" | undefined;
}

export interface RuleGroup {
  readonly combinator: "and" | "or";
  readonly not?: boolean | undefined;
  readonly rules: readonly (RuleGroup | RuleLeaf)[];
}

const MAX_DEPTH = 6;

const leafSchema = z.lazy(() =>
  z.object({
    field: boundedString(200, 1),
    operator: z.enum(ruleOperators),
    value: boundedString(2000),
    valueSource: z.optional(z.enum(["value", "field"])),
  }),
);

/** Bounded, so that a hostile tree cannot exhaust the stack. */
const groupSchema = (depth: number): z.ZodMiniType<RuleGroup> =>
  z.lazy(() =>
    z.object({
      combinator: z.enum(["and", "or"]),
      not: z.optional(z.boolean()),
      rules: list<RuleGroup | RuleLeaf>(
        depth === 0 ? leafSchema : z.union([groupSchema(depth - 1), leafSchema]),
        50,
      ),
    }),
  );

export const ruleGroupSchema = /* @__PURE__ */ groupSchema(MAX_DEPTH);

export const isRuleGroup = (rule: RuleGroup | RuleLeaf): rule is RuleGroup => "rules" in rule;

export const ruleLeaves = (tree: RuleGroup): readonly RuleLeaf[] =>
  tree.rules.flatMap((rule) => (isRuleGroup(rule) ? ruleLeaves(rule) : rule));

export const leafFields = ({ field, value, valueSource }: RuleLeaf): readonly string[] =>
  valueSource === "field" ? [field, value] : [field];

/** They ask whether a field is empty, and compare it with nothing. */
export const needsNoValue = ({ operator }: Pick<RuleLeaf, "operator">): boolean =>
  operator === "null" || operator === "notNull";

/** Whether every leaf refers to one of the fields, and no group is empty. */
export function isRuleTreeValid(tree: RuleGroup, fieldKeys: ReadonlySet<string>): boolean {
  return (
    tree.rules.length > 0 &&
    tree.rules.every((rule) =>
      isRuleGroup(rule)
        ? isRuleTreeValid(rule, fieldKeys)
        : fieldKeys.has(rule.field) && (rule.valueSource !== "field" || fieldKeys.has(rule.value)),
    )
  );
}

/** A number that is written as people write amounts: "1,200.50". */
const toNumber = (text: string): number => {
  const plain = text.replaceAll(",", "").trim();
  return plain === "" ? NaN : Number(plain);
};

function compare(one: string, other: string): number {
  const [left, right] = [toNumber(one), toNumber(other)];
  if (!Number.isNaN(left) && !Number.isNaN(right)) return left - right;
  return one.trim() < other.trim() ? -1 : Number(one.trim() > other.trim());
}

function holds({ field, operator, value, valueSource }: RuleLeaf, valueOf: (key: string) => string): boolean {
  const actual = valueOf(field);
  const expected = valueSource === "field" ? valueOf(value) : value;
  switch (operator) {
    case "=":
      return compare(actual, expected) === 0;
    case "!=":
      return compare(actual, expected) !== 0;
    case "<":
      return actual.trim() !== "" && compare(actual, expected) < 0;
    case "<=":
      return actual.trim() !== "" && compare(actual, expected) <= 0;
    case ">":
      return actual.trim() !== "" && compare(actual, expected) > 0;
    case ">=":
      return actual.trim() !== "" && compare(actual, expected) >= 0;
    case "contains":
      return actual.includes(expected);
    case "doesNotContain":
      return !actual.includes(expected);
    case "beginsWith":
      return actual.startsWith(expected);
    case "endsWith":
      return actual.endsWith(expected);
    case "null":
      return actual.trim() === "";
    case "notNull":
      return actual.trim() !== "";
  }
}

/** Judges a tree without a model. */
export function evaluateRules(tree: RuleGroup, valueOf: (key: string) => string): boolean {
  const test = (rule: RuleGroup | RuleLeaf) =>
    isRuleGroup(rule) ? evaluateRules(rule, valueOf) : holds(rule, valueOf);
  const result = tree.combinator === "and" ? tree.rules.every(test) : tree.rules.some(test);
  return tree.not ? !result : result;
}
