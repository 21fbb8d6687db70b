import { hasControlCharacter } from "../validation/values.ts";
import { keyFilesIn } from "./keyFiles.ts";

/** The rules for a skill's files, which pages, host and control plane share. */

export const SKILL_MANIFEST = "SKILL.md";

/** Without those that may hold keys: whoever reads them sends the keys to a model. Scripts find them on disk. */
export function pathsForAgents(paths: readonly string[]): string[] {
  const keys = new Set(keyFilesIn({ files: paths.map((path) => ({ path })) }));
  return paths.filter((path) => !keys.has(path));
}

/** For agents: a skill's instructions needn't name its other files, and would pass for all of it. */
export function otherSkillFiles(paths: readonly string[], maximum: number): string {
  // Hundreds of pictures or fonts must not push out the price rules.
  const isRead = (path: string) => /\.(?:md|markdown|txt)$/i.test(path);
  const others = pathsForAgents(paths)
    .filter((path) => path !== SKILL_MANIFEST)
    .toSorted((one, other) => Number(isRead(other)) - Number(isRead(one)));
  const rest = others.length > maximum ? ` and ${others.length - maximum} more` : "";
  const named = others.slice(0, maximum).map((path) => (path.includes(",") ? `"${path}"` : path));
  return named.join(", ") + rest;
}

const MIB = 1024 * 1024;

export const SKILL_UPLOAD_MAX_FILES = 1024;
export const SKILL_UPLOAD_MAX_ZIP_BYTES = 100 * MIB;
export const SKILL_UPLOAD_MAX_BUNDLE_BYTES = 100 * MIB;
export const SKILL_UPLOAD_MAX_BINARY_FILE_BYTES = 100 * MIB;
export const SKILL_UPLOAD_MAX_TEXT_FILE_BYTES = 5 * MIB;
export const MAX_SKILL_PATH_LENGTH = 240;

/** A file on its way to the control plane; the content is in base64. */
export interface SkillFileInput {
  readonly path: string;
  readonly content: string;
  readonly mediaType: string;
}

/** What the host puts in place of a received file's content, when a thread has decoded it. */
export interface DecodedContent {
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** Of these bytes, whatever the sender claimed. */
  readonly sha256: string;
}

/** A file as the user chose it. An empty path stands for the name. */
export interface SkillUploadFile extends SkillFileInput {
  readonly name: string;
}

const MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ["md", "text/markdown"],
  ["markdown", "text/markdown"],
  ["txt", "text/plain"],
  ["json", "application/json"],
  ["yaml", "application/yaml"],
  ["yml", "application/yaml"],
  ["js", "text/javascript"],
  ["cjs", "text/javascript"],
  ["mjs", "text/javascript"],
  ["ts", "text/typescript"],
  ["py", "text/x-python"],
  ["sh", "text/x-shellscript"],
  ["toml", "application/toml"],
]);

const SUPPLIED_TYPES = ["text/markdown", "text/plain", "application/json", "application/yaml", "text/yaml"];
const TEXT_TYPE = /^(?:text\/|application\/(?:json|yaml|toml|xml|javascript)\b)/i;
/** Imports type these as binary, though they can be read and edited. */
const TEXT_EXTENSION =
  /\.(?:csv|tsv|html?|css|xml|sql|ini|cfg|bash|zsh|ps1|bat|[jt]sx|rb|go|rs|java|j2|tex)$/i;

export const skillFileExtension = (path: string): string =>
  path.slice(path.lastIndexOf(".") + 1).toLowerCase();

/** The files that are shown as they are. Imports type them as plain bytes, so the extension decides. */
const SHOWN_TYPES: ReadonlyMap<string, string> = new Map([
  ["gif", "image/gif"],
  ["jpeg", "image/jpeg"],
  ["jpg", "image/jpeg"],
  ["pdf", "application/pdf"],
  ["png", "image/png"],
  ["webp", "image/webp"],
]);

/** The kind of preview and the media type of a picture or PDF file; nothing for any other. */
export function shownSkillFileType(path: string) {
  const mediaType = SHOWN_TYPES.get(skillFileExtension(path));
  if (mediaType === undefined) return undefined;
  return { kind: mediaType.startsWith("image/") ? "IMAGE" : "PDF", mediaType } as const;
}

export const skillFileName = (path: string): string => path.slice(path.lastIndexOf("/") + 1);

export function importMediaType(path: string, supplied = ""): string {
  const type = supplied.trim().toLowerCase();
  const known = MEDIA_TYPES.get(skillFileExtension(path));
  return known ?? (SUPPLIED_TYPES.includes(type) ? type : "application/octet-stream");
}

