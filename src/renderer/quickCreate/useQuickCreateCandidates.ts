/*
 * Loads each category by itself and merges the answers into one state, so a slow or failed one
 * does not hold up the others. A failure is kept as the category's status, and those that failed
 * are asked for again on reconnection.
 */
import {
  EMPTY_QUICK_CREATE_DATA,
  mergeQuickCreateCandidates,
  quickCreateCategories,
  type CategoryState,
  type QuickCreateCandidates,
  type QuickCreateCategory,
} from "@corvane/client-sdk/quickCreate/candidates.ts";
import { useReadOnReconnection } from "@corvane/product-ui/data/reconnection.ts";
import { useCallback, useEffect, useState } from "react";
import { useWorkspaceBridge } from "../data/pageContext.ts";

const stateOf = (category: QuickCreateCategory, status: CategoryState["status"]): QuickCreateCandidates => ({
  ...EMPTY_QUICK_CREATE_DATA,
  categoryStates: { [category]: { status } },
});

/** Asked for by name, a category is never answered from the host's cache, which may not know a new agent yet. */
export function useQuickCreateCandidates() {
  const { quickCreate } = useWorkspaceBridge();
  const [candidates, setCandidates] = useState(EMPTY_QUICK_CREATE_DATA);
  const refresh = useCallback(
    async (category: QuickCreateCategory): Promise<QuickCreateCandidates> => {
      // Loads overlap, so each merges into the latest state and not into the one it started from.
      // The newer answer's scope is taken over first.
      const merge = (next: QuickCreateCandidates) =>
        setCandidates((current) => mergeQuickCreateCandidates({ ...current, scope: next.scope }, next));
      merge(stateOf(category, "loading"));
      // The promise resolves even on failure: callers must look at the category's status.
      const loaded = await quickCreate.load(category).catch(() => stateOf(category, "error"));
      merge(loaded);
      return loaded;
    },
    [quickCreate],
  );
  useEffect(() => {
    for (const category of quickCreateCategories) void refresh(category);
  }, [refresh]);
  const failed = quickCreateCategories.filter(
    (category) => candidates.categoryStates[category]?.status === "error",
  );
  useReadOnReconnection(failed.length > 0, () => failed.forEach((category) => void refresh(category)));
  return { candidates, refresh };
}
