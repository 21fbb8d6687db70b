/*
 * Fills placeholders in nested values, such as a step's settings, by evaluating each one as an
 * expression. Lists and objects are rebuilt level by level, with keys left as they are, and texts
 * are handed to the evaluator, whose references are looked up in the inputs or the context. What a
 * placeholder yields isn't searched for placeholders again.
 */
import { isUnsafeKey, readOwnPath } from "../../results/presentation.ts";
import { isRecord, isString, type ValueRecord } from "../../validation/values.ts";
import { EXPRESSION_INVALID, evaluateOrchestrationExpression } from "./syntax.ts";

const PLACEHOLDER = /\{\{([^}]+)\}\}|\$\{([^}]+)\}/g;
const MAX_DEPTH = 32;

/** A first segment "input" or "in" reads the inputs, any other the context. */
export function readOrchestrationExpressionPath(
  segments: readonly string[],
  inputs: unknown,
  context: ValueRecord = {},
): unknown {
  if (segments.some(isUnsafeKey)) return null;
  const [first = "", ...rest] = segments;
  return (
    (["input", "in"].includes(first) ? readOwnPath(inputs, rest) : readOwnPath(context, segments)) ?? null
  );
}

/** Fills the placeholders in all texts of a value. One that is the whole text keeps the type of what it names. */
export function resolveOrchestrationExpressionTemplates(
  value: unknown,
  inputs: unknown,
  context: ValueRecord = {},
  depth = 0,
): unknown {
  if (depth > MAX_DEPTH) throw new Error(EXPRESSION_INVALID);
  const evaluated = (inner: string) =>
    evaluateOrchestrationExpression(inner, (segments) =>
      readOrchestrationExpressionPath(segments, inputs, context),
    );
  if (isString(value)) {
    const [first, ...others] = value.matchAll(PLACEHOLDER);
    // Even a blank beside the placeholder turns it into part of a text: `{{input.n}}` may give the
    // number 7, but `n: {{input.n}}` throws.
    if (first && others.length === 0 && first[0] === value) return evaluated(first[1] ?? first[2] ?? "");
    if (/\{\{|\$\{/.test(value.replace(PLACEHOLDER, ""))) throw new Error(EXPRESSION_INVALID);
    // Null becomes an empty text here. A function is used because `$` signs in a plain replacement
    // text would be interpreted.
    return value.replace(PLACEHOLDER, (_placeholder, braces?: string, dollar?: string) => {
      const result = evaluated(braces ?? dollar ?? "") ?? "";
      if (!isString(result)) throw new Error(EXPRESSION_INVALID);
      return result;
    });
  }
  const resolve = (inner: unknown) =>
    resolveOrchestrationExpressionTemplates(inner, inputs, context, depth + 1);
  if (Array.isArray(value)) return value.map(resolve);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, resolve(inner)]));
}
