import { createHash, randomUUID } from "node:crypto";
import { constants, copyFileSync, linkSync, mkdirSync, writeFileSync } from "node:fs";
import { mkdir, readdir, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { ApiError, type ControlPlane } from "../module.ts";

/** The bytes of the files: one file on disk for each, named by its id. */

export type Content = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

export interface Digest {
  readonly length: number;
  readonly sha256: string;
}

export const contentFolder = ({ dataRoot }: ControlPlane): string => path.join(dataRoot, "files");
const incomingFolder = (plane: ControlPlane) => path.join(contentFolder(plane), "incoming");

/** Pass only the id of a stored file, never one from a request. */
export const contentPath = (plane: ControlPlane, fileId: string): string =>
  path.join(contentFolder(plane), fileId);

/** Streams the content to disk. It appears under the id only when it is complete, durable and as expected. */
export async function writeContent(
  plane: ControlPlane,
  fileId: string,
  content: Content,
  maxBytes: number,
  expected?: Digest,
): Promise<Digest> {
  const hash = createHash("sha256");
  let length = 0;
  async function* measured() {
    for await (const chunk of content) {
      length += chunk.length;
      if (length > maxBytes) throw new ApiError(413, "FILE_TOO_LARGE", { maximumLength: maxBytes });
      hash.update(chunk);
      yield chunk;
    }
  }
  await mkdir(incomingFolder(plane), { recursive: true, mode: 0o700 });
  const temporary = path.join(incomingFolder(plane), randomUUID());
  try {
    await writeFile(temporary, measured(), { mode: 0o600, flush: true });
    const sha256 = hash.digest("hex");
    if (expected && (expected.length !== length || expected.sha256 !== sha256)) {
      throw new ApiError(422, "FILE_CONTENT_CHANGED");
    }
    await moveWhenFree(temporary, contentPath(plane, fileId));
    return { length, sha256 };
  } catch (failure) {
    await rm(temporary, { force: true });
    throw failure;
  }
}

/** At once, for what is stored together with the records that need it. */
export function writeText(plane: ControlPlane, fileId: string, text: string): Digest {
  const bytes = Buffer.from(text.toWellFormed());
  mkdirSync(contentFolder(plane), { recursive: true, mode: 0o700 });
  writeFileSync(contentPath(plane, fileId), bytes, { mode: 0o600, flush: true });
  return { length: bytes.length, sha256: createHash("sha256").update(bytes).digest("hex") };
}

/** Contents never change, so both may be the same bytes. Some disks know no links. */
export function copyContent(plane: ControlPlane, fileId: string, copyId: string): void {
  const [from, to] = [contentPath(plane, fileId), contentPath(plane, copyId)];
  try {
    linkSync(from, to);
  } catch {
    copyFileSync(from, to, constants.COPYFILE_FICLONE);
  }
}

export const removeContent = (plane: ControlPlane, fileId: string): Promise<void> =>
  rm(contentPath(plane, fileId), { force: true });

/** A trigger notes each deleted row, so that bytes go only after their transaction has committed. */
export async function removeDeletedContent(plane: ControlPlane): Promise<void> {
  for (const row of plane.sql.all`SELECT id FROM deleted_files`) {
    const id = row["id"] as string;
    await removeContent(plane, id);
    plane.sql.run`DELETE FROM deleted_files WHERE id = ${id}`;
  }
}

/** Removes what a crash left half written. */
export async function removeStaleTemporaries(plane: ControlPlane, olderThan: number): Promise<void> {
  for (const name of await readdir(incomingFolder(plane)).catch(() => [])) {
    const file = path.join(incomingFolder(plane), name);
    const stats = await stat(file).catch(() => undefined);
    if (stats && stats.mtimeMs < olderThan) await rm(file, { force: true });
  }
}
