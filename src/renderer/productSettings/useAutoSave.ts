import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { settingsErrors } from "@corvane/product-ui/productSettings/errors.ts";
import { useState } from "react";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";

/**
 * For controls that save each change at once. Changes are written one after the other, so no control has
 * to be disabled and lose the focus; `pending` holds what to show meanwhile.
 */
export function useAutoSave<Change extends object>(write: (change: Change) => Promise<unknown>) {
  const [enqueue] = useState(createSerialQueue);
  const [saved, setSaved] = useState(false);
  const { mutate, pendingInputs, isPending } = useMutation((change: Change) => enqueue(() => write(change)), {
    errors: settingsErrors,
    concurrent: true,
    onSuccess: () => setSaved(true),
    onError: () => setSaved(false),
  });
  return {
    save: mutate,
    pending: Object.assign({}, ...pendingInputs) as Partial<Change>,
    saving: isPending,
    saved,
  };
}
