import { OFFICE_PREVIEW_MEDIA_TYPES } from "./documentPreview.ts";

/** Lower-case and without parameters. */
export const mediaTypeEssence = (mediaType: string): string =>
  (mediaType.split(";", 1)[0] ?? "").trim().toLowerCase();

const isViewed = (type: string) => OFFICE_PREVIEW_MEDIA_TYPES.has(type) || /^text\/(?:html|csv)$/.test(type);
const matches = (pattern: RegExp) => (type: string) => pattern.test(type);

const RULES = new Map<string, (type: string) => boolean>([
  // Not SVG, which can hold scripts.
  ["IMAGE", (type) => WORKBENCH_IMAGE_PREVIEW_MEDIA_TYPES.has(type)],
  ["PDF", matches(/^application\/pdf$/)],
  ["DOCUMENT", matches(/^application\/pdf$/)],
  ["AUDIO", matches(/^audio\/[\w.+-]+$/)],
  ["VIDEO", matches(/^video\/[\w.+-]+$/)],
  ["TEXT", matches(/^(?:text|application)\/[\w.+-]+$/)],
  ["HTML_SANDBOX", matches(/^text\/html$/)],
  ["OFFICE", isViewed],
  ["SPREADSHEET", isViewed],
  ["DOWNLOAD", matches(/^[\w.+-]+\/[\w.+-]+$/)],
]);

/** Whether a page may show content of this media type as that kind of preview. */
export const isSafePreviewMediaType = (kind: string, mediaType: string): boolean =>
  RULES.get(kind)?.(mediaTypeEssence(mediaType)) ?? false;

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
