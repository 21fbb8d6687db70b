/*
 * Shows one file or web page of the companion in its own window. The surface waits for a
 * workspace, then loads the companion snapshot and the preview request side by side; the pane
 * appears when both are there. Later requests are pushed by the host and replace the loaded one in
 * place. Escape and the pane's close button both ask the host to close the preview.
 */
import { ErrorState, LoadingState } from "@corvane/product-ui/components/feedback/AsyncView.tsx";
import { ProductToaster } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { isComposing } from "@corvane/product-ui/components/forms/composition.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { PreviewPane } from "@corvane/product-ui/preview/PreviewPane.tsx";
import { use, useEffect, useEffectEvent, useMemo } from "react";
import type {
  DigitalCompanionPreviewRequest,
  DigitalCompanionSnapshot,
} from "../../shared/digitalCompanion/types.ts";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { AccountContext, useBridge, useWorkspace } from "../data/pageContext.ts";
import { createWorkbenchActions } from "../workbench/actions/workbenchActions.ts";
import { renderDesktopBrowserPage } from "../workbench/DesktopBrowserWebview.tsx";
import { companionDirectory } from "./chat/actions.ts";
import { useCompanion } from "./useCompanion.ts";
import { useCompanionWorkbench } from "./useCompanionWorkbench.ts";

interface CompanionPreviewProps {
  readonly companion: DigitalCompanionSnapshot;
  /**
   * Kind "file" carries a name and a path; otherwise the title and url are used.
   */
  readonly request: DigitalCompanionPreviewRequest;
}

function CompanionPreview({ companion, request }: CompanionPreviewProps) {
  const { digitalCompanion } = useBridge();
  const context = useCompanionWorkbench(undefined);
  const actions = useMemo(() => createWorkbenchActions(context), [context]);
  const { runtimeDirectory, runtimeDirectoryBookmark } = companion;
  // Built from the two fields instead of the snapshot, so a refetched snapshot with the same two
  // values keeps the same directory object.
  const directory = useMemo(
    () => companionDirectory({ runtimeDirectory, runtimeDirectoryBookmark }),
    [runtimeDirectory, runtimeDirectoryBookmark],
  );
  const title = request.kind === "file" ? request.name : request.title;
  useEffect(() => {
    document.title = title;
  }, [title]);
  useEffect(() => {
    function closeOnEscape(event: KeyboardEvent): void {
      // Menus, dialogs and fields have their own use for it.
      const isOwnUse = event.defaultPrevented || isComposing(event);
      if (event.key !== "Escape" || isOwnUse) return;
      // A key event can also have the document or window as its target, and these have no closest
      // method; the optional call then gives undefined and Escape closes the preview.
      if ((event.target as Element).closest?.("input, textarea, [contenteditable=true]")) return;
      void digitalCompanion.closePreview();
    }
    window.addEventListener("keydown", closeOnEscape);
    return () => window.removeEventListener("keydown", closeOnEscape);
  }, [digitalCompanion]);
  return (
    <PreviewPane
      actions={actions}
      directory={directory}
      target={request.kind === "file" ? { path: request.path } : { url: request.url }}
      renderBrowserPage={renderDesktopBrowserPage}
      onClose={() => void digitalCompanion.closePreview()}
    />
  );
}

function Preview() {
  const t = useTranslate();
  const { digitalCompanion } = useBridge();
  const { id } = useWorkspace();
  const companion = useCompanion();
  const request = useQuery({
    key: ["digitalCompanion", "preview"],
    staleMs: Infinity,
    load: () => digitalCompanion.preview(id),
  });
  // The pushed request goes straight into the query's data. The effect event keeps the
  // subscription tied to the bridge alone, not to each new setData.
  const show = useEffectEvent(request.setData);
  useEffect(() => digitalCompanion.onPreviewChanged((changed) => show(changed)), [digitalCompanion]);

  // Data is checked before errors, so a failed refetch does not take away a preview whose data is
  // still held.
  if (companion.data && request.data)
    return <CompanionPreview companion={companion.data} request={request.data} />;
  // One failed query is enough for the error state, even while the other still loads, since the
  // pane needs both.
  if (companion.error === undefined && request.error === undefined)
    return (
      <div className="p-6">
        <LoadingState />
      </div>
    );
  return (
    <ErrorState
      message={t("desktop.workbench.preview.missing")}
      onRetry={() => {
        // Either query may be the one that failed, so both start again.
        companion.refetch();
        request.refetch();
      }}
    />
  );
}

/** The page of the window that shows a file of the companion's, or a web page. */
export function DigitalCompanionPreviewSurface() {
  return (
    <main className="flex h-dvh flex-col bg-surface">
      {currentWorkspace(use(AccountContext)) ? <Preview /> : <LoadingState />}
      <ProductToaster />
    </main>
  );
}
