/*
 * Turns an uploaded ZIP into bundle files while holding it to the limits on archive size, file
 * count, file size and total size. Cheap checks come before the work they guard: text length
 * before decoding, declared size before inflating.
 */
import { inflateRawSync } from "node:zlib";
import {
  importMediaType,
  isSkillUploadSystemPath,
  maxBase64Length,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_FILES,
  SKILL_UPLOAD_MAX_ZIP_BYTES,
  skillUploadFileByteLimit,
} from "@corvane/client-sdk/skills/files.ts";
import { openZip, ZipError } from "@corvane/client-sdk/zip/reader.ts";
import { bundleFile, safeImportPath, type BundleFile } from "./bundle.ts";

export const ZIP_TOO_LARGE = "DESKTOP_SKILL_ZIP_TOO_LARGE";

export function decodeUploadedSkillArchive(content: string): Uint8Array {
  if (content.length > maxBase64Length(SKILL_UPLOAD_MAX_ZIP_BYTES)) throw new Error(ZIP_TOO_LARGE);
  return Buffer.from(content, "base64");
}

function readEntries(archive: Uint8Array): BundleFile[] {
  const files: BundleFile[] = [];
  let total = 0;
  for (const entry of openZip(archive)) {
    // Skipped before counting, so folders and system files use up none of the allowed number.
    if (entry.isDirectory || isSkillUploadSystemPath(entry.name)) continue;
    if (files.length >= SKILL_UPLOAD_MAX_FILES) throw new Error("DESKTOP_SKILL_TOO_MANY_FILES");
    // An encrypted entry is reported as such, whatever its name and size.
    entry.rawData();
    const path = safeImportPath(entry.name);
    if (entry.size > skillUploadFileByteLimit(importMediaType(path))) {
      throw new Error(`DESKTOP_SKILL_FILE_TOO_LARGE:${path}`);
    }
    // Each entry may use just what the earlier ones left of the bundle's limit.
    files.push(bundleFile(path, entry.readSync(SKILL_UPLOAD_MAX_BUNDLE_BYTES - total, inflateRawSync)));
    total += entry.size;
  }
  return files;
}

export function unzipSkillBundle(archive: Uint8Array): BundleFile[] {
  if (archive.length > SKILL_UPLOAD_MAX_ZIP_BYTES) throw new Error(ZIP_TOO_LARGE);
  try {
    const files = readEntries(archive);
    if (files.length === 0) throw new Error("DESKTOP_SKILL_ZIP_EMPTY");
    return files;
  } catch (cause) {
    // Reader errors get the prefix that the other codes here have, with the original kept as
    // cause; errors thrown by `readEntries` itself or for an empty archive pass unchanged.
    throw cause instanceof ZipError ? new Error(`DESKTOP_SKILL_${cause.code}`, { cause }) : cause;
  }
}
