import { Activity, use, useLayoutEffect, useMemo, useRef, type ReactNode } from "react";
import { DocumentTabContext, useDocumentTabVisible, type DocumentTab } from "../../shell/tabs/documentTab.ts";

/** Hides an overlay with its tab, as it is drawn outside of the page, which may run on under another tab. */
export function TabOverlay({ children }: { readonly children: ReactNode }) {
  const isVisible = useDocumentTabVisible();
  const tab = use(DocumentTabContext);
  /** While the overlay is hidden, what is typed there is still asked about. */
  const removals = useRef<(() => void)[]>(undefined);
  useLayoutEffect(() => {
    if (isVisible) return undefined;
    removals.current = [];
    return () => {
      for (const remove of removals.current ?? []) remove();
      removals.current = undefined;
    };
  }, [isVisible]);
  const ofOverlay = useMemo<DocumentTab | undefined>(
    () =>
      tab && {
        ...tab,
        addCloseGuard(guard, options) {
          const remove = tab.addCloseGuard(guard, options);
          return () => {
            if (removals.current) removals.current.push(remove);
            else remove();
          };
        },
      },
    [tab],
  );
  return (
    <DocumentTabContext value={ofOverlay}>
      <Activity mode={isVisible ? "visible" : "hidden"}>{children}</Activity>
    </DocumentTabContext>
  );
}
