import { isSame, isVersionConflict, mergeEdit } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { useLayoutEffect, useRef, useState } from "react";
import { useLeaveGuard } from "../shell/tabs/useLeaveGuard.ts";
import { EditConflict } from "./editConflict.ts";
import { useInvalidate, type QueryKey } from "./invalidation.ts";

/** Of each field its label, and how its value reads where that isn't a text. */
export type FieldLabels<Fields> = {
  readonly [Name in keyof Fields]-?:
    | (Fields[Name] extends string | number | boolean | undefined ? string : never)
    | readonly [label: string, text: (value: Fields[Name]) => string];
};

interface SharedEditOptions<Shown, Fields> {
  readonly fieldsOf: (record: Shown) => Fields;
  readonly labels: FieldLabels<Fields>;
  /** Reads the record once more. Without it, the queries that `reloads` names bring a newer one to the page. */
  readonly load?: () => Promise<Shown>;
  readonly reloads?: readonly QueryKey[];
  /** Its writes name no version, so that nobody else would notice a conflict. */
  readonly isUnversioned?: boolean;
}

/** As many others may save between a look at the record and its writing. */
const MAX_ATTEMPTS = 4;

/** A reload that has ended shows at once; what it doesn't change never does. */
const SHOWN_WITHIN_MS = 1000;

function textOf<Value>(
  label: string | readonly [label: string, text: (value: Value) => string],
  value: Value,
): readonly [string, string | boolean] {
  if (typeof label !== "string") return [label[0], label[1](value)];
  return [label, typeof value === "boolean" ? value : String(value ?? "")];
}

/**
 * How every form saves a record that others may change while it is open: only the fields that its user has changed are
 * written, onto the newest record. What somebody else has changed in them is shown first, and the form keeps what was
 * typed; saving again then replaces it.
 */
export class SharedEdit<Shown, Fields extends object> {
  #shown: Shown;
  #newest: Shown;
  #seen: Fields;
  #onShown: (() => void) | undefined;

  constructor(shown: Shown, seen: Fields) {
    this.#shown = shown;
    this.#newest = shown;
    this.#seen = seen;
  }

  /** A field that reads like the record is seen as it is now: forms follow what their user hasn't touched. */
  follow(shown: Shown, edited: Fields, fieldsOf: (record: Shown) => Fields): void {
    // What was loaded after a conflict is newer than what the page has shown all along.
    if (this.#shown !== shown && !isSame(this.#shown, shown)) {
      this.#newest = shown;
      this.#onShown?.();
    }
    this.#shown = shown;
    const standing = fieldsOf(this.#newest);
    for (const name of Object.keys({ ...this.#seen, ...standing }) as (keyof Fields)[])
      if (isSame(edited[name], standing[name])) this.#seen = { ...this.#seen, [name]: standing[name] };
  }

  /** The record that the page gets by a reload. */
  async shownAfter(reload: () => Promise<unknown>): Promise<Shown> {
    const { promise: isShown, resolve } = Promise.withResolvers<void>();
    this.#onShown = resolve;
    await reload();
    const timer = setTimeout(resolve, SHOWN_WITHIN_MS);
    await isShown;
    clearTimeout(timer);
    return this.#newest;
  }

  /** Without a field in `changes`, it is left as it is. */
  async save<Result>(
    changes: Partial<Fields>,
    {
      fieldsOf,
      labels,
      load,
      isUnversioned,
    }: SharedEditOptions<Shown, Fields> & { readonly load: () => Promise<Shown> },
    write: (fields: Fields, newest: Shown) => Promise<Result>,
  ): Promise<Result> {
    // Settled before a reload: the page then follows the record in what its user hasn't touched, and `changes` doesn't.
    const seen = this.#seen;
    const own = Object.fromEntries(
      Object.entries(changes).filter(([name, value]) => !isSame(value, seen[name as keyof Fields])),
    );
    if (isUnversioned) this.#newest = await load();
    for (let attempt = 1; ; attempt++) {
      const standing = fieldsOf(this.#newest);
      const { merged, unseen } = mergeEdit(this.#seen, { ...this.#seen, ...own }, standing);
      if (unseen.length > 0) {
        const shownNow = Object.fromEntries(unseen.map((name) => [name, standing[name]]));
        this.#seen = { ...this.#seen, ...shownNow };
        throw new EditConflict(unseen.map((name) => textOf(labels[name], standing[name])));
      }
      const refused = this.#newest;
      try {
        return await write(merged, refused);
      } catch (error) {
        if (!isVersionConflict(error) || attempt === MAX_ATTEMPTS) throw error;
        // The page may have a newer one already.
        if (this.#newest === refused) this.#newest = await load();
        if (isSame(refused, this.#newest)) throw error;
      }
    }
  }
}

/** The fields that differ from `standing`. */
const changedIn = <Fields extends object>(fields: Partial<Fields>, standing: Fields): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(fields).filter(([name, value]) => !isSame(value, standing[name as keyof Fields])),
  ) as Partial<Fields>;

/** Has the user asked before they leave what differs from the record, but neither by itself nor since it was saved. */
function useUnsavedFields<Fields extends object>(edited: Fields, standing: Fields, isKept: boolean) {
  const changed = changedIn(edited, standing);
  /** Until they are changed again. */
  const [settled, setSettled] = useState<Partial<Fields>>(changed);
  const [isSaving, setSaving] = useState(false);
  const names = Object.keys(settled) as (keyof Fields)[];
  const untouched = names.filter((name) => isSame(settled[name], edited[name]));
  if (untouched.length < names.length)
    setSettled(Object.fromEntries(untouched.map((name) => [name, settled[name]])) as Partial<Fields>);
  const isUnsaved = Object.keys(changed).some((name) => !untouched.includes(name as keyof Fields));
  useLeaveGuard(isUnsaved && !isKept, isSaving);
  return async <Result>(written: Partial<Fields>, write: Promise<Result>): Promise<Result> => {
    setSaving(true);
    try {
      const result = await write;
      setSettled((current) => ({ ...current, ...written }));
      return result;
    } finally {
      setSaving(false);
    }
  };
}

/** The `SharedEdit` of a form that is open on `shown`, and now says `edited`. Whoever leaves it with changes is asked. */
export function useSharedEdit<Shown, Fields extends object>(
  shown: Shown,
  edited: Fields,
  options: SharedEditOptions<Shown, Fields> & {
    /** What the user saw when they wrote what the form begins with, for a form whose texts are kept. */
    readonly seen?: Fields | undefined;
    /** Its texts are drafts, which come back by themselves. */
    readonly isKept?: boolean;
    /** What the user has chosen, where `edited` lacks some of it until something is loaded. */
    readonly chosen?: Fields;
  },
) {
  const [edit] = useState(() => new SharedEdit(shown, options.seen ?? options.fieldsOf(shown)));
  const follow = useUnsavedFields(options.chosen ?? edited, options.fieldsOf(shown), options.isKept === true);
  const invalidate = useInvalidate();
  const latest = useRef({ edited, options });
  useLayoutEffect(() => {
    latest.current = { edited, options };
    edit.follow(shown, edited, options.fieldsOf);
  });
  /** `changes` are those of a control that saves by itself, while the form waits. */
  return <Result>(
    write: (fields: Fields, newest: Shown) => Promise<Result>,
    changes: Partial<Fields> = latest.current.edited,
  ): Promise<Result> => {
    const { load, reloads = [], ...rest } = latest.current.options;
    const reload = () => edit.shownAfter(() => invalidate(...reloads));
    return follow(changes, edit.save(changes, { ...rest, load: load ?? reload }, write));
  };
}
