/*
 * Maps a staged copy's path to its source path, in memory and as one small JSON record per copy on
 * disk. Remembering fills both, the cached lookup reads memory alone, and loading reads the disk
 * and refills memory. All of them derive the record's path from the staged path and the current
 * owner, so a source remembered under one owner is looked up under that same owner.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { hasControlCharacter, isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { currentWorkbenchAccess, workbenchOwnerDirectory } from "../../../../main/identity/ownerAccess.ts";
import { sha256Bytes } from "../../../files/digests.ts";

const MAX_RECORD_LENGTH = 16_384;

const isSourcePath = (value: unknown): value is string =>
  typeof value === "string" && value !== "" && value.length <= 4096 && !hasControlCharacter(value);

/** Which file each copy came from. Kept outside the working directory, where no agent reads or forges it. */
export class AttachmentOrigins {
  readonly #root: string;
  /** Sources by the path of their record, which distinguishes the owners. */
  readonly #sources = new Map<string, string>();

  constructor(root: string) {
    this.#root = root;
  }

  async remember(stagedPath: string, sourcePath: string): Promise<void> {
    const file = this.#recordPath(stagedPath);
    // Set before the write, so the cached lookup answers even while the disk is busy or after it
    // fails.
    this.#sources.set(file, sourcePath);
    // A file that is its own source gets no record, only the entry in memory.
    if (sourcePath === stagedPath) return;
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFile(file, `${JSON.stringify({ sourcePath, stagedPath })}\n`, { mode: 0o600 });
  }

  cached(stagedPath: string): string | undefined {
    return this.#sources.get(this.#recordPath(stagedPath));
  }

  /** Undefined for a record that is missing or damaged. */
  async load(stagedPath: string): Promise<string | undefined> {
    const file = this.#recordPath(stagedPath);
    const text = await readFile(file, "utf8").catch(() => "");
    const record = text.length <= MAX_RECORD_LENGTH ? parseJson(text) : undefined;
    // The file name is only a digest, so the path inside must match too: a record renamed to
    // another copy's name is refused.
    if (!isRecord(record) || record["stagedPath"] !== stagedPath) return undefined;
    const { sourcePath } = record;
    if (!isSourcePath(sourcePath)) return undefined;
    this.#sources.set(file, sourcePath);
    return sourcePath;
  }

  #recordPath(stagedPath: string): string {
    // Without an owner, the record lies directly in the root.
    const owner = currentWorkbenchAccess()?.owner;
    const directory = owner ? workbenchOwnerDirectory(this.#root, owner) : this.#root;
    return path.join(directory, `${sha256Bytes(stagedPath)}.json`);
  }
}
