/*
 * Gives the directory authorizer its access to the system's folder picker and to the file system.
 * A selection pairs a path with a random bookmark and comes either from the picker or from a new
 * directory under the managed root. That root lies in the home directory or, on Windows, in user
 * data if the first cannot be prepared. Whether an owner may use a path is not decided here; this
 * code only makes sure that managed directories are real ones in their proper place.
 */
import { randomUUID } from "node:crypto";
import { access, constants, lstat, mkdir, readFile, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { createTranslator, matchLocale } from "@corvane/localization";
import type { DesktopShell } from "../../../platform/desktop-shell/index.ts";
import {
  isManagedSelection,
  MANAGED_BOOKMARK,
  type DirectoryInspection,
  type DirectoryPort,
} from "../../main/directories/ports.ts";
import type { DirectorySelection } from "../../shared/directories/types.ts";
import { createDirectoryIfAbsent } from "../files/directories.ts";
import { withWorkbenchDirectoryAccess } from "../workbench/files/directoryAccess.ts";
import { isManagedConversationDirectory } from "../workbench/files/places.ts";

const ROOT_INVALID = "DIRECTORY_MANAGED_ROOT_INVALID";
/**
 * 1 to 64 characters, beginning with a letter or digit of any script: "助手" passes, while ".." and
 * "a/b" do not.
 */
const MANAGED_NAME = /^[\p{L}\p{N}][\p{L}\p{N} ._-]{0,63}$/u;
const MAX_NAME_ATTEMPTS = 999;

const twoDigits = (value: number) => String(value).padStart(2, "0");

/** In local time, as in 2026-03-07-09-05-02. */
export const managedConversationDirectoryTimestamp = (date: Date): string =>
  [
    date.getFullYear(),
    date.getMonth() + 1,
    date.getDate(),
    date.getHours(),
    date.getMinutes(),
    date.getSeconds(),
  ]
    .map(twoDigits)
    .join("-");

async function prepareManagedRoot(root: string): Promise<string> {
  await mkdir(root, { recursive: true });
  // mkdir accepts a link to an existing directory without complaint; lstat does not follow it, so
  // the link is refused here.
  if (!(await lstat(root)).isDirectory()) throw new Error(ROOT_INVALID);
  return root;
}

async function createNamedDirectory(root: string, name: string): Promise<string> {
  if (!MANAGED_NAME.test(name)) throw new Error("DIRECTORY_MANAGED_NAME_INVALID");
  const directory = path.join(root, name);
  // The result is ignored, since a directory that already exists under this name is shared.
  await createDirectoryIfAbsent(directory);
  // What was found under the name may be a link or a file, so both the entry itself and its real
  // place under the root are checked.
  const isChild =
    (await lstat(directory)).isDirectory() &&
    isManagedConversationDirectory(await realpath(root), await realpath(directory));
  if (!isChild) throw new Error(ROOT_INVALID);
  return directory;
}

/**
 * Creates first and looks at the result, so two calls in the same second cannot get the same
 * directory: the second moves on to the suffix -02. After 999 names it gives up.
 */
async function createTimestampedDirectory(root: string): Promise<string> {
  const timestamp = managedConversationDirectoryTimestamp(new Date());
  for (let attempt = 1; attempt <= MAX_NAME_ATTEMPTS; attempt++) {
    const directory = path.join(root, attempt === 1 ? timestamp : `${timestamp}-${twoDigits(attempt)}`);
    if (await createDirectoryIfAbsent(directory)) return directory;
  }
  throw new Error("DIRECTORY_MANAGED_CREATE_FAILED");
}

/** The picker and the file system behind a directory authorizer. */
export class ShellDirectoryPort implements DirectoryPort {
  readonly withBookmark = withWorkbenchDirectoryAccess;
  readonly #shell: Pick<DesktopShell, "application" | "dialogs">;
  readonly #managedRoot: string;
  /** On Windows a disk migration may leave a link in the place of the managed root. */
  readonly #recoveryRoot: string | undefined;

  constructor(shell: Pick<DesktopShell, "application" | "dialogs">, home: string, userData: string) {
    this.#shell = shell;
    this.#managedRoot = path.join(home, "Corvane");
    const isWindows = shell.application.platform === "win32";
    this.#recoveryRoot = isWindows ? path.join(userData, "workbench", "managed-directories-v1") : undefined;
  }

  async pickDirectory(defaultPath?: string): Promise<DirectorySelection | null> {
    const t = createTranslator(matchLocale(this.#shell.application.preferredLanguages()));
    // A cancelled dialog gives an empty list, so picked is undefined and the result null.
    const [picked] = await this.#shell.dialogs.open({
      select: "directory",
      title: t("directories.pickerTitle"),
      buttonLabel: t("directories.pickerButton"),
      defaultPath,
    });
    // A new bookmark for each pick, even of the same folder.
    return picked ? { path: picked, bookmark: `selection:${randomUUID()}` } : null;
  }

  /** A named directory is shared by all who request that name, each under a bookmark of their own. */
  async createManagedDirectory(name?: string): Promise<DirectorySelection> {
    // On Windows any failure to prepare the usual root leads to the recovery root; elsewhere the
    // error reaches the caller.
    const root = await prepareManagedRoot(this.#managedRoot).catch((error: unknown) => {
      if (!this.#recoveryRoot) throw error;
      return prepareManagedRoot(this.#recoveryRoot);
    });
    const created = name === undefined ? createTimestampedDirectory(root) : createNamedDirectory(root, name);
    return { path: await created, bookmark: MANAGED_BOOKMARK + randomUUID() };
  }

  /**
   * Makes a deleted managed directory again at its old path. Both roots are tried, because the
   * directory may date from a time when the recovery root was in use.
   */
  async createDirectory(directory: string, bookmark: string): Promise<void> {
    const roots = [this.#managedRoot, this.#recoveryRoot];
    const root = roots.find((candidate) => candidate && isManagedConversationDirectory(candidate, directory));
    // Path and bookmark must both be managed ones; a picked folder is never created again.
    if (!root || !isManagedSelection({ bookmark })) throw new Error("DIRECTORY_SCOPE_DENIED");
    await prepareManagedRoot(root);
    // Without the recursive option this fails if the directory exists, so callers that run at the
    // same time must expect an error.
    await mkdir(directory);
  }

  /**
   * Does not reject for a missing or unreadable target, but reports it with false values. A plain
   * file gives exists true and directory false.
   */
  async inspect(target: string): Promise<DirectoryInspection> {
    const allows = (mode: number) =>
      access(target, mode).then(
        () => true,
        () => false,
      );
    const [status, readable, writable] = await Promise.all([
      stat(target).catch(() => undefined),
      allows(constants.R_OK),
      allows(constants.W_OK),
    ]);
    if (!status) return { exists: false, directory: false, readable: false, writable: false };
    return { exists: true, directory: status.isDirectory(), readable, writable };
  }

  realPath(target: string): Promise<string> {
    return realpath(target);
  }

  readText(file: string, bookmark: string): Promise<string> {
    // Unlike inspect and realPath, reading content runs within the access that belongs to the
    // bookmark.
    return this.withBookmark(bookmark, () => readFile(file, "utf8"));
  }
}
