/*
 * Walks two values side by side and lists the leaves where they differ, each with its path. Equal
 * parts are cut off at once. Comparing `{ a: [1, 2] }` with `{ a: [1] }` gives one entry, labelled
 * "a[1]", with 2 and undefined.
 */
import { isRecord, ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { isEqual } from "../session/difference.ts";

export interface ValueDifference {
  /** The path, such as `config.fields[0].name`. */
  readonly label: string;
  readonly current: unknown;
  readonly compared: unknown;
}

const own = (value: unknown, key: string) => (isRecord(value) ? ownValue(value, key) : undefined);

export function listValueDifferences(current: unknown, compared: unknown, prefix = ""): ValueDifference[] {
  if (isEqual(current, compared)) return [];
  // One record is enough to go deeper: the other side then adds no keys and reads as undefined
  // under each.
  if (isRecord(current) || isRecord(compared)) {
    const keysOf = (value: unknown) => (isRecord(value) ? Object.keys(value satisfies ValueRecord) : []);
    return [...new Set([...keysOf(current), ...keysOf(compared)])]
      .toSorted((one, other) => (one < other ? -1 : 1))
      .flatMap((key) =>
        listValueDifferences(own(current, key), own(compared, key), prefix ? `${prefix}.${key}` : key),
      );
  }
  if (Array.isArray(current) || Array.isArray(compared)) {
    // A side that isn't an array counts as empty, so each item of the other is compared with
    // undefined.
    const [one, other]: unknown[][] = [current, compared].map((value) => (Array.isArray(value) ? value : []));
    const length = Math.max(one?.length ?? 0, other?.length ?? 0);
    return Array.from({ length }, (_, index) => index).flatMap((index) =>
      listValueDifferences(one?.[index], other?.[index], `${prefix}[${index}]`),
    );
  }
  return [{ label: prefix, current, compared }];
}
