/*
 * Defines the flat table of parameter rows, in which a tree is expressed by parent ids, and
 * converts it to and from samples, values, paths and JSON-like schemas. Stored tables are first
 * read into complete rows; the other functions then group them by parent and walk down from the
 * roots, or climb from a row by its parent ids. Tables can be damaged, so the walks carry what
 * they have already passed and end at a loop. Names are trimmed before they become keys, and
 * unsafe ones are left out of the objects built here.
 */
import { isUnsafeKey } from "../../results/presentation.ts";
import {
  isFilledText,
  isOneOf,
  isRecord,
  isString,
  ownValue,
  type ValueRecord,
} from "../../validation/values.ts";
import { parseArgumentFieldText, valueText, type ArgumentType } from "../typedValues.ts";
import type { OrchestrationValueSchema } from "../valueSchemas.ts";

export const HTTP_PARAMETER_TYPES = [
  "string",
  "integer",
  "number",
  "boolean",
  "date",
  "datetime",
  "object",
  "array",
] as const;
export type HttpParameterType = (typeof HTTP_PARAMETER_TYPES)[number];
/**
 * The order matters: name issues are reported for the query first, then the headers, then the
 * body.
 */
export const HTTP_PARAMETER_LOCATIONS = ["query", "header", "body"] as const;
export type HttpParameterLocation = (typeof HTTP_PARAMETER_LOCATIONS)[number];

/** A parameter of a request or a field of its response. Children describe an object, or the items of a list. */
export interface HttpParameterRow {
  readonly id: string;
  /**
   * The id of another row in the same table; rows without one are roots.
   */
  readonly parentId?: string | undefined;
  readonly location: HttpParameterLocation;
  readonly name: string;
  /**
   * Held as text whatever the type, and parsed only when a request value is built. Rows with
   * children get their value from those instead.
   */
  readonly value: string;
  readonly type: HttpParameterType;
  readonly itemType?: HttpParameterType | undefined;
  readonly description?: string | undefined;
  readonly required?: boolean | undefined;
  /** Where the response has the field. */
  readonly path?: string | undefined;
}

/**
 * Objects in a sample are opened at depths 0 to 4; one at depth 5 stays as JSON text in its row.
 */
const MAX_SAMPLE_DEPTH = 5;
/**
 * Bounds the recursion through stored schemas, whose depth isn't otherwise limited.
 */
const MAX_SCHEMA_DEPTH = 64;

export const parameterType = (type: unknown): HttpParameterType =>
  isOneOf(type, HTTP_PARAMETER_TYPES) ? type : "string";

export const newHttpParameterRow = (
  location: HttpParameterLocation,
  fields: Partial<HttpParameterRow> = {},
): HttpParameterRow => ({
  id: crypto.randomUUID(),
  location,
  name: "",
  value: "",
  type: "string",
  ...fields,
});

/** The rows of a stored table. Whatever a damaged one lacks is filled in. */
export function readHttpParameterRows(rows: unknown): HttpParameterRow[] | undefined {
  // Undefined means that there is no table, so callers can fall back to older fields. An empty
  // array is a table without rows and doesn't fall back.
  if (!Array.isArray(rows)) return undefined;
  // The spread comes first, so fields not named here, such as `required`, pass through unchecked.
  // Made-up ids count only the records: the second one without an id becomes "row-1".
  return rows.filter(isRecord).map((row, index) => ({
    ...row,
    id: isFilledText(row["id"]) ? row["id"] : `row-${index}`,
    parentId: isFilledText(row["parentId"]) ? row["parentId"] : undefined,
    location: isOneOf(row["location"], HTTP_PARAMETER_LOCATIONS) ? row["location"] : "body",
    name: isString(row["name"]) ? row["name"] : "",
    value: valueText(row["value"]),
    type: parameterType(row["type"]),
    itemType: row["itemType"] === undefined ? undefined : parameterType(row["itemType"]),
    description: isString(row["description"]) ? row["description"] : undefined,
    path: isString(row["path"]) ? row["path"] : undefined,
  }));
}

