import {
  isFilledText,
  isOneOf,
  isRecord,
  isString,
  isTextList,
  isUuidShaped,
  parseGivenJson,
  valueAt,
  type ValueRecord,
} from "../validation/values.ts";

const ARGUMENT_TYPES = ["string", "number", "integer", "boolean", "object", "array"] as const;
export type ArgumentType = (typeof ARGUMENT_TYPES)[number];

export interface ArgumentField {
  readonly name: string;
  readonly type: ArgumentType;
  readonly description: string;
  readonly required: boolean;
}

/** Undefined also for what is too long for a number, and would get other digits. */
function finiteNumber(text: string): number | undefined {
  const number = isFilledText(text) ? Number(text) : Number.NaN;
  const isChanged = /^\s*[-+]?\d+\s*$/.test(text) && !Number.isSafeInteger(number);
  return Number.isFinite(number) && !isChanged ? number : undefined;
}

const booleans = new Map([
  ["true", true],
  ["false", false],
]);

/** What a form stores for a typed text; undefined leaves the field unset. */
export function parseValueInputText(text: string, type: string): unknown {
  if (text === "") return undefined;
  if (text.includes("{{")) return text;
  switch (type) {
    case "number":
    case "integer":
      return finiteNumber(text) ?? text;
    case "boolean":
    case "switch":
      return booleans.get(text) ?? text;
    case "array":
    case "object":
    case "attachment":
    case "members": {
      const value = parseGivenJson(text);
      return value === undefined ? text : value;
    }
    default:
      return text;
  }
}

/** The same for a tool's argument, where a value of another type stays text. */
export function parseArgumentFieldText(text: string, type: ArgumentType): unknown {
  if (type === "string" || text.includes("{{")) return text;
  if (type === "boolean") return booleans.get(text) ?? text;
  if (type === "number" || type === "integer") {
    const number = finiteNumber(text);
    return number === undefined || (type === "integer" && !Number.isInteger(number)) ? text : number;
  }
  const value = parseGivenJson(text);
  return (type === "array" ? Array.isArray(value) : isRecord(value)) ? value : text;
}

export function argumentFieldsFromSchema(schema: ValueRecord): ArgumentField[] {
  const properties = isRecord(schema["properties"]) ? schema["properties"] : {};
  const required = Array.isArray(schema["required"]) ? schema["required"].filter(isString) : [];
  return Object.entries(properties).flatMap(([name, property]) => {
    if (!name || !isRecord(property)) return [];
    const { type, description } = property;
    return [
      {
        name,
        type: isOneOf(type, ARGUMENT_TYPES) ? type : "string",
        description: isString(description) ? description : "",
        required: required.includes(name),
      },
    ];
  });
}

interface NamedMember extends ValueRecord {
  readonly actorId: string;
  readonly displayName: string;
}

const isMember = (value: unknown): value is NamedMember =>
  isRecord(value) && isUuidShaped(value["actorId"]) && isFilledText(value["displayName"]);

/** The members that a form's field or a search for one holds. Undefined for all else. */
export function membersIn(value: unknown): readonly NamedMember[] | undefined {
  const members: unknown[] = Array.isArray(value) ? value : [value];
  return members.length > 0 && members.every(isMember) ? members : undefined;
}

/** As people name them. */
export const memberNames = (value: unknown): string | undefined =>
  membersIn(value)
    ?.map(({ displayName }) => displayName)
    .join(", ");

const CONTENT_TYPES = ["text", "image", "audio", "resource", "resource_link"];

/** What a tool has said, if the value is a tool's list of content. */
export function toolText(value: unknown): string | undefined {
  if (!Array.isArray(value) || !value.every((item) => isOneOf(valueAt(item, "type"), CONTENT_TYPES)))
    return undefined;
  const texts = value
    .map((item) => valueAt(item, "type") === "text" && valueAt(item, "text"))
    .filter(isString);
  return texts.length > 0 ? texts.join("\n") : undefined;
}

/** What a called flow has said, if it has given neither files nor other values. */
function flowText(value: unknown): string | undefined {
  if (!isRecord(value) || !isString(value["text"]) || !Array.isArray(value["files"])) return undefined;
  const { text, is_partial: _isPartial, ...others } = value;
  const saysNoMore = (other: unknown) =>
    other === null ||
    other === "" ||
    other === text ||
    (typeof other === "object" && Object.keys(other ?? {}).length === 0);
  return Object.values(others).every(saysNoMore) ? text : undefined;
}

/** A tool's or a called flow's answer that is nothing but a text. */
export const answerText = (value: unknown): string | undefined => toolText(value) ?? flowText(value);

/** What a query has found, without the names of its columns. */
export const queriedRows = (value: unknown): readonly unknown[] | undefined =>
  isRecord(value) && isTextList(value["columns"]) && Array.isArray(value["rows"]) ? value["rows"] : undefined;

/** How a step's result stands in a text for programs, which rely on a called flow's being data. */
export const dataText = (value: unknown): string => toolText(value) ?? valueText(value);

/** How a stored value stands in a text field. */
export const valueText = (value: unknown): string =>
  value === undefined || value === null ? "" : isString(value) ? value : JSON.stringify(value);

/** How it stands where only people read it: they know nothing of 0.30000000000000004. */
export const cellText = (value: unknown): string =>
  valueText(typeof value === "number" && !Number.isInteger(value) ? Number(value.toPrecision(15)) : value);
