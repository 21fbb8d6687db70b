import { startedWith } from "../automations/prompt.ts";
import { findReferredName } from "./fieldNames.ts";
import { answerText, queriedRows, toolText } from "./typedValues.ts";
import { readOwnPath } from "../results/presentation.ts";
import { isFilledText, isRecord, isString, isTextList, parseGivenJson } from "../validation/values.ts";

/** Texts in JSON may hold code, too, but none that ends at the beginning of a line. */
const CODE = [/```(?:json)?(.*?)```/gs, /^[^\S\n]*```(?:json)?(.*?)^[^\S\n]*```/gms];

/** The last JSON that an answer holds. */
export function resultIn(text: string): unknown {
  const blocks = CODE.flatMap((code) =>
    Array.from(text.matchAll(code), ({ index, 0: all, 1: block = "" }) => ({
      end: index + all.length,
      block,
    })),
  ).toSorted((one, other) => one.end - other.end);
  return [...blocks.map(({ block }) => block), text]
    .map(parseGivenJson)
    .findLast((value) => value !== undefined);
}

/** As some services call a webhook. */
const FORM = /^[^\s=&]+=[^\s=&]*(?:&[^\s=&]+=[^\s=&]*)*$/;

/** What a model, most tools and a called flow answer is a text, also where it says data, as an automation's may at its end. */
export function saidData(value: unknown): unknown {
  const text = isString(value) ? startedWith(value) : (answerText(value) ?? toolText([value]));
  if (text === undefined) return undefined;
  const data = resultIn(text);
  // JSON without blanks may hold an address with parameters, and look like a form.
  return data === undefined && FORM.test(text) ? Object.fromEntries(new URLSearchParams(text)) : data;
}

function readField(value: unknown, segment: string): unknown {
  const own = readOwnPath(value, [segment]);
  const name = own === undefined && isRecord(value) && findReferredName(Object.keys(value), segment);
  return isString(name) ? readOwnPath(value, [name]) : own;
}

/** Like `readOwnPath`, but goes on within such data: a field of it would read as empty otherwise. */
export function readSaidPath(value: unknown, path: readonly string[]): unknown {
  const [segment, ...rest] = path;
  if (segment === undefined) return value;
  const own = readField(value, segment);
  const found = own === undefined ? undefined : readSaidPath(own, rest);
  if (found !== undefined) return found;
  const said = saidData(value);
  return said === undefined ? undefined : readSaidPath(said, path);
}

/** Many programs answer a list as the only field of an object. */
function onlyList(data: unknown): unknown {
  const [only, ...others] = isRecord(data) ? Object.values(data) : [data];
  return Array.isArray(only) && others.length === 0 ? only : undefined;
}

/** Others add its length or a status: `{"code":0,"data":{"total":2,"rows":[…]}}`. */
function listWithin(data: unknown): unknown {
  const { columns, header = columns, rows } = isRecord(data) ? data : {};
  // The names of a table's columns are no second list.
  if (isTextList(header) && Array.isArray(rows)) return rows;
  const parts = isRecord(data) ? Object.values(data) : [];
  const lists = parts.filter(Array.isArray);
  const records = lists.length === 0 ? parts.filter(isRecord) : [];
  return lists.length === 1 ? lists[0] : records.length === 1 ? listWithin(records[0]) : undefined;
}

/** Without what a query or a called flow gives beside the list that it is asked for. */
function ownParts(value: unknown): unknown {
  const rows = queriedRows(value);
  if (rows || !isRecord(value)) return rows ?? value;
  const { text, files, is_partial: _isPartial, ...others } = value;
  if (!isString(text) || !Array.isArray(files)) return value;
  const isNamed = Object.values(others).some((other) => Array.isArray(other) || isRecord(other));
  // Words are no empty list.
  return isNamed || (files.length === 0 && isFilledText(text)) ? others : files;
}

/** What a run was started with, if whoever has called it sent data: that comes as a text, beside a list of no files. */
function sentData(value: unknown): unknown {
  const { input, files } = isRecord(value) ? value : {};
  const isCall = isString(input) && Array.isArray(files) && files.length === 0;
  return isCall ? resultIn(startedWith(input)) : undefined;
}

const LIST_MARK = /^(?:[-*•]\s+|\d+(?:[.)]\s+|、))/;

/** As people type one: a line for each, or all in one. */
export function typedList(text: string): string[] {
  const parts = (separator: RegExp) =>
    startedWith(text)
      .split(separator)
      .flatMap((part) => part.trim().replace(LIST_MARK, "") || []);
  const lines = parts(/\n/);
  return lines.length > 1 ? lines : parts(/[;；、，]|,(?!\d)/);
}

/** What "for each" goes through. */
export function listIn(value: unknown): unknown {
  const sent = sentData(value);
  const list = onlyList(sent) ?? listWithin(sent);
  if (list) return list;
  const said = saidData(value);
  const own = ownParts(value);
  // What a tool has said comes in a list of texts, mostly of one.
  return onlyList(said) ?? listWithin(said) ?? onlyList(own) ?? listWithin(said ?? own);
}
