/*
 * Turns a path inside a task folder into a list of base64 uploads. The name is checked and
 * resolved below the real task folder, then a scan walks the target and applies the limits to the
 * whole tree before any content is read. Each scanned file is then read with its recorded size and
 * checked again, since the disk may have changed in between. Links are refused at both stages, and
 * the caller's authorisation is asked for each file twice.
 */
import { constants, type Stats } from "node:fs";
import { lstat, open, readdir, realpath } from "node:fs/promises";
import path from "node:path";
import {
  isSkillUploadSystemPath,
  isZipName,
  MAX_SKILL_PATH_LENGTH,
  SKILL_UPLOAD_MAX_BINARY_FILE_BYTES,
  SKILL_UPLOAD_MAX_BUNDLE_BYTES,
  SKILL_UPLOAD_MAX_ZIP_BYTES,
  type SkillUploadFile,
} from "@corvane/client-sdk/skills/files.ts";
import { hasControlCharacter } from "@corvane/client-sdk/validation/values.ts";
import { isInside } from "../files/containment.ts";

const INVALID = "WORKBENCH_RESOURCE_INVALID";
const DENIED = "WORKBENCH_RESOURCE_SCOPE_DENIED";
const UNAVAILABLE = "WORKBENCH_RESOURCE_UNAVAILABLE";
const COUNT_INVALID = "DESKTOP_SKILL_FILE_COUNT_INVALID";

const MAX_SOURCE_LENGTH = 2000;
/**
 * Counts folders and skipped system files too, so the walk is bounded even where few files
 * qualify.
 */
const MAX_VISITED_ENTRIES = 1024;
const MAX_FILES = 128;
/** A drive letter is no scheme. */
const URL_SCHEME = /^(?![a-z]:[\\/])[a-z][a-z0-9+.-]*:/i;

/** Returns the canonical path that it authorised. */
type AuthorizeFile = (file: string) => Promise<{ readonly path: string }>;

interface ScannedFile {
  readonly file: string;
  readonly uploadPath: string;
  readonly size: number;
}

function check(condition: boolean, code: string): void {
  if (!condition) throw new Error(code);
}

/** The canonical path, if no link lies between the root and it. */
async function checkedPath(root: string, target: string): Promise<string> {
  // Compares the paths alone, so ../outside fails before the target is looked up on disk.
  check(isInside(root, target), DENIED);
  let current = root;
  // For my/scripts/run.py this examines my, my/scripts and the file in turn. The root itself has
  // an empty relative path, which the filter drops.
  for (const segment of path.relative(root, target).split(path.sep).filter(Boolean)) {
    current = path.join(current, segment);
    check(!(await lstat(current)).isSymbolicLink(), DENIED);
  }
  // Resolved once more after the walk, in case a segment was exchanged for a link in the meantime.
  const canonical = await realpath(target);
  check(isInside(root, canonical), DENIED);
  return canonical;
}

async function scan(
  root: string,
  target: string,
  isArchive: boolean,
  authorize: AuthorizeFile,
): Promise<ScannedFile[]> {
  const files: ScannedFile[] = [];
  let visited = 0;
  let total = 0;
  async function visit(item: string, uploadPath: string): Promise<void> {
    visited += 1;
    check(visited <= MAX_VISITED_ENTRIES && uploadPath.length <= MAX_SKILL_PATH_LENGTH, COUNT_INVALID);
    // Skipped before the disk is touched, but already counted as visited.
    if (isSkillUploadSystemPath(uploadPath)) return;
    const file = await checkedPath(root, item);
    check(isInside(target, file), DENIED);
    const stats = await lstat(file);
    if (stats.isDirectory()) {
      // One entry at a time, so the shared counters are exact at each check. Upload paths take a
      // slash on all platforms.
      for (const name of await readdir(file)) await visit(path.join(file, name), `${uploadPath}/${name}`);
      return;
    }
    check(stats.isFile(), UNAVAILABLE);
    check(files.length < MAX_FILES, COUNT_INVALID);
    // An authorisation that resolves to another path counts as a refusal.
    check((await authorize(file)).path === file, DENIED);
    // The archive limit holds only if the source itself is a ZIP; one inside a folder falls under
    // the limit for files.
    if (isArchive) check(stats.size <= SKILL_UPLOAD_MAX_ZIP_BYTES, "DESKTOP_SKILL_ZIP_TOO_LARGE");
    else check(stats.size <= SKILL_UPLOAD_MAX_BINARY_FILE_BYTES, "DESKTOP_SKILL_FILE_TOO_LARGE");
    total += stats.size;
    check(total <= SKILL_UPLOAD_MAX_BUNDLE_BYTES, "DESKTOP_SKILL_BUNDLE_TOO_LARGE");
    files.push({ file, uploadPath, size: stats.size });
  }
  // Upload paths begin with the target's own name, as in my/SKILL.md.
  await visit(target, path.basename(target));
  return files;
}

