import { readField, readTextRecord, refusePayload } from "../ipc/payload.ts";

export function readValueFlowArray<Item>(
  payload: unknown,
  key: string,
  reader: (item: unknown) => Item,
): Item[] {
  const items = readField(payload, key);
  return Array.isArray(items) && items.length <= 500 ? items.map((item) => reader(item)) : refusePayload();
}

export const readValueFlowBinding = (value: unknown) => readTextRecord(value, "stageId", "key", "value");
