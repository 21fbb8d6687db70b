/*
 * Prepares skills from uploads, archives and agents, as well as single edited files. Uploads and
 * agent files take the same path: unpack or check, move the root to the manifest, then leave out
 * files with keys. They differ at the end: an upload becomes a named bundle, while an agent's
 * files come back as a plain list. Limits are enforced while files are read, before later steps
 * see them.
 */
import {
  base64ByteLength,
  importMediaType,
  isCanonicalSkillBase64,
  isSkillManifestPath,
  isSkillUploadSystemPath,
  isZipName,
  normalizeStandaloneSkillMarkdown,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_FILES,
  SKILL_UPLOAD_MAX_TEXT_FILE_BYTES,
  skillFileName,
  skillUploadFallbackName,
  skillUploadFileByteLimit,
  type SkillFileInput,
  type SkillUploadFile,
} from "@corvane/client-sdk/skills/files.ts";
import { withoutKeyFiles } from "@corvane/client-sdk/skills/keyFiles.ts";
import { storeEdited } from "@corvane/node/storedText.ts";
import { decodeUploadedSkillArchive, unzipSkillBundle } from "./archive.ts";
import {
  completeBundle,
  normalizeUploadedRoot,
  safeImportPath,
  type BundleFile,
  type SkillBundle,
} from "./bundle.ts";

export const FILE_COUNT_INVALID = "DESKTOP_SKILL_FILE_COUNT_INVALID";

const pathOf = ({ path, name }: SkillUploadFile) => path || name;

export function prepareUploadedFiles(files: readonly SkillUploadFile[]): BundleFile[] {
  // System files don't count towards the limit, just as in an archive.
  if (files.filter((file) => !isSkillUploadSystemPath(pathOf(file))).length > SKILL_UPLOAD_MAX_FILES) {
    throw new Error("DESKTOP_SKILL_TOO_MANY_FILES");
  }
  let total = 0;
  return files.flatMap((file) => {
    const { name, content } = file;
    // Normalized before the system check below, so an invalid path is refused even for a file that
    // would be skipped.
    const path = safeImportPath(pathOf(file));
    if (isSkillUploadSystemPath(path)) return [];
    const mediaType = importMediaType(path, file.mediaType);
    const limit = skillUploadFileByteLimit(mediaType);
    if (base64ByteLength(content) > limit) throw new Error(`DESKTOP_SKILL_FILE_TOO_LARGE:${name}`);
    // Comes after the size check, so an oversized file is reported as too large whatever its
    // content.
    if (!isCanonicalSkillBase64(content, limit)) throw new Error("DESKTOP_SKILL_CONTENT_INVALID");
    total += base64ByteLength(content);
    if (total > SKILL_UPLOAD_MAX_BUNDLE_BYTES) throw new Error("DESKTOP_SKILL_BUNDLE_TOO_LARGE");
    return [{ path, content, mediaType, approved: true }];
  });
}

const unzip = ({ content }: SkillFileInput) => unzipSkillBundle(decodeUploadedSkillArchive(content));

/**
 * An archive counts as one just when it comes alone; a ZIP among other files is an ordinary file
 * here.
 */
const onlyArchive = ([first, ...others]: readonly SkillUploadFile[]) =>
  first && others.length === 0 && isZipName(first.name) ? first : undefined;

/** A chosen folder, Markdown file or archive as a bundle. `leftOut` are the paths of files that hold keys. */
export function prepareDesktopSkillUpload(
  files: readonly SkillUploadFile[],
): SkillBundle & { source: string; leftOut: string[] } {
  const [first] = files;
  if (!first) throw new Error(FILE_COUNT_INVALID);
  const archive = onlyArchive(files);
  const prepared = archive ? unzip(archive) : normalizeStandaloneSkillMarkdown(prepareUploadedFiles(files));
  // Re-rooting comes first so that `leftOut` has the paths as the skill sees them: "a/.netrc", not
  // "my/a/.netrc".
  const { files: kept, leftOut } = withoutKeyFiles(normalizeUploadedRoot(prepared));
  return {
    source: files.length === 1 ? first.name : "desktop-folder",
    leftOut,
    ...completeBundle(kept, skillUploadFallbackName(files.map(pathOf))),
  };
}

export const prepareSkillArchive = (archive: Uint8Array, fallbackName: string): SkillBundle =>
  completeBundle(normalizeUploadedRoot(unzipSkillBundle(archive)), fallbackName);

/** The files of a worker's own skill. An archive inside an archive, or among loose files, is opened too. */
export function prepareAgentOwnedSkillFiles(given: readonly SkillFileInput[]): SkillFileInput[] {
  const hasManifest = (list: readonly BundleFile[]) => list.some(({ path }) => isSkillManifestPath(path));
  // These files have a path but `onlyArchive` looks at the name, so one is derived from the path.
  const named = given.map((file) => ({ ...file, name: skillFileName(file.path) || file.path }));
  const archive = onlyArchive(named);
  let files = normalizeUploadedRoot(archive ? unzip(archive) : prepareUploadedFiles(named));
  const [inner, ...others] = files.filter(({ path }) => isZipName(path));
  // Opens one further level and no more. What the inner archive holds replaces the whole list, so
  // a README beside it is dropped. With a manifest already present, an inner archive stays an
  // ordinary file.
  if (!hasManifest(files) && inner && others.length === 0) files = normalizeUploadedRoot(unzip(inner));
  if (!hasManifest(files)) throw new Error("DESKTOP_AGENT_SKILL_MANIFEST_MISSING");
  // The copy drops the `approved` mark that the bundle files have.
  return withoutKeyFiles(files).files.map(({ path, content, mediaType }) => ({ path, content, mediaType }));
}

function validMediaType(value: string): string {
  const type = value.trim().toLowerCase();
  // Parameters don't match, so "text/html; charset=utf-8" becomes "text/plain", as does an empty
  // value.
  return /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/.test(type) ? type : "text/plain";
}

/** One file that was edited as text. Among the skill's files is what it was before, whose format it keeps. */
export async function prepareDesktopSkillFileMutation(
  given: string,
  text: string,
  mediaType: string,
  files: readonly SkillFileInput[],
): Promise<SkillFileInput> {
  const path = safeImportPath(given);
  // Compares with the normalized path. Without a match the file is new and is written as UTF-8.
  const old = files.find((file) => file.path === path);
  const bytes = old ? await storeEdited(Buffer.from(old.content, "base64"), text) : Buffer.from(text);
  // Counts the bytes to be stored, not the characters of the text: "é" is one character but two
  // bytes in UTF-8.
  if (bytes.length > SKILL_UPLOAD_MAX_TEXT_FILE_BYTES) throw new Error("DESKTOP_SKILL_FILE_TOO_LARGE");
  return { path, content: bytes.toString("base64"), mediaType: validMediaType(mediaType) };
}
