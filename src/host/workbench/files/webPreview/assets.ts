import { realpath, stat } from "node:fs/promises";
import type { OutgoingHttpHeaders } from "node:http";
import path from "node:path";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { LIBRARY_HOSTS } from "../../../../shared/files/libraryHosts.ts";
import { isInside, relativeSlashPath } from "../../../files/containment.ts";
import { mediaTypeLookup } from "@corvane/client-sdk/files/mediaTypes.ts";

const MAX_PREVIEW_ASSET_BYTES = 64 * 1024 * 1024;
const BLOCKED_SEGMENT = /^(?:|\.\.|\.corvane-agentic|\.git|\.ssh|\.env|\.env\..*)$/is;

/** What a web page is made of. Source code, keys and databases beside it are not served. */
const servedTypes = mediaTypeLookup({
  "application/json": ["json", "map", "geojson"],
  "application/manifest+json": ["webmanifest"],
  "application/pdf": ["pdf"],
  "application/wasm": ["wasm"],
  "application/xml": ["xml"],
  "audio/mp4": ["m4a"],
  "audio/mpeg": ["mp3"],
  "audio/ogg": ["ogg"],
  "audio/wav": ["wav"],
  "font/otf": ["otf"],
  "font/ttf": ["ttf"],
  "font/woff": ["woff"],
  "font/woff2": ["woff2"],
  "image/avif": ["avif"],
  "image/bmp": ["bmp"],
  "image/gif": ["gif"],
  "image/jpeg": ["jpeg", "jpg"],
  "image/png": ["png"],
  "image/svg+xml": ["svg"],
  "image/webp": ["webp"],
  "image/x-icon": ["ico"],
  "model/gltf+json": ["gltf"],
  "model/gltf-binary": ["glb"],
  "text/css": ["css"],
  "text/csv": ["csv"],
  "text/html": ["htm", "html"],
  "text/javascript": ["js", "mjs"],
  "text/markdown": ["md"],
  "text/plain": ["txt"],
  "text/vtt": ["vtt"],
  "video/mp4": ["mp4"],
  "video/webm": ["webm"],
});

export const previewMediaType = (file: string): string | undefined =>
  servedTypes.get(path.extname(file).slice(1).toLowerCase());

/** A page can read the files beside it, which may be private, so it must not reach any server that listens. */
const CONTENT_SECURITY_POLICY = [
  "default-src 'self' data: blob:",
  `script-src 'self' data: blob: 'unsafe-inline' 'unsafe-eval' ${LIBRARY_HOSTS}`,
  `style-src 'self' data: blob: 'unsafe-inline' ${LIBRARY_HOSTS}`,
  `font-src 'self' data: ${LIBRARY_HOSTS}`,
  "object-src 'none'",
  "base-uri 'self'",
  "form-action 'self'",
].join("; ");

/** `mediaType` with the encoding, if it is a text. */
export const previewHeaders = (mediaType: string, size: number): OutgoingHttpHeaders => ({
  "Cache-Control": "private, no-store",
  "Content-Length": size,
  "Content-Security-Policy": CONTENT_SECURITY_POLICY,
  "Content-Type": mediaType,
  "Referrer-Policy": "no-referrer",
  "X-Content-Type-Options": "nosniff",
  "X-DNS-Prefetch-Control": "off",
});

export function safeRelativeWebPath(value: string): boolean {
  if (value.length > 4096 || path.isAbsolute(value) || value.includes("\\") || hasControlCharacter(value)) {
    return false;
  }
  return !value.split("/").some((segment) => BLOCKED_SEGMENT.test(segment));
}

export interface PreviewAsset {
  readonly file: string;
  readonly mediaType: string;
  readonly size: number;
}

async function locate(root: string, target: string) {
  const file = await realpath(target).catch(() => undefined);
  if (file === undefined) return undefined;
  return { file, status: isInside(root, file) ? await stat(file).catch(() => undefined) : undefined };
}

/** The file to serve for a request path, or the HTTP status that refuses it. */
export async function findPreviewAsset(
  root: string,
  requested: string,
  /** Served in the place of a missing file, so that a page's own routes load. */
  fallback: string | undefined,
): Promise<PreviewAsset | number> {
  if (!safeRelativeWebPath(requested)) return 403;
  let found = await locate(root, path.join(root, requested));
  if (!found && fallback !== undefined) found = await locate(root, path.join(root, fallback));
  if (found?.status?.isDirectory()) found = await locate(root, path.join(found.file, "index.html"));
  if (!found?.status?.isFile()) return 404;
  const { file, status } = found;
  // A link, or on Windows a trailing dot, leads to a blocked name without spelling it.
  if (!safeRelativeWebPath(relativeSlashPath(root, file))) return 403;
  if (status.size > MAX_PREVIEW_ASSET_BYTES) return 413;
  const mediaType = previewMediaType(file);
  return mediaType ? { file, mediaType, size: status.size } : 415;
}
