/*
 * Adds a file to the comparison list of its scope. The list is in a shared store that the button
 * both reads and writes, so buttons for the same file and scope change to the check mark together.
 */
import Check from "lucide-react/icons/check";
import GitCompare from "lucide-react/icons/git-compare";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { createStore, useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

export interface CompareCandidate {
  /** Who compares: the JSON text of tenant, workspace and actor. */
  readonly scope: string;
  readonly workItemId: string;
  readonly fileId: string;
  readonly fileName: string;
}

/** The files chosen for a comparison, by scope. All views share it. */
export const comparisonSets = createStore<Record<string, readonly CompareCandidate[] | undefined>>({});

export function CompareAddButton({ candidate }: { readonly candidate: CompareCandidate }) {
  const t = useTranslate();
  const chosen = useStore(comparisonSets, (sets) => sets[candidate.scope]) ?? [];
  // Files are told apart by `fileId` alone. `aria-disabled` doesn't stop clicks, so the handler
  // checks this too, or a file could be listed twice.
  const isAdded = chosen.some(({ fileId }) => fileId === candidate.fileId);
  return (
    <IconButton
      size="compact"
      icon={isAdded ? Check : GitCompare}
      label={t(isAdded ? "documentPreview.compareAlreadyAdded" : "documentPreview.compareAdd")}
      aria-disabled={isAdded}
      onClick={() => isAdded || comparisonSets.set({ [candidate.scope]: [...chosen, candidate] })}
    />
  );
}
