/*
 * Turns the text of a configuration file into a checked `RuntimeConfig`, or throws a fixed code at
 * the first rule it breaks.
 */
import {
  hasControlCharacter,
  hasExactKeys,
  isRecord,
  parseJson,
} from "@corvane/client-sdk/validation/values.ts";

export interface RuntimeConfig {
  readonly schemaVersion: 1;
  readonly apiUrl: string;
  readonly realtimeUrl: string;
  readonly profile: string;
}

const INVALID = "RUNTIME_CONFIG_INVALID";
const MAX_CONFIG_LENGTH = 1_048_576;
const MAX_FIELD_LENGTH = 128;

/**
 * The length is measured before trimming, so surrounding spaces count towards the 128.
 */
function requiredString(value: unknown): string {
  const isValid =
    typeof value === "string" && value.length <= MAX_FIELD_LENGTH && !hasControlCharacter(value);
  if (!isValid || value.trim() === "") throw new Error(INVALID);
  return value.trim();
}

/**
 * A value that is no usable string fails with the general code; `code` is kept for a string that
 * is refused as a URL.
 */
function requiredUrl(value: unknown, protocol: RegExp, code: string): string {
  const url = URL.parse(requiredString(value));
  if (!url || !protocol.test(url.protocol) || url.username || url.password || url.hash) throw new Error(code);
  return url.href;
}

export function parseRuntimeConfig(text: string): RuntimeConfig {
  // Oversized text is never parsed: it becomes undefined and fails the record check below.
  const value = text.length <= MAX_CONFIG_LENGTH ? parseJson(text) : undefined;
  const keys = ["apiUrl", "profile", "realtimeUrl", "schemaVersion"];
  if (!isRecord(value) || !hasExactKeys(value, keys) || value["schemaVersion"] !== 1)
    throw new Error(INVALID);
  return {
    schemaVersion: 1,
    apiUrl: requiredUrl(value["apiUrl"], /^https?:$/, "RUNTIME_CONFIG_API_URL_DENIED"),
    realtimeUrl: requiredUrl(value["realtimeUrl"], /^wss?:$/, "RUNTIME_CONFIG_REALTIME_URL_DENIED"),
    profile: requiredString(value["profile"]),
  };
}
