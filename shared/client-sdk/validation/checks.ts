import { trimText } from "../text/trimText.ts";
import { isOneOf, isString } from "./values.ts";

/** Checks of single values, each with the code that it throws. Whole objects are `parse`d. */

/** Trimmed and not empty. */
export function requestText(value: unknown, max: number, code: string): string {
  const text = isString(value) ? trimText(value) : "";
  if (text === "" || text.length > max) throw new Error(code);
  return text;
}

/** Trimmed; the limit applies before trimming. */
export function requestTextAllowEmpty(value: unknown, max: number, code: string): string {
  if (!isString(value) || value.length > max) throw new Error(code);
  return trimText(value);
}

export function requestEnum<const Value extends string>(
  value: unknown,
  allowed: readonly Value[],
  code: string,
): Value {
  if (!isOneOf(value, allowed)) throw new Error(code);
  return value;
}

export function responseList(value: unknown, code: string, max = Infinity): readonly unknown[] {
  if (!Array.isArray(value) || value.length > max) throw new Error(code);
  return value;
}
