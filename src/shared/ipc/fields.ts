import { isRecord, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  assertExactKeys,
  assertRequiredAndOptionalKeys,
  readBoolean,
  readField,
  readNumber,
  readOneOf,
  readRecord,
  readString,
} from "./payload.ts";

/** One argument of a request: the page passes `Input`, the host's service receives `Parsed`. */
export interface Argument<Input, Parsed = Input> {
  /** The payload's keys that it fills; none when it is the whole payload. */
  readonly required?: readonly string[];
  readonly optional?: readonly string[];
  /** Parsed before the service is looked up. */
  readonly first?: boolean;
  /** Adds the page's value to the payload and returns the payload. */
  put(payload: ValueRecord, input: Input): unknown;
  take(payload: unknown): Parsed;
}

/** An argument under a key of its own. */
export interface Field<Key extends string, Input, Parsed = Input> extends Argument<Input, Parsed> {
  readonly key: Key;
}

export function argument<const Key extends string, Value>(
  key: Key,
  read: (payload: unknown, key: string) => Value,
): Field<Key, Value> {
  return {
    key,
    required: [key],
    put: (payload, input) => Object.assign(payload, { [key]: input }),
    take: (payload) => read(payload, key),
  };
}

export const text = <const Key extends string>(key: Key) => argument(key, readString);
export const integer = <const Key extends string>(key: Key) => argument(key, readNumber);
export const flag = <const Key extends string>(key: Key) => argument(key, readBoolean);

/** A field with a parser of its own, which receives the field's value. */
export const parsed = <const Key extends string, Value>(key: Key, parse: (value: unknown) => Value) =>
  argument(key, (payload, name) => parse(readField(payload, name)));

/** Any record. The service parses it, which keeps its schema out of the bridge. */
export const uncheckedRecord = <Input>(key: string) => parsed(key, readRecord) as Argument<Input, unknown>;

/** Any value at all, which the service parses. */
export const unchecked = <Input>(key: string) => argument(key, readField) as Argument<Input, unknown>;

export const oneOf = <const Key extends string, const Value extends string>(
  key: Key,
  allowed: readonly Value[],
) => argument(key, (payload, name) => readOneOf(payload, name, allowed));

/** Left out of the payload when the page omits it. */
export const optional = <Key extends string, Input, Parsed>(
  field: Field<Key, Input, Parsed>,
): Field<Key, Input | undefined, Parsed | undefined> => ({
  ...field,
  required: [],
  optional: [field.key],
  put: (payload, input) => (input === undefined ? payload : field.put(payload, input)),
  take: (payload) => (Object.hasOwn(readRecord(payload), field.key) ? field.take(payload) : undefined),
});

/** Always sent, with or without a value. */
export const orNone = <Key extends string, Input, Parsed>(
  field: Field<Key, Input, Parsed>,
): Field<Key, Input | undefined, Parsed | undefined> => ({
  ...field,
  put: (payload, input) => field.put(payload, input as Input),
  take: (payload) => (readField(payload, field.key) === undefined ? undefined : field.take(payload)),
});

/** Sent as null when the page omits it. */
export const orNull = <Key extends string, Input, Parsed>(
  field: Field<Key, Input, Parsed>,
): Field<Key, Input | undefined, Parsed | undefined> => ({
  ...field,
  put: (payload, input) => field.put(payload, (input ?? null) as Input),
  take: (payload) => (readField(payload, field.key) === null ? undefined : field.take(payload)),
});

/** Sent as this value when the page omits it. */
export const byDefault = <Key extends string, Input, Parsed>(
  value: Input,
  field: Field<Key, Input, Parsed>,
): Field<Key, Input | undefined, Parsed> => ({
  ...field,
  put: (payload, input) => field.put(payload, input === undefined ? value : input),
});

/** Converted by `make` before it is sent. */
export const sentAs = <Key extends string, Input, Sent, Parsed>(
  make: (input: Input) => Sent,
  field: Field<Key, Sent, Parsed>,
): Field<Key, Input, Parsed> => ({
  ...field,
  put: (payload, input) => field.put(payload, make(input)),
});

