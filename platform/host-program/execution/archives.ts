import { open, readFile, writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { deflateRaw } from "node:zlib";
import {
  CONTENT_START_BYTES,
  contentScopeOf,
  fileScopeOf,
} from "@corvane/client-sdk/governance/fileScopes.ts";
import { writeZip, type ZipFile } from "@corvane/client-sdk/zip/writer.ts";

/** An archive is made in memory. */
const MAX_ARCHIVE_BYTES = 64 * 1024 * 1024;
const MAX_FILES = 5000;
const MAX_BYTES = 512 * 1024 * 1024;

export interface FurtherFile {
  readonly file: string;
  /** Relative to the folder in which the agent works. */
  readonly relative: string;
  readonly size: number;
}

const deflate = promisify(deflateRaw);

/** Its kind is only known to the workspace's rules once they have the file itself. */
async function isDisguised({ file, relative }: FurtherFile): Promise<boolean> {
  await using handle = await open(file);
  const { buffer, bytesRead } = await handle.read(new Uint8Array(CONTENT_START_BYTES));
  const kind = contentScopeOf(buffer.subarray(0, bytesRead), relative);
  return kind !== undefined && kind !== fileScopeOf(relative);
}

/** The files for which there is no room among those that are delivered one by one. */
export class FurtherFiles {
  readonly #files: FurtherFile[] = [];
  #size = 0;
  #isFull = false;

  get isFull(): boolean {
    return this.#isFull;
  }

  /** Returns whether it has taken the file. */
  async add(file: FurtherFile): Promise<boolean> {
    this.#isFull ||= this.#files.length >= MAX_FILES || this.#size + file.size > MAX_BYTES;
    if (this.#isFull || (await isDisguised(file))) return false;
    this.#files.push(file);
    this.#size += file.size;
    return true;
  }

  /** What goes into one archive each. A large file stands alone. */
  *packs(): Generator<readonly FurtherFile[]> {
    let pack: FurtherFile[] = [];
    let size = 0;
    for (const file of this.#files) {
      if (pack.length > 0 && size + file.size > MAX_ARCHIVE_BYTES) {
        yield pack;
        pack = [];
        size = 0;
      }
      pack.push(file);
      size += file.size;
    }
    if (pack.length > 0) yield pack;
  }
}

export async function writeArchive(target: string, files: readonly FurtherFile[]): Promise<void> {
  const entries: ZipFile[] = [];
  for (const { file, relative } of files) entries.push({ name: relative, content: await readFile(file) });
  await writeFile(target, await writeZip(entries, deflate), { mode: 0o600 });
}
