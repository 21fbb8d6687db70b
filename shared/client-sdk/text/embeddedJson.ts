import { trimText } from "./trimText.ts";
import { isRecord, parseJson, type ValueRecord } from "../validation/values.ts";

/** The offset after the bracketed value or string that starts at `start`; undefined when it never ends. */
export function findJsonValueEnd(text: string, start: number): number | undefined {
  let depth = 0;
  let isInString = false;
  for (let index = start; index < text.length; index += 1) {
    const character = text[index];
    if (isInString && character === "\\") index += 1;
    else if (character === '"') isInString = !isInString;
    else if (isInString) continue;
    else if (character === "{" || character === "[") depth += 1;
    else if (character === "}" || character === "]") depth -= 1;
    if (depth === 0 && !isInString) return index + 1;
  }
  return undefined;
}

export const looksLikeJson = (text: string): boolean => /^\s*[{[]/.test(text);

/** A record, given as it is or as JSON text. */
export function readJsonRecord(value: unknown): ValueRecord | undefined {
  const parsed = typeof value === "string" && looksLikeJson(value) ? parseJson(value) : value;
  return isRecord(parsed) ? parsed : undefined;
}

/** The first of the fields that holds a non-blank string, trimmed. */
export function firstTextField(
  record: ValueRecord | undefined,
  ...names: readonly string[]
): string | undefined {
  for (const name of names) {
    const value = record?.[name];
    if (typeof value === "string" && value.trim()) return trimText(value);
  }
  return undefined;
}
