import { lstatSync, readdirSync, type Dirent } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";

export type FolderEntry = Pick<Dirent, "name" | "isFile" | "isDirectory" | "isSymbolicLink">;

type Kind = Omit<FolderEntry, "name">;

/** Windows lists all that OneDrive keeps as links, though each is an ordinary file or folder to whoever asks for it. */
const withKind = (entry: Dirent, kind: Kind | undefined): FolderEntry =>
  kind
    ? {
        name: entry.name,
        isFile: () => kind.isFile(),
        isDirectory: () => kind.isDirectory(),
        isSymbolicLink: () => kind.isSymbolicLink(),
      }
    : entry;

/** For whoever reads a folder of the user's piece by piece. */
export const knownEntry = async (folder: string, entry: Dirent): Promise<FolderEntry> =>
  entry.isSymbolicLink()
    ? withKind(entry, await lstat(path.join(folder, entry.name)).catch(() => undefined))
    : entry;

/** What is in a folder of the user's. */
export const readFolder = async (folder: string): Promise<FolderEntry[]> =>
  Promise.all((await readdir(folder, { withFileTypes: true })).map((entry) => knownEntry(folder, entry)));

export const readFolderSync = (folder: string): FolderEntry[] =>
  readdirSync(folder, { withFileTypes: true }).map((entry) => {
    if (!entry.isSymbolicLink()) return entry;
    try {
      return withKind(entry, lstatSync(path.join(folder, entry.name)));
    } catch {
      return entry;
    }
  });
