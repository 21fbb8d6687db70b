import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";

/** A running application removes files and folders while they are being read. */
function unlessGone<Value>(read: () => Value[]): Value[] {
  try {
    return read();
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw failure;
  }
}

/** The files anywhere below a folder whose names match. */
export function readFilesBelow(
  folder: string,
  matches: (name: string) => boolean,
): { file: string; content: Buffer }[] {
  return unlessGone(() => readdirSync(folder, { withFileTypes: true })).flatMap((entry) => {
    const file = path.join(folder, entry.name);
    if (entry.isDirectory()) return readFilesBelow(file, matches);
    if (!entry.isFile() || !matches(entry.name)) return [];
    return unlessGone(() => [{ file, content: readFileSync(file) }]);
  });
}
