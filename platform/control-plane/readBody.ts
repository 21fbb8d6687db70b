import {
  hasControlCharacter,
  isOneOf,
  isPlainText,
  isRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { Refusal } from "./module.ts";

export type Test<Value> = (value: unknown) => value is Value;
type Tests = Readonly<Record<string, Test<unknown>>>;
type Tested<Fields extends Tests> = {
  readonly [Name in keyof Fields]: Fields[Name] extends Test<infer Value> ? Value : never;
};

/** The fields of a body, each as its test wants it. What a newer client sends beyond them is left out. */
export function readBody<const Fields extends Tests>(body: unknown, fields: Fields): Tested<Fields> {
  if (!isRecord(body)) throw new Refusal(400, "REQUEST_INVALID");
  const read: Record<string, unknown> = {};
  for (const [field, test] of Object.entries(fields)) {
    if (!test(body[field])) throw new Refusal(400, "REQUEST_INVALID", { field });
    read[field] = body[field];
  }
  return read as Tested<Fields>;
}

export const optional =
  <Value>(test: Test<Value>): Test<Value | undefined> =>
  (value): value is Value | undefined =>
    value === undefined || test(value);

export const oneOf =
  <const Value extends string>(allowed: readonly Value[]): Test<Value> =>
  (value): value is Value =>
    isOneOf(value, allowed);

/** One line without blanks around it. */
export const line =
  (maximum: number, minimum = 1): Test<string> =>
  (value): value is string =>
    typeof value === "string" &&
    value.length >= minimum &&
    value.length <= maximum &&
    value.trim() === value &&
    !hasControlCharacter(value);

/** Any number of lines, with no blanks around them. */
export const lines =
  (maximum: number): Test<string> =>
  (value): value is string =>
    typeof value === "string" && value.length <= maximum && value.trim() === value && isPlainText(value);

/** Whatever somebody typed, blanks and signs included. */
export const typed =
  (maximum: number): Test<string> =>
  (value): value is string =>
    typeof value === "string" && value.length <= maximum;
