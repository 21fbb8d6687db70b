import type { Translate } from "@corvane/localization";
import { looksLikeJson } from "../text/embeddedJson.ts";
import { fileLink } from "../text/fileLinks.ts";
import { labelledText, textBetween } from "../text/textBetween.ts";
import type { TextKind } from "../text/textKind.ts";
import {
  isFilledText,
  isRecord,
  isString,
  isUuidShaped,
  parseGivenJson,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "../validation/values.ts";
import { isRunFailureCode, runFailureText } from "./failureTexts.ts";
import { answerText, cellText, dataText, memberNames, valueText } from "./typedValues.ts";

/**
 * Models are told where each of a list's texts ends, people read them one below the other. Who is asked reads rows as a
 * table, too; what a flow gives to people may also go on to programs.
 */
export type Audience = "models" | "people" | "asked";

interface Reading {
  readonly audience: Audience;
  readonly t: Translate;
  readonly isStep: (id: string) => boolean;
  readonly tableOf?: ((value: unknown) => string | undefined) | undefined;
  /** People read Markdown, where the others have to read as they were typed. For programs and models all stay as they are. */
  readonly kindOf?: KindOf | undefined;
}

export type KindOf = (text: string) => TextKind;
const asItIs: KindOf = () => "markdown";

const linkTo = ({ id, name }: ValueRecord): string => fileLink(String(id), String(name));

const FILE_FIELDS = ["id", "name", "mediaType", "size"];
const isFile = (value: unknown): value is ValueRecord =>
  isRecord(value) &&
  isUuidShaped(value["id"]) &&
  isString(value["name"]) &&
  isString(value["mediaType"]) &&
  Object.keys(value).every((key) => FILE_FIELDS.includes(key));

/** The links with which a step's files go on. Undefined for all else. */
function filesText(value: unknown): string | undefined {
  const files = Array.isArray(value) ? value : [value];
  return files.length > 0 && files.every(isFile) ? files.map(linkTo).join(", ") : undefined;
}

const dataIn = (text: string): unknown => (looksLikeJson(text) ? parseGivenJson(text) : undefined);

/** A flow whose result is what another has said gives that as JSON. */
function innermost(text: string | undefined, kindOf = asItIs): string | undefined {
  if (text === undefined) return undefined;
  const data = dataIn(text);
  return data === undefined ? textBetween(text, kindOf(text)) : (saidIn(data, kindOf) ?? text);
}

/** A flow that gives what it was started with says all of it in its text, and once more by names for programs. */
function withoutRepeated(value: unknown): unknown {
  if (!isRecord(value) || !isString(value["text"])) return value;
  const { text, files, is_partial: _isPartial, ...named } = value;
  const paragraphs = `\n\n${text}\n\n`;
  const isSaid = ([name, each]: [string, unknown]): boolean => {
    if (each !== null && typeof each === "object")
      return paragraphs.includes(`\n\n${valueText(each)}\n\n`) || Object.entries(each).every(isSaid);
    const said = innermost(valueText(each)) ?? "";
    return (
      said === "" || [said, labelledText(name, said)].some((line) => paragraphs.includes(`\n\n${line}\n\n`))
    );
  };
  return Object.entries(named).every(isSaid) ? { text, files } : value;
}

/** What a tool or a called flow has said, with links to the files that the flow gives beside it. */
function saidIn(result: unknown, kindOf = asItIs): string | undefined {
  const value = withoutRepeated(result);
  const given = isRecord(value) && Array.isArray(value["files"]) ? value["files"] : [];
  const files = recordsIn(given).filter(({ id, name }) => isString(id) && isString(name));
  if (!isRecord(value) || files.length === 0 || files.length < given.length)
    return innermost(answerText(value), kindOf);
  const text = innermost(answerText({ ...value, files: [] }), kindOf);
  const links = files.filter(({ id }) => !text?.includes(String(id))).map((file) => `- ${linkTo(file)}`);
  return text === undefined ? undefined : [text, links.join("\n")].filter(isFilledText).join("\n\n");
}

/** In a text for other programs, which can't follow links. */
export function plainText(value: unknown): string {
  const files = Array.isArray(value) ? value : [value];
  const names =
    files.length > 0 && files.every(isFile) ? files.map(({ name }) => name).join(", ") : undefined;
  return memberNames(value) ?? names ?? dataText(value);
}

/** What a step has found in a library, as people read it: under its title, without ids and scores. */
function passageText(value: unknown): string | undefined {
  const library = valueAt(value, "source", "libraryName");
  if (!isRecord(value) || !isString(value["title"]) || !isString(value["content"]) || !isString(library))
    return undefined;
  const title = value["title"].replace(/[\\*_[\]<>`]/g, "\\$&");
  return `**${title}** (${library})\n\n${value["content"]}`;
}

/** How a step's result stands in a text that no program reads. */
export function readableText(value: unknown, reading: Reading): string {
  const { audience, t, isStep, tableOf, kindOf } = reading;
  const join = (parts: readonly unknown[]) =>
    parts
      .map((part) => readableText(part, reading))
      .filter(isFilledText)
      .join("\n\n");
  const textIn = (each: unknown) =>
    saidIn(each, kindOf) ?? (audience === "models" ? undefined : passageText(each));
  const isTexts = (list: unknown[]) =>
    list.length > 0 && list.every((item) => isString(item) || textIn(item) !== undefined);
  /** A flow that ends with a loop gives its list as JSON. */
  function listed(text: string): string {
    const data = audience === "models" ? undefined : dataIn(text);
    const isRow = audience === "asked" && kindOf !== undefined && isRecord(data);
    return isRow || (Array.isArray(data) && (audience === "asked" || isTexts(data)))
      ? readableText(data, reading)
      : text;
  }
  // What a model has read from each of several files, say, are rows.
  const rows =
    Array.isArray(value) && audience !== "models" ? value.map((each) => isString(each) && dataIn(each)) : [];
  if (rows.length > 1 && rows.every(isRecord)) return readableText(rows, reading);
  // What one called flow has said is another one's input as JSON.
  if (isString(value) && (audience === "asked" || dataIn(value) === undefined))
    return listed(innermost(value, kindOf) ?? value);
  const answer = textIn(value) ?? filesText(value);
  if (answer !== undefined) return listed(answer);
  if (isRecord(value)) {
    const { code } = value;
    if (Object.keys(value).join() === "code,message" && isString(code) && isRunFailureCode(code))
      return runFailureText(code, t, { error: value });
    const ids = Object.keys(value);
    if (ids.length > 0 && ids.every(isStep)) return join(Object.values(value));
  }
  if (audience !== "models" && Array.isArray(value) && isTexts(value)) return join(value);
  if (audience === "asked") {
    // Models read data as such.
    const row = isRecord(value) && kindOf ? Object.entries(value) : [];
    if (row.length > 0 && row.every(([, each]) => each === null || typeof each !== "object"))
      return row.map(([name, each]) => labelledText(name, cellText(each))).join("\n\n");
    // Rows, and why others were refused.
    if (Array.isArray(value) && value.some(isString))
      return join([value.filter((each) => !isString(each)), ...value.filter(isString)]);
  }
  const table = tableOf?.(value);
  return table === undefined ? valueText(value) : `\n\n${table}\n\n`;
}

/** For people: a flow's result that isn't a text is JSON, which programs read. */
export function readableResult(result: string, t: Translate, kindOf?: KindOf): string {
  const value = dataIn(result) ?? result;
  const text = readableText(value, { audience: "people", t, isStep: isUuidShaped, kindOf });
  return text === valueText(value) ? result : text;
}

export const saysNothing = (value: unknown): boolean =>
  value === null || value === "" || (Array.isArray(value) && value.length === 0);

/** Of what a run gives: its text, or else all values as JSON. */
export function resultIn({ text, is_partial: _mark, ...others }: ValueRecord): string {
  if (isFilledText(text)) return text;
  const { files, ...values } = others;
  const isOnlyFiles = Object.values(values).every(saysNothing);
  if (!isOnlyFiles) return JSON.stringify(others);
  return files === undefined || saysNothing(files) ? "" : JSON.stringify(files);
}
