import * as z from "zod/mini";
import type { Schema } from "@corvane/client-sdk/validation/parse.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";

/**
 * A tool's input fields: any zod schema that JSON Schema can express. These shorthands add the
 * description for the model, and accept numbers and booleans that a model wrote as strings. Each request carries
 * the listed tools, so a field has a description only where its name and the tool's own description leave something open.
 */
export type Fields = z.core.$ZodShape;
export type InputOf<Shape extends Fields> = z.infer<z.ZodMiniObject<Shape>>;

export const described = <Value>(schema: Schema<Value>, description?: string): Schema<Value> =>
  description === undefined ? schema : schema.check(z.describe(description));

const coerced = <Value>(convert: (value: unknown) => unknown, schema: Schema<Value>): Schema<Value> =>
  z.pipe(z.transform(convert), schema);

export const text = (description?: string) => described(z.string(), description);

export const count = (description: string, minimum = 1) =>
  coerced(
    (value) => (typeof value === "string" ? Number(value) : value),
    described(z.int().check(z.gte(minimum)), description),
  );

export const flag = (description?: string) =>
  coerced(
    (value) => (value === "true" || value === "false" ? value === "true" : value),
    described(z.boolean(), description),
  );

export const choice = <const Value extends string>(
  values: readonly Value[],
  description?: string,
): Schema<Value> => described(z.enum(values), description) as Schema<Value>;

export const list = <Item>(item: Schema<Item>, description?: string, ...checks: z.core.$ZodCheck<Item[]>[]) =>
  described(z.array(item).check(...checks), description);

/** Models write `null` for a field that they mean to omit. */
export const optional = <Value>(field: Schema<Value>) =>
  z.optional(coerced((value) => value ?? undefined, z.optional(field)));

export const record = z.object;

export function jsonSchemaOf(schema: Schema): object {
  // Some providers reject the `$schema` key, and `propertyNames`, which a record brings.
  const { $schema: _dialect, ...rest } = z.toJSONSchema(schema, {
    override({ jsonSchema }) {
      delete jsonSchema.propertyNames;
      // These tell the model nothing, but would stand some forty times in each request.
      if (jsonSchema.additionalProperties === false) delete jsonSchema.additionalProperties;
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
      if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum;
    },
  });
  return rest;
}

/** The parsed input, or an error that tells the model what to correct. */
export function parseInput<Input>(
  schema: Schema<Input>,
  value: unknown,
): { input: Input } | { error: string } {
  if (!isRecord(value)) {
    return { error: "The input is not a complete JSON object. If it got too long, do it in smaller parts." };
  }
  const result = schema.safeParse(value);
  if (result.success) return { input: result.data };
  const problems = result.error.issues.map(({ path, code }) => `"${path.join(".")}" (${code})`);
  return { error: `Missing or invalid: ${problems.join(", ")}. Follow the tool's schema.` };
}
