/*
 * Turns an unknown value into trimmed text of limited length, or throws an Error whose message is
 * the caller's code.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";

/** Without NUL characters and surrounding white space; measured only then. */
export function boundedText(value: unknown, max: number, code: string): string {
  // NULs go first, so that white space next to them is trimmed as well: "\0 a" gives "a".
  const text = isString(value) ? trimText(value.replaceAll("\0", "")) : undefined;
  if (text === undefined || text.length > max) throw new Error(code);
  return text;
}

export function requiredText(value: unknown, max: number, code: string): string {
  const text = boundedText(value, max, code);
  if (text === "") throw new Error(code);
  return text;
}
