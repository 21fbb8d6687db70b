/*
 * Reads the value flow fields of a payload and refuses those of the wrong shape.
 */
import { boundedJsonRecord } from "@corvane/client-sdk/validation/boundedJson.ts";
import type { JsonRecord } from "@corvane/client-sdk/valueFlows/jsonRecord.ts";
import { readField, readTextRecord, refusePayload } from "../ipc/payload.ts";

const MAX_ITEMS = 500;

export function readValueFlowArray<Item>(
  payload: unknown,
  key: string,
  reader: (item: unknown) => Item,
): Item[] {
  const items = readField(payload, key);
  // The length is checked before any item is read: 500 items pass, 501 are refused. An empty list
  // passes, and one throwing reader fails the whole list.
  return Array.isArray(items) && items.length <= MAX_ITEMS
    ? items.map((item) => reader(item))
    : refusePayload();
}

export const readValueFlowBinding = (value: unknown) => readTextRecord(value, "stageId", "key", "value");

export const readJsonRecord = (value: unknown): JsonRecord =>
  boundedJsonRecord(value, "IPC_PAYLOAD_INVALID") as JsonRecord;
