/*
 * Finds and renames entries of a wiki folder and keeps both within it. A path is checked twice
 * when an entry is looked up, first as written and then with its links resolved. Failures of the
 * file system become the error codes declared here, with the first error kept as the cause.
 */
import type { Stats } from "node:fs";
import { lstat, realpath, rename, stat } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { PersonalWikiEntryKind } from "../../../shared/personalWiki/wikiIndex.ts";
import { isInside } from "../../files/containment.ts";
import { hasCode } from "../../files/durable.ts";

export const SCOPE_DENIED = "DESKTOP_PERSONAL_WIKI_PATH_SCOPE_DENIED";
export const ENTRY_UNAVAILABLE = "DESKTOP_PERSONAL_WIKI_ENTRY_UNAVAILABLE";
export const ENTRY_EXISTS = "DESKTOP_PERSONAL_WIKI_ENTRY_EXISTS";
export const ENTRY_INVALID = "DESKTOP_PERSONAL_WIKI_ENTRY_INVALID";

/**
 * Three waits allow four attempts in all, with 700 ms of waiting between them.
 */
const BUSY_RETRY_DELAYS_MS = [100, 200, 400];

/**
 * Hands the path back so that the check can wrap the expression that uses it.
 */
export function requireInside(root: string, candidate: string): string {
  if (!isInside(root, candidate)) throw new Error(SCOPE_DENIED);
  return candidate;
}

/** The real path of what exists under a relative path; links may not lead out of the folder. */
export async function existingEntry(
  root: string,
  relative: string,
  kind: PersonalWikiEntryKind,
): Promise<{ readonly path: string; readonly status: Stats }> {
  const unavailable = (cause?: unknown) => new Error(ENTRY_UNAVAILABLE, { cause });
  const file = await realpath(requireInside(root, path.join(root, relative))).catch((cause: unknown) => {
    throw unavailable(cause);
  });
  // The path as written was inside, but a link on the way may have led elsewhere.
  requireInside(root, file);
  const status = await stat(file).catch((cause: unknown) => {
    throw unavailable(cause);
  });
  // Whatever is not asked for as a directory has to be a regular file.
  if (kind === "DIRECTORY" ? !status.isDirectory() : !status.isFile()) throw unavailable();
  return { path: file, status };
}

/** Gives an entry another name in its folder, but never one that something else has. */
export async function renameWikiEntry(root: string, entry: string, name: string): Promise<void> {
  const target = requireInside(root, path.join(path.dirname(entry), name));
  if (target === entry) return;
  for (let attempt = 0; ; attempt += 1) {
    // lstat sees a link itself, so even a broken one counts as taken. It is tested before
    // realpath, which would fail on it.
    const found = await lstat(target).catch(() => undefined);
    // On disks that ignore case, the entry itself has the name already.
    const isOther = found && (found.isSymbolicLink() || (await realpath(target)) !== (await realpath(entry)));
    if (isOther) throw new Error(ENTRY_EXISTS);
    try {
      // Without the await, a failed rename would leave the function past the catch below.
      return await rename(entry, target);
    } catch (cause) {
      const delay = BUSY_RETRY_DELAYS_MS[attempt];
      if (!hasCode(cause, "EBUSY")) throw renameFailure(cause);
      if (process.platform !== "win32" || delay === undefined)
        throw new Error("DESKTOP_PERSONAL_WIKI_ENTRY_BUSY", { cause });
      // The next round looks at the target again, since something may have taken the name
      // meanwhile.
      await sleep(delay);
    }
  }
}

/**
 * Returns the error for the caller to throw; an unknown cause is passed on as it is.
 */
function renameFailure(cause: unknown): unknown {
  if (hasCode(cause, "EEXIST", "ENOTEMPTY")) return new Error(ENTRY_EXISTS, { cause });
  if (hasCode(cause, "EACCES", "EPERM"))
    return new Error("DESKTOP_PERSONAL_WIKI_ENTRY_ACCESS_DENIED", { cause });
  if (hasCode(cause, "ENOENT")) return new Error(ENTRY_UNAVAILABLE, { cause });
  return hasCode(cause, "ENAMETOOLONG") ? new Error(ENTRY_INVALID, { cause }) : cause;
}
