import { hasControlCharacter, isPlainText, isRecord, isString, toPlainText } from "../validation/values.ts";

export const RESPONSE_INVALID = "DESKTOP_VALUE_FLOW_RESPONSE_INVALID";

export type JsonValue = null | boolean | number | string | readonly JsonValue[] | JsonRecord;
export interface JsonRecord {
  readonly [key: string]: JsonValue;
}

const MAX_DEPTH = 8;
const MAX_ITEMS = 200;
const MAX_ENTRIES = 50;
const MAX_TEXT_LENGTH = 16_000;

/** As members of a parsed object they could change what it inherits. */
export const RESERVED_KEYS: readonly string[] = ["__proto__", "constructor", "prototype"];

/** Whether a trimmed text fits; line feeds are the only control characters that it may hold. */
export const isBoundedText = (text: string, max: number, min = 1): boolean =>
  text.length >= min && text.length <= max && !hasControlCharacter(text.replaceAll("\n", ""));

/** What people paste from tables holds tabs, which these texts can't. */
export const toEnteredText = (text: string): string => toPlainText(text.replace(/[\t\r]/g, " "), " ");

function safeKey(key: string, max: number): string {
  const trimmed = key.trim();
  if (!isBoundedText(trimmed, max)) throw new Error(RESPONSE_INVALID);
  return trimmed;
}

/** Defines each member anew: an assignment would let the key "__proto__" replace the prototype. */
const mapEntries = <Value, Result>(
  record: Readonly<Record<string, Value>>,
  key: (key: string) => string,
  value: (value: Value) => Result,
): Record<string, Result> =>
  Object.fromEntries(Object.entries(record).map(([name, each]) => [key(name), value(each)]));

function safeJsonValue(value: unknown, code: string, depth: number): JsonValue {
  const inner = (each: unknown) => safeJsonValue(each, code, depth + 1);
  if (depth <= MAX_DEPTH) {
    if (value === null || typeof value === "boolean") return value;
    if (typeof value === "number" && Number.isFinite(value)) return value;
    if (isString(value) && value.length <= MAX_TEXT_LENGTH && isPlainText(value)) return value;
    if (Array.isArray(value) && value.length <= MAX_ITEMS) return value.map(inner);
    if (
      isRecord(value) &&
      Object.keys(value).length <= MAX_ITEMS &&
      !Object.keys(value).some((key) => RESERVED_KEYS.includes(key.trim()))
    ) {
      return mapEntries(value, (key) => safeKey(key, 200), inner);
    }
  }
  throw new Error(code);
}

function requireEntries(value: unknown, code: string): Readonly<Record<string, unknown>> {
  if (!isRecord(value) || Object.keys(value).length > MAX_ENTRIES) throw new Error(code);
  return value;
}

/** A bounded copy with trimmed keys. A key that breaks the rules has a code of its own. */
export const safeJsonRecord = (value: unknown, code: string): JsonRecord =>
  mapEntries(
    requireEntries(value, code),
    (key) => safeKey(key, 100),
    (each) => safeJsonValue(each, code, 0),
  );

export const safeLaunchInputs = (value: unknown): JsonRecord =>
  mapEntries(
    safeJsonRecord(value, "DESKTOP_VALUE_FLOW_INPUT_INVALID"),
    (key) => key,
    (each) => (isString(each) ? each.trim() : each),
  );

/** The evidence that somebody enters: no key may occur twice. */
export function stringMap(value: unknown, code: string): Readonly<Record<string, string>> {
  const entries = requireEntries(value, code);
  const map = mapEntries(
    entries,
    (key) => safeKey(key, 100),
    (text) => {
      if (!isString(text) || !isBoundedText(text, 4000, 0)) throw new Error(code);
      return text.trim();
    },
  );
  if (Object.keys(map).length < Object.keys(entries).length) throw new Error(code);
  return map;
}

/** Stored evidence. */
export const responseStringMap = (value: unknown): Readonly<Record<string, string>> =>
  mapEntries(
    requireEntries(value, RESPONSE_INVALID),
    (key) => safeKey(key, 100),
    (text) => {
      const trimmed = isString(text) ? text.trim() : undefined;
      if (trimmed === undefined || !isBoundedText(trimmed, 4000, 0)) throw new Error(RESPONSE_INVALID);
      return trimmed;
    },
  );
