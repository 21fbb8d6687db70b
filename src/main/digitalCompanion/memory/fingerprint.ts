import { createHash } from "node:crypto";
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";

const inOrder = (_key: string, value: unknown): unknown =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).toSorted(([one], [other]) => (one < other ? -1 : 1)))
    : value;

/** Facts never change in place, and every synchronisation compares all of them. */
const known = new WeakMap<DigitalCompanionMemory, string>();

/** Equal for facts with the same content, whatever the order of their members. */
export function factFingerprint(memory: DigitalCompanionMemory): string {
  let fingerprint = known.get(memory);
  if (fingerprint === undefined) {
    fingerprint = createHash("sha256").update(JSON.stringify(memory, inOrder)).digest("hex");
    known.set(memory, fingerprint);
  }
  return fingerprint;
}
