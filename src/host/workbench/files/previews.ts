/** The media types that a conversation shows as pictures. */
export const WORKBENCH_IMAGE_PREVIEW_MEDIA_TYPES: ReadonlySet<string> = new Set([
  "image/avif",
  "image/bmp",
  "image/gif",
  "image/jpeg",
  "image/png",
  "image/webp",
]);

/** Shown as text, as is everything whose type says that it is text. */
export const WORKBENCH_TEXT_PREVIEW_MEDIA_TYPES: ReadonlySet<string> = new Set([
  "application/graphql",
  "application/json",
  "application/sql",
  "application/toml",
  "application/xml",
  "application/yaml",
]);

export function isWorkbenchTextPreviewMediaType(mediaType: string): boolean {
  const [type = ""] = mediaType.trim().toLowerCase().split(";", 1);
  return type.startsWith("text/") || WORKBENCH_TEXT_PREVIEW_MEDIA_TYPES.has(type);
}
