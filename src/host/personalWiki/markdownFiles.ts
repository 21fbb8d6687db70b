import { randomUUID } from "node:crypto";
import { constants, lstatSync, renameSync, type Stats } from "node:fs";
import { chmod, lstat, open, readdir, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { MAX_NOTE_BYTES, stemOfWikiName } from "@corvane/client-sdk/personalWiki/paths.ts";
import { isTransientWindowsRenameError, SHARING_RETRY_DELAYS_MS } from "@corvane/node/sharingFailures.ts";

/** Reading and saving Markdown files that other programs may write at the same time. */

export const DOCUMENT_INVALID = "DESKTOP_PERSONAL_WIKI_DOCUMENT_INVALID";
export const FILE_TOO_LARGE = "DESKTOP_PERSONAL_WIKI_FILE_TOO_LARGE";
const VERSION_CONFLICT = "DESKTOP_PERSONAL_WIKI_DOCUMENT_VERSION_CONFLICT";

/** File systems count time in steps; within one, two changes can't be told apart. */
const CLOCK_STEP_MS = 12;
const MAX_READS = 10;
const LEFTOVER_AGE_MS = 60_000;

/** Short, as the names of notes may be as long as the system allows. */
export const temporaryWikiName = (): string => `.corvane-${randomUUID()}.tmp`;
export const isTemporaryWikiName = (name: string): boolean => /^\.corvane-[0-9a-f-]{36}\.tmp$/.test(name);

export interface MarkdownFile {
  readonly title: string;
  readonly bodyMarkdown: string;
  readonly size: number;
  readonly modifiedAt: string;
}

const decoder = new TextDecoder("utf-8", { fatal: true });

/**
 * Refuses what would lose characters, so that no save writes the loss back. A replacement character that stands in the
 * file is text: it is often pasted with others' words.
 */
export function decodePersonalWikiMarkdown(bytes: Uint8Array): string {
  try {
    const text = decoder.decode(bytes);
    if (text.includes("\0")) throw new Error("The file holds more than text");
    return text;
  } catch (cause) {
    throw new Error(DOCUMENT_INVALID, { cause });
  }
}

export const markdownTitle = (name: string, body: string): string =>
  /^#[^\S\r\n]+([^\r\n]*)/.exec(body)?.[1]?.trim() || stemOfWikiName(name);

const versionOf = ({ mtime }: Stats) => mtime.toISOString();

const isSameState = (one: Stats, other: Stats) =>
  one.ino === other.ino &&
  one.size === other.size &&
  one.mtimeMs === other.mtimeMs &&
  one.ctimeMs === other.ctimeMs;

const describe = (file: string, bodyMarkdown: string, status: Stats): MarkdownFile => ({
  title: markdownTitle(path.basename(file), bodyMarkdown),
  bodyMarkdown,
  size: status.size,
  modifiedAt: versionOf(status),
});

/** A link or a pipe may have taken the file's place. */
const openToRead = (file: string) =>
  open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));

async function readOnce(file: string, notFileCode: string) {
  const handle = await openToRead(file);
  try {
    const before = await handle.stat();
    if (!before.isFile()) throw new Error(notFileCode);
    if (before.size > MAX_NOTE_BYTES) throw new Error(FILE_TOO_LARGE);
    const bytes = await handle.readFile();
    const status = await handle.stat();
    const age = Date.now() - status.mtimeMs;
    const isSettled = age >= CLOCK_STEP_MS || age < -CLOCK_STEP_MS;
    return { bytes, status, isWhole: isSettled && isSameState(before, status) };
  } finally {
    await handle.close();
  }
}

/**
 * Reads the file again while another program writes it: its time must stand for this text alone, or a save
 * would overwrite a change that it can't see.
 */
export async function readMarkdownFile(file: string, notFileCode = DOCUMENT_INVALID): Promise<MarkdownFile> {
  for (let read = 1; ; read += 1) {
    const { bytes, status, isWhole } = await readOnce(file, notFileCode);
    if (isWhole || read === MAX_READS) return describe(file, decodePersonalWikiMarkdown(bytes), status);
    await sleep(CLOCK_STEP_MS);
  }
}

const tidied = new Set<string>();

/** What a killed process has left behind, once for each folder. */
async function removeLeftovers(folder: string): Promise<void> {
  if (tidied.has(folder)) return;
  tidied.add(folder);
  for (const name of (await readdir(folder)).filter(isTemporaryWikiName)) {
    const file = path.join(folder, name);
    if (Date.now() - (await lstat(file)).mtimeMs > LEFTOVER_AGE_MS) await rm(file, { force: true });
  }
}

/**
 * Nothing of this process comes between the check and the rename, and other programs have only the instant
 * between two system calls.
 */
async function replaceUnchanged(temporary: string, file: string, base: Stats): Promise<void> {
  for (const delay of [...SHARING_RETRY_DELAYS_MS, undefined]) {
    if (!isSameState(base, lstatSync(file))) throw new Error(VERSION_CONFLICT);
    try {
      return renameSync(temporary, file);
    } catch (failure) {
      if (delay === undefined || !isTransientWindowsRenameError(failure)) throw failure;
      await sleep(delay);
    }
  }
}

/** Without it, some Windows programs take Chinese for something else. Pages get the text alone. */
const BYTE_ORDER_MARK = "\uFEFF";

async function byteOrderMarkOf(file: string): Promise<string> {
  const handle = await openToRead(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(3), 0, 3, 0);
    return buffer.toString("utf8", 0, bytesRead) === BYTE_ORDER_MARK ? BYTE_ORDER_MARK : "";
  } finally {
    await handle.close();
  }
}

/** Replaces the text only if the file is still the one that was read at `expectedModifiedAt`. */
export async function saveMarkdownFile(
  file: string,
  bodyMarkdown: string,
  expectedModifiedAt: string,
): Promise<MarkdownFile> {
  // It could not be opened again.
  if (Buffer.byteLength(BYTE_ORDER_MARK + bodyMarkdown) > MAX_NOTE_BYTES) throw new Error(FILE_TOO_LARGE);
  const base = await lstat(file);
  if (!base.isFile() || versionOf(base) !== expectedModifiedAt) throw new Error(VERSION_CONFLICT);
  const content = (await byteOrderMarkOf(file)) + bodyMarkdown;
  const folder = path.dirname(file);
  const temporary = path.join(folder, temporaryWikiName());
  try {
    const mode = base.mode & 0o777;
    await writeFile(temporary, content, { flag: "wx", mode, flush: true });
    await chmod(temporary, mode);
    const written = await stat(temporary);
    // Whatever changes the document from now on gives it a later time.
    await sleep(Math.min(CLOCK_STEP_MS, Math.max(0, written.mtimeMs + CLOCK_STEP_MS - Date.now())));
    await replaceUnchanged(temporary, file, base);
    void removeLeftovers(folder).catch(() => undefined);
    return describe(file, bodyMarkdown, written);
  } catch (failure) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw failure;
  }
}
