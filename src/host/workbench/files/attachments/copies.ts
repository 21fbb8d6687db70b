import type { Stats } from "node:fs";
import { constants, copyFile, lstat, readFile, realpath, rm, rmdir, stat } from "node:fs/promises";
import path from "node:path";
import { readFolder } from "@corvane/node/folderEntries.ts";
import { isInside } from "../../../files/containment.ts";
import { createDirectoryIfAbsent } from "../../../files/directories.ts";
import { keepHiddenAreaOutOfGit } from "../hiddenArea.ts";
import { workbenchAttachmentRoot } from "../places.ts";

/** The copies of attachments on disk. Every `cwd` here is a real path. */

export const attachmentUnavailable = (): Error => new Error("WORKBENCH_ATTACHMENT_UNAVAILABLE");
export const attachmentScopeDenied = (): Error => new Error("WORKBENCH_ATTACHMENT_SCOPE_DENIED");

export interface SourceFile {
  readonly path: string;
  readonly status: Stats;
}

export const copyPath = (cwd: string, id: string, relativePath = ""): string =>
  path.join(workbenchAttachmentRoot(cwd), id, relativePath);

/** The path in `copyPath(cwd, id)` of the one file that was staged there, if nothing else lies beside it. */
export async function findCopy(cwd: string, id: string): Promise<string | undefined> {
  let directory = copyPath(cwd, id);
  if (path.relative(directory, await realpath(directory).catch(() => "")) !== "") return undefined;
  for (;;) {
    const [entry, ...others] = await readFolder(directory);
    if (!entry || others.length > 0) return undefined;
    directory = path.join(directory, entry.name);
    if (entry.isFile()) return path.relative(copyPath(cwd, id), directory).replaceAll(path.sep, "/");
    if (!entry.isDirectory()) return undefined;
  }
}

export async function inspectSource(file: string): Promise<SourceFile> {
  const real = await realpath(file);
  const status = await stat(real);
  if (!status.isFile() || !Number.isSafeInteger(status.size)) throw attachmentUnavailable();
  return { path: real, status };
}

/** One level at a time: a project that ships a link on the way must not lead the user's files out of it. */
export async function createCopyDirectory(cwd: string, copy: string): Promise<void> {
  let directory = cwd;
  for (const segment of path.relative(cwd, path.dirname(copy)).split(path.sep)) {
    directory = path.join(directory, segment);
    const isNew = await createDirectoryIfAbsent(directory);
    if (!isNew && !(await lstat(directory)).isDirectory()) throw attachmentScopeDenied();
  }
  await keepHiddenAreaOutOfGit(cwd);
}

/** Fails when the source changes meanwhile. */
export async function copyUnchanged({ path: source, status }: SourceFile, copy: string): Promise<void> {
  await copyFile(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  const [after, copied] = await Promise.all([stat(source), stat(copy)]);
  if (after.size !== status.size || after.mtimeMs !== status.mtimeMs || copied.size !== status.size) {
    throw attachmentUnavailable();
  }
}

/** Requires a regular file, of this size if one is given, and returns whether it is reached without any link. */
export async function isDirectCopy(copy: string, size?: number): Promise<boolean> {
  const status = await lstat(copy).catch(() => undefined);
  if (!status?.isFile() || (size ?? status.size) !== status.size) throw attachmentUnavailable();
  return path.relative(copy, await realpath(copy)) === "";
}

export const hasContent = async (file: string, bytes: Uint8Array): Promise<boolean> =>
  (await readFile(file)).equals(bytes);

/** The real path of the file that a page names as a source, but only when it holds exactly these bytes. */
export async function findMatchingSource(
  claimed: string | undefined,
  name: string,
  bytes: Uint8Array,
): Promise<string | undefined> {
  if (claimed === undefined || !path.isAbsolute(claimed)) return undefined;
  try {
    const { path: source, status } = await inspectSource(claimed);
    const isAlike = path.basename(source) === name && status.size === bytes.byteLength;
    return isAlike && (await hasContent(source, bytes)) ? source : undefined;
  } catch {
    return undefined;
  }
}

/** Takes the emptied folders below `directory` with it: their names may be what redaction hides. */
export async function removeCopy(copy: string, directory: string): Promise<void> {
  await rm(copy, { force: true });
  try {
    for (let folder = path.dirname(copy); !isInside(folder, directory); folder = path.dirname(folder)) {
      await rmdir(folder);
    }
  } catch {
    // The first folder that is not empty ends it.
  }
}
