import { desensitizationTypes } from "@corvane/client-sdk/desensitization/policy.ts";
import { hasExactKeys, isOneOf, isRecord, isString } from "@corvane/client-sdk/validation/values.ts";

/** One value that the engine has given a number, without the value itself. */
export interface ConsistencyEntry {
  readonly type: (typeof desensitizationTypes)[number] | "custom";
  readonly digest: string;
  readonly index: number;
}

const MAX_ENTRIES = 200_000;
const TYPES = [...desensitizationTypes, "custom"] as const;

function refuse(): never {
  throw new Error("DESENSITIZATION_ENGINE_RESPONSE_INVALID");
}

/** What the engine hands back so that the next file of a batch gets the same replacements. */
export function readConsistencyState(value: unknown): ConsistencyEntry[] {
  if (!Array.isArray(value) || value.length > MAX_ENTRIES) return refuse();
  const known = new Set<string>();
  return value.map((entry: unknown) => {
    if (!isRecord(entry) || !hasExactKeys(entry, ["digest", "index", "type"])) return refuse();
    const { type, digest, index } = entry;
    const isValid =
      isOneOf(type, TYPES) &&
      isString(digest) &&
      /^[0-9a-f]{64}$/.test(digest) &&
      Number.isSafeInteger(index) &&
      Number(index) >= 1 &&
      Number(index) <= MAX_ENTRIES;
    if (!isValid) return refuse();
    const keys = [`${type} ${digest}`, `${type} ${Number(index)}`];
    if (keys.some((key) => known.has(key))) return refuse();
    for (const key of keys) known.add(key);
    return { type, digest, index: Number(index) };
  });
}
