import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { useRef } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { toForm, useWorkItemPorts, type FormFields, type WorkActionResult } from "./ports.ts";

/** A failure is shown as a toast, unless the caller shows it itself. */
export type ItemCommand = (
  fields: FormFields,
  options?: { readonly inlineError: boolean },
) => Promise<WorkActionResult>;

/** Commands run in turn, each on the version that the one before it left, so that quick edits never conflict. */
export function useItemCommand(item: WorkItemDetail): ItemCommand {
  const { workItemAction, reload, onNavigate } = useWorkItemPorts();
  const written = useRef(Promise.resolve(0));
  return useStableCallback<Parameters<ItemCommand>, Promise<WorkActionResult>>(async (fields, options) => {
    const before = written.current;
    const sent = before.then((version) =>
      workItemAction(undefined, toForm({ expectedVersion: Math.max(version, item.version), ...fields })),
    );
    written.current = sent.then(({ version }) => version ?? before);
    const result = await sent;
    if (result.destination) onNavigate(result.destination);
    if (result.kind === "success") return result;
    // A refusal often means that the page is out of date.
    reload();
    if (!options?.inlineError) productToast.error(result.message);
    return result;
  });
}
