import { hasOnlyKeys, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";

/** Makes a value of what came from outside, or fails. */
export type Reader<Value> = (value: unknown) => Value;

type Fields = Readonly<Record<string, Reader<unknown>>>;
type ValuesOf<Each extends Fields> = { readonly [Key in keyof Each]: ReturnType<Each[Key]> };

/**
 * Reads records field by field. All of a record's readers fail with its one code.
 *
 *     const { that, record, recordOfOnly, list } = recordReaders("NOTE_INVALID");
 *     const readNote = record({ id: that(isUuid), tags: list(that(isTag)) });
 */
export function recordReaders(code: string) {
  const refuse = (): never => {
    throw new Error(code);
  };

  function readFields<Each extends Fields>(fields: Each, value: ValueRecord): ValuesOf<Each> {
    const entries = Object.entries(fields).map(([key, read]) => [key, read(value[key])] as const);
    return Object.fromEntries(entries.filter(([, field]) => field !== undefined)) as ValuesOf<Each>;
  }

  return {
    refuse,

    that:
      <Value>(test: (value: unknown) => value is Value): Reader<Value> =>
      (value) =>
        test(value) ? value : refuse(),

    /** What else the record holds is left out. */
    record:
      <Each extends Fields>(fields: Each): Reader<ValuesOf<Each>> =>
      (value) =>
        readFields(fields, isRecord(value) ? value : refuse()),

    /** Fails when the record holds anything else. */
    recordOfOnly:
      <Each extends Fields>(fields: Each): Reader<ValuesOf<Each>> =>
      (value) =>
        readFields(fields, isRecord(value) && hasOnlyKeys(value, Object.keys(fields)) ? value : refuse()),

    list:
      <Value>(read: Reader<Value>, maximum = Infinity): Reader<readonly Value[]> =>
      (value) =>
        Array.isArray(value) && value.length <= maximum ? value.map((item) => read(item)) : refuse(),
  };
}

/** Nothing where there is nothing. */
export const orAbsent =
  <Value>(read: Reader<Value>): Reader<Value | undefined> =>
  (value) =>
    value === undefined ? undefined : read(value);