const isSameFile = (one: Stats, other: Stats) =>
  one.isFile() && one.dev === other.dev && one.ino === other.ino;

/** Refuses a file that is replaced, relinked or changed while it is read. */
async function readUnchanged(
  root: string,
  { file, size }: ScannedFile,
  authorize: AuthorizeFile,
): Promise<Buffer> {
  check((await authorize(file)).path === file && (await checkedPath(root, file)) === file, DENIED);
  const examined = await lstat(file);
  check(examined.isFile(), UNAVAILABLE);
  // O_NOFOLLOW refuses a link as the last segment, and O_NONBLOCK keeps a named pipe from blocking
  // the open. The handle is closed on each way out.
  await using handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  const opened = await handle.stat();
  check(isSameFile(opened, examined) && opened.size === size, UNAVAILABLE);
  // The path must still lead to the file that is open; this notices a folder above it that was
  // exchanged around the open.
  check((await checkedPath(root, file)) === file && isSameFile(await lstat(file), opened), DENIED);
  const bytes = Buffer.alloc(size);
  // A read may return fewer bytes than asked for. None before the expected end means that the file
  // has shrunk.
  for (let offset = 0; offset < size;) {
    const { bytesRead } = await handle.read(bytes, offset, size - offset, offset);
    check(bytesRead > 0, UNAVAILABLE);
    offset += bytesRead;
  }
  // Tries one byte past the end: if a file of 4 bytes has grown to 8, this read returns 1.
  const { bytesRead: excess } = await handle.read(Buffer.alloc(1), 0, 1, size);
  const after = await handle.stat();
  check(excess === 0 && after.size === size && after.mtimeMs === opened.mtimeMs, UNAVAILABLE);
  return bytes;
}

/** Reads the folder, archive or Markdown file that an agent names in its task folder, as an upload. */
export async function readWorkbenchSkillUpload(
  cwd: string,
  source: string,
  authorize: AuthorizeFile,
): Promise<SkillUploadFile[]> {
  const name = source.trim();
  check(
    name !== "" &&
      source.length <= MAX_SOURCE_LENGTH &&
      !hasControlCharacter(source) &&
      !URL_SCHEME.test(name),
    INVALID,
  );
  const root = await realpath(cwd);
  const target = await checkedPath(root, path.resolve(root, name));
  const stats = await lstat(target);
  check(stats.isDirectory() || (stats.isFile() && /\.(?:zip|md)$/i.test(target)), INVALID);
  const uploads: SkillUploadFile[] = [];
  // The scan ends before the first read, so a tree over a limit is refused without loading any
  // content.
  for (const scanned of await scan(root, target, stats.isFile() && isZipName(target), authorize)) {
    const content = (await readUnchanged(root, scanned, authorize)).toString("base64");
    uploads.push({ name: path.basename(scanned.file), path: scanned.uploadPath, content, mediaType: "" });
  }
  return uploads;
}
