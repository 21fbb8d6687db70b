/*
 * Turns stored files, avatars and HTML pages into responses that a page can load directly. A grant
 * leads to an address that is fetched without a token, and the reply is rebuilt with headers
 * chosen here. Ordinary files are passed on as streams, whereas an HTML page is read whole to find
 * its encoding and is then served under its own policy. The avatar methods differ in how access is
 * obtained and then share the same streaming path.
 */
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import {
  attachmentContentDisposition,
  attachmentContentRangeResponse,
  attachmentResponseName,
  inlineContentDisposition,
  shouldInlineAttachment,
} from "@corvane/client-sdk/files/attachmentResponses.ts";
import { attachmentUploadMediaType, UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import { isSafePreviewMediaType } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import { pageEncodingOf } from "@corvane/client-sdk/text/decodePage.ts";
import { LIBRARY_HOSTS } from "../../../shared/files/libraryHosts.ts";
import { requireUuid } from "../context.ts";
import { discard, fileContent, type FileAccess } from "./fileContent.ts";
import type { AttachmentOptions } from "./options.ts";

export interface FileStreamInput {
  /** To be shown in its place, not saved. */
  readonly inline: boolean;
  /**
   * Decides whether an inline file is treated as a video, and takes part in naming the response.
   */
  readonly filename?: string;
  /** The comment through which the file is reached. */
  readonly commentId?: string;
  /** The value of a `Range` header. */
  readonly range?: string;
}

/**
 * Accepts "text/html; charset=utf-8", but neither a missing type nor a list such as "text/plain,
 * text/html". What fails is served as the unknown type.
 */
const SAFE_MEDIA_TYPE = /^[\w!#$&^.+-]+\/[\w!#$&^.+-]+(?:\s*;\s*[\w-]+=[\w!#$&^.+"'-]+)*$/;
/**
 * Limits the one kind of reply that is buffered here.
 */
const MAX_WEB_PREVIEW_BYTES = 100 * 1024 * 1024;
const CONTENT_INVALID = "DESKTOP_WORK_FILE_CONTENT_INVALID";
const URI_INVALID = "DESKTOP_WORK_FILE_CONTENT_URI_INVALID";

const UNCACHED = { "Cache-Control": "private, no-store" };
/**
 * Keeps replies out of caches, sends no referrer and stops the browser from guessing another type
 * than the declared one.
 */
const CONFINED = { ...UNCACHED, "Referrer-Policy": "no-referrer", "X-Content-Type-Options": "nosniff" };

/**
 * Without "allow-same-origin" the page has an opaque origin, wherever it is shown. An address that it loads could
 * tell a stranger what it holds.
 */
const WEB_PREVIEW_POLICY = [
  "default-src 'none'",
  `script-src 'unsafe-inline' ${LIBRARY_HOSTS}`,
  `style-src 'unsafe-inline' ${LIBRARY_HOSTS}`,
  "img-src data: blob:",
  `font-src data: ${LIBRARY_HOSTS}`,
  "media-src data: blob:",
  "connect-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "sandbox allow-downloads allow-forms allow-modals allow-presentation allow-scripts",
].join("; ");

/**
 * By default the status survives but none of the upstream headers do. The unread body is cancelled
 * first, since nobody will consume it.
 */
function withoutBody(upstream: Response, init: ResponseInit = { status: upstream.status }): Response {
  discard(upstream);
  return new Response(null, init);
}

/** Stored files for the `cvn-file` scheme: pages have no credentials to read them. No body is held in memory. */
export function attachmentStreams({
  core: { client, context },
  session,
  baseUrl,
  fetchImpl,
}: Pick<AttachmentOptions, "core" | "session" | "baseUrl" | "fetchImpl">) {
  const files = fileContent(client, baseUrl, fetchImpl);

  // Picks the address to fetch. A download and an inline file that is no video get the file's own
  // address; an inline video gets the one in its preview grant.
  async function grantedUri(
    access: FileAccess,
    fileId: string,
    { inline, filename = "", commentId }: FileStreamInput,
  ) {
    // The name has to decide, because no reply with a media type exists yet. A video that is to be
    // saved does not count, so its original bytes are delivered.
    const isVideo = inline && attachmentUploadMediaType(filename, "").startsWith("video/");
    // For a video it only proves the access through the comment; what plays is the compatible rendition.
    const own = isVideo && commentId === undefined ? "" : await files.contentUri(access, fileId, commentId);
    // Just `undefined` is refused: a video without a comment has skipped the content grant and
    // must get past this line.
    if (own === undefined) throw new Error(CONTENT_INVALID);
    if (!isVideo) return own;
    const preview = await files.previewGrant(access, fileId);
    if (
      preview.status !== "ready" ||
      preview.grant.kind !== "VIDEO" ||
      !isSafePreviewMediaType("VIDEO", preview.grant.mediaType)
    ) {
      throw new Error("DESKTOP_WORK_FILE_PREVIEW_UNAVAILABLE");
    }
    return preview.grant.contentUri;
  }

  async function streamFile(access: FileAccess, fileId: string, input: FileStreamInput): Promise<Response> {
    const upstream = await files.fetchGranted(await grantedUri(access, fileId, input), URI_INVALID);
    // The page sees the upstream status, such as 404, without the body of the error.
    if (!upstream.ok) return withoutBody(upstream);
    const name = attachmentResponseName(upstream.headers.get("Content-Disposition"), input.filename);
    const declared = upstream.headers.get("Content-Type") ?? "";
    const mediaType = SAFE_MEDIA_TYPE.test(declared) ? declared : UNKNOWN_MEDIA_TYPE;
    // The caller's wish is not enough: a type that should not be shown in place is sent as an
    // attachment.
    const isInline = input.inline && shouldInlineAttachment(mediaType);
    // Built anew and not copied, so upstream headers reach the page just where they are named
    // below.
    const headers = new Headers({
      ...CONFINED,
      "Content-Disposition": isInline ? inlineContentDisposition(name) : attachmentContentDisposition(name),
      "Content-Security-Policy": "default-src 'none'; sandbox",
      "Content-Type": mediaType,
    });
    // An encoded body arrives decoded, and then has another length than the announced one.
    for (const key of upstream.headers.has("content-encoding")
      ? []
      : ["accept-ranges", "content-length", "content-range"]) {
      const value = upstream.headers.get(key);
      if (value !== null) headers.set(key, value);
    }
    // The upstream request carried no `Range` header, so the wanted range is applied here, to the
    // full reply.
    return attachmentContentRangeResponse(upstream, input.range, headers);
  }

  /** Pictures lie with the tenant of the account that uploaded them. */
  const avatarStream =
    (method: "authorizeProfileAvatar" | "authorizeWorkspaceAvatar", deniedCode: string) =>
    async (workspaceId: string, tenantId: string, fileId: string, input: FileStreamInput) => {
      // These ids do not pass through `context`, so they are checked here before they reach the
      // session or an address.
      for (const id of [workspaceId, tenantId, fileId]) requireUuid(id);
      const granted = await session[method](workspaceId, tenantId, fileId);
      // The bearer must belong to the tenant that the address will name, or the file is not
      // requested at all.
      if (granted.tenantId !== tenantId) throw new Error(deniedCode);
      return streamFile({ tenantId, workspaceId, bearer: granted.bearer }, fileId, input);
    };

  return {
    streamProfileAvatar: avatarStream("authorizeProfileAvatar", "DESKTOP_PROFILE_AVATAR_SCOPE_DENIED"),
    streamWorkspaceAvatar: avatarStream("authorizeWorkspaceAvatar", "DESKTOP_WORKSPACE_AVATAR_SCOPE_DENIED"),

    streamAttachment: async (workspaceId: string, fileId: string, input: FileStreamInput) =>
      streamFile(await context(workspaceId, fileId), fileId, input),

    async streamSquadMemberAvatar(workspaceId: string, squadId: string, workerId: string): Promise<Response> {
      const call = await context(workspaceId, squadId, workerId);
      const upstream = await fetchImpl(
        files.filesUrl(call, `squad-member-avatar/${squadId}/${workerId}`),
        files.withBearer(call),
      );
      // A success without a body would look like an empty picture, so it becomes 502; a failure
      // keeps its own status.
      if (!upstream.ok || !upstream.body)
        return withoutBody(upstream, { status: upstream.ok ? 502 : upstream.status, headers: UNCACHED });
      return new Response(upstream.body, {
        headers: { ...CONFINED, "Content-Type": upstream.headers.get("Content-Type") ?? UNKNOWN_MEDIA_TYPE },
      });
    },

    async streamAttachmentWebPreview(
      workspaceId: string,
      fileId: string,
      filename?: string,
    ): Promise<Response> {
      const call = await context(workspaceId, fileId);
      const preview = await files.previewGrant(call, fileId);
      // The delay is in seconds and equals the 3000 ms of the preview loader. `openHtmlAttachment`
      // does not wait for it but treats 202 as unavailable.
      if (preview.status === "pending")
        return new Response(null, { status: 202, headers: { "Retry-After": "3" } });
      // A preview that is not ready, another kind of file and an unsuitable media type all end as
      // 415.
      if (
        preview.status !== "ready" ||
        preview.grant.kind !== "HTML_SANDBOX" ||
        !isSafePreviewMediaType("HTML_SANDBOX", preview.grant.mediaType)
      ) {
        return new Response(null, { status: 415 });
      }
      // The preview grant just settles that the file may be shown as a page; the bytes come from
      // the file's own content grant.
      const uri = await files.contentUri(call, fileId);
      if (uri === undefined) throw new Error(CONTENT_INVALID);
      const upstream = await files.fetchGranted(uri, URI_INVALID);
      if (!upstream.ok || !upstream.body) return withoutBody(upstream);
      // The whole page is needed before the headers can be written, because the charset is derived
      // from its bytes. A page above 100 MiB fails with CONTENT_INVALID.
      const page = await readResponseLimited(upstream, MAX_WEB_PREVIEW_BYTES, CONTENT_INVALID);
      return new Response(page, {
        headers: {
          ...CONFINED,
          "Content-Disposition": inlineContentDisposition(sanitizeAttachmentName(filename)),
          "Content-Security-Policy": WEB_PREVIEW_POLICY,
          "Content-Type": `text/html; charset=${pageEncodingOf(page)}`,
          "X-DNS-Prefetch-Control": "off",
        },
      });
    },
  };
}

export type AttachmentStreams = ReturnType<typeof attachmentStreams>;
