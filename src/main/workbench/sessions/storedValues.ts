import { normalizeOutput } from "@corvane/client-sdk/text/redaction.ts";
import { isOneOf, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/**
 * The rules that every value of a stored conversation is read by. Each gives the value that is kept
 * or refuses the whole conversation; the failure never says which value it was.
 */
export function invalidSession(): never {
  throw new Error("WORKBENCH_SESSION_STORE_INVALID");
}

export const record = (value: unknown): ValueRecord => (isRecord(value) ? value : invalidSession());

export const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : invalidSession());

/** A text that is kept as it is: names, paths, and what the user wrote. */
export const boundedString = (value: unknown, maximum = Infinity): string =>
  typeof value === "string" && value.length <= maximum && !value.includes("\0") ? value : invalidSession();

export const matching = (value: unknown, pattern: RegExp): string =>
  typeof value === "string" && pattern.test(value) ? value : invalidSession();

export const oneOf = <const Value extends string>(value: unknown, allowed: readonly Value[]): Value =>
  isOneOf(value, allowed) ? value : invalidSession();

export const boolean = (value: unknown): boolean => (typeof value === "boolean" ? value : invalidSession());

export const boundedNumber = (value: unknown, minimum: number, maximum: number): number =>
  typeof value === "number" && value >= minimum && value <= maximum ? value : invalidSession();

export const boundedInteger = (value: unknown, minimum: number, maximum = Number.MAX_SAFE_INTEGER): number =>
  Number.isSafeInteger(value) ? boundedNumber(value, minimum, maximum) : invalidSession();

export const positiveInteger = (value: unknown): number => boundedInteger(value, 1);

/** Milliseconds since the epoch, with fractions as they may come. */
export const timestamp = (value: unknown): number => boundedNumber(value, 0, Number.MAX_VALUE);

export const boundedContextPercentage = (value: unknown): number => boundedNumber(value, 0, 100);

/** A text that came from the agent runtime: nothing in it is refused, but not all is kept. */
export const storedText = (value: unknown): string =>
  typeof value === "string" ? normalizeOutput(value) : invalidSession();

export const storedMultilineText = (value: unknown): string =>
  storedText(value).replace(/\r\n?/g, "\n").trim() || invalidSession();

/** Reads a value that may be absent. Null is a value. */
export const optional = <Value>(value: unknown, read: (value: unknown) => Value): Value | undefined =>
  value === undefined ? undefined : read(value);

/** Refuses a list in which two have the same id. */
export function unique<Item extends { readonly id: string }>(items: readonly Item[]): readonly Item[] {
  return new Set(items.map(({ id }) => id)).size === items.length ? items : invalidSession();
}
