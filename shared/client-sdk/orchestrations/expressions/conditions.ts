import { checkOrchestrationExpressionSyntax, parseExpression, type Expression } from "./syntax.ts";

export const EXPRESSION_OPERATORS = ["==", "!=", ">", ">=", "<", "<="] as const;

export interface ConditionRule {
  /** A reference. */
  readonly source: string;
  readonly operator: string;
  /** To compare with another reference, in place of a value. */
  readonly reference?: string;
  readonly value?: string | number | boolean | null;
}

export interface ConditionGroup {
  readonly logic: "and" | "or";
  readonly conditions: readonly (ConditionGroup | ConditionRule)[];
}

function ruleText({ source, operator, reference, value }: ConditionRule): string {
  if (!source.trim() || !(EXPRESSION_OPERATORS as readonly string[]).includes(operator))
    throw new Error("INVALID_CONDITION_RULE");
  if (reference) return `${source} ${operator} ${reference}`;
  if (value === undefined || (typeof value === "number" && !Number.isFinite(value)))
    throw new Error("INVALID_CONDITION_VALUE");
  return `${source} ${operator} ${JSON.stringify(value)}`;
}

function conditionText(condition: ConditionGroup | ConditionRule): string {
  if (!("conditions" in condition)) return ruleText(condition);
  if (condition.conditions.length === 0) throw new Error("EMPTY_CONDITION_GROUP");
  return `(${condition.conditions.map(conditionText).join(condition.logic === "and" ? " && " : " || ")})`;
}

/** The text that expression fields hold. Fails with a code that says what is missing. */
export function compileOrchestrationConditionExpression(condition: ConditionGroup | ConditionRule): string {
  const text = conditionText(condition);
  if (!checkOrchestrationExpressionSyntax(text)) throw new Error("INVALID_CONDITION_RULE");
  return text;
}

type Condition = ConditionGroup | ConditionRule;

function conditionOf(expression: Expression): Condition | undefined {
  if (expression.type === "join") {
    const { operator, left, right } = expression;
    const logic = operator === "&&" ? "and" : "or";
    const first = conditionOf(left);
    const second = conditionOf(right);
    if (!first || !second) return undefined;
    // `a && b && c` is one group; brackets within it are lost only where they change nothing.
    const isSameGroup = "conditions" in first && first.logic === logic;
    return { logic, conditions: [...(isSameGroup ? first.conditions : [first]), second] };
  }
  if (expression.type !== "compare" || expression.left.type !== "reference") return undefined;
  const { operator, left, right } = expression;
  const rule = { source: left.text, operator };
  if (right.type === "reference") return { ...rule, reference: right.text };
  return right.type === "literal"
    ? { ...rule, value: right.value as string | number | boolean | null }
    : undefined;
}

/** The builder's tree for a text; undefined when only the text itself can be edited. */
export function readConditionExpression(text: string): Condition | undefined {
  const expression = parseExpression(text);
  return expression && conditionOf(expression);
}
