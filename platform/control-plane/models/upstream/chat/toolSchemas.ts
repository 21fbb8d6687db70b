/*
 * Brings the schema of a tool's input into a form that providers accept. toolSchema first makes
 * the root a plain object by merging its alternatives, and only with the adjustment
 * "withPlainSchemas" does it reduce every level to a few common keywords. The given schema is not
 * changed; it is returned as it is when its root already fits.
 */
import {
  isRecord,
  isString,
  ownValue,
  recordsIn,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { Adjustments } from "./adjustments.ts";

const COMBINATIONS = ["anyOf", "oneOf", "allOf"] as const;

/** Providers want an object at a schema's root, without alternatives beside it. */
function objectSchema(schema: unknown): ValueRecord {
  // Anything but an object counts as an empty schema, and so becomes an object without properties.
  const root = isRecord(schema) ? schema : {};
  const branches = COMBINATIONS.flatMap((key) => recordsIn(root[key]));
  if (branches.length === 0 && root["type"] === "object" && isRecord(root["properties"])) return root;
  const { anyOf: _any, oneOf: _one, allOf, enum: _enum, not: _not, ...rest } = root;
  // The root comes last, so its own property wins over one of the same name in an alternative.
  const properties = [...branches, root].map((each) => each["properties"]).filter(isRecord);
  // Only the root and allOf hold in every case. What a single branch of anyOf or oneOf requires
  // may be absent from a valid input.
  const required = [root, ...recordsIn(allOf)].flatMap((each) =>
    Array.isArray(each["required"]) ? each["required"] : [],
  );
  return {
    ...rest,
    type: "object",
    properties: Object.assign({}, ...properties) as ValueRecord,
    ...(required.length > 0 && { required: [...new Set(required)] }),
  };
}

/**
 * Ends the replacing of references in a schema that refers to itself; anything deeper becomes an
 * empty schema.
 */
const MAX_DEPTH = 12;

/** Only what every provider reads. Of alternatives the first remains, and references are replaced. */
function plainSchema(schema: unknown, root: ValueRecord, depth = 0): ValueRecord {
  if (!isRecord(schema) || depth > MAX_DEPTH) return {};
  const { $ref: reference, description } = schema;
  // Finds only direct entries: "#/$defs/Pier" gives "$defs" and "Pier". Without a match both are
  // empty.
  const [, group = "", name = ""] = /^#\/(\$defs|definitions)\/([^/]+)$/.exec(String(reference)) ?? [];
  const definitions = root[group];
  const [alternative] = COMBINATIONS.flatMap((key) => recordsIn(schema[key]));
  const other = isRecord(definitions)
    ? ownValue(definitions, name)
    : schema["properties"]
      ? undefined
      : alternative;
  // The description beside a reference or alternatives wins over that of the schema put in its
  // place.
  if (other) return { ...plainSchema(other, root, depth + 1), ...(isString(description) && { description }) };
  const { type, enum: values, items, properties, required } = schema;
  const plain = (value: unknown) => plainSchema(value, root, depth + 1);
  const fields = isRecord(properties)
    ? Object.fromEntries(Object.entries(properties).map(([key, value]) => [key, plain(value)]))
    : undefined;
  // Of the types "string" and "null" only "string" remains. Required names without a property are
  // dropped.
  return {
    type: Array.isArray(type) ? type.find((each) => each !== "null") : type,
    description,
    enum: Array.isArray(values) && values.every(isString) ? values : undefined,
    items: items === undefined ? undefined : plain(items),
    properties: fields,
    required: Array.isArray(required) ? required.filter((key) => fields && String(key) in fields) : undefined,
  };
}

/** A tool's schema as providers take it; the plain form only after a refusal, since it says less. */
export function toolSchema(given: unknown, adjustments: Pick<Adjustments, "has">): ValueRecord {
  const schema = objectSchema(given);
  return adjustments.has("withPlainSchemas") ? plainSchema(schema, schema) : schema;
}
