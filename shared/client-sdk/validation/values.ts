/** Small predicates that all parsers and validators are built from. */

export type ValueRecord = Record<string, unknown>;

/** A UUID of one of these versions, given as in a character class. */
export const uuidPattern = (versions: string) =>
  new RegExp(`^[0-9a-f]{8}-[0-9a-f]{4}-[${versions}][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$`, "i");

export const UUID_PATTERN = uuidPattern("1-8");

export const IDENTIFIER_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;

/** A stable failure code, as every failure of the system carries it in its message. */
export const CODE_PATTERN = /^[A-Z][A-Z0-9_]+$/;

// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

export const hasControlCharacter = (text: string): boolean => CONTROL_CHARACTER.test(text);

// oxlint-disable-next-line no-control-regex
const NO_PLAIN_TEXT = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g;

/** Whether the string has no control characters except tabs and line breaks. */
export const isPlainText = (text: string): boolean => text.search(NO_PLAIN_TEXT) < 0;

/** Replaces each control character that plain text can't contain with `mark`. */
export const toPlainText = (text: string, mark = ""): string => text.replace(NO_PLAIN_TEXT, mark);

/** What was copied from a presentation, a PDF file or a chat, whose lines may end with other characters. */
export const pastedPlainText = (text: string, lineBreak = "\n"): string =>
  toPlainText(text.replace(/[\v\f]/g, lineBreak));

/** Returns undefined for invalid JSON. */
export function parseJson(text: string): unknown {
  // So common that the error would cost something.
  if (text === "") return undefined;
  try {
    return JSON.parse(text) as unknown;
  } catch {
    return undefined;
  }
}

/** A whole number that JavaScript may not hold, and that stands in no text. */
const LONG_NUMBER = /(?:^|[:,[])\s*-?\d{16,}\s*(?:[,}\]]|$)/;

/**
 * For JSON that others have written. Whole numbers that are too long for JavaScript are orders, cards or people, and
 * stay texts with all their digits.
 */
export function parseGivenJson(text: string): unknown {
  if (!LONG_NUMBER.test(text)) return parseJson(text);
  const keepDigits = (_key: string, value: unknown, context?: { readonly source?: string }) =>
    typeof value === "number" && !Number.isSafeInteger(value) && /^-?\d+$/.test(context?.source ?? "")
      ? context?.source
      : value;
  try {
    return JSON.parse(text, keepDigits) as unknown;
  } catch {
    return undefined;
  }
}

export function isRecord(value: unknown): value is ValueRecord {
  return (
    typeof value === "object" &&
    value !== null &&
    !Array.isArray(value) &&
    !ArrayBuffer.isView(value) &&
    !(value instanceof ArrayBuffer)
  );
}

/** The records in a list; none in anything else. */
export const recordsIn = (value: unknown): ValueRecord[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

/** The record's entry under a name that comes from outside: "constructor" finds nothing. */
export const ownValue = <Value>(record: Readonly<Record<string, Value>>, name: string): Value | undefined =>
  Object.hasOwn(record, name) ? record[name] : undefined;

/** The value at a path in parsed JSON; undefined if the path doesn't exist. */
export const valueAt = (value: unknown, ...path: readonly (string | number)[]): unknown =>
  path.reduce(
    (parent, key) =>
      typeof parent === "object" && parent !== null
        ? ownValue(parent as ValueRecord, String(key))
        : undefined,
    value,
  );

/** Creates a type guard for strings that match a pattern. */
export const textOf =
  (pattern: RegExp) =>
  (value: unknown): value is string =>
    typeof value === "string" && pattern.test(value);

export const isString = (value: unknown): value is string => typeof value === "string";
export const isFilledText = textOf(/\S/);
export const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

export const isUuid = textOf(UUID_PATTERN);
export const isUuidV7 = textOf(uuidPattern("7"));
/** Older identifiers have no version to check. */
export const isUuidShaped = textOf(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i);
/** An error code of at most 128 characters, as snapshots and problem responses carry it. */
export const isBoundedErrorCode = textOf(/^[A-Z][A-Z0-9_]{1,127}$/);
export const isIdentifier = textOf(IDENTIFIER_PATTERN);
export const isEmailAddress = textOf(/^[^\s@]+@[^\s@]+\.[^\s@]+$/);

const LOOPBACK_HOST = /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|\[::1\])$/;

/** Whether requests to the address stay on this computer. */
export const isLoopback = ({ hostname }: URL): boolean => LOOPBACK_HOST.test(hostname);

/** Three numbers, and what a release before them is called. */
export const isVersion = textOf(/^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?$/);

export const isTextList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(isString);

export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export const isDateString = (value: unknown): value is string =>
  typeof value === "string" && Number.isFinite(Date.parse(value));

/** Whether the record has exactly these keys; a key that holds no value counts as present. */
export function hasExactKeys(record: ValueRecord, keys: readonly string[]): boolean {
  return Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key));
}

export function hasOnlyKeys(record: ValueRecord, allowed: readonly string[]): boolean {
  return Object.keys(record).every((key) => allowed.includes(key));
}

export function isOneOf<const Value extends string>(
  value: unknown,
  allowed: readonly Value[],
): value is Value {
  return typeof value === "string" && (allowed as readonly string[]).includes(value);
}

export type ValueTest = (value: unknown) => boolean;

export const absentOr =
  (test: ValueTest): ValueTest =>
  (value) =>
    value === undefined || test(value);

/** Whether this is a record whose members here pass their predicates, even when absent. Others may be there. */
export const hasMembers = (
  value: unknown,
  members: Readonly<Record<string, ValueTest>>,
): value is ValueRecord =>
  isRecord(value) && Object.entries(members).every(([key, test]) => test(value[key]));

/** As `hasMembers`, with no other fields than these. */
export const hasFields = (
  value: unknown,
  fields: Readonly<Record<string, ValueTest>>,
): value is ValueRecord => hasMembers(value, fields) && hasOnlyKeys(value, Object.keys(fields));

/** The members that hold a value, in their order. */
export function present<Members extends object>(members: Members): Members {
  const kept = {} as Members;
  for (const key in members) {
    if (members[key] !== undefined) kept[key] = members[key];
  }
  return kept;
}

/** Compares ids without regard to letter case. */
export const isSameId = (one: string | undefined, other: string): boolean =>
  one?.toLowerCase() === other.toLowerCase();
