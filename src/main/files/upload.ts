import { resolveUploadUrl } from "@corvane/client-sdk/files/fileAddresses.ts";

/**
 * Files reach the control plane in three steps: it says where to put them, the bytes go there, and a
 * commit makes them a stored file. The middle one is the same for every service.
 */

type UploadOptions = Pick<RequestInit, "cache" | "redirect" | "signal">;

/** The address tells who uploads. The transport refuses requests that name their own length. */
export const desktopUploadRequest = (
  bytes: Uint8Array,
  mediaType: string,
  options: UploadOptions = {},
): RequestInit => ({
  method: "PUT",
  headers: { "Content-Type": mediaType },
  body: new Uint8Array(bytes),
  ...options,
});

/** The address that an authorisation names, which must be the control plane's own. */
export function trustedUploadUrl(uploadUri: string, baseUrl: string, code: string): string {
  const url = resolveUploadUrl(baseUrl, uploadUri);
  if (url === undefined) throw new Error(code);
  return url;
}
