import { isSame } from "@corvane/client-sdk/validation/mergeEdit.ts";
import { useState } from "react";
import type { QueryKey } from "../../data/invalidation.ts";
import { useSharedEdit, type FieldLabels } from "../../data/useSharedEdit.ts";

/** The form of a record that others may change meanwhile, whose untouched fields follow it. */
export function useVersionedForm<Loaded extends { readonly version: number }, Form extends object>(
  loaded: Loaded,
  formOf: (loaded: Loaded) => Form,
  labels: FieldLabels<Form>,
  reloads: readonly QueryKey[],
) {
  // The answer to a save comes before the reload that it causes.
  const [saved, setSaved] = useState(loaded);
  const [edits, setEdits] = useState<Partial<Form>>({});
  const record = saved.version > loaded.version ? saved : loaded;
  const stored = formOf(record);
  const form = { ...stored, ...edits };
  return {
    form,
    isDirty: !isSame(form, stored),
    change: (changes: Partial<Form>) => setEdits((current) => ({ ...current, ...changes })),
    discard: () => setEdits({}),
    save: useSharedEdit(record, form, { fieldsOf: formOf, labels, reloads }),
    onSaved: (next: Loaded) => {
      setSaved(next);
      setEdits({});
    },
  };
}
