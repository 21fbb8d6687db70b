/*
 * Checks the files of a skill upload and passes the accepted ones on to be prepared. An upload is
 * either one ZIP or a set of loose files, and each form has its own limits. Both measure the
 * base64 text, normalize paths and fill in a blank media type, and a refusal is an Error whose
 * message is the code.
 */
import {
  AGENT_SKILL_MAX_FILE_BYTES,
  AGENT_SKILL_MAX_PACKAGE_BYTES,
  AGENT_SKILL_MAX_ZIP_BYTES,
} from "@corvane/client-sdk/agents/limits.ts";
import {
  base64ByteLength,
  isCanonicalSkillBase64,
  isSkillUploadSystemPath,
  isZipName,
  normalizeSkillResourcePath,
  SKILL_UPLOAD_MAX_FILES,
  skillUploadFileByteLimit,
  type SkillFileInput,
} from "@corvane/client-sdk/skills/files.ts";
import { prepareAgentOwnedSkillFiles } from "../../skills/bundles/prepare.ts";

export const skillResourcePath = (path: string): string =>
  normalizeSkillResourcePath(path, "DESKTOP_AGENT_SKILL_PATH_INVALID");

/** The size is taken from the text's length, so an oversized file is refused before it is decoded. */
function checkedSize(content: string, limit: number, tooLarge: string): number {
  const size = base64ByteLength(content);
  // The limit is inclusive: a file of exactly that size passes.
  if (size > limit) throw new Error(tooLarge);
  if (!isCanonicalSkillBase64(content, limit)) throw new Error("DESKTOP_AGENT_SKILL_CONTENT_INVALID");
  return size;
}

/** Loose files, without the system's own. */
function validateOwnedSkillFiles(files: readonly SkillFileInput[]): SkillFileInput[] {
  if (files.length === 0) throw new Error("DESKTOP_AGENT_SKILL_FILES_INVALID");
  // System files are dropped before counting, so they use up neither the file limit nor the byte
  // total.
  const kept = files.filter(({ path }) => !isSkillUploadSystemPath(path));
  if (kept.length > SKILL_UPLOAD_MAX_FILES) throw new Error("DESKTOP_SKILL_TOO_MANY_FILES");
  let total = 0;
  return kept.map(({ path: given, content, mediaType }) => {
    const path = skillResourcePath(given);
    const limit = Math.min(skillUploadFileByteLimit(mediaType), AGENT_SKILL_MAX_FILE_BYTES);
    total += checkedSize(content, limit, "DESKTOP_AGENT_SKILL_FILE_TOO_LARGE");
    // The total grows file by file: with a limit of 10, files of 6 and 5 bytes fail at the second,
    // when it reaches 11.
    if (total > AGENT_SKILL_MAX_PACKAGE_BYTES) throw new Error("DESKTOP_AGENT_SKILL_PACKAGE_TOO_LARGE");
    return { path, content, mediaType: mediaType.trim() || "application/octet-stream" };
  });
}

/** One ZIP package, or loose files. */
export function validateOwnedSkillUploadFiles(files: readonly SkillFileInput[]): SkillFileInput[] {
  // `only` is set for a single file. A ZIP beside another file therefore goes through the
  // loose-file checks.
  const [only] = files.length === 1 ? files : [];
  if (!only || !isZipName(only.path.trim())) return validateOwnedSkillFiles(files);
  const { path, content, mediaType } = only;
  checkedSize(content, AGENT_SKILL_MAX_ZIP_BYTES, "DESKTOP_SKILL_ZIP_TOO_LARGE");
  return [{ path: skillResourcePath(path), content, mediaType: mediaType.trim() || "application/zip" }];
}

export const prepareOwnedSkillUpload = (files: readonly SkillFileInput[]): SkillFileInput[] =>
  prepareAgentOwnedSkillFiles(validateOwnedSkillUploadFiles(files));
