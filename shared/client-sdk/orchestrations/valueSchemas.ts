/*
 * Builds a schema from a sample value and reduces several schemas to one. The two exported
 * functions work as a pair: inference walks down the sample and, at an array, hands the schemas of
 * its elements to the merge, which recurses by property name and by array items. Neither changes
 * its input.
 */
import { isRecord } from "../validation/values.ts";

export type ValueType = "string" | "number" | "integer" | "boolean" | "object" | "array" | "any";

/** The shape of a value that nodes pass on. */
export interface OrchestrationValueSchema {
  /** "any" when absent. */
  readonly type?: ValueType;
  readonly properties?: Readonly<Record<string, OrchestrationValueSchema>>;
  readonly items?: OrchestrationValueSchema;
  readonly enum?: readonly unknown[];
  readonly required?: readonly string[];
  readonly title?: string;
  readonly description?: string;
}

const typeOf = ({ type = "any" }: OrchestrationValueSchema) => type;
const isPresent = <Value>(value: Value | undefined): value is Value => value !== undefined;

export function mergeOrchestrationSchemas(
  schemas: readonly OrchestrationValueSchema[],
): OrchestrationValueSchema {
  // An absent type counts as "any", and so does an empty list. Types must be equal to survive:
  // "integer" next to "number" already gives "any".
  const [type = "any", ...others] = new Set(schemas.map(typeOf));
  if (others.length > 0) return { type: "any" };
  if (type === "object") {
    // A property found in only some of the schemas is kept, so the elements {a: 1} and {b: "x"}
    // merge to an object with both a and b.
    const members = schemas.flatMap(({ properties = {} }) => Object.entries(properties));
    const merged = [...Map.groupBy(members, ([name]) => name)].map(
      ([name, found]) => [name, mergeOrchestrationSchemas(found.map(([, schema]) => schema))] as const,
    );
    return { type, properties: Object.fromEntries(merged) };
  }
  const enums = schemas.map((schema) => schema.enum ?? []);
  const items = schemas.map((schema) => schema.items).filter(isPresent);
  // One schema without an enum admits further values, so the enums are united only if each has
  // one. The length check is needed because every() is true for an empty list.
  return {
    type,
    ...(schemas.length > 0 &&
      enums.every(({ length }) => length > 0) && { enum: [...new Set(enums.flat())] }),
    ...(type === "array" && items.length === schemas.length && { items: mergeOrchestrationSchemas(items) }),
  };
}

export function inferSchemaFromSample(sample: unknown): OrchestrationValueSchema {
  if (Array.isArray(sample))
    return { type: "array", items: mergeOrchestrationSchemas(sample.map(inferSchemaFromSample)) };
  if (isRecord(sample)) {
    const properties = Object.entries(sample).map(
      ([name, value]) => [name, inferSchemaFromSample(value)] as const,
    );
    return { type: "object", properties: Object.fromEntries(properties) };
  }
  const type = typeof sample;
  // Whole numbers also come out as "number", since typeof doesn't tell them apart.
  return { type: type === "string" || type === "number" || type === "boolean" ? type : "any" };
}
