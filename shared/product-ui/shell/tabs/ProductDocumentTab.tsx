import { Activity, useEffect, useMemo, useState, type ReactNode } from "react";
import { uncoverTopDialog } from "../../components/overlays/pointerEvents.ts";
import { ConfirmProvider } from "../../components/overlays/useConfirm.tsx";
import {
  DocumentTabContext,
  DocumentTabVisibleContext,
  registerCloseGuard,
  registerWrite,
  type DocumentTab,
} from "./documentTab.ts";

interface ProductDocumentTabProps {
  readonly id: string;
  readonly active: boolean;
  /** Keeps the page running while it is hidden. Other pages keep their state, but their effects stop. */
  readonly retained: boolean;
  /** Its page has something to do before anybody looks at it. */
  readonly startsHidden?: boolean | undefined;
  readonly onReplaceRoute: DocumentTab["replaceRoute"];
  readonly children: ReactNode;
}

/** The life of one tab's page. Most are first rendered when the tab is first shown. */
export function ProductDocumentTab({
  id,
  active,
  retained,
  startsHidden = false,
  onReplaceRoute,
  children,
}: ProductDocumentTabProps) {
  const [visited, setVisited] = useState(active || startsHidden);
  const [guardCount, setGuardCount] = useState(0);
  const tab = useMemo<DocumentTab>(
    () => ({
      replaceRoute: onReplaceRoute,
      beginWrite: () => registerWrite(id),
      addCloseGuard(guard, options) {
        const unregister = registerCloseGuard(id, guard, options);
        setGuardCount((count) => count + 1);
        return () => {
          unregister();
          setGuardCount((count) => count - 1);
        };
      },
    }),
    [id, onReplaceRoute],
  );
  // After the effects of all that the tab shows.
  useEffect(() => {
    if (active) uncoverTopDialog();
  }, [active]);
  if (active && !visited) setVisited(true);
  if (!visited) return undefined;
  // A guard is an effect, and has to outlast a switch to another tab.
  const running = active || retained || guardCount > 0;
  return (
    <DocumentTabContext value={tab}>
      <DocumentTabVisibleContext value={active}>
        <ConfirmProvider
          isOnScreen={active}
          around={(content) => <Activity mode={running ? "visible" : "hidden"}>{content}</Activity>}
        >
          {children}
        </ConfirmProvider>
      </DocumentTabVisibleContext>
    </DocumentTabContext>
  );
}
