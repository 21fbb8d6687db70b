import { isRecord } from "../../validation/values.ts";

/** One text for one value: keys are sorted, and a field without a value is as good as an absent one. */
function stableText(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, stableText).join(",")}]`;
  if (!isRecord(value)) return JSON.stringify(value) ?? "null";
  const fields = Object.keys(value)
    .filter((key) => value[key] !== undefined && value[key] !== null)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${stableText(value[key])}`);
  return `{${fields.join(",")}}`;
}

/** Tells versions of a source, a fact or a request apart. Pages have no digest that they needn't wait for. */
export function todayBriefSourceFingerprint(value: unknown): string {
  const text = stableText(value);
  let first = 0x811c9dc5;
  let second = 0x9747b28c;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    first = Math.imul(first ^ unit, 0x01000193);
    second = Math.imul(second ^ unit, 0x85ebca6b);
    second ^= second >>> 13;
  }
  const hex = (lane: number) => (lane >>> 0).toString(16).padStart(8, "0");
  return `${text.length.toString(36)}-${hex(first)}${hex(second)}`;
}
