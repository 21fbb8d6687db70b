/*
 * Reads typed values out of FormData for the command builders. Text goes through one reader that
 * turns absent entries and files into an empty string, and the other readers build on it. Readers
 * either fall back to a default or throw an error whose message is a code, mostly with the field's
 * name after it.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isCount, isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** The codes are for logs: `problemMessage` shows the operation's own text in their place. */
const JSON_INVALID = "DESKTOP_ORCHESTRATION_JSON_INVALID:";

/**
 * get returns just the first entry of a repeated key; allValues reads them all.
 */
const rawText = (form: FormData, key: string): string => {
  const value = form.get(key);
  return isString(value) ? value : "";
};

export const optionalText = (form: FormData, key: string): string => trimText(rawText(form, key));

export function requiredText(form: FormData, key: string): string {
  const text = optionalText(form, key);
  if (text === "") throw new Error(`DESKTOP_ORCHESTRATION_FIELD_REQUIRED:${key}`);
  return text;
}

/**
 * Number("") is 0, so blank text is made NaN by hand; otherwise a blank field would give 0 and not
 * the fallback. Infinity falls back too.
 */
export function numberField(form: FormData, key: string, fallback = 0): number {
  const text = optionalText(form, key);
  const value = text === "" ? Number.NaN : Number(text);
  return Number.isFinite(value) ? value : fallback;
}

/**
 * Compares the untrimmed text, so "on", "1" or " true" count as false.
 */
export const flagField = (form: FormData, key: string): boolean => rawText(form, key) === "true";

/**
 * Blank gives {}. Text that isn't JSON throws the parser's own SyntaxError; JSON of another shape
 * throws the code.
 */
export function jsonRecordField(form: FormData, key: string): ValueRecord {
  const text = optionalText(form, key);
  const value: unknown = text === "" ? {} : JSON.parse(text);
  if (!isRecord(value)) throw new Error(JSON_INVALID + key);
  return value;
}

export function jsonListField(form: FormData, key: string): unknown[] {
  const text = optionalText(form, key);
  const value: unknown = text === "" ? [] : JSON.parse(text);
  if (!Array.isArray(value)) throw new Error(JSON_INVALID + key);
  return value;
}

export const allValues = (form: FormData, key: string): string[] =>
  form.getAll(key).filter((value): value is string => isString(value) && value !== "");

/**
 * Blank or absent gives 0, while fractions and numbers beyond the safe integers are refused.
 */
export function squadVersion(form: FormData): number {
  const version = Number(rawText(form, "version"));
  if (!isCount(version)) throw new Error("DESKTOP_SQUAD_VERSION_INVALID");
  return version;
}
