import { isRecord, isString, type ValueRecord } from "../validation/values.ts";

export type AuditValue = string | number | boolean | null;

/** One thing that an audited change has touched, such as a setting or a rule. */
export type AuditChange = {
  /** A field of the record, or a name that people have given. */
  readonly what: string;
  /** Null before it was there, and after it is gone. */
  readonly before: AuditValue;
  readonly after: AuditValue;
};

/** Records hold no more of them. */
export const MAX_AUDIT_CHANGES = 100;

export const isAuditValue = (value: unknown): value is AuditValue =>
  value === null || isString(value) || typeof value === "number" || typeof value === "boolean";

/** What a record's payload says of changes. A control plane of another version may word them otherwise. */
export const readAuditChanges = ({ changes }: ValueRecord): readonly AuditChange[] =>
  (Array.isArray(changes) ? changes : []).flatMap((change) => {
    if (!isRecord(change)) return [];
    const { what, before = null, after = null } = change;
    return isString(what) && isAuditValue(before) && isAuditValue(after) ? [{ what, before, after }] : [];
  });

/** Those fields that differ. */
export function changedValues(
  before: Readonly<Record<string, AuditValue>> = {},
  after: Readonly<Record<string, AuditValue>>,
): AuditChange[] {
  const [earlier, later] = [before, after].map((fields) => new Map(Object.entries(fields)));
  return [...new Set([...Object.keys(after), ...Object.keys(before)])].flatMap((what) => {
    const [from = null, to = null] = [earlier?.get(what), later?.get(what)];
    return from === to ? [] : [{ what, before: from, after: to }];
  });
}

/**
 * What has become of each item of a list. `keyOf` tells which of them are the same one. Where an item has kept
 * its value, its `details` stand in the value's place.
 */
export function changedItems<Item>(
  before: readonly Item[],
  after: readonly Item[],
  keyOf: (item: Item) => string,
  describe: (item: Item) => {
    readonly what: string;
    readonly value: AuditValue;
    readonly details?: AuditValue;
  },
): AuditChange[] {
  const left = [...before];
  const take = (matches: (item: Item) => boolean) => {
    const index = left.findIndex(matches);
    return index < 0 ? undefined : left.splice(index, 1)[0];
  };
  // Names may repeat, so those that have stayed as they were go first.
  const others = after.filter((item) => !take((each) => JSON.stringify(each) === JSON.stringify(item)));
  const changed = others.map((item) => {
    const earlier = take((each) => keyOf(each) === keyOf(item));
    const { what, value, details = value } = describe(item);
    if (earlier === undefined) return { what, before: null, after: value };
    const { value: before, details: detailsBefore = before } = describe(earlier);
    return before === value
      ? { what, before: detailsBefore, after: details }
      : { what, before, after: value };
  });
  return [...changed, ...left.map(describe).map(({ what, value }) => ({ what, before: value, after: null }))];
}
