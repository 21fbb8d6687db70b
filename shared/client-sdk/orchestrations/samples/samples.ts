/*
 * Builds example values from JSON schemas, schema rows, input fields and output settings, and
 * turns sample values into text to read or a curl command to copy. The builders share one table of
 * empty values, so a type starts the same way wherever it is sampled. Beside them stand checks for
 * input field definitions and for the field that a mock lookup matches on; these return problems
 * as data instead of throwing. Nothing here keeps state between calls.
 */
import type { Translate } from "@corvane/localization/translator.ts";
import {
  isFilledText,
  isRecord,
  isString,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "../../validation/values.ts";

const MAX_DEPTH = 8;
export const SCHEMA_TYPES = ["string", "number", "integer", "boolean", "object", "array", "any"] as const;

const isSchemaType = (type: unknown): type is (typeof SCHEMA_TYPES)[number] =>
  (SCHEMA_TYPES as readonly unknown[]).includes(type);

/** One that can't be shown field by field. */
const isAdvancedSchema = (schema: ValueRecord): boolean =>
  Array.isArray(schema["type"]) ||
  ["$ref", "oneOf", "anyOf", "allOf", "not", "if", "patternProperties"].some((key) =>
    Object.hasOwn(schema, key),
  );

/**
 * Functions rather than values, so that each call gets its own object or list and changing one
 * sample can't alter another.
 */
const emptyValues = new Map<unknown, () => unknown>([
  ["string", () => ""],
  ["number", () => 0],
  ["integer", () => 0],
  ["boolean", () => false],
  ["object", () => ({})],
  ["array", () => []],
  ["members", () => []],
  ["attachment", () => []],
  ["null", () => null],
]);

/** What a new value of a type starts as. Types that are written as text start empty. */
export const emptyValueOf = (type: unknown): unknown => (emptyValues.get(type) ?? (() => ""))();

/**
 * The first rule that fits wins: `const`, `default`, the first `enum` choice, then the type. So
 * `{"type":"array","items":{"type":"integer"}}` gives `[0]`, while a list without `items` gives
 * `[null]`.
 */
export function sampleValueFromJsonSchema(given: unknown, depth = 0): unknown {
  // Ends schemas that nest too deeply or contain themselves. Depth 8 is still sampled; what lies
  // below becomes null.
  if (depth > MAX_DEPTH) return null;
  const schema = isRecord(given) ? given : {};
  for (const keyword of ["const", "default"]) if (Object.hasOwn(schema, keyword)) return schema[keyword];
  const { enum: choices, type, properties, items } = schema;
  if (Array.isArray(choices) && choices.length > 0) return choices[0] as unknown;
  // Comes after the explicit values, so a schema with `oneOf` and a `default` still gives its
  // default.
  if (isAdvancedSchema(schema)) return null;
  if (type === "array") return [sampleValueFromJsonSchema(items, depth + 1)];
  if (type === "object")
    return Object.fromEntries(
      Object.entries(isRecord(properties) ? properties : {}).map(([name, property]) => [
        name,
        sampleValueFromJsonSchema(property, depth + 1),
      ]),
    );
  return isSchemaType(type) && type !== "any" ? emptyValueOf(type) : null;
}

export function schemaTypeLabel(schema: unknown, t: Translate): string {
  if (!isRecord(schema) || isAdvancedSchema(schema)) return t("orchestration.schemaTree.advancedType");
  const label = (type: unknown) => t(`orchestration.schemaEditor.type.${isSchemaType(type) ? type : "any"}`);
  const { type, items, enum: choices } = schema;
  // An item type that is missing or no single known name is labelled as "any".
  if (type === "array") return `${label(type)} · ${label(isRecord(items) ? items["type"] : undefined)}`;
  const isEnum = Array.isArray(choices) && choices.length > 0;
  return isEnum ? `${label(type)} · ${t("orchestration.schemaTree.enumType")}` : label(type);
}

interface SchemaRow {
  readonly id: string;
  readonly parentId?: string | undefined;
  readonly name: string;
  readonly type: string;
  readonly itemType?: string | undefined;
}

/**
 * Rows are a flat list linked by `parentId`. A row `items` of type array with a child `n` of type
 * number gives `{"items":[{"n":0}]}`. Rows whose parent isn't in the list are never reached.
 */
export function sampleValueFromSchemaRows(rows: readonly SchemaRow[]): unknown {
  // An empty parent id counts as none, so such rows are at the top.
  const children = Map.groupBy(rows, ({ parentId }) => parentId || undefined);
  function valueOf(row: SchemaRow, above: readonly string[]): unknown {
    // A row whose id already occurs above it is treated as a leaf; without this, a repeated id
    // that is its own parent would recurse forever.
    const below = above.includes(row.id) ? [] : (children.get(row.id) ?? []);
    if (below.length > 0) {
      const value = Object.fromEntries(
        below.map((child) => [child.name, valueOf(child, [...above, row.id])]),
      );
      return row.type === "array" ? [value] : value;
    }
    return row.type === "array" ? [emptyValueOf(row.itemType ?? "string")] : emptyValueOf(row.type);
  }
  const top = children.get(undefined) ?? [];
  const [only, ...others] = top;
  // A single array row named `$` stands for the whole value, so the list itself is returned and
  // not an object with a `$` key.
  if (only?.name === "$" && only.type === "array" && others.length === 0) return valueOf(only, []);
  return Object.fromEntries(
    top.filter(({ name }) => isFilledText(name)).map((row) => [row.name, valueOf(row, [])]),
  );
}

const memberSample = () => ({
  actorId: "",
  displayName: "",
  status: "ACTIVE",
  employeeNumber: null,
  organization: null,
  directSupervisor: null,
  avatar: null,
});

export const sampleInputFieldValues = (fields: readonly ValueRecord[]): ValueRecord =>
  Object.fromEntries(
    fields.flatMap(({ name, type, options, memberOutput }) => {
      if (!isFilledText(name)) return [];
      // Without a first option the field still appears, as an empty text.
      if (type === "select") return [[name, valueAt(options, 0, "key") ?? ""]];
      if (memberOutput === "object-v1" && type === "member") return [[name, memberSample()]];
      if (memberOutput === "object-v1" && type === "members") return [[name, [memberSample()]]];
      // Members without `object-v1` end here too: `members` starts as an empty list, `member` as
      // an empty text.
      return [[name, emptyValueOf(type)]];
    }),
  );

export type InputFieldProblem = "invalidConfiguration" | "invalidSelectOptions" | "duplicateName";

/**
 * Keys must be filled and differ from each other, since a set of them has to be as large as the
 * list.
 */
const areOptionsValid = (options: unknown): boolean =>
  Array.isArray(options) &&
  options.length > 0 &&
  options.every((option: unknown) => isRecord(option) && isFilledText(option["key"])) &&
  new Set(options.map((option: ValueRecord) => option["key"])).size === options.length;

/** The list as it is, or why the first field in it can't be used. */
export function validateInputFieldDefinitions(
  given: unknown,
):
  | { readonly fields: readonly ValueRecord[] }
  | { readonly reason: InputFieldProblem; readonly index: number } {
  if (!Array.isArray(given)) return { reason: "invalidConfiguration", index: 0 };
  const names = new Set<string>();
  for (const [index, field] of (given as readonly unknown[]).entries()) {
    if (!isRecord(field) || !isString(field["name"]) || !isString(field["type"]))
      return { reason: "invalidConfiguration", index };
    const { name, type, options, memberOutput } = field as { name: string } & ValueRecord;
    // Only a select may have options; on any other type even an empty list is refused.
    if (type === "select" ? !areOptionsValid(options) : options !== undefined)
      return { reason: "invalidSelectOptions", index };
    const isMember = type === "member" || type === "members";
    if (memberOutput !== undefined && !(isMember && (memberOutput === "object-v1" || memberOutput === "id")))
      return { reason: "invalidConfiguration", index };
    // Names are compared without outer blanks, so `a` and `a ` collide, though the returned fields
    // keep their names as given.
    if (names.has(name.trim())) return { reason: "duplicateName", index };
    names.add(name.trim());
  }
  return { fields: given as ValueRecord[] };
}

export interface MockRecordField {
  readonly value: string;
  readonly label: string;
  readonly sample: string;
}

/** The texts in sample records by which one of them can be looked up. */
export function listMockRecordFields(data: unknown): MockRecordField[] {
  const records = isRecord(data) ? recordsIn(data["records"]) : [];
  const found = new Map<string, MockRecordField>();
  const walk = (record: ValueRecord, path: readonly string[]) => {
    for (const [key, value] of Object.entries(record)) {
      // Paths are joined with dots, so a key `a.b` couldn't be told from `b` within `a`.
      if (key.includes(".")) continue;
      const keys = [...path, key];
      // An empty sample is replaced by the first filled one from a later record; a filled one
      // stays.
      if (isRecord(value)) walk(value, keys);
      else if (isString(value) && !found.get(keys.join("."))?.sample)
        found.set(keys.join("."), { value: keys.join("."), label: keys.join(" › "), sample: value });
    }
  };
  for (const record of records) walk(record, []);
  return [...found.values()];
}

/**
 * Reports a problem only if lookup is on, the records offer fields and the chosen one isn't among
 * them. A blank choice or records without texts pass.
 */
export function validateMockLookupField(
  { executionMode, data, lookupMatchField: field }: ValueRecord,
  message: string,
) {
  const options = executionMode === "lookup" ? listMockRecordFields(data) : [];
  return options.length === 0 || !isFilledText(field) || options.some(({ value }) => value === field)
    ? []
    : [
        {
          path: "lookupMatchField",
          code: "MOCK_RECORD_FIELD_UNAVAILABLE",
          message,
          severity: "error",
        } as const,
      ];
}

const EXAMPLE = "example";

export function sampleOutputNodeResult({ outputMode, output_variables: variables }: ValueRecord): unknown {
  if (outputMode === "files") return [{ name: "result.pdf", url: "https://example.com/result.pdf" }];
  if (outputMode !== "json") return EXAMPLE;
  const named = recordsIn(variables);
  return Object.fromEntries(named.flatMap(({ name }) => (isFilledText(name) ? [[name, EXAMPLE]] : [])));
}

/** To be read, not parsed: items of lists stand without quotes. */
export function renderYamlLikeSample(value: unknown, depth = 0): string {
  const indent = "  ".repeat(depth);
  // Null is an object to `typeof`, but has to be printed in place like a plain value.
  const isNested = (inner: unknown) => typeof inner === "object" && inner !== null;
  if (Array.isArray(value))
    return value
      .map((item: unknown) =>
        isNested(item)
          ? `${indent}-\n${renderYamlLikeSample(item, depth + 1)}`
          : `${indent}- ${String(item)}`,
      )
      .join("\n");
  if (!isRecord(value)) return `${indent}${JSON.stringify(value)}`;
  return Object.entries(value)
    .map(([key, inner]) => {
      const name = `${indent}${JSON.stringify(key)}:`;
      return isNested(inner)
        ? `${name}\n${renderYamlLikeSample(inner, depth + 1)}`
        : `${name} ${JSON.stringify(inner)}`;
    })
    .join("\n");
}

/** A shell expands these within double quotes. As escapes they are the same JSON. */
const SHELL_CHARACTERS = /[$`!]/g;
const unicodeEscape = (character: string) => `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;

/** To be replaced by whoever copies the sample. */
export const SAMPLE_DELIVERY_KEY = "<unique-delivery-key>";

export function webhookCurlSample({ payload }: ValueRecord): string {
  const json = JSON.stringify(payload ?? {}).replace(SHELL_CHARACTERS, unicodeEscape);
  // The variables in these fixed lines stay unescaped, because the shell is meant to fill them in.
  return [
    'curl -X POST "$CORVANE_API_URL/v1/orchestration-webhooks/$TRIGGER_ID" \\',
    '  -H "Authorization: Bearer $WEBHOOK_SECRET" \\',
    `  -H "X-Corvane-Delivery: ${SAMPLE_DELIVERY_KEY}" \\`,
    '  -H "Content-Type: application/json" \\',
    `  --data ${JSON.stringify(json)}`,
  ].join("\n");
}
