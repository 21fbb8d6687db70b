import { useState } from "react";

/**
 * The form of a record that others may change meanwhile. Without own changes it follows the record; with some, it
 * saves onto the version that it shows, and after a conflict onto the one that has been loaded since.
 */
export function useVersionedForm<Loaded extends { readonly version: number }, Form extends object>(
  loaded: Loaded,
  formOf: (loaded: Loaded) => Form,
) {
  const [base, setBase] = useState(loaded);
  const [form, setForm] = useState(() => formOf(loaded));
  const [hasFailed, setFailed] = useState(false);
  const isDirty = JSON.stringify(form) !== JSON.stringify(formOf(base));
  function show(next: Loaded): void {
    setBase(next);
    setForm(formOf(next));
    setFailed(false);
  }
  if (base.version < loaded.version && !isDirty) show(loaded);
  return {
    form,
    isDirty,
    version: hasFailed ? Math.max(base.version, loaded.version) : base.version,
    change: (changes: Partial<Form>) => setForm((current) => ({ ...current, ...changes })),
    discard: () => show(loaded),
    onSaved: show,
    onError: () => setFailed(true),
  };
}
