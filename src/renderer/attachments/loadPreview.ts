/*
 * Loads a file's preview through the bridge and shapes the answer for the shared preview
 * components. Text comes with a function that loads further chunks by calling the same loader
 * again, images and documents become blobs, and other kinds pass on their content and frame
 * address. Bridge failures and chunks that don't fit the request share one translation step, which
 * keeps the original error as the cause.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { parseTextPreviewChunk, type TextPreviewRequest } from "@corvane/client-sdk/files/textPreview.ts";
import { isOneOf, isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import type { AttachmentPreviewResult } from "@corvane/product-ui/workAttachments/types.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

/**
 * The first matching pattern decides, so order matters when a failure fits several. For example,
 * DESKTOP_WORK_FILE_SCOPE_DENIED matches `FILE_.*DENIED` and reads as denied access.
 */
const ERROR_KEYS: readonly (readonly [RegExp, MessageKey])[] = [
  [/TOO_LARGE/, "attachment.previewTooLarge"],
  [/ENCODING_INVALID/, "attachment.previewEncodingInvalid"],
  [/TEXT_PREVIEW_CHANGED/, "attachment.previewChanged"],
  [/ACCESS_DENIED|FILE_.*(?:DENIED|REVOKED|NOT_FOUND)/, "attachment.previewAccessDenied"],
  [/READ_FAILED|FETCH_FAILED/, "attachment.previewReadFailed"],
  [
    /OFFICE_PREVIEW_(?:UNAVAILABLE|EMPTY)|DESKTOP_WORK_FILE_PREVIEW_UNAVAILABLE/,
    "attachment.previewServiceUnavailable",
  ],
];

export const attachmentPreviewErrorKey = (failure: unknown): MessageKey =>
  ERROR_KEYS.find(([pattern]) => pattern.test(failureText(failure)))?.[1] ?? "attachment.loadFailed";

/** Fails with a translated message, or with an "AbortError". */
export async function loadDesktopAttachmentPreview(
  workItems: Pick<DesktopBridgeApi["workItems"], "loadAttachmentPreview">,
  workspaceId: string,
  fileId: string,
  signal: AbortSignal,
  t: Translate,
  textRequest?: TextPreviewRequest,
): Promise<AttachmentPreviewResult> {
  function stopIfAborted(): void {
    if (signal.aborted) throw new DOMException("ATTACHMENT_PREVIEW_ABORTED", "AbortError");
  }
  async function request() {
    const response = await workItems.loadAttachmentPreview(workspaceId, fileId, textRequest);
    // Checked inside the request so that a bad chunk is translated like a failed call. The first
    // load expects offset 0; a chunk that starts at 4 is reported as a changed file.
    if (response.status === "ready" && response.textChunk)
      parseTextPreviewChunk(response.textChunk, textRequest ?? { offset: 0 });
    return response;
  }
  async function loadChunk(next: TextPreviewRequest, nextSignal: AbortSignal) {
    const result = await loadDesktopAttachmentPreview(workItems, workspaceId, fileId, nextSignal, t, next);
    // A further chunk has to be ready text; a pending or other result can't continue what is
    // already shown.
    if (result.status !== "ready" || !result.textPreview) throw new Error(t("attachment.previewReadFailed"));
    return result.textPreview.chunk;
  }

  stopIfAborted();
  if (!isUuid(fileId)) throw new Error(t("attachment.loadFailed"));
  // The signal isn't passed to the bridge, so an aborted call still runs to its end. Throwing in
  // finally replaces either outcome, so the caller sees the AbortError and neither a late result
  // nor a translated failure.
  const response = await request()
    .catch((cause: unknown) => Promise.reject(new Error(t(attachmentPreviewErrorKey(cause)), { cause })))
    .finally(stopIfAborted);
  // Handed on unchanged, with the delay after which the caller can ask again.
  if (response.status === "pending") return response;
  const { status, kind, mediaType, content = "", bytes, frameUrl, textChunk: chunk } = response;
  if (chunk) return { status, kind: "TEXT", content: chunk.content, textPreview: { chunk, loadChunk } };
  if (!isOneOf(kind, ["IMAGE", "PDF", "DOCUMENT"]))
    return { status, kind, content, ...(frameUrl && { frameUrl }) };
  // These three kinds are shown from their bytes, so an answer without them is an error even
  // though its status is ready.
  if (!bytes) throw new Error(t("attachment.invalidType"));
  return { status, kind, content: new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mediaType }) };
}
