/*
 * Checks the files of an uploaded skill and brings them into the form in which they are kept.
 * Files are checked one by one with checkFile, and the resulting paths and sizes are then checked
 * together with checkLayout. Failures are ApiErrors whose codes begin with the caller's prefix.
 */
import { hash } from "node:crypto";
import {
  base64ByteLength,
  hasSkillPathClash,
  isCanonicalSkillBase64,
  isSkillManifestPath,
  normalizeSkillResourcePath,
  SKILL_MANIFEST,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_FILES,
  skillUploadFileByteLimit,
  type SkillFileInput,
} from "@corvane/client-sdk/skills/files.ts";
import { withUtf8Markdown } from "@corvane/client-sdk/skills/markdownFiles.ts";
import { ApiError } from "../module.ts";

/** Library skills and workers' skills follow the same rules, under codes of their own. */
export type CodePrefix = "KNOWLEDGE" | "AGENT_SKILL";

export interface CheckedFile {
  readonly path: string;
  readonly mediaType: string;
  readonly size: number;
  readonly sha256: string;
  readonly bytes: Uint8Array;
}

/** Agents ask for the manifest by its usual spelling. */
export function checkPath(prefix: CodePrefix, given: string): string {
  try {
    const path = normalizeSkillResourcePath(given, "");
    return isSkillManifestPath(path) ? SKILL_MANIFEST : path;
  } catch {
    throw new ApiError(422, `${prefix}_PATH_INVALID`);
  }
}

export function checkFile(prefix: CodePrefix, { path, content, mediaType }: SkillFileInput): CheckedFile {
  const limit = skillUploadFileByteLimit(mediaType);
  // Measured on the base64 text, so that an oversized file is refused before it is decoded.
  if (base64ByteLength(content) > limit) throw new ApiError(413, `${prefix}_FILE_TOO_LARGE`);
  if (!isCanonicalSkillBase64(content, limit)) throw new ApiError(422, `${prefix}_CONTENT_INVALID`);
  const bytes = withUtf8Markdown(path, mediaType, Buffer.from(content, "base64"));
  // Checked again because withUtf8Markdown may have changed the length. The size and the hash
  // below are also those of the converted bytes.
  if (bytes.length > limit) throw new ApiError(413, `${prefix}_FILE_TOO_LARGE`);
  return {
    path: checkPath(prefix, path),
    mediaType,
    size: bytes.length,
    sha256: hash("sha256", bytes),
    bytes,
  };
}

/** What must hold for a skill's files together, after every change. */
export function checkLayout(prefix: CodePrefix, files: readonly Pick<CheckedFile, "path" | "size">[]): void {
  const paths = files.map(({ path }) => path);
  if (files.length > SKILL_UPLOAD_MAX_FILES) throw new ApiError(422, `${prefix}_TOO_MANY_FILES`);
  if (hasSkillPathClash(paths)) throw new ApiError(422, `${prefix}_DUPLICATE_PATH`);
  // An exact comparison is enough if the paths come from checkPath, which gives the manifest its
  // one spelling.
  if (!paths.includes(SKILL_MANIFEST)) {
    // The codes are KNOWLEDGE_IMPORT_MANIFEST_REQUIRED and AGENT_SKILL_MANIFEST_REQUIRED.
    throw new ApiError(422, `${prefix === "KNOWLEDGE" ? "KNOWLEDGE_IMPORT" : prefix}_MANIFEST_REQUIRED`);
  }
  // A bundle of exactly the maximum size still passes.
  if (files.reduce((sum, { size }) => sum + size, 0) > SKILL_UPLOAD_MAX_BUNDLE_BYTES) {
    throw new ApiError(413, `${prefix}_BUNDLE_TOO_LARGE`);
  }
}
