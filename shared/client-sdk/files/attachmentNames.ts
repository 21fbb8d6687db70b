const MAX_NAME_LENGTH = 255;
const FALLBACK_NAME = "attachment";

/** A name from a link as one file name: no folders, and no hidden characters that could disguise its extension. */
export function sanitizeAttachmentName(name: string | null | undefined): string {
  const safe = (name ?? "")
    .replace(/^.*[\\/]/s, "")
    .replaceAll(/[\p{Cc}\p{Bidi_Control}]/gu, "")
    .replaceAll(/[:*?"<>|]/g, "_")
    .slice(-MAX_NAME_LENGTH)
    .toWellFormed()
    .replace(/[.\s]+$/, "")
    .trim();
  return safe || FALLBACK_NAME;
}

/** For showing: a direction mark could turn "fdp.exe" into "exe.pdf". */
export const visibleFileName = (name: string): string => name.replaceAll(/\p{Bidi_Control}/gu, "");
