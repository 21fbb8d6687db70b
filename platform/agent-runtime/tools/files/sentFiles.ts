import { createHash, randomUUID } from "node:crypto";
import { constants, copyFile, lstat, mkdir, rename, rm, utimes } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { Session } from "../../sessions/session.ts";
import { ATTACHMENTS } from "./places.ts";

/** Larger ones would take too long to copy, and too much room. */
const MAX_BYTES = 1 << 30;

interface SentFile {
  readonly path: string;
  readonly copy: string;
  readonly version: string;
}

const statOf = (file: string) => lstat(file).catch(() => undefined);

const versionOf = async (file: string): Promise<string | undefined> => {
  const found = await statOf(file);
  return found?.isFile() ? `${found.ino} ${found.size} ${found.mtimeMs}` : undefined;
};

/** Complete, or not there at all. */
async function copy(from: string, to: string): Promise<void> {
  await mkdir(path.dirname(to), { recursive: true, mode: 0o700 });
  const temporary = `${to}.${randomUUID()}`;
  try {
    await copyFile(from, temporary, constants.COPYFILE_FICLONE);
    const { atime, mtime } = await lstat(from);
    await utimes(temporary, atime, mtime);
    await rename(temporary, to);
  } finally {
    await rm(temporary, { force: true });
  }
}

async function keep(outputFolder: string, address: string): Promise<SentFile | undefined> {
  const file = fileURLToPath(address);
  const found = ATTACHMENTS.test(file) ? await statOf(file) : undefined;
  const version = found?.isFile() && found.size <= MAX_BYTES ? await versionOf(file) : undefined;
  if (!found || version === undefined) return undefined;
  const kept = path.join(outputFolder, "sent", createHash("sha256").update(file).digest("hex"));
  const known = await statOf(kept);
  const isSame = known?.size === found.size && Math.abs(known.mtimeMs - found.mtimeMs) < 1;
  if (!isSame) await copy(file, kept);
  return { path: file, copy: kept, version };
}

/** Puts back what has changed since, and returns the names. */
export type RestoreSentFiles = () => Promise<string[]>;

/**
 * What the user has sent never changes, but a command can write anywhere. Call before one: each attachment is copied
 * once, to where the conversation keeps such files.
 */
export async function guardSentFiles({ outputFolder, conversation }: Session): Promise<RestoreSentFiles> {
  const files: SentFile[] = [];
  for (const address of conversation.attachments.keys()) {
    const file = /^file:/i.test(address)
      ? await keep(outputFolder, address).catch(() => undefined)
      : undefined;
    if (file) files.push(file);
  }
  return async () => {
    const restored: string[] = [];
    for (const [at, file] of files.entries()) {
      if ((await versionOf(file.path)) === file.version) continue;
      await rm(file.path, { recursive: true, force: true });
      await copy(file.copy, file.path);
      files[at] = { ...file, version: (await versionOf(file.path)) ?? "" };
      restored.push(path.basename(file.path));
    }
    return restored;
  };
}
