import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { useEffect } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import {
  attachmentDownloadFailureMessage,
  installDesktopAttachmentDownloads,
  type AttachmentSaver,
} from "./downloads.ts";

const UNAVAILABLE: AttachmentSaver = {
  saveAttachment: () => Promise.reject(new Error("DESKTOP_ATTACHMENT_DOWNLOAD_UNAVAILABLE")),
};

export function AttachmentDownloads(): undefined {
  const t = useTranslate();
  const { workItems } = useBridge();
  const { id: workspaceId } = useWorkspace();
  useEffect(
    () =>
      installDesktopAttachmentDownloads(
        document,
        "saveAttachment" in workItems ? (workItems as AttachmentSaver) : UNAVAILABLE,
        workspaceId,
        () => productToast.success(t("attachment.downloadSucceeded")),
        (failure) => productToast.error(attachmentDownloadFailureMessage(failure, t)),
      ),
    [workItems, workspaceId, t],
  );
}
