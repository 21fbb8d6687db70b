import {
  EXPRESSION_INVALID,
  evaluateOrchestrationExpression,
  type ReadReference,
} from "@corvane/client-sdk/orchestrations/expressions/syntax.ts";
import { plainText } from "@corvane/client-sdk/orchestrations/resultTexts.ts";
import { dataText, toolText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { isUnsafeKey } from "@corvane/client-sdk/results/presentation.ts";
import { isRecord, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { NodeFailure } from "./component.ts";

const PLACEHOLDER = /\{\{([^{}]+)\}\}|\$\{([^{}]+)\}/g;
const MAX_DEPTH = 32;
const MAX_TEXT_LENGTH = 8_000_000;

/** Expressions can only read what a run's nodes have given: there are no functions and no globals. */
export function evaluate(expression: string, read: ReadReference): unknown {
  try {
    return evaluateOrchestrationExpression(expression, read);
  } catch (failure) {
    if (failure instanceof NodeFailure) throw failure;
    throw new NodeFailure(EXPRESSION_INVALID, expression.slice(0, 200));
  }
}

/** Calls `fill` for each placeholder of a text, and `keep` for what stands between them. */
export function splitTemplate<Part>(
  text: string,
  keep: (text: string) => Part,
  fill: (expression: string) => Part,
): Part[] {
  const parts: Part[] = [];
  let end = 0;
  for (const match of text.matchAll(PLACEHOLDER)) {
    if (match.index > end) parts.push(keep(text.slice(end, match.index)));
    parts.push(fill((match[1] ?? match[2] ?? "").trim()));
    end = match.index + match[0].length;
  }
  if (end < text.length) parts.push(keep(text.slice(end)));
  return parts;
}

/** A setting that names a secret variable, as exported and older flows do. */
const SECRET_REFERENCE = /^secret:\/\/([A-Za-z_][A-Za-z0-9_]*)$/;
export const referencedSecret = (text: unknown): string | undefined =>
  isString(text) ? SECRET_REFERENCE.exec(text)?.[1] : undefined;

const isJson = (text: string): boolean => {
  const value = /^\s*[{[]/.test(text) ? parseJson(text.replaceAll(PLACEHOLDER, "0")) : undefined;
  return typeof value === "object" && value !== null;
};

/** Whether a text with references is meant for a program. */
const isData = (text: string): boolean => /^\s*(?:\{(?!\{)|```)|```json/i.test(text) || isJson(text);

/** Writes the parts of a JSON text: quotes and lines within a value end none of its texts. */
function jsonWriter(): (value: unknown, isFilled: boolean) => string {
  let isInText = false;
  return (value, isFilled) => {
    if (isFilled && isInText) return JSON.stringify(plainText(value)).slice(1, -1);
    const text = dataText(value);
    if (isFilled) return text;
    if ((text.replace(/\\./gs, "").match(/"/g)?.length ?? 0) % 2 === 1) isInText = !isInText;
    return text;
  };
}

function resolveText(text: string, read: ReadReference, textOf: typeof dataText): unknown {
  const secret = referencedSecret(text);
  if (secret) return read(["workspace", secret]);
  if (!text.includes("{")) return text;
  const parts = splitTemplate<{ readonly value: unknown; readonly isFilled: boolean }>(
    text,
    (value) => ({ value, isFilled: false }),
    (expression) => ({ value: evaluate(expression, read), isFilled: true }),
  );
  const [first, ...others] = parts;
  // A reference that is the whole text keeps its value's type.
  if (first?.isFilled && others.every(({ value, isFilled }) => !isFilled && String(value).trim() === ""))
    return toolText(first.value) ?? first.value;
  const write = isJson(text) ? jsonWriter() : isData(text) ? dataText : textOf;
  const filled = parts.map(({ value, isFilled }) => write(value, isFilled)).join("");
  if (filled.length > MAX_TEXT_LENGTH) throw new NodeFailure("ORCHESTRATION_OUTPUT_TOO_LARGE");
  return filled;
}

/** What is filled in is never looked at again, so a value can't bring references of its own. */
export function resolveValue(value: unknown, read: ReadReference, textOf = plainText, depth = 0): unknown {
  if (depth > MAX_DEPTH) throw new NodeFailure(EXPRESSION_INVALID);
  if (isString(value)) return resolveText(value, read, textOf);
  if (Array.isArray(value)) return value.map((item) => resolveValue(item, read, textOf, depth + 1));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key]) => !isUnsafeKey(key))
      .map(([key, inner]) => [key, resolveValue(inner, read, textOf, depth + 1)]),
  );
}
