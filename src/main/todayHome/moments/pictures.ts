import type { FileContentRecord } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import { MAX_IMAGE_PREVIEW_BYTES } from "@corvane/client-sdk/files/attachmentPreview.ts";
import { resolvePreviewContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import { readResponseLimited } from "@corvane/client-sdk/files/readResponse.ts";
import {
  parseTodayMomentArtworkContent,
  TODAY_MOMENT_ARTWORK_MAX_BYTES,
  type TodayMomentArtworkContent,
} from "@corvane/client-sdk/todayHome/moments/artwork.ts";
import {
  parseTodayMomentImageContent,
  type TodayMomentImageContent,
} from "@corvane/client-sdk/todayHome/moments/images.ts";
import { parseTodayMomentsPost } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { identityChanged } from "../../identity/ownerAccess.ts";
import { todayMomentArtworkReads } from "./artworkReads.ts";
import type { MomentsCore } from "./core.ts";

const IMAGE_INVALID = "TODAY_MOMENTS_IMAGE_RESPONSE_INVALID";
const ARTWORK_INVALID = "TODAY_MOMENTS_ARTWORK_RESPONSE_INVALID";

/** The pictures that come with moments. The control plane grants an address for each. */
export function momentPictures({ scopes, identity, baseUrl, fetchImpl }: MomentsCore) {
  async function download(
    { contentUri }: FileContentRecord,
    maxBytes: number,
    code: string,
    signal: AbortSignal,
  ): Promise<Uint8Array> {
    const url = resolvePreviewContentUrl(baseUrl, contentUri);
    if (url === undefined) throw new Error(code);
    const response = await fetchImpl(url, { cache: "no-store", redirect: "error", signal });
    if (!response.ok) {
      void response.body?.cancel().catch(() => undefined);
      throw Object.assign(new Error(code), { status: response.status });
    }
    return readResponseLimited(response, maxBytes, code);
  }

  /** The language that the account has now, for as long as it is signed in. */
  async function currentLocale() {
    const state = await identity.status();
    if (!state.authenticated) throw identityChanged();
    return state.locale;
  }

  return {
    readTodayMomentImageContent: (
      workspaceId: string,
      postId: string,
      fileId: string,
    ): Promise<TodayMomentImageContent> =>
      scopes.bound(workspaceId, async ({ api, options }) => {
        const { mediaType, evidenceState, ...grant } = await api.getTodayMomentImageV1(
          postId,
          fileId,
          options,
        );
        const bytes = await download(grant, MAX_IMAGE_PREVIEW_BYTES, IMAGE_INVALID, options.signal);
        return parseTodayMomentImageContent({ bytes, mediaType, evidenceState });
      }),

    async readTodayMomentArtworkContent(
      workspaceId: string,
      postId: string,
      mediaId: string,
      requestId: string,
    ): Promise<TodayMomentArtworkContent> {
      const scope = await scopes.freeze(workspaceId);
      const entry = todayMomentArtworkReads.begin(scope, postId, mediaId, requestId);
      try {
        const locale = await currentLocale();
        const checkLocale = async () => {
          if ((await currentLocale()) !== locale) throw identityChanged();
        };
        return await scopes.inScope(scope, async ({ api, options }) => {
          const signal = AbortSignal.any([options.signal, entry.controller.signal]);
          const { artwork } = parseTodayMomentsPost(await api.getTodayMomentV1(postId, locale, { signal }));
          if (!artwork || !isSameId(mediaId, artwork.mediaId))
            throw Object.assign(new Error("TODAY_MOMENTS_ARTWORK_HTTP_404"), {
              status: 404,
              retryable: false,
            });
          await checkLocale();
          const grant = await api.getTodayMomentArtworkV1(postId, artwork.mediaId, { signal });
          await checkLocale();
          const bytes = await download(grant, TODAY_MOMENT_ARTWORK_MAX_BYTES, ARTWORK_INVALID, signal);
          if ((await digestParts(bytes)) !== artwork.sha256) throw new Error(ARTWORK_INVALID);
          signal.throwIfAborted();
          await checkLocale();
          return parseTodayMomentArtworkContent({ bytes, mediaType: artwork.mediaType });
        });
      } finally {
        todayMomentArtworkReads.finish(entry);
      }
    },

    async cancelTodayMomentArtworkRead(workspaceId: string, requestId: string): Promise<void> {
      todayMomentArtworkReads.cancel(await scopes.freeze(workspaceId), requestId);
    },
  };
}
