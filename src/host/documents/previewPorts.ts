/*
 * Narrows the lazily loaded document previews to two ports that share one check: the workbench
 * gets the viewer with its kind and name, while page rendering gets just the content, as the
 * address to read pages from.
 */
import type { DocumentPreviews } from "../../main/documents/documentPreviews.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import type { WorkbenchFileContent } from "../../shared/workbench/files.ts";
import type { RemoteOfficePreviewPort } from "../workbench/files/resourcePort.ts";
import type { TaskDocumentPreviewPort } from "./renderDocumentPages.ts";

async function requireViewer(
  previews: Lazy<DocumentPreviews>,
  workspaceId: string,
  { bytes, name, mediaType }: WorkbenchFileContent,
  isExact: boolean,
) {
  const preview = await (
    await previews.load()
  ).previewWorkbenchDocument(workspaceId, { bytes, fileName: name, mediaType }, isExact);
  // A preview that is ready but of another kind, such as a PDF, fails like a pending one, since
  // callers are promised an office or spreadsheet viewer.
  if (
    preview.status === "ready" &&
    preview.content &&
    (preview.kind === "OFFICE" || preview.kind === "SPREADSHEET")
  ) {
    return { kind: preview.kind, content: preview.content, mediaType: preview.mediaType, name };
  }
  throw new Error(isExact ? "DOCUMENT_PAGE_PREVIEW_UNAVAILABLE" : "WORKBENCH_RESOURCE_PREVIEW_UNAVAILABLE");
}

/** Fails for a preview that stays pending, so that the previewer falls back. */
export const remoteOfficePreviewPort = (previews: Lazy<DocumentPreviews>): RemoteOfficePreviewPort => ({
  preview: (workspaceId, file) => requireViewer(previews, workspaceId, file, false),
});

/**
 * Asks with `isExact` set, which also selects the error code that a failure carries.
 */
export const taskDocumentPreviewPort = (previews: Lazy<DocumentPreviews>): TaskDocumentPreviewPort => ({
  preview: async (workspaceId, file) => (await requireViewer(previews, workspaceId, file, true)).content,
});
