import { OFFICE_PREVIEW_MEDIA_TYPES } from "./documentPreview.ts";

/** Lower-case and without parameters. */
export const mediaTypeEssence = (mediaType: string): string =>
  (mediaType.split(";", 1)[0] ?? "").trim().toLowerCase();

const isViewed = (type: string) => OFFICE_PREVIEW_MEDIA_TYPES.has(type) || /^text\/(?:html|csv)$/.test(type);
const matches = (pattern: RegExp) => (type: string) => pattern.test(type);

const RULES: ReadonlyMap<string, (type: string) => boolean> = new Map([
  // Not SVG, which can hold scripts.
  ["IMAGE", matches(/^image\/(?:avif|bmp|gif|jpeg|png|webp)$/)],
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
