import type { MessageKey } from "@corvane/localization";
import { useRef, useState } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useMutation } from "../data/useMutation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { AGENTS } from "./context.ts";
import { isVersionConflict, WORKER_ERRORS } from "./errors.ts";

type WriteOptions<Input, Result> = NonNullable<Parameters<typeof useMutation<Input, Result>>[1]>;

/** A write after which the screen reloads, whether it succeeded or not. */
export const useWrite = <Input = void, Result = unknown>(
  perform: (input: Input) => Promise<Result>,
  options?: WriteOptions<Input, Result>,
) => useMutation(perform, { invalidates: [[AGENTS]], errors: WORKER_ERRORS, ...options });

interface FormOptions {
  readonly successMessage?: string;
  readonly errors?: ErrorTable;
  readonly onClose: () => void;
}

/** Props for a `FormDialog` that closes on success, and keeps its input after a failure. */
export function useWriteForm(submit: () => Promise<unknown>, { onClose, ...options }: FormOptions) {
  const { mutate, isPending, errorText } = useWrite(submit, {
    ...options,
    inlineError: true,
    onSuccess: onClose,
  });
  return { busy: isPending, error: errorText, onSubmit: mutate, onClose };
}

/**
 * The version that a form was opened on, so that it cannot overwrite a change that the user has not seen.
 * Once they have been told of the conflict, saving again applies to the current version.
 */
export function useBaseVersion<Version>(
  current: Version,
): (write: (version: Version) => Promise<unknown>) => Promise<unknown> {
  const [base] = useState(current);
  const hasConflicted = useRef(false);
  return (write) =>
    write(hasConflicted.current ? current : base).catch((error: unknown) => {
      hasConflicted.current ||= isVersionConflict(error);
      throw error;
    });
}

interface Batch<Item> {
  readonly items: readonly Item[];
  readonly apply: (item: Item) => Promise<unknown>;
  /** Shown when every item succeeded. */
  readonly successMessage?: string;
}

/** Applies a write to records one after another, going on after a failure. Failed records stay selected. */
export function useBatch<Item extends { readonly id: string }>(errors: ErrorTable, partialKey: MessageKey) {
  const t = useTranslate();
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  const batch = useWrite(
    async ({ items, apply, successMessage }: Batch<Item>) => {
      const failures: unknown[] = [];
      const completed = new Set<string>();
      for (const item of items) {
        await apply(item).then(
          () => completed.add(item.id),
          (error: unknown) => failures.push(error),
        );
      }
      setKeys((selected) => new Set([...selected].filter((id) => !completed.has(id))));
      if (completed.size === 0) throw failures[0];
      if (failures.length > 0)
        productToast.error(t(partialKey, { completed: completed.size, total: items.length }));
      else if (successMessage) productToast.success(successMessage);
    },
    { errors },
  );
  return { ...batch, selection: { keys, onChange: setKeys } };
}
