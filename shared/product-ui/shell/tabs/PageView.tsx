/*
 * Renders one view in a tab context of its own, which passes close guards on to the surrounding
 * tab and counts them. The count decides whether a view that isn't shown stays mounted but hidden,
 * or goes together with its state.
 */
import { useMemo, useState, type ReactNode } from "react";
import {
  DocumentTabContext,
  DocumentTabVisibleContext,
  useDocumentTabVisible,
  useSurroundingTab,
  type DocumentTab,
} from "./documentTab.ts";

interface PageViewProps {
  readonly isShown: boolean;
  readonly children: ReactNode;
}

/** One of the views among which a page changes. While another is shown, it stays for what is unsaved there. */
export function PageView({ isShown, children }: PageViewProps) {
  const tab = useSurroundingTab();
  const isVisible = useDocumentTabVisible();
  const [guardCount, setGuardCount] = useState(0);
  const view = useMemo<DocumentTab>(
    () => ({
      ...tab,
      addCloseGuard(guard, options) {
        const remove = tab.addCloseGuard(guard, options);
        setGuardCount((count) => count + 1);
        return () => {
          remove();
          setGuardCount((count) => count - 1);
        };
      },
    }),
    [tab],
  );
  // When the last guard of a hidden view is removed, the count falls to 0 and its children
  // unmount.
  if (!isShown && guardCount === 0) return undefined;
  return (
    <DocumentTabContext value={view}>
      <DocumentTabVisibleContext value={isVisible && isShown}>
        <div hidden={!isShown} className="size-full">
          {children}
        </div>
      </DocumentTabVisibleContext>
    </DocumentTabContext>
  );
}
