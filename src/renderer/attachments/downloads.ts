/*
 * Turns clicks on attachment links into saves through the host. One listener on the document finds
 * the clicked link, checks its address strictly against the current workspace, and for a match
 * takes the click away from the page and calls the saver. The outcome goes to the two callbacks,
 * and a failure can be put into words with the message function here.
 */
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { errorMessage, type ErrorTable } from "@corvane/product-ui/data/errorMessage.ts";

export interface AttachmentSaver {
  /** Resolves to false when the user cancels the save dialog. */
  saveAttachment(workspaceId: string, fileId: string, filename: string, commentId?: string): Promise<boolean>;
}

const DOWNLOAD_ERRORS: ErrorTable = {
  DESKTOP_ATTACHMENT_DOWNLOAD_UNAVAILABLE: "attachment.downloadUnavailable",
  DESKTOP_ATTACHMENT_SAVE_PERMISSION_DENIED: "attachment.downloadPermissionDenied",
  DESKTOP_ATTACHMENT_SAVE_NO_SPACE: "attachment.downloadNoSpace",
  DESKTOP_ATTACHMENT_SAVE_PATH_UNAVAILABLE: "attachment.downloadPathUnavailable",
  fallback: "attachment.downloadFailed",
};

export const attachmentDownloadFailureMessage = (failure: unknown, t: Translate): string =>
  errorMessage(failure, DOWNLOAD_ERRORS, t);

function decodedSegments({ pathname }: URL): string[] {
  try {
    // A broken escape such as `%E0` makes decodeURIComponent throw. The empty list that results
    // has no workspace, so the caller treats the link as no download.
    return pathname.split("/").filter(Boolean).map(decodeURIComponent);
  } catch {
    return [];
  }
}

/** The attachment that a link downloads; undefined for every other link, inline ones included. */
export function desktopAttachmentDownloadTarget(href: string, workspaceId: string) {
  // Gives null for an address that can't be parsed alone, such as `/projects`, and the protocol
  // check below then turns it away.
  const url = URL.parse(href);
  if (url?.protocol !== "cvn-file:" || url.host !== "content" || url.username || url.password || url.hash)
    return undefined;
  const query = url.searchParams;
  const [workspace, fileId, ...rest] = decodedSegments(url);
  const commentId = query.get("commentId") ?? undefined;
  // The path has to be exactly the current workspace and a file id; a further segment disqualifies
  // the link.
  if (query.get("inline") === "1" || workspace !== workspaceId || !isUuid(fileId) || rest.length > 0)
    return undefined;
  // A malformed comment id rejects the whole link, so the file is never requested as if no comment
  // had been named.
  if (commentId !== undefined && !isUuid(commentId)) return undefined;
  return { fileId, filename: sanitizeAttachmentName(query.get("name")), commentId };
}

/** Saves attachments through the host's dialog, wherever their links are clicked. Returns what ends that. */
export function installDesktopAttachmentDownloads(
  page: Document,
  workItems: AttachmentSaver,
  workspaceId: string,
  onSaved: () => void,
  onFailure: (failure: unknown) => void,
): () => void {
  // Ids of the files being saved. An id leaves the set once its save settles, so a cancelled or
  // failed download can be started again.
  const running = new Set<string>();
  function onClick(event: MouseEvent): void {
    if (event.defaultPrevented || event.button !== 0 || !(event.target instanceof Element)) return;
    // The click may land on an element inside the link, such as bold text. The attribute is read
    // as written, while the href property would resolve a relative address against the page.
    const href = event.target.closest("a[href]")?.getAttribute("href");
    const target = href ? desktopAttachmentDownloadTarget(href, workspaceId) : undefined;
    if (!target) return;
    // Comes before the check for a running save, so a second click is also kept from following the
    // link.
    event.preventDefault();
    event.stopPropagation();
    const { fileId, filename, commentId } = target;
    if (running.has(fileId)) return;
    running.add(fileId);
    void workItems
      .saveAttachment(workspaceId, fileId, filename, commentId)
      .then((saved) => saved && onSaved(), onFailure)
      .finally(() => running.delete(fileId));
  }
  // Listening in the capture phase lets this run before handlers on the link itself. The removal
  // has to pass the same flag, or the listener would stay.
  page.addEventListener("click", onClick, true);
  return () => page.removeEventListener("click", onClick, true);
}
