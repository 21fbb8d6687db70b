/*
 * Checks and normalizes the fields of model provider configurations: texts, credentials, settings,
 * model lists and JSON maps. A broken rule ends in fail, which throws an Error whose message is
 * the code. Input helpers trim before they measure, while response and setting helpers measure the
 * raw value and trim last. Optional variants give "" for a missing value, and the required ones
 * build on them by refusing an empty result.
 */
import {
  parseModelCapabilityMatrix,
  parseModelRuntimeSettings,
  serializeModelRuntimeSettings,
} from "@corvane/client-sdk/modelProviders/capabilities.ts";
import {
  parseModelPricingSettings,
  serializeModelPricingSettings,
} from "@corvane/client-sdk/modelProviders/pricing.ts";
import { hasControlCharacter, isString } from "@corvane/client-sdk/validation/values.ts";

/** The field rules that responses and input share. The order of checks decides the error code. */

export const RESPONSE_INVALID = "DESKTOP_MODEL_PROVIDER_RESPONSE_INVALID";
export const REQUEST_INVALID = "DESKTOP_MODEL_PROVIDER_REQUEST_INVALID";
export const MODEL_INVALID = "DESKTOP_MODEL_PROVIDER_MODEL_INVALID";
export const CONNECTION_INVALID = "DESKTOP_MODEL_PROVIDER_CONNECTION_INVALID";
export const RUNTIME_SETTINGS_INVALID = "DESKTOP_MODEL_PROVIDER_RUNTIME_SETTINGS_INVALID";

/**
 * Returns never, so it can stand inside an expression, as in a || fail(code).
 */
export function fail(code = RESPONSE_INVALID): never {
  throw new Error(code);
}

/**
 * With a max of 3, " abc " passes as "abc".
 */
export function optionalInput(value: string | undefined, max: number, code: string): string {
  const text = value?.trim() ?? "";
  return text.length <= max && !hasControlCharacter(text) ? text : fail(code);
}

export const boundedText = (value: string, max: number, code: string): string =>
  optionalInput(value, max, code) || fail(code);

/**
 * Only undefined counts as missing; null fails like any other value that isn't a string.
 */
export function optionalResponseText(value: unknown, max: number, code = RESPONSE_INVALID): string {
  if (value === undefined) return "";
  return isString(value) && value.length <= max && !hasControlCharacter(value) ? value.trim() : fail(code);
}

export const responseText = (value: unknown, max: number): string =>
  optionalResponseText(value, max) || fail();

/**
 * An empty credential passes as "". A line break at the end is refused, since control characters
 * are looked for before trimming.
 */
export const boundedCredential = (value: string): string =>
  optionalResponseText(value, 4096, "DESKTOP_MODEL_PROVIDER_CREDENTIAL_INVALID");

export function optionalSetting(value: unknown, max = 2000): string {
  if (value === undefined) return "";
  // Line feeds are removed for this check only; those inside the text stay in the result.
  return isString(value) && value.length <= max && !hasControlCharacter(value.replaceAll("\n", ""))
    ? value.trim()
    : fail();
}

/** Forms submit CRLF. */
export const optionalMultilineSetting = (value: unknown, max = 2000): string =>
  optionalSetting(isString(value) && value.length <= max ? value.replace(/\r\n?/g, "\n") : value, max);

export function normalizeModels(models: readonly unknown[]): string[] {
  // The limit counts entries before duplicates are dropped.
  if (models.length > 1000) fail(MODEL_INVALID);
  const names = models.map((model) =>
    isString(model) ? boundedText(model, 300, MODEL_INVALID) : fail(MODEL_INVALID),
  );
  // Names are already trimmed here, so "b", " a" and "a" give ["a", "b"].
  return [...new Set(names)].toSorted();
}

/** A JSON map that isn't "{}" must have at least one valid entry. */
function parseEntries<Entries extends object>(
  text: string,
  parse: (text: string) => Entries,
  code: string,
): Entries {
  const entries = parse(text);
  return Object.keys(entries).length > 0 || ["", "{}"].includes(text.trim()) ? entries : fail(code);
}

export const validatedModelRuntimeSettings = (text: string): string =>
  serializeModelRuntimeSettings(parseEntries(text, parseModelRuntimeSettings, RUNTIME_SETTINGS_INVALID));

export const validatedModelPricing = (text: string): string =>
  serializeModelPricingSettings(
    parseEntries(text, parseModelPricingSettings, "DESKTOP_MODEL_PROVIDER_PRICING_INVALID"),
  );

/**
 * Parsing only checks here: the result is the given text, trimmed, and not a serialized form as in
 * the two functions above.
 */
export function validatedModelCapabilityMatrix(text: string): string {
  parseEntries(text, parseModelCapabilityMatrix, "DESKTOP_MODEL_CAPABILITY_MATRIX_INVALID");
  return text.trim() || "{}";
}
