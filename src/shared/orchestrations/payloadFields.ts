import {
  readFiniteNumber,
  readOneOf,
  readRecord,
  readStringArrayAllowEmpty,
  refusePayload,
} from "../ipc/payload.ts";
import { assertOrchestrationGraphFields } from "./graphFields.ts";

export const readOrchestrationLayoutDirection = (value: unknown) =>
  readOneOf({ value }, "value", ["DOWN", "RIGHT"]);

export function readOrchestrationStringArray(payload: unknown, key: string): string[] {
  const texts = readStringArrayAllowEmpty(payload, key, 500);
  return texts.every(({ length }) => length >= 1 && length <= 200) ? texts : refusePayload();
}

export function readOrchestrationPoint(value: unknown): { readonly x: number; readonly y: number } {
  const record = readRecord(value);
  assertOrchestrationGraphFields(record, ["x", "y"]);
  return { x: readFiniteNumber(record, "x"), y: readFiniteNumber(record, "y") };
}
