/*
 * Runs a whole batch as one `useMutation` call, so its items share one pending state and one
 * reload at the end, and a second batch started meanwhile is ignored. Successes and failures are
 * collected during the loop, and decide afterwards what stays selected and which message is shown.
 */
import type { MessageKey } from "@corvane/localization";
import { useState } from "react";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { followChanges } from "../shell/tabs/OngoingWork.ts";
import { useMutation, type MutationOptions } from "./useMutation.ts";

interface Batch<Item> {
  readonly items: readonly Item[];
  readonly apply: (item: Item) => Promise<unknown>;
  /** Shown when every item succeeded. */
  readonly successMessage?: string | undefined;
}

/**
 * Applies a write to records one after another, going on after a failure. `selection` is a `DataTable`'s;
 * failed records stay selected.
 */
export function useBatch<Item extends { readonly id: string }>({
  partialMessage = "common.partlyChanged",
  ...options
}: Pick<MutationOptions<Batch<Item>, void>, "invalidates" | "errors"> & {
  /** Shown when only some succeeded, with `completed` and `total`. */
  readonly partialMessage?: MessageKey;
}) {
  const t = useTranslate();
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  const batch = useMutation(async ({ items, apply, successMessage }: Batch<Item>) => {
    const failures: unknown[] = [];
    const completed = new Set<string>();
    async function applyAll(): Promise<void> {
      for (const item of items) {
        // Handling the rejection here lets the loop go on; each write settles before the next
        // starts.
        await apply(item).then(
          () => completed.add(item.id),
          (error: unknown) => failures.push(error),
        );
      }
    }
    await followChanges(applyAll());
    // Filters the selection as it is now, which may have changed during the writes. With a, b and
    // c selected and only b failing, b remains.
    setKeys((selected) => new Set([...selected].filter((id) => !completed.has(id))));
    if (completed.size === 0) throw failures[0];
    if (failures.length > 0)
      productToast.error(t(partialMessage, { completed: completed.size, total: items.length }));
    else if (successMessage) productToast.success(successMessage);
  }, options);
  return { ...batch, selection: { keys, onChange: setKeys } };
}
