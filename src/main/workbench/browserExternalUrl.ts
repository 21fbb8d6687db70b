import { isSafeWebPreviewUrl } from "../resources/frames.ts";

const MAX_URL_LENGTH = 16_384;

/** The normalised URL when the system's browser may be given it: HTTP or HTTPS, without credentials. */
export const workbenchBrowserExternalUrl = (value: string): string | undefined =>
  value.length <= MAX_URL_LENGTH && isSafeWebPreviewUrl(value) ? new URL(value).href : undefined;
