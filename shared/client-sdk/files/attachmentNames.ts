const MAX_NAME_LENGTH = 255;
/** What file systems store; a name of another system may be as long in characters. */
const MAX_NAME_BYTES = 255;
const FALLBACK_NAME = "attachment";

/** Keeps the end, with its extension. */
function withinBytes(name: string): string {
  const encoded = new TextEncoder().encode(name);
  const kept = new TextDecoder().decode(encoded.subarray(Math.max(0, encoded.length - MAX_NAME_BYTES)));
  return encoded.length > MAX_NAME_BYTES ? kept.replace(/^\ufffd+/, "") : name;
}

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
  return withinBytes(safe) || FALLBACK_NAME;
}

/** For showing: a direction mark could turn "fdp.exe" into "exe.pdf". */
export const visibleFileName = (name: string): string => name.replaceAll(/\p{Bidi_Control}/gu, "");
