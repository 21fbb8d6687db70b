/*
 * Draws nothing; while mounted, it has attachment downloads in the document handled for the
 * current workspace and reports each outcome as a toast.
 */
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { attachmentDownloadFailureMessage, installDesktopAttachmentDownloads } from "./downloads.ts";

export function AttachmentDownloads(): undefined {
  const t = useTranslate();
  const { workItems } = useBridge();
  const { id: workspaceId } = useWorkspace();
  // The installer's result goes to React as the cleanup, which runs before another workspace or
  // language installs it again.
  useEffect(
    () =>
      installDesktopAttachmentDownloads(
        document,
        workItems,
        workspaceId,
        () => productToast.success(t("attachment.downloadSucceeded")),
        (failure) => productToast.error(attachmentDownloadFailureMessage(failure, t)),
      ),
    [workItems, workspaceId, t],
  );
}
