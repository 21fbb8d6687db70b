import { isRecord, isString, parseJson, type ValueRecord } from "../validation/values.ts";

/** The data in what a model answers. */

const THOUGHTS = /^\s*<(think|thinking|thought)>[^]*?<\/\1>/;
/** Models that get stuck write thousands of empty lines, so no line end may belong to two parts. */
const CODE = /```(?:json)?[ \t\r]*\n([^]*?)\n[ \t]*```/gi;
const STRING = /"(?:[^"\\]|\\[^])*"/g;

/** Lists that end with a comma, and texts with line breaks as they are. */
const mended = (json: string): string =>
  json
    .replace(/("(?:[^"\\]|\\[^])*")|,(?=\s*[}\]])/g, "$1")
    .replace(STRING, (text) => text.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1)));

function objectIn(text: string): unknown {
  const json = text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1);
  return parseJson(json) ?? parseJson(mended(json));
}

/** Models put thoughts, remarks and code fences around their JSON object. Nothing if there is none that is whole. */
export function answerData(answer: string): unknown {
  const text = answer.replace(THOUGHTS, "");
  const whole = objectIn(text);
  if (whole !== undefined) return whole;
  // Some servers leave out where thoughts begin.
  const said = text.slice(text.lastIndexOf("</think>") + 1);
  const code = Array.from(said.matchAll(CODE), ([, block = ""]) => block);
  return [said, ...code.toReversed()].map(objectIn).find((data) => data !== undefined);
}

interface Issue {
  readonly code?: string | undefined;
  readonly path: readonly PropertyKey[];
  readonly expected?: unknown;
  readonly values?: unknown;
}

const NUMBER = /^-?\d+(?:\.\d+)?$/;

/** The same in the form that was asked for; nothing if it says something else. */
function converted(value: unknown, { code, expected, values }: Issue): unknown {
  if (code === "invalid_value" && Array.isArray(values) && isString(value)) {
    const name = value.trim().toLowerCase();
    return values.find((each) => isString(each) && each.toLowerCase() === name);
  }
  // Lists of limited length complain like this.
  if (code === "custom") return value === null ? [] : undefined;
  if (code !== "invalid_type") return undefined;
  if (expected === "array")
    return value === null ? [] : isString(value) || isRecord(value) ? [value] : undefined;
  if ((expected === "number" || expected === "int") && isString(value) && NUMBER.test(value.trim()))
    return Number(value);
  if (expected === "boolean" && isString(value))
    return { true: true, false: false }[value.trim().toLowerCase()];
  return undefined;
}

/**
 * Models write `null` for an empty list or for what there is none of, "3" for 3, and "High" for "high". Returns the data
 * without that, as far as a schema has complained of it, or nothing if that isn't all.
 */
export function withExpectedForms(data: unknown, issues: readonly Issue[]): unknown {
  const copy: unknown = structuredClone(data);
  for (const issue of issues) {
    const name = issue.path.at(-1);
    const holder = issue.path
      .slice(0, -1)
      .reduce<unknown>((each, key) => (each as ValueRecord | undefined)?.[key as string], copy);
    if (name === undefined || typeof holder !== "object" || holder === null) return undefined;
    const record = holder as Record<PropertyKey, unknown>;
    const value = converted(record[name], issue);
    if (value !== undefined) record[name] = value;
    else if (record[name] === null && !Array.isArray(holder)) delete record[name];
    else return undefined;
  }
  return copy;
}
