import { failureText } from "../errors/failures.ts";

/** Whether two values of one field read alike. */
export const isSame = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other);

export interface MergedEdit<Fields> {
  /** The newest record with what the user has changed. */
  readonly merged: Fields;
  /** What somebody else has changed meanwhile, too, and the user hasn't seen. */
  readonly unseen: readonly (keyof Fields)[];
}

/**
 * Saving writes only what its user has changed, onto the newest record. `seen` is what the user was shown, `edited` what
 * they made of it.
 */
export function mergeEdit<Fields extends object>(
  seen: Fields,
  edited: Fields,
  newest: Fields,
): MergedEdit<Fields> {
  const names = (Object.keys({ ...newest, ...edited }) as (keyof Fields)[]).filter(
    (name) => !isSame(edited[name], seen[name]),
  );
  return {
    merged: { ...newest, ...Object.fromEntries(names.map((name) => [name, edited[name]])) },
    unseen: names.filter((name) => !isSame(newest[name], seen[name]) && !isSame(newest[name], edited[name])),
  };
}

/** The merged fields for a service that has just read the newest ones. It writes nothing over what nobody has seen. */
export function requireMerged<Fields extends object>(seen: Fields, edited: Fields, newest: Fields): Fields {
  const { merged, unseen } = mergeEdit(seen, edited, newest);
  if (unseen.length > 0) throw new Error("VERSION_CONFLICT");
  return merged;
}

export const isVersionConflict = (error: unknown): boolean =>
  /VERSION_(?:CONFLICT|CHANGED)$|^conflict$/.test(failureText(error));
