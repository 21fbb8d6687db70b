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

const NUMBER = /^[+-]?(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?$/;
/** Three digits after a single dot may be thousands. Only after a lone 0 are they surely none. */
const UNSURE_NUMBER = /^[+-]?(?!0\.)\d+\.\d{3}$/;
/** However its thousands and decimals are written. */
const SOME_NUMBER = /^\s*[+-]?\d{1,3}(?:[.,]\d{3})*(?:[.,]\d+)?\s*$/;
const DATE = /^(\d{4})([-/])(\d{1,2})\2(\d{1,2})(?:[ T](\d{1,2}):(\d{2})(?::(\d{2}))?)?$/;

interface Quantity {
  readonly kind: "number" | "date";
  readonly value: number;
}

const twoDigits = (part = "") => part.padStart(2, "0");

/** What is surely a number, as "1,200.50", or a date. Of "1.2万", "12.000" or "12.000,00" nobody can tell. */
function quantityOf(text: string): Quantity | undefined {
  if (NUMBER.test(text) && !UNSURE_NUMBER.test(text))
    return { kind: "number", value: Number(text.replaceAll(",", "")) };
  const [, year, , month, day, hour, minute, second] = DATE.exec(text) ?? [];
  if (year === undefined) return undefined;
  const value = Date.parse(
    `${year}-${twoDigits(month)}-${twoDigits(day)}T${twoDigits(hour)}:${twoDigits(minute)}:${twoDigits(second)}Z`,
  );
  return Number.isNaN(value) ? undefined : { kind: "date", value };
}

/** How much one is more than the other; nothing where that isn't sure. */
function compare(one: string, other: string): number | undefined {
  const [left, right] = [quantityOf(one.trim()), quantityOf(other.trim())];
  return left && left.kind === right?.kind ? left.value - right.value : undefined;
}

function equals(one: string, other: string): boolean | undefined {
  if (one.trim() === other.trim()) return true;
  const difference = compare(one, other);
  if (difference !== undefined) return difference === 0;
  // Words differ; a number and "12000元" may be the same, as may "12.000" and "12.000,00".
  return [one, other].some((text) => quantityOf(text.trim()) || SOME_NUMBER.test(text)) ? undefined : false;
}

function holds(
  { field, operator, value, valueSource }: RuleLeaf,
  valueOf: (key: string) => string,
): boolean | undefined {
  const actual = valueOf(field);
  const expected = valueSource === "field" ? valueOf(value) : value;
  const differs = (test: (difference: number) => boolean) => {
    const difference = compare(actual, expected);
    return difference === undefined ? undefined : test(difference);
  };
  switch (operator) {
    case "=":
      return equals(actual, expected);
    case "!=": {
      const isSame = equals(actual, expected);
      return isSame === undefined ? undefined : !isSame;
    }
    case "<":
      return differs((difference) => difference < 0);
    case "<=":
      return differs((difference) => difference <= 0);
    case ">":
      return differs((difference) => difference > 0);
    case ">=":
      return differs((difference) => difference >= 0);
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

/** Judges a tree without a model. A single comparison that isn't sure leaves the whole tree undecided. */
export function evaluateRules(tree: RuleGroup, valueOf: (key: string) => string): boolean | undefined {
  const results = tree.rules.map((rule) =>
    isRuleGroup(rule) ? evaluateRules(rule, valueOf) : holds(rule, valueOf),
  );
  if (results.includes(undefined)) return undefined;
  const result = tree.combinator === "and" ? results.every(Boolean) : results.some(Boolean);
  return tree.not ? !result : result;
}
