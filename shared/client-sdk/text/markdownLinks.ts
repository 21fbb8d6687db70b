import { hasControlCharacter } from "../validation/values.ts";

const MAXIMUM_LENGTH = 4096;

function filePath(target: string): string | undefined {
  if (!/^file:/i.test(target)) return target.replace(/[?#].*$/s, "");
  const url = URL.parse(target);
  if (!url || (url.host !== "" && url.host !== "localhost")) return undefined;
  return url.pathname.replace(/^\/(?=[a-z]:)/i, "");
}

function decode(path: string): string | undefined {
  try {
    return decodeURIComponent(path).replaceAll("\\", "/");
  } catch {
    return undefined;
  }
}

/** The path of the Markdown file on this machine that a link leads to; a relative one stays relative. */
export function markdownDocumentLinkPath(target: unknown): string | undefined {
  if (typeof target !== "string" || target.length > MAXIMUM_LENGTH) return undefined;
  const path = decode(filePath(target.trim()) ?? "");
  if (path === undefined || hasControlCharacter(path)) return undefined;
  // Neither another machine nor another scheme; one letter before a colon is a drive.
  if (path.startsWith("//") || /^[a-z][a-z0-9+.-]+:/i.test(path)) return undefined;
  return /\.(?:md|markdown)$/i.test(path) ? path : undefined;
}
