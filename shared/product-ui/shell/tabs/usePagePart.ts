import { useCallback, useMemo, useState } from "react";
import { leavePart, useSurroundingTab, type DocumentTab } from "./documentTab.ts";

/**
 * For whatever replaces a part of a page. What stands in that part gets `part` as its `DocumentTabContext`, and `leave` asks
 * about what is unsaved there, before it replaces it.
 */
export function usePagePart() {
  const tab = useSurroundingTab();
  const [id] = useState(() => Symbol("part"));
  const part = useMemo<DocumentTab>(
    () => ({
      ...tab,
      addCloseGuard: (guard, options) =>
        tab.addCloseGuard(guard, { ...options, parts: [...(options?.parts ?? []), id] }),
    }),
    [tab, id],
  );
  return { part, leave: useCallback((replace: () => unknown) => leavePart(id, replace), [id]) };
}