const childrenOf = (rows: readonly HttpParameterRow[]) => {
  // An empty parent id is grouped with the missing ones, so calling the result without an argument
  // gives the roots.
  const groups = Map.groupBy(rows, ({ parentId }) => parentId || undefined);
  return (parentId?: string) => groups.get(parentId) ?? [];
};

/** A row and all rows below it. */
export function withDescendants(rows: readonly HttpParameterRow[], id: string): Set<string> {
  const found = new Set([id]);
  const children = childrenOf(rows);
  // A set's loop also visits what is added during it, which reaches all levels without recursion.
  // An id already in the set isn't added again, so a loop of parents ends.
  for (const each of found) for (const child of children(each)) found.add(child.id);
  return found;
}

/**
 * Null and everything else that isn't listed count as a string. 2 is an integer, 2.5 a number.
 */
const sampleType = (value: unknown): HttpParameterType => {
  if (Array.isArray(value)) return "array";
  if (isRecord(value)) return "object";
  if (typeof value === "number") return Number.isInteger(value) ? "integer" : "number";
  return typeof value === "boolean" ? "boolean" : "string";
};

/**
 * Puts each parent directly before its children, an order that merging relies on. The sample must
 * be an object; a list or a plain value at the top throws.
 */
export function httpParameterRowsFromSample(
  sample: unknown,
  location: HttpParameterLocation,
  parentId?: string,
  depth = 0,
): HttpParameterRow[] {
  if (!isRecord(sample)) throw new Error("OBJECT_REQUIRED");
  return Object.entries(sample).flatMap(([name, value]) => {
    const list: readonly unknown[] = Array.isArray(value) ? value : [];
    // A list is described by the first object in it, so [{ id: 1 }, { name: "x" }] gives a child
    // `id` only. A list without objects stays in one row as JSON text, with the type of its first
    // item.
    const nested = depth < MAX_SAMPLE_DEPTH ? (isRecord(value) ? value : list.find(isRecord)) : undefined;
    const row = newHttpParameterRow(location, {
      parentId,
      name,
      type: sampleType(value),
      itemType: list.length > 0 ? (nested ? "object" : sampleType(list[0])) : undefined,
      value: nested ? "" : valueText(value),
    });
    return nested ? [row, ...httpParameterRowsFromSample(nested, location, row.id, depth + 1)] : [row];
  });
}

export function resolveHttpParameterPaths(rows: readonly HttpParameterRow[]): HttpParameterRow[] {
  const byId = new Map(rows.map((row) => [row.id, row]));
  const own = ({ path, name }: HttpParameterRow) => path?.trim() || name.trim();
  function pathOf(row: HttpParameterRow, seen: readonly HttpParameterRow[]): string {
    const parent = row.parentId ? byId.get(row.parentId) : undefined;
    // A root, a row whose parent is missing and a loop all end the climb with the row's own path,
    // or its name if it has none.
    if (!parent || parent === row || seen.includes(parent)) return own(row);
    // Below a parent, only the name counts and a stored path is ignored, so renaming a parent
    // moves its children. Below a list, index 0 stands for its items: `id` in `data.items` becomes
    // "data.items.0.id".
    return `${pathOf(parent, [...seen, row])}${parent.type === "array" ? ".0." : "."}${row.name.trim()}`;
  }
  return rows.map((row) => ({ ...row, path: pathOf(row, []) }));
}

export type HttpParameterNameIssue = "nameRequired" | "duplicateName";

