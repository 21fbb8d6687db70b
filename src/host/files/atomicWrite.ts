import { randomUUID } from "node:crypto";
import { constants, copyFile, link, mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";

/** File systems store names of 255 bytes, and a character takes up to four. */
const MAX_KEPT_BYTES = 200;

/** A name beside the file, in which a long one is cut short. */
function temporaryBeside(file: string): string {
  const { dir, base } = path.parse(file);
  const kept =
    Buffer.byteLength(base) > MAX_KEPT_BYTES ? base.slice(0, MAX_KEPT_BYTES / 4).toWellFormed() : base;
  return path.join(dir, `${kept}.${randomUUID()}.tmp`);
}

async function withTemporaryFile<Result>(
  file: string,
  content: string | Uint8Array,
  publish: (temporary: string) => Promise<Result>,
): Promise<Result> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  const temporary = temporaryBeside(file);
  try {
    await writeFile(temporary, content, { mode: 0o600, flag: "wx", flush: true });
    return await publish(temporary);
  } finally {
    await rm(temporary, { force: true });
  }
}

/** Writes a private file so that a reader, or a start after a crash, sees the old or the new one whole. */
export const writeFileAtomically = (file: string, content: string | Uint8Array): Promise<void> =>
  withTemporaryFile(file, content, (temporary) => moveWhenFree(temporary, file));

const existed = (failure: NodeJS.ErrnoException): false => {
  if (failure.code === "EEXIST") return false;
  throw failure;
};

/** Gives a finished file, which may stay under its old name too, a name that nothing has yet. */
export async function publishNewFile(temporary: string, file: string): Promise<boolean> {
  const isCreated = () => true;
  try {
    return await link(temporary, file).then(isCreated, existed);
  } catch {
    // Not every disk knows links.
    return copyFile(temporary, file, constants.COPYFILE_EXCL).then(isCreated, existed);
  }
}

/** Makes a private file, whole or not at all; false when something has that name already. */
export const createFileAtomically = (file: string, content: string | Uint8Array): Promise<boolean> =>
  withTemporaryFile(file, content, (temporary) => publishNewFile(temporary, file));
