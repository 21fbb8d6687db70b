import {
  hasExactKeys,
  isOneOf,
  isRecord,
  isString,
  isTextList,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";

const PAYLOAD_INVALID = "IPC_PAYLOAD_INVALID";
const MAXIMUM_BYTES = 100 * 1024 * 1024;

/** Refuses a request's payload; the message never says which field it was. */
export function refusePayload(): never {
  throw new Error(PAYLOAD_INVALID);
}

export function readRecord(payload: unknown): ValueRecord {
  return isRecord(payload) ? payload : refusePayload();
}

/** The value under a key that must be present, although it may hold no value. */
export function readField(payload: unknown, key: string): unknown {
  const record = readRecord(payload);
  return Object.hasOwn(record, key) ? record[key] : refusePayload();
}

export function readString(payload: unknown, key: string): string {
  const value = readField(payload, key);
  return typeof value === "string" ? value : refusePayload();
}

export function readNumber(payload: unknown, key: string): number {
  const value = readField(payload, key);
  return Number.isSafeInteger(value) ? (value as number) : refusePayload();
}

export function readNonNegativeInteger(payload: unknown, key: string): number {
  const value = readNumber(payload, key);
  return value >= 0 ? value : refusePayload();
}

export function readFiniteNumber(payload: unknown, key: string): number {
  const value = readField(payload, key);
  return typeof value === "number" && Math.abs(value) <= 1_000_000 ? value : refusePayload();
}

export function readBoolean(payload: unknown, key: string): boolean {
  const value = readField(payload, key);
  return typeof value === "boolean" ? value : refusePayload();
}

export function readNullableString(payload: unknown, key: string): string | undefined {
  return readField(payload, key) === null ? undefined : readString(payload, key);
}

export function readNullableNumber(payload: unknown, key: string): number | undefined {
  return readField(payload, key) === null ? undefined : readNumber(payload, key);
}

export function readOneOf<const Value extends string>(
  payload: unknown,
  key: string,
  allowed: readonly Value[],
): Value {
  const value = readField(payload, key);
  return isOneOf(value, allowed) ? value : refusePayload();
}

function readTexts(payload: unknown, key: string, minimum: number, maximum: number): string[] {
  const value = readField(payload, key);
  return isTextList(value) && value.length >= minimum && value.length <= maximum ? value : refusePayload();
}

export const readStringArray = (payload: unknown, key: string) => readTexts(payload, key, 1, 16);

export const readStringArrayAllowEmpty = (payload: unknown, key: string, maximum: number) =>
  readTexts(payload, key, 0, maximum);

export const readStringArrayWithoutCountLimit = (payload: unknown, key: string) =>
  readTexts(payload, key, 0, Infinity);

/** The key must be there all the same. */
export const readOptionalStringArray = (payload: unknown, key: string) => readTexts(payload, key, 0, 100);

/** None of the texts may be blank; they come back as they are. */
export function readStringArrayMaximum(payload: unknown, key: string, maximum: number): string[] {
  const texts = readTexts(payload, key, 1, maximum);
  return texts.every((text) => text.trim() !== "") ? texts : refusePayload();
}

/**
 * The bytes as a buffer of the reader's own. A buffer that is the whole of its memory is taken over
 * instead of copied, which leaves the sender's one empty: large uploads cost nothing here.
 */
export function readBytes(
  payload: unknown,
  key: string,
  allowEmpty = false,
  maximumBytes = MAXIMUM_BYTES,
): Uint8Array<ArrayBuffer> {
  const value = readField(payload, key);
  const view =
    value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : ArrayBuffer.isView(value)
        ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
        : refusePayload();
  if (view.byteLength > maximumBytes || (view.byteLength === 0 && !allowEmpty)) refusePayload();
  const memory = view.buffer;
  return memory instanceof ArrayBuffer && memory.byteLength === view.byteLength
    ? new Uint8Array(memory.transfer())
    : new Uint8Array(view);
}

export function assertExactKeys(record: ValueRecord, expected: readonly string[]): void {
  if (!hasExactKeys(record, expected)) refusePayload();
}

export function assertRequiredAndOptionalKeys(
  record: ValueRecord,
  required: readonly string[],
  optional: readonly string[],
): void {
  const allowed = new Set([...required, ...optional]);
  if (!required.every((key) => Object.hasOwn(record, key))) refusePayload();
  if (!Object.keys(record).every((key) => allowed.has(key))) refusePayload();
}

export function requireNoPayload(payload: unknown): void {
  if (payload !== undefined) refusePayload();
}

/** A reader for one of these values, by default under `usualKey`. */
export const choiceReader =
  <const Value extends string>(usualKey: string, allowed: readonly Value[]) =>
  (payload: unknown, key = usualKey): Value =>
    readOneOf(payload, key, allowed);

/** A new record of exactly these string fields. */
export function readTextRecord<const Key extends string>(value: unknown, ...keys: readonly Key[]) {
  if (!isRecord(value) || !hasExactKeys(value, keys)) return refusePayload();
  return Object.fromEntries(keys.map((key) => [key, readString(value, key)])) as Record<Key, string>;
}

/** At most 50 texts under short keys. */
export function readStringRecord(value: unknown): Readonly<Record<string, string>> {
  const entries = Object.entries(readRecord(value));
  const isEntry = (entry: [string, unknown]): entry is [string, string] =>
    entry[0].length >= 1 && entry[0].length <= 100 && isString(entry[1]) && entry[1].length <= 4000;
  return entries.length <= 50 && entries.every(isEntry) ? Object.fromEntries(entries) : refusePayload();
}