/** The rows without a name of their own, in the order in which they are reported. */
export function httpParameterNameIssues(
  request: readonly HttpParameterRow[],
  response: readonly HttpParameterRow[],
): Map<string, HttpParameterNameIssue> {
  const issues = new Map<string, HttpParameterNameIssue>();
  const seen = new Set<string>();
  const check = (row: HttpParameterRow, table: string, isBlank: boolean) => {
    const name = row.name.trim();
    // Names clash only in the same table below the same parent. As JSON, the three parts can't run
    // into each other, whatever characters a name contains.
    const key = JSON.stringify([table, row.parentId, table === "header" ? name.toLowerCase() : name]);
    // A blank row is reported as such even if another blank one precedes it, so two empty rows
    // aren't called duplicates. Of two equal names, the later row gets the issue.
    if (isBlank || !name) issues.set(row.id, "nameRequired");
    else if (seen.has(key)) issues.set(row.id, "duplicateName");
    seen.add(key);
  };
  for (const location of HTTP_PARAMETER_LOCATIONS)
    for (const row of request) if (row.location === location) check(row, location, false);
  for (const row of response) check(row, "response", !row.path?.trim());
  return issues;
}

/**
 * A map keeps the order of insertion, so its first value is the issue to report first; an empty
 * map gives undefined.
 */
export const httpParameterNameIssue = (
  request: readonly HttpParameterRow[],
  response: readonly HttpParameterRow[],
): HttpParameterNameIssue | undefined => httpParameterNameIssues(request, response).values().next().value;

/** Where a row stands in its tree, by names. */
function identityOf(rows: readonly HttpParameterRow[]) {
  const byId = new Map(rows.map((row) => [row.id, row]));
  return (row: HttpParameterRow): string => {
    const names: string[] = [];
    const seen = new Set<HttpParameterRow>();
    // Climbs from the row to its root, collecting names, and stops at a row seen before.
    for (let each: HttpParameterRow | undefined = row; each && !seen.has(each);) {
      seen.add(each);
      const name = each.name.trim();
      names.push(row.location === "header" ? name.toLowerCase() : name);
      each = each.parentId ? byId.get(each.parentId) : undefined;
    }
    // The row's own name comes first: `b` below `a` in the body is ["body","b","a"].
    return JSON.stringify([row.location, ...names]);
  };
}

/** Rows at the same place are replaced and keep their ids; new ones follow. */
export function mergeHttpParameterRows(
  existing: readonly HttpParameterRow[],
  imported: readonly HttpParameterRow[],
): HttpParameterRow[] {
  const existingKey = identityOf(existing);
  const importedKey = identityOf(imported);
  const known = new Map(existing.map((row) => [existingKey(row), row]));
  const merged = new Map(existing.map((row) => [row.id, row]));
  // Leads from imported ids to the ids used in the result. Parents must precede their children in
  // `imported`, or a child would keep the parent's imported id, which the result doesn't contain.
  const newIds = new Map<string, string>();
  for (const row of imported) {
    const match = known.get(importedKey(row));
    const id = match?.id ?? crypto.randomUUID();
    newIds.set(row.id, id);
    const parentId = row.parentId ? (newIds.get(row.parentId) ?? row.parentId) : match?.parentId;
    // Imported fields win, and those that only the existing row has are kept. Setting a known id
    // leaves the row at its position, while a new id goes to the end.
    merged.set(id, { ...match, ...row, id, parentId });
  }
  return [...merged.values()];
}

/** What a row stands for, built from the rows below it. */
export function structuredValues(
  rows: readonly HttpParameterRow[],
  location: HttpParameterLocation,
): [row: HttpParameterRow, value: unknown][] {
  // Grouping only the rows of one location keeps a child from another location out of the value.
  const children = childrenOf(rows.filter((row) => row.location === location));
  const named = (parentId?: string) => children(parentId).filter(({ name }) => isFilledText(name));
  function valueOf(row: HttpParameterRow, above: readonly string[]): unknown {
    // Rows in a loop of parents aren't reached from a root, but a child that shares its ancestor's
    // id would be its own child without end. `above` holds the ids on the way down and cuts that
    // off.
    const below = above.includes(row.id) ? [] : named(row.id);
    if (below.length > 0) {
      const value = Object.fromEntries(
        below.flatMap((child) => {
          const name = child.name.trim();
          return isUnsafeKey(name) ? [] : [[name, valueOf(child, [...above, row.id])]];
        }),
      );
      // The children of a list describe one item, so the value is a list with that single object.
      return row.type === "array" ? [value] : value;
    }
    // Dates are sent as the text that was entered, without parsing.
    if (row.type === "date" || row.type === "datetime") return row.value;
    // An empty value of an object or a list stands for an empty one and isn't passed to the
    // parser.
    if (row.value === "" && row.type === "object") return {};
    return row.value === "" && row.type === "array" ? [] : parseArgumentFieldText(row.value, row.type);
  }
  return named().map((row) => [row, valueOf(row, [])]);
}

