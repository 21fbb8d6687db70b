import { createHash } from "node:crypto";
import { copyFile, mkdtemp, rm } from "node:fs/promises";
import { createReadStream } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { pipeline } from "node:stream/promises";

const CHANGED = "WORKBENCH_RESOURCE_CHANGED";

/** Fails for all but what the user was shown when they agreed. */
export function requireShown(sha256: string, shown: unknown): void {
  if (sha256 !== shown) throw new Error(CHANGED);
}

/** Copies of files, which nobody changes while they are used. */
export async function shownFiles() {
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-shown-"));
  const copies = new Map<string, string>();
  return {
    /** The copy, if the file is still what the user was shown. */
    async take<File extends { readonly path: string }>(file: File, shown: unknown): Promise<File> {
      const known = copies.get(file.path);
      if (known !== undefined) return { ...file, path: known };
      const copy = path.join(folder, `${copies.size + 1}${path.extname(file.path)}`);
      await copyFile(file.path, copy);
      const hash = createHash("sha256");
      await pipeline(createReadStream(copy), hash);
      requireShown(hash.digest("hex"), shown);
      copies.set(file.path, copy);
      return { ...file, path: copy };
    },
    [Symbol.asyncDispose]: () => rm(folder, { recursive: true, force: true }),
  };
}
