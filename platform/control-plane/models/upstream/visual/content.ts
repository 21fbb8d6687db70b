import { signedMediaType } from "@corvane/client-sdk/media/signatures.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { ProviderFailure, requestBytes, unexpectedResponse, type ProviderRequest } from "../http.ts";

export function generationFailed(): never {
  throw new ProviderFailure("MEDIA_GENERATION_REJECTED");
}

/** The content with its real type, which must be of the kind that was asked for. */
export function generatedMedia(content: Buffer, kind: "image" | "video") {
  const mediaType = signedMediaType(content.toString("latin1", 0, 12)) ?? unexpectedResponse();
  return mediaType.startsWith(kind) ? { content, mediaType } : unexpectedResponse();
}

/**
 * Fetches a result from the URL that the provider returned. `headers` go to the provider's own origin only.
 */
export function downloadResult(
  address: unknown,
  provider: Pick<ProviderRequest, "url" | "headers">,
  signal: AbortSignal,
  mayRedirect = true,
): Promise<Buffer> {
  const url = (isString(address) && URL.parse(address, provider.url.href)) || unexpectedResponse();
  const isOwn = url.origin === provider.url.origin;
  if (!isOwn && url.protocol !== "https:") unexpectedResponse();
  const follow = (location: string) =>
    downloadResult(URL.parse(location, url.href)?.href, provider, signal, false);
  return requestBytes(
    { url, headers: { ...(isOwn && provider.headers) } },
    signal,
    mayRedirect ? follow : undefined,
  );
}
