/*
 * Gives the shared entry preview its desktop host, which stages files, loads their previews and
 * opens local HTML. A file is staged through the bridge in an upload batch and can then be
 * previewed by its id, while local HTML skips staging and goes to the bridge as bytes. The host is
 * memoised, so consumers get a new one only when the bridge objects, the workspace or the
 * translation change.
 */
import { desensitizationFileBatchLifecycle } from "@corvane/client-sdk/desensitization/fileBatch.ts";
import { uploadFilesWithRecovery } from "@corvane/client-sdk/files/uploadRecovery.ts";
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
  const { workItems, productSettings } = useBridge();
  const { desensitization } = productSettings;
  const { id: workspaceId } = useWorkspace();
  const host = useMemo(
    (): EntryPreviewHost => ({
      async stage(file, contextId) {
        // Without a context id no redaction lifecycle is passed, and the file is staged outside
        // any such batch.
        const outcome = await uploadFilesWithRecovery(
          [file],
          async (each, batchId) =>
            workItems.stageEntryPreviewAttachment(workspaceId, await readAttachmentSource(each), batchId),
          contextId === undefined
            ? undefined
            : desensitizationFileBatchLifecycle(desensitization, workspaceId, "prepare", true, contextId),
        );
        const [staged] = outcome.uploaded;
        // The batch's own error goes first; the check below covers a batch that completed without
        // returning a file.
        if (!outcome.completed) throw outcome.error;
        if (!staged) throw new Error("DESENSITIZATION_OUTPUT_INVALID");
        return staged;
      },
      loadPreview: ({ id }, signal) => loadDesktopAttachmentPreview(workItems, workspaceId, id, signal, t),
      async loadLocalHtml(file, signal) {
        const bytes = new Uint8Array(await file.arrayBuffer());
        // Reading the file doesn't react to the signal, so an abort is checked here, before a
        // draft preview is opened that someone would have to close.
        signal.throwIfAborted();
        const url = await workItems.openDraftHtmlPreview(bytes).catch((cause: unknown) => {
          throw new Error(t("attachment.loadFailed"), { cause });
        });
        // The caller owns the opened preview and ends it with this. A failed close is swallowed,
        // since nobody waits for it and it would surface as an unhandled rejection.
        const release = () => void workItems.closeDraftHtmlPreview(url).catch(() => undefined);
        return { status: "ready", kind: "HTML_SANDBOX", content: "", localHtml: { url, release } };
      },
    }),
    [workItems, desensitization, workspaceId, t],
  );
  return (
    <ProductEntryAttachmentPreviewProvider value={host}>{children}</ProductEntryAttachmentPreviewProvider>
  );
}
