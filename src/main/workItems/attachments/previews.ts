/*
 * Loads what a viewer needs to show a stored file: text, bytes, decoded content or the address of
 * a registered viewer. The kind in the preview grant chooses the route, and a pending grant is
 * returned as a state to retry. A request for a text chunk skips that grant. Each load starts with
 * `context`, whose tenant and bearer serve the calls after it.
 */
import {
  previewContentLimit,
  previewResponseMediaType,
} from "@corvane/client-sdk/files/attachmentPreview.ts";
import { resolvePreviewContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { isOfficePreview, type FilePreviewGrant } from "@corvane/client-sdk/files/previewGrant.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { fetchTextPreviewChunk, type TextPreviewRequest } from "@corvane/client-sdk/files/textPreview.ts";
import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { AttachmentPreview } from "@corvane/client-sdk/workItems/attachments.ts";
import { discard, fileContent, type FileAccess } from "./fileContent.ts";
import type { AttachmentOptions } from "./options.ts";

const RETRY_AFTER_MS = 3000;
const URI_INVALID = "DESKTOP_WORK_FILE_PREVIEW_URI_INVALID";
const MEDIA_INVALID = "DESKTOP_WORK_FILE_PREVIEW_MEDIA_INVALID";

export function attachmentPreviews({
  core: { client, context },
  baseUrl,
  fetchImpl,
  previews,
}: AttachmentOptions) {
  const files = fileContent(client, baseUrl, fetchImpl);

  async function readText(
    access: FileAccess,
    fileId: string,
    request: TextPreviewRequest,
  ): Promise<AttachmentPreview> {
    const url = files.filesUrl(access, `${fileId}/text-preview`);
    // This address belongs to the control plane, so it gets the bearer, which a granted address
    // does not.
    const textChunk = await fetchTextPreviewChunk(url, request, files.withBearer(access), fetchImpl);
    return {
      status: "ready",
      kind: "TEXT",
      mediaType: "text/plain; charset=utf-8",
      content: textChunk.content,
      textChunk,
    };
  }

  async function readContent(
    access: FileAccess,
    fileId: string,
    grant: FilePreviewGrant,
  ): Promise<AttachmentPreview> {
    const { kind } = grant;
    // A PDF is read through the content grant of the file itself, the other kinds through the
    // address in the preview grant.
    const uri = kind === "PDF" ? await files.contentUri(access, fileId) : grant.contentUri;
    const response = await files.fetchGranted(uri, URI_INVALID);
    const mediaType = previewResponseMediaType(grant, response.headers.get("Content-Type"));
    // Status and served type are judged before the body is read. The granted type was checked
    // earlier, but the reply may announce another.
    if (!response.ok || !isSafePreviewMediaType(kind, mediaType)) {
      discard(response);
      throw new Error(response.ok ? MEDIA_INVALID : "DESKTOP_WORK_FILE_PREVIEW_FETCH_FAILED");
    }
    const bytes = await readResponseLimited(
      response,
      previewContentLimit(kind),
      "DESKTOP_WORK_FILE_PREVIEW_TOO_LARGE",
    );
    const ready = { status: "ready", kind, mediaType } as const;
    // Pictures, PDFs and documents stay bytes; other kinds become text. A page that `decodePage`
    // yields nothing for becomes empty content.
    return isOneOf(kind, ["IMAGE", "PDF", "DOCUMENT"])
      ? { ...ready, bytes }
      : { ...ready, content: kind === "HTML_SANDBOX" ? (decodePage(bytes) ?? "") : decodeText(bytes) };
  }

  return {
    async loadAttachmentText(workspaceId: string, fileId: string): Promise<string | null> {
      const { tenantId, bearer } = await context(workspaceId, fileId);
      return (await client.getFileTextV1(tenantId, workspaceId, fileId, bearer)).text;
    },

    async loadAttachmentPreview(
      workspaceId: string,
      fileId: string,
      textRequest?: TextPreviewRequest,
    ): Promise<AttachmentPreview> {
      const call = await context(workspaceId, fileId);
      if (textRequest) return readText(call, fileId, textRequest);
      const response = await files.previewGrant(call, fileId);
      // Pending is a result and not an error: the caller is told to ask again after 3000 ms.
      if (response.status === "pending") return { status: "pending", retryAfterMs: RETRY_AFTER_MS };
      if (response.status !== "ready") throw new Error("DESKTOP_WORK_FILE_PREVIEW_UNAVAILABLE");
      const { grant } = response;
      const { kind, mediaType, contentUri, viewerUri } = grant;
      if (kind === "TEXT") {
        // The address in a text grant is checked but not fetched, as the text comes from the text
        // preview. An absent address is accepted.
        if (contentUri !== undefined && !resolvePreviewContentUrl(baseUrl, contentUri))
          throw new Error(URI_INVALID);
        return readText(call, fileId, { offset: 0 });
      }
      if (!isSafePreviewMediaType(kind, mediaType)) throw new Error(MEDIA_INVALID);
      const ready = { status: "ready", kind, mediaType } as const;
      // An HTML page without a `viewerUri` goes on to `readContent` and is returned as decoded
      // text.
      if (isOfficePreview(grant) || (kind === "HTML_SANDBOX" && viewerUri)) {
        const content = await previews.registerViewer(grant, fileId);
        // Spreading `false` adds nothing, so just an HTML page gets a `frameUrl`, equal to its
        // `content`.
        return { ...ready, content, ...(kind === "HTML_SANDBOX" && { frameUrl: content }) };
      }
      // For these kinds nothing is fetched here: `content` repeats the media type, such as
      // "video/mp4".
      return isOneOf(kind, ["VIDEO", "AUDIO", "DOWNLOAD"])
        ? { ...ready, content: mediaType }
        : readContent(call, fileId, grant);
    },
  };
}
