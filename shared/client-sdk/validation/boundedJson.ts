import { isUnsafeKey } from "../results/presentation.ts";
import { isRecord, isString, type ValueRecord } from "./values.ts";

/** JSON from outside is copied within these bounds, so that it can neither exhaust memory nor change prototypes. */

const MAX_TEXT_LENGTH = 20_000;
const MAX_ITEMS = 500;
const MAX_KEY_LENGTH = 200;
const MAX_JSON_LENGTH = 64_000;
const DEFAULT_DEPTH = 6;

export const MASKED_VALUE = "[已脱敏]";

const SECRET_REFERENCE = /^(?:vault|secret|keychain|env-ref):\/\//i;

export function sensitiveKey(key: string): boolean {
  const name = key.replace(/[-_]/g, "").toLowerCase();
  return name === "authorization" || name === "apikey" || /password|secret|token|credential/.test(name);
}

/** Limits such as `maxTokens` are no secrets. */
const isHidden = (key: string, value: unknown) =>
  sensitiveKey(key) && !(typeof value === "number" && /tokens$/i.test(key));

export interface JsonRules {
  /** Puts the mask in the place of secrets. */
  readonly mask?: boolean;
  readonly maxDepth?: number | undefined;
}

function copyValue(value: unknown, depth: number, mask: boolean, maxDepth: number, code: string): unknown {
  if (depth > maxDepth) throw new Error(code);
  if (value === null || typeof value === "boolean" || Number.isFinite(value)) return value;
  if (isString(value) && value.length <= MAX_TEXT_LENGTH)
    return mask && SECRET_REFERENCE.test(value) ? MASKED_VALUE : value;
  if (Array.isArray(value) && value.length <= MAX_ITEMS)
    return Array.from(value, (item: unknown) => copyValue(item, depth + 1, mask, maxDepth, code));
  if (!isRecord(value)) throw new Error(code);
  const entries = Object.entries(value);
  if (entries.length > MAX_ITEMS) throw new Error(code);
  return Object.fromEntries(
    entries.map(([key, entry]) => {
      if (key === "" || key.length > MAX_KEY_LENGTH || isUnsafeKey(key)) throw new Error(code);
      const hidden = mask && isHidden(key, entry);
      return [key, hidden ? MASKED_VALUE : copyValue(entry, depth + 1, mask, maxDepth, code)];
    }),
  );
}

/** A bounded copy of a record; throws `code` for anything else. */
export function boundedJsonRecord(
  value: unknown,
  code: string,
  { mask = false, maxDepth = DEFAULT_DEPTH }: JsonRules = {},
): ValueRecord {
  if (!isRecord(value)) throw new Error(code);
  const copy = copyValue(value, 0, mask, maxDepth, code) as ValueRecord;
  if (JSON.stringify(copy).length > MAX_JSON_LENGTH) throw new Error(code);
  return copy;
}

/** One text for one value, whatever the order of its keys: digests are taken of it. */
export function canonicalJson(value: unknown, code: string): string {
  if (value === null || typeof value === "boolean" || isString(value) || Number.isFinite(value))
    return JSON.stringify(value);
  if (Array.isArray(value))
    return `[${Array.from(value, (item: unknown) => canonicalJson(item, code)).join(",")}]`;
  if (!isRecord(value)) throw new Error(code);
  const entries = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key], code)}`);
  return `{${entries.join(",")}}`;
}
