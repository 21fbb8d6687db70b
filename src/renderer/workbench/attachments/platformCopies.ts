/** Attachments that the platform serves: those of cloud sessions, orchestration runs and other devices. */
import { documentExtension } from "@corvane/client-sdk/files/documentPreview.ts";
import { attachmentContentUrl, attachmentWebPreviewUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { hasControlCharacter, isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  isDesktopRemoteWorkbenchDirectory,
  type WorkbenchDirectory,
} from "@corvane/client-sdk/workbench/directory.ts";
import type { Translate } from "@corvane/localization";
import { isPlatformCopyPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import type { AttachmentMetadata, ResourcePreview } from "@corvane/product-ui/preview/types.ts";

export type WorkbenchAttachmentReference = AttachmentMetadata;

/** The work items' file operations. While one is missing, such a copy is reported as unavailable. */
export interface PlatformAttachments {
  /**
   * Each operation is optional, so callers have to check for it or supply a substitute before
   * calling.
   */
  readonly loadPreview?: (
    workspaceId: string,
    attachmentId: string,
    signal: AbortSignal,
    t: Translate,
  ) => Promise<ResourcePreview>;
  readonly saveAttachment?: (workspaceId: string, attachmentId: string, name: string) => Promise<unknown>;
  readonly openHtmlAttachment?: (workspaceId: string, attachmentId: string, name: string) => Promise<unknown>;
}

/**
 * The `never` return type lets this stand in for a missing `loadPreview` and serve as a branch of
 * a conditional expression.
 */
export function resourceUnavailable(): never {
  throw new Error("WORKBENCH_RESOURCE_UNAVAILABLE");
}

/**
 * Takes exactly one segment for the id and one for the name:
 * `.corvane-agentic/attachments/<id>/page.html` matches, while a further subfolder or a leading
 * directory does not.
 */
const REMOTE_ATTACHMENT_PATH = /^\.corvane-(?:agentic|orchestration)\/attachments\/([^/]+)\/([^/]{1,255})$/;
const PREVIEW_TIMEOUT_MS = 180_000;

export function desktopWorkbenchAttachmentFromPath(path: string): WorkbenchAttachmentReference | undefined {
  // Backslashes are turned into slashes first, so a path in Windows form matches too. Without a
  // match both parts are undefined and the function returns undefined.
  const [, id, name] = REMOTE_ATTACHMENT_PATH.exec(path.replaceAll("\\", "/")) ?? [];
  return isUuid(id) && name ? { id, name } : undefined;
}

export function desktopWorkbenchAttachmentFromMetadata(
  metadata: AttachmentMetadata | undefined,
): WorkbenchAttachmentReference | undefined {
  // Metadata is not bound to the path pattern, so the name is checked here: 1 to 255 characters,
  // no slash or backslash and no control character. Missing metadata or an id that is not a UUID
  // gives undefined.
  const { id, name = "" } = metadata ?? {};
  return isUuid(id) && /^[^\\/]{1,255}$/.test(name) && !hasControlCharacter(name) ? { id, name } : undefined;
}

/**
 * The path wins when both identify an attachment; metadata helps with paths that carry no id.
 */
export const attachmentReference = (path: string, metadata?: AttachmentMetadata) =>
  desktopWorkbenchAttachmentFromPath(path) ?? desktopWorkbenchAttachmentFromMetadata(metadata);

/** Nothing for a file of the local directory. A cloud session's files are read only by attachment id. */
export function desktopRemoteWorkbenchAttachment(
  directory: WorkbenchDirectory,
  path: string,
  metadata?: AttachmentMetadata,
): WorkbenchAttachmentReference | undefined {
  if (!isDesktopRemoteWorkbenchDirectory(directory) && !isPlatformCopyPath(path)) return undefined;
  const reference = attachmentReference(path, metadata);
  // At this point the file has to come from the platform, so a missing id is an error. Returning
  // undefined would make the caller take it for a local file.
  if (!reference) throw new Error("WORKBENCH_RESOURCE_INVALID");
  return reference;
}

export const desktopRemoteWorkbenchAttachmentUrl = (
  workspaceId: string,
  attachment: WorkbenchAttachmentReference,
  inline = false,
): string => attachmentContentUrl(workspaceId, { id: attachment.id, fileName: attachment.name }, inline);

export const desktopRemoteWorkbenchWebPreviewUrl = (
  workspaceId: string,
  attachment: WorkbenchAttachmentReference,
): string => attachmentWebPreviewUrl(workspaceId, { id: attachment.id, fileName: attachment.name });

/**
 * The default limit of 180 seconds also applies when a caller passes undefined. A caller's own
 * signal replaces the limit and is not combined with it.
 */
export async function previewDesktopRemoteWorkbenchAttachment(
  platform: PlatformAttachments,
  workspaceId: string,
  attachment: WorkbenchAttachmentReference,
  t: Translate,
  signal = AbortSignal.timeout(PREVIEW_TIMEOUT_MS),
): Promise<ResourcePreview> {
  signal.throwIfAborted();
  // HTML is settled before `loadPreview` is needed, so it can be previewed even where that
  // operation is missing.
  if (attachmentUploadMediaType(attachment.name) === "text/html")
    return {
      status: "ready",
      kind: "WEB_APP",
      content: desktopRemoteWorkbenchWebPreviewUrl(workspaceId, attachment),
    };
  const preview = await (platform.loadPreview ?? resourceUnavailable)(workspaceId, attachment.id, signal, t);
  // A preview that is not ready, or is null, goes back as it is, since there is no content to
  // complete.
  if (preview?.status !== "ready") return preview;
  const url = desktopRemoteWorkbenchAttachmentUrl(workspaceId, attachment, true);
  // Video gets the address, so the player can load it itself, while audio is downloaded in full
  // and handed over as a blob. A 404 for audio keeps its own code, apart from other failures.
  if (preview.kind === "VIDEO") return { ...preview, content: url };
  if (preview.kind === "AUDIO") {
    const response = await fetch(url, { cache: "no-store", signal });
    if (response.status === 404) throw new Error("FILE_NOT_FOUND");
    return response.ok ? { ...preview, content: await response.blob() } : resourceUnavailable();
  }
  if (!/^\.(?:pptx|docx|xlsx)$/.test(documentExtension(attachment.name))) return preview;
  // The original document is fetched when someone asks for it, not with the preview. The preview's
  // signal is not passed on, as its time limit may have run out by then.
  async function annotationSource() {
    const response = await fetch(url, { cache: "no-store" });
    if (!response.ok) throw new Error(t("attachment.loadFailed"));
    return response.blob();
  }
  return { ...preview, annotationSource };
}