/** Parsed before the service is looked up, so that its error takes precedence. */
export const first = <Kind extends Argument<never, unknown>>(kind: Kind): Kind => ({ ...kind, first: true });

/** The request's only argument is its payload. */
export const rawPayload = <Value>(read: (payload: unknown) => Value): Argument<Value> => ({
  put: (_payload, input) => input,
  take: read,
});

/** As `rawPayload`, for a record: members that hold no value are not sent. */
export const recordPayload = <Value>(read: (payload: unknown) => Value): Argument<Value> => ({
  put: (_payload, input) => (isRecord(input) ? present(input) : input),
  take: read,
});

export type InputOf<Of> = Of extends Argument<infer Input, unknown> ? Input : never;
export type ParsedOf<Of> = Of extends Argument<never, infer Parsed> ? Parsed : never;

export type AnyField = Field<string, unknown>;
type Optional<Values> = {
  [Key in keyof Values]: undefined extends Values[Key] ? Key : never;
}[keyof Values];
type RecordOf<Values> = { readonly [Key in Exclude<keyof Values, Optional<Values>>]: Values[Key] } & {
  readonly [Key in Optional<Values>]?: Values[Key];
};
type InputRecord<Fields extends readonly AnyField[]> = RecordOf<{
  [Each in Fields[number] as Each["key"]]: InputOf<Each>;
}>;
export type ParsedRecord<Fields extends readonly AnyField[]> = RecordOf<{
  [Each in Fields[number] as Each["key"]]: ParsedOf<Each>;
}>;

/** A record without required fields may itself be omitted. */
type Omittable<Fields> = Record<never, never> extends Fields ? Fields | undefined : Fields;

/** A record whose fields are spread into the payload; undeclared fields are not sent. */
export function spread<const Fields extends readonly AnyField[]>(
  ...fields: Fields
): Argument<Omittable<InputRecord<Fields>>, ParsedRecord<Fields>> {
  return {
    ...keysOf(fields),
    put(payload, input) {
      for (const field of fields) field.put(payload, (input as ValueRecord | undefined)?.[field.key]);
      return payload;
    },
    take(payload) {
      const parsed: ValueRecord = {};
      for (const field of fields) {
        const value = field.take(payload);
        if (value !== undefined) parsed[field.key] = value;
      }
      return parsed as ParsedRecord<Fields>;
    },
  };
}

/** A record of exactly these fields under one key. */
export function record<const Key extends string, const Fields extends readonly AnyField[]>(
  key: Key,
  ...fields: Fields
): Field<Key, Omittable<InputRecord<Fields>>, ParsedRecord<Fields>> {
  const inner = spread(...fields);
  const check = keyCheck(fields);
  return {
    ...argument(key, (payload, name) => {
      const value = readField(payload, name);
      check(value);
      return inner.take(value);
    }),
    put: (payload, input) => Object.assign(payload, { [key]: inner.put({}, input) }),
  };
}

/** As `spread`, but its keys are checked only after the service has been found. */
export function wholeRecord<const Fields extends readonly AnyField[]>(
  ...fields: Fields
): Argument<Omittable<InputRecord<Fields>>, ParsedRecord<Fields>> {
  const inner = spread(...fields);
  const check = keyCheck(fields);
  return {
    put: (payload, input) => inner.put(payload, input),
    take(payload) {
      check(payload);
      return inner.take(payload);
    },
  };
}

/** A parser for a record of exactly these fields. */
export function recordReader<const Fields extends readonly AnyField[]>(
  ...fields: Fields
): (value: unknown) => ParsedRecord<Fields> {
  const whole = wholeRecord(...fields);
  return (value) => whole.take(value);
}

const keysOf = (list: readonly Argument<unknown>[]) => ({
  required: list.flatMap(({ required = [] }) => required),
  optional: list.flatMap(({ optional: keys = [] }) => keys),
});

/** Checks that a value is a record with these arguments' keys and no others. */
export function keyCheck(list: readonly Argument<unknown>[]): (value: unknown) => void {
  const { required, optional: optionalKeys } = keysOf(list);
  return optionalKeys.length === 0
    ? (value) => assertExactKeys(readRecord(value), required)
    : (value) => assertRequiredAndOptionalKeys(readRecord(value), required, optionalKeys);
}
