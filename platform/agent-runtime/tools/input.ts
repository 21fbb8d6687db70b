import { isRecord } from "@corvane/client-sdk/validation/values.ts";

/** One field of a tool's input: what the model is told of it, and how its value is read. */
export interface Field<Value> {
  readonly schema: object;
  readonly isOptional: boolean;
  /** Gives nothing for a value that is none. */
  read(value: unknown): Value | undefined;
}

export type Fields = Readonly<Record<string, Field<unknown>>>;
export type InputOf<Described extends Fields> = {
  readonly [Name in keyof Described]: Described[Name] extends Field<infer Value> ? Value : never;
};

export const text = (description: string): Field<string> => ({
  schema: { type: "string", description },
  isOptional: false,
  read: (value) => (typeof value === "string" ? value : undefined),
});

/** A whole number from 1. Models like to write them as texts. */
export const count = (description: string): Field<number> => ({
  schema: { type: "integer", minimum: 1, description },
  isOptional: false,
  read: (value) => (Number.isSafeInteger(Number(value)) && Number(value) >= 1 ? Number(value) : undefined),
});

export const flag = (description: string): Field<boolean> => ({
  schema: { type: "boolean", description },
  isOptional: false,
  read: (value) => (typeof value === "boolean" ? value : { true: true, false: false }[String(value)]),
});

export const choice = <const Value extends string>(
  values: readonly Value[],
  description: string,
): Field<Value> => ({
  schema: { type: "string", enum: values, description },
  isOptional: false,
  read: (value) => values.find((allowed) => allowed === value),
});

export const record = <const Described extends Fields>(fields: Described): Field<InputOf<Described>> => ({
  schema: schemaOf(fields),
  isOptional: false,
  read: (value) => (isRecord(value) ? tryRead(fields, value) : undefined),
});

export const list = <Value>(item: Field<Value>, description: string): Field<readonly Value[]> => ({
  schema: { type: "array", items: item.schema, description },
  isOptional: false,
  read(value) {
    if (!Array.isArray(value)) return undefined;
    const items = value.map((each) => item.read(each));
    return items.includes(undefined) ? undefined : (items as Value[]);
  },
});

export const optional = <Value>(field: Field<Value>): Field<Value | undefined> => ({
  ...field,
  isOptional: true,
});

export const schemaOf = (fields: Fields): object => ({
  type: "object",
  properties: Object.fromEntries(Object.entries(fields).map(([name, { schema }]) => [name, schema])),
  required: Object.keys(fields).filter((name) => !fields[name]?.isOptional),
  additionalProperties: false,
});

/** Reads an input; its failure tells the model what to mend. */
export function readInput<Described extends Fields>(fields: Described, value: unknown): InputOf<Described> {
  if (!isRecord(value))
    throw new Error("The input is no complete JSON object. If it got too long, do it in smaller parts.");
  const read = Object.entries(fields).map(([name, field]) => {
    const given = value[name] ?? undefined;
    if (given === undefined && field.isOptional) return [name, undefined];
    const result = field.read(given);
    if (result === undefined)
      throw new Error(`"${name}" is missing or wrong: ${JSON.stringify(field.schema)}`);
    return [name, result];
  });
  return Object.fromEntries(read) as InputOf<Described>;
}

function tryRead<Described extends Fields>(fields: Described, value: object): InputOf<Described> | undefined {
  try {
    return readInput(fields, value);
  } catch {
    return undefined;
  }
}
