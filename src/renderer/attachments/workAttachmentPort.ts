/*
 * Builds the port through which the shared attachment components reach the desktop bridge. Its
 * methods add the current workspace to what the components pass, and where needed the locale, the
 * theme or the file's comment. Previews go through the translating loader, uploads first read the
 * file into bytes, and the addresses are built here without a bridge call.
 */
import { desensitizationFileBatchLifecycle } from "@corvane/client-sdk/desensitization/fileBatch.ts";
import { attachmentContentUrl, attachmentWebPreviewUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import { isAttachableSize, type AttachmentSource } from "@corvane/client-sdk/workItems/attachments.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { AttachmentFile, WorkAttachmentPort } from "@corvane/product-ui/workAttachments/types.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { loadDesktopAttachmentPreview } from "./loadPreview.ts";

/** Refuses a file that is too large before reading it. */
export async function readAttachmentSource(file: File): Promise<AttachmentSource> {
  if (!isAttachableSize(file.size)) throw new Error("DESKTOP_WORK_FILE_SIZE_INVALID");
  return {
    fileName: file.name,
    mediaType: file.type || UNKNOWN_MEDIA_TYPE,
    bytes: new Uint8Array(await file.arrayBuffer()),
  };
}

/**
 * A file may list several comments, but the bridge calls and content addresses here take one, so
 * the first is used; undefined when there is none.
 */
const commentOf = ({ commentIds }: AttachmentFile) => commentIds?.[0];
/**
 * Read from the document at each call, so the editor and the comparison get the theme in force
 * when they open. Anything but "dark" counts as light.
 */
const theme = () => (document.documentElement.dataset["theme"] === "dark" ? "dark" : "light");

/** With a work item, its uploads run in that task's redaction batch. */
export function useWorkAttachmentPort(batchWorkItemId?: string, isRedacted?: boolean): WorkAttachmentPort {
  const [t, locale] = [useTranslate(), useLocale()];
  const { workItems, productSettings } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const contentUrl = (file: AttachmentFile, inline: boolean) =>
    attachmentContentUrl(workspaceId, { ...file, commentId: commentOf(file) }, inline);
  return {
    // A getter, so each read builds a new lifecycle instead of sharing one between batches. False
    // is passed as undefined, and without a work item there is no context id.
    get batch() {
      const contextId = batchWorkItemId && `task:${batchWorkItemId}`;
      return desensitizationFileBatchLifecycle(
        productSettings.desensitization,
        workspaceId,
        "upload",
        isRedacted || undefined,
        contextId,
      );
    },
    refresh: async (workItemId) => (await workItems.loadResources(workspaceId, workItemId)).files,
    // The size check and the reading come first, so a refused or unreadable file rejects before
    // the bridge is called.
    upload: async (workItemId, file, batchId, purpose) =>
      workItems.uploadAttachment(
        workspaceId,
        workItemId,
        { ...(await readAttachmentSource(file)), purpose },
        batchId,
      ),
    // Passes the remaining arguments on in the order given, as rename does, so the port's
    // parameters have to stay in the bridge's order.
    remove: (...file) => workItems.deleteAttachment(workspaceId, ...file),
    rename: (...change) => workItems.mutateAttachmentReference(workspaceId, ...change),
    // Uses the same bridge call as rename. The file name and the argument after it are left
    // undefined, so only the replacement's id is sent, and the version tells the bridge which
    // state the caller saw.
    replace: (workItemId, fileId, version, replacementId) =>
      workItems.mutateAttachmentReference(
        workspaceId,
        workItemId,
        fileId,
        version,
        undefined,
        undefined,
        replacementId,
      ),
    openEditor: (workItemId, file) =>
      workItems.openAttachmentEditor(workspaceId, workItemId, file.id, locale, theme(), commentOf(file)),
    compareVersions: (workItemId, { id }) => workItems.loadAttachmentVersions(workspaceId, workItemId, id),
    // Sends either the attempt or the file's comment, not both: an attempt id leaves the comment
    // out.
    compareSource: (workItemId, file, version, attemptId) =>
      workItems.compareAttachmentSource(
        workspaceId,
        workItemId,
        file.id,
        version,
        locale,
        theme(),
        attemptId ? undefined : commentOf(file),
        attemptId,
      ),
    // The path has no workspace slug. Values are escaped, so "offer 2.md" becomes
    // `name=offer%202.md`, and the preview page reads the same three keys back from its query.
    previewHref(file, workItemId) {
      const query = Object.entries(present({ name: file.fileName, commentId: commentOf(file), workItemId }));
      return `/attachments/${encodeURIComponent(file.id)}/preview?${query.map(([name, value = ""]) => `${name}=${encodeURIComponent(value)}`).join("&")}`;
    },
    loadPreview: ({ id }, signal) => loadDesktopAttachmentPreview(workItems, workspaceId, id, signal, t),
    downloadHref: (file) => contentUrl(file, false),
    inlineHref: (file) => contentUrl(file, true),
    webPreviewHref: (file) => attachmentWebPreviewUrl(workspaceId, file),
  };
}
