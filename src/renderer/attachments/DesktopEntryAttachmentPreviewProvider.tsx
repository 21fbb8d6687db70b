import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import {
  ProductEntryAttachmentPreviewProvider,
  type EntryPreviewHost,
} from "@corvane/product-ui/workAttachments/EntryAttachments.tsx";
import { useMemo, type ReactNode } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { loadDesktopAttachmentPreview } from "./loadPreview.ts";
import { readAttachmentSource } from "./workAttachmentPort.ts";

export function DesktopEntryAttachmentPreviewProvider({ children }: { readonly children: ReactNode }) {
  const t = useTranslate();
  const { workItems } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const host = useMemo(
    (): EntryPreviewHost => ({
      stage: async (file) =>
        workItems.stageEntryPreviewAttachment(workspaceId, await readAttachmentSource(file)),
      loadPreview: ({ id }, signal) => loadDesktopAttachmentPreview(workItems, workspaceId, id, signal, t),
      async loadLocalHtml(file, signal) {
        const bytes = new Uint8Array(await file.arrayBuffer());
        signal.throwIfAborted();
        const url = await workItems.openDraftHtmlPreview(bytes).catch((cause: unknown) => {
          throw new Error(t("attachment.loadFailed"), { cause });
        });
        const release = () => void workItems.closeDraftHtmlPreview(url).catch(() => undefined);
        return { status: "ready", kind: "HTML_SANDBOX", content: "", localHtml: { url, release } };
      },
    }),
    [workItems, workspaceId, t],
  );
  return (
    <ProductEntryAttachmentPreviewProvider value={host}>{children}</ProductEntryAttachmentPreviewProvider>
  );
}