/** "007" is a code, whatever its row says; "20.00" is an amount. */
function typedText(text: string, type: ArgumentType): unknown {
  const value = parseArgumentFieldText(text, type);
  // Only plain decimal notation becomes a number. "007" has leading zeros and stays text, "20.00"
  // passes and becomes 20, and "1e3" doesn't pass.
  return typeof value === "number" && !/^-?(?:0|[1-9]\d*)(?:\.\d+)?$/.test(text) ? text : value;
}

/** A body whose references have been filled in, with what they have left as texts in the type of its row. */
export function typedBody(body: unknown, rows: readonly HttpParameterRow[], parentId?: string): unknown {
  // The items of a list share the rows below the list's own row, so the parent id is passed on
  // unchanged.
  if (Array.isArray(body)) return body.map((item) => typedBody(item, rows, parentId));
  if (!isRecord(body)) return body;
  const own = rows.filter((row) => row.location === "body" && row.parentId === parentId);
  return Object.fromEntries(
    Object.entries(body).map(([name, value]) => {
      const row = own.find((each) => each.name.trim() === name);
      if (!row) return [name, value];
      // Only a text whose row contained a reference is converted. With "{{n}}" in an integer row,
      // the filled-in "5" becomes 5, while values typed in directly are left alone and only
      // searched for nested ones.
      const isFilled = isString(value) && row.value.includes("{{");
      return [name, isFilled ? typedText(value, schemaType(row.type)) : typedBody(value, rows, row.id)];
    }),
  );
}

const schemaType = (type: HttpParameterType) => (type === "date" || type === "datetime" ? "string" : type);

/** The shape that rows describe. `placeOf` says where in it a row without a parent stands. */
export function schemaFromRows(
  rows: readonly HttpParameterRow[],
  placeOf: (row: HttpParameterRow) => readonly string[] = ({ name }) => [name.trim()],
): OrchestrationValueSchema {
  const children = childrenOf(rows);
  function objectOf(
    members: readonly HttpParameterRow[],
    above: readonly string[],
  ): OrchestrationValueSchema {
    // Unnamed rows are skipped with all that stands below them, so a half-edited table still gives
    // a usable schema.
    const named = members.filter(({ name }) => isFilledText(name) && !isUnsafeKey(name.trim()));
    const required = named.filter((row) => row.required).map(({ name }) => name.trim());
    return {
      type: "object",
      properties: Object.fromEntries(named.map((row) => [row.name.trim(), schemaOf(row, above)])),
      ...(required.length > 0 && { required }),
    };
  }
  function schemaOf(row: HttpParameterRow, above: readonly string[]): OrchestrationValueSchema {
    const below = above.includes(row.id) ? [] : children(row.id);
    const inner = below.length > 0 ? objectOf(below, [...above, row.id]) : undefined;
    const description = row.description ? { description: row.description } : {};
    // Children describe the items in the most detail, the item type comes next, and a list with
    // neither accepts anything.
    if (row.type === "array")
      return {
        type: "array",
        items: inner ?? (row.itemType ? { type: schemaType(row.itemType) } : { type: "any" }),
        ...description,
      };
    return inner ? { ...inner, ...description } : { type: schemaType(row.type), ...description };
  }
  const root = objectOf([], []);
  const roots = children().map((row) => ({ row, place: placeOf(row) }));
  // Roots are placed one after another into an object that starts empty, because several paths may
  // share a beginning: "data.id" and "data.name" end up in the same `data`.
  return roots.reduce(
    (schema, { row, place }) => withSchemaAt(schema, place, schemaOf(row, []), row.required === true),
    root,
  );
}

