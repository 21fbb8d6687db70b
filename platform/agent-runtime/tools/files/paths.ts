import { realpath } from "node:fs/promises";
import path from "node:path";
import { fileFailure } from "../tool.ts";

/** Resolves the links of the part that exists; the rest of the path is still to be created. */
export async function followLinks(file: string): Promise<string> {
  try {
    return await realpath(file);
  } catch (failure) {
    const { code } = failure as NodeJS.ErrnoException;
    const parent = path.dirname(file);
    if (code !== "ENOENT" || parent === file) throw fileFailure(file, failure);
    return path.join(await followLinks(parent), path.basename(file));
  }
}

export function isWithin(folder: string, file: string): boolean {
  const relative = path.relative(folder, file);
  return (
    relative === "" ||
    (relative !== ".." && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative))
  );
}
