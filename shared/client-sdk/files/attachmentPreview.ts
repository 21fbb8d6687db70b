/**
 * Sets how many bytes a preview may have by its kind, and chooses between the stored and the
 * granted media type.
 */
export const MAX_INLINE_PREVIEW_BYTES = 2 * 1024 * 1024;
export const MAX_IMAGE_PREVIEW_BYTES = 16 * 1024 * 1024;
export const MAX_DOCUMENT_PREVIEW_BYTES = 32 * 1024 * 1024;

/**
 * Kinds match exactly: "IMAGE" gets 16 MiB, but "image" or an unknown kind falls through to 2 MiB.
 */
export function previewContentLimit(kind: string): number {
  if (kind === "IMAGE" || kind === "HTML_SANDBOX") return MAX_IMAGE_PREVIEW_BYTES;
  return kind === "PDF" || kind === "DOCUMENT" ? MAX_DOCUMENT_PREVIEW_BYTES : MAX_INLINE_PREVIEW_BYTES;
}

/** A store that names no type, or just bytes, leaves the grant's. */
export const previewResponseMediaType = (
  grant: { readonly mediaType: string },
  contentType: string | null,
): string =>
  !contentType || contentType.startsWith("application/octet-stream") ? grant.mediaType : contentType;
