/*
 * Serves a file dialog's view of the disk: it lists folders, reads details, creates folders and
 * resolves typed names. A FolderReader holds one current folder and one open directory handle.
 * visit sets both, more reads on from the handle, and the other requests take names relative to
 * the folder, so a visit has to come first; without one, more returns an empty batch.
 * startingPoint works without a reader and picks where a dialog begins.
 */
import type { Dir, Dirent } from "node:fs";
import { mkdir, opendir, stat } from "node:fs/promises";
import path from "node:path";
import type { Details, Folder, Target } from "./contract.ts";
import type { FileRequests } from "./dialogWindow.ts";

/** Batches double in size: the first arrives immediately, and few have to be merged. */
const FIRST_BATCH_SIZE = 200;
/**
 * Sizes go 200, 400, 800 up to 25,600; the next doubling would give 51,200 and is cut to this.
 */
const MAX_BATCH_SIZE = 50_000;

/** Names that no file of Windows can have. */
const windowsRefuses = /[<>:"/\\|?*]|[. ]$|^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i;

/** Folders end with the separator, so that a name can follow. */
export const withSeparator = (folder: string) => (folder.endsWith(path.sep) ? folder : folder + path.sep);

/** Reads folders for a file dialog, in batches that block neither side. */
export class FolderReader {
  readonly #home: string;
  #folder: string = path.sep;
  #open: Dir | undefined;
  #batchSize = FIRST_BATCH_SIZE;

  constructor(home: string) {
    this.#home = home;
  }

  readonly requests: FileRequests = {
    visit: (folder) => this.#visit(folder),
    more: () => this.#more(),
    details: (names) => this.#details(names),
    createFolder: (name) => this.#createFolder(name),
    resolve: (typed, extension) => this.#resolve(typed, extension),
  };

  get folder(): string {
    return this.#folder;
  }

  async #visit(target: string): Promise<Folder> {
    const folder = path.resolve(target);
    // The new folder is opened before the old one is let go: if that fails, the current folder and
    // its listing stay as they were.
    const open = await opendir(folder, { bufferSize: 512 });
    this.close();
    this.#open = open;
    this.#folder = folder;
    this.#batchSize = FIRST_BATCH_SIZE;
    return { path: withSeparator(folder), trail: trailOf(folder) };
  }

  async #more(): Promise<string[]> {
    const open = this.#open;
    const names: Promise<string>[] = [];
    // Ends when the batch is full or the folder has no more entries. Names of links need a further
    // look at the disk, which runs alongside the reads and is awaited at the end.
    while (open && names.length < this.#batchSize) {
      const entry = await open.read();
      if (!entry) break;
      names.push(listedName(entry));
    }
    this.#batchSize = Math.min(this.#batchSize * 2, MAX_BATCH_SIZE);
    return Promise.all(names);
  }

  #details(names: readonly string[]): Promise<(Details | null)[]> {
    const folder = this.#folder;
    const read = async (name: string) => {
      const { size, mtimeMs } = await stat(path.join(folder, name));
      return { size, modified: mtimeMs };
    };
    // A deleted file or a dangling link.
    return Promise.all(names.map((name) => read(name).catch(() => null)));
  }

  async #createFolder(name: string): Promise<void> {
    // The name must be a single part of a path: "../up" has the basename "up" and is refused. The
    // basename of ".." is ".." itself, so that needs its own test.
    if (path.basename(name) !== name || name === "..") throw new Error("This is no name of a folder");
    await mkdir(path.join(this.#folder, name));
  }

  async #resolve(typed: string, extension?: string): Promise<Target> {
    // A tilde means the home folder only when alone or before a slash; "~notes" stays a plain
    // name.
    const text = typed.trim().replace(/^~(?=$|[/\\])/, this.#home);
    // An absolute path replaces the current folder here, and an empty text leaves just that
    // folder.
    const file = path.resolve(this.#folder, text);
    const found = await kindOf(file);
    if (found === "folder") return { kind: found, path: withSeparator(file), name: path.basename(file) };
    // "report" with the extension "md" becomes report.md, which is then looked up anew, since it
    // may exist or be a folder.
    const named = extension !== undefined && path.extname(file) === "" ? `${file}.${extension}` : file;
    const name = path.basename(named);
    const kind = named === file ? found : await kindOf(named);
    // A separator at the end asks for a folder, and none was found above. The parent has to exist,
    // because nothing here creates it.
    const refused = text === "" || /[/\\]$/.test(text) || (path.sep === "\\" && windowsRefuses.test(name));
    if (refused || kind === "folder" || (await kindOf(path.dirname(named))) !== "folder") {
      return { kind: "invalid" };
    }
    return { kind, path: named, name };
  }

  close(): void {
    // Clearing the field makes a second call do nothing.
    this.#open?.close().catch(() => undefined);
    this.#open = undefined;
  }
}

async function listedName(entry: Dirent): Promise<string> {
  const { name, parentPath } = entry;
  // Links are listed as their targets.
  const folder = entry.isSymbolicLink()
    ? (await kindOf(path.join(parentPath, name))) === "folder"
    : entry.isDirectory();
  // The slash marks folders for the page. A dangling link gets none, since kindOf calls it "new".
  return folder ? `${name}/` : name;
}

export async function kindOf(file: string): Promise<"folder" | "file" | "new"> {
  // stat follows links. Any failure counts as "new", not just a missing file.
  const status = await stat(file).catch(() => undefined);
  if (!status) return "new";
  return status.isDirectory() ? "folder" : "file";
}

function trailOf(folder: string): Folder["trail"] {
  const above = path.dirname(folder);
  const step = { name: path.basename(folder) || folder, path: withSeparator(folder) };
  // The parent of a root is the root itself, which ends the recursion. Its basename is empty, so
  // its path serves as the name.
  return above === folder ? [step] : [...trailOf(above), step];
}

/** Where a file dialog begins: the folder and the name that the given path means. */
export async function startingPoint(
  given: string,
  fallbacks: readonly (string | undefined)[],
): Promise<{ readonly folder: string; readonly name: string }> {
  if (path.isAbsolute(given) && (await kindOf(given)) === "folder") return { folder: given, name: "" };
  const name = path.basename(given);
  // For /a/new.md the parent /a is tried before the fallbacks, and new.md stays the name wherever
  // the search ends.
  for (const folder of [path.isAbsolute(given) ? path.dirname(given) : undefined, ...fallbacks]) {
    if (folder !== undefined && (await kindOf(folder)) === "folder") return { folder, name };
  }
  return { folder: path.parse(process.cwd()).root, name };
}