/** An index in the path stands for the items of a list. */
function withSchemaAt(
  schema: OrchestrationValueSchema | undefined,
  [first, ...rest]: readonly string[],
  value: OrchestrationValueSchema,
  isRequired: boolean,
): OrchestrationValueSchema {
  // The end of the path: the value replaces whatever stood there.
  if (first === undefined) return value;
  // For "items.0.id", the step "0" meets no schema yet, so `items` becomes a list whose items have
  // `id`. Where an object already stands, as at the root, "0" is an ordinary property name.
  if (/^\d+$/.test(first) && schema?.type !== "object")
    return { type: "array", items: withSchemaAt(schema?.items, rest, value, isRequired) };
  const properties = schema?.properties ?? {};
  const own = ownValue(properties, first);
  // An empty or unsafe step ends the placement and leaves the schema as it was, so that row is
  // dropped.
  if (!first || isUnsafeKey(first)) return schema ?? { type: "object", properties };
  // Only the last step is marked as required; the objects on the way to it aren't.
  const required = [...(schema?.required ?? []), ...(isRequired && rest.length === 0 ? [first] : [])];
  return {
    ...schema,
    type: "object",
    properties: { ...properties, [first]: withSchemaAt(own, rest, value, isRequired) },
    ...(required.length > 0 && { required }),
  };
}

function rowsFromSchema(schema: unknown, parentId: string | undefined, depth: number): HttpParameterRow[] {
  if (depth > MAX_SCHEMA_DEPTH || !isRecord(schema) || !isRecord(schema["properties"])) return [];
  const required: readonly unknown[] = Array.isArray(schema["required"]) ? schema["required"] : [];
  return Object.entries(schema["properties"]).flatMap(([name, given]) => {
    const property: ValueRecord = isRecord(given) ? given : {};
    // For a list, the rows below it come from the properties of its items, the reverse of what
    // `schemaFromRows` builds.
    const items = property["type"] === "array" && isRecord(property["items"]) ? property["items"] : undefined;
    const row = newHttpParameterRow("body", {
      parentId,
      name,
      description: valueText(property["description"]),
      type: parameterType(property["type"]),
      required: required.includes(name),
      ...(items && { itemType: parameterType(items["type"]) }),
    });
    return [row, ...rowsFromSchema(items ?? property, row.id, depth + 1)];
  });
}

/** The rows from which the editor of a result's fields starts. */
export const resultSchemaParameterRows = (configuration: ValueRecord): HttpParameterRow[] =>
  readHttpParameterRows(configuration["requestParameters"]) ??
  rowsFromSchema(configuration["result_schema"], undefined, 0);

/** Keeps the keywords that rows can't express. */
function mergeSchema(previous: unknown, next: OrchestrationValueSchema): OrchestrationValueSchema {
  // With another type, the old keywords no longer fit, so nothing of the former schema is kept at
  // this place or below it.
  if (!isRecord(previous) || previous["type"] !== next.type) return next;
  // Rows do express these four, so the old ones are taken out. Otherwise a cleared description or
  // a removed `required` would come back from the former schema.
  const { properties, required: _required, items, description: _description, ...others } = previous;
  const known: ValueRecord = isRecord(properties) ? properties : {};
  // Goes through the new properties only, so a field whose row was deleted disappears, while a
  // `format` on a remaining one survives.
  return {
    ...others,
    ...next,
    ...(next.properties && {
      properties: Object.fromEntries(
        Object.entries(next.properties).map(([name, property]) => [
          name,
          mergeSchema(ownValue(known, name), property),
        ]),
      ),
    }),
    ...(next.items && { items: mergeSchema(items, next.items) }),
  };
}

/**
 * The rows are stored beside the schema, and the editor starts from them the next time. Only body
 * rows enter the schema.
 */
export const resultSchemaFromParameterRows = (rows: readonly HttpParameterRow[], previous: unknown) => ({
  requestParameters: rows,
  result_schema: mergeSchema(previous, schemaFromRows(rows.filter(({ location }) => location === "body"))),
});