export const isTextSkillFile = (path: string, mediaType: string): boolean =>
  TEXT_TYPE.test(mediaType.trim()) || MEDIA_TYPES.has(skillFileExtension(path)) || TEXT_EXTENSION.test(path);

export const skillUploadFileByteLimit = (mediaType: string): number =>
  TEXT_TYPE.test(mediaType.trim()) ? SKILL_UPLOAD_MAX_TEXT_FILE_BYTES : SKILL_UPLOAD_MAX_BINARY_FILE_BYTES;

export const isSkillManifestPath = (path: string): boolean => path.toLowerCase() === "skill.md";

export const isZipName = (name: string): boolean => name.toLowerCase().endsWith(".zip");

const SYSTEM_SEGMENT =
  /(?:^|[\\/])(?:__MACOSX|\.DS_Store|\._[^\\/]*|Thumbs\.db|desktop\.ini|\.git|__pycache__)(?:[\\/]|$)/i;

export const isSkillUploadSystemPath = (path: string): boolean => SYSTEM_SEGMENT.test(path);

/** Windows reads these as a drive, a stream or a device, or drops their last character. */
const UNSAFE_SEGMENT = /[:*?"<>|]|[. ]$|^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;

/** A relative path with "/" that stays inside the skill's folder on every system; else throws `code`. */
export function normalizeSkillResourcePath(path: string, code: string): string {
  const slashed = path.trim().replaceAll("\\", "/");
  const segments = slashed.split("/").filter((segment) => segment !== "" && segment !== ".");
  const normalized = segments.join("/");
  const isValid =
    !slashed.startsWith("/") &&
    normalized !== "" &&
    normalized.length <= MAX_SKILL_PATH_LENGTH &&
    !hasControlCharacter(normalized) &&
    !segments.some((segment) => UNSAFE_SEGMENT.test(segment));
  if (!isValid) throw new Error(code);
  return normalized;
}

/** Whether two paths would be one file on some disk, or a file is also another's folder. */
export function hasSkillPathClash(paths: readonly string[]): boolean {
  const keys = new Set(paths.map((path) => path.normalize("NFC").toLowerCase()));
  if (keys.size < paths.length) return true;
  return [...keys].some((key) => [...key.matchAll(/\//g)].some(({ index }) => keys.has(key.slice(0, index))));
}

/** The decoded size, without decoding. */
export const base64ByteLength = (text: string): number =>
  (text.length * 3) / 4 - (text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0);

export const maxBase64Length = (bytes: number): number => Math.ceil(bytes / 3) * 4;

export function isCanonicalSkillBase64(text: string, maxBytes: number): boolean {
  if (text.length > maxBase64Length(maxBytes)) return false;
  try {
    const bytes = Uint8Array.fromBase64(text);
    return bytes.length <= maxBytes && bytes.toBase64() === text;
  } catch {
    return false;
  }
}

/** The chosen folder or the only file; empty for loose files. */
export function skillUploadFallbackName(paths: readonly string[]): string {
  const roots = new Set(paths.map((path) => path.split(/[\\/]/)[0]));
  return roots.size === 1 ? ([...roots][0] ?? "") : "";
}

/** A lone Markdown file is the manifest, whatever its name. */
export const normalizeStandaloneSkillMarkdown = <File extends SkillFileInput>(files: File[]): File[] =>
  files.length === 1 && files[0]?.mediaType === "text/markdown"
    ? [{ ...files[0], path: SKILL_MANIFEST }]
    : files;

/** What is too large in a selection, judging by its sizes. */
export function skillUploadSizeIssue(
  files: readonly { readonly path: string; readonly size: number }[],
): "FILE_TOO_LARGE" | "ZIP_TOO_LARGE" | "BUNDLE_TOO_LARGE" | undefined {
  const [first] = files;
  if (files.length === 1 && first && isZipName(first.path)) {
    return first.size > SKILL_UPLOAD_MAX_ZIP_BYTES ? "ZIP_TOO_LARGE" : undefined;
  }
  const kept = files.filter(({ path }) => !isSkillUploadSystemPath(path));
  if (kept.some(({ path, size }) => size > skillUploadFileByteLimit(importMediaType(path)))) {
    return "FILE_TOO_LARGE";
  }
  const total = kept.reduce((sum, { size }) => sum + size, 0);
  return total > SKILL_UPLOAD_MAX_BUNDLE_BYTES ? "BUNDLE_TOO_LARGE" : undefined;
}
