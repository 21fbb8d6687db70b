import { RESERVED_KEYS, type JsonRecord, type JsonValue } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { readField, readRecord, readTextRecord, refusePayload } from "../ipc/payload.ts";

const MAX_ITEMS = 500;
const MAX_TEXT_LENGTH = 20_000;
const MAX_JSON_LENGTH = 64_000;

export function readValueFlowArray<Item>(
  payload: unknown,
  key: string,
  reader: (item: unknown) => Item,
): Item[] {
  const items = readField(payload, key);
  return Array.isArray(items) && items.length <= MAX_ITEMS
    ? items.map((item) => reader(item))
    : refusePayload();
}

export const readValueFlowBinding = (value: unknown) => readTextRecord(value, "stageId", "key", "value");

/** A copy, whose values are at most `levels` deep. */
function readJson(value: unknown, levels: number): JsonValue {
  if (levels < 0) return refusePayload();
  if (value === null || typeof value === "boolean") return value;
  if (typeof value === "number") return Number.isFinite(value) ? value : refusePayload();
  if (isString(value)) return value.length <= MAX_TEXT_LENGTH ? value : refusePayload();
  if (Array.isArray(value)) {
    return value.length <= MAX_ITEMS ? value.map((item) => readJson(item, levels - 1)) : refusePayload();
  }
  if (!isRecord(value)) return refusePayload();
  const entries = Object.entries(value);
  const isKey = (key: string) => key.length >= 1 && key.length <= 200 && !RESERVED_KEYS.includes(key);
  return entries.length <= MAX_ITEMS && entries.every(([key]) => isKey(key))
    ? Object.fromEntries(entries.map(([key, item]) => [key, readJson(item, levels - 1)]))
    : refusePayload();
}

export function readJsonRecord(value: unknown, maxDepth = 6): JsonRecord {
  const record = readJson(readRecord(value), maxDepth) as JsonRecord;
  return JSON.stringify(record).length <= MAX_JSON_LENGTH ? record : refusePayload();
}
