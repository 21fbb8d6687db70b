import {
  hasControlCharacter,
  isCount,
  isIdentifier,
  isPlainText,
} from "@corvane/client-sdk/validation/values.ts";

/** Rules for single fields of records from outside. What breaks one fails with the caller's own code. */

function fail(code: string): never {
  throw new Error(code);
}

export function requireIdentifier(value: unknown, code: string): asserts value is string {
  if (!isIdentifier(value)) fail(code);
}

/** One line of text, trimmed. */
export function boundedText(value: unknown, maximum: number, code: string): string {
  return optionalMemberText(value, maximum) ?? fail(code);
}

/** Text of any number of lines, trimmed; it may be empty. */
export function optionalText(value: unknown, maximum: number, code: string): string {
  const text = typeof value === "string" ? value.trim() : fail(code);
  return text.length <= maximum && isPlainText(text) ? text : fail(code);
}

/** What a directory says of a member counts only when it is one line of text. */
export function optionalMemberText(value: unknown, maximum: number): string | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  return text !== "" && text.length <= maximum && !hasControlCharacter(text) ? text : undefined;
}

export function version(value: unknown, code: string): number {
  return isCount(value) ? value : fail(code);
}

export const validDate = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "" && Number.isFinite(Date.parse(value));
