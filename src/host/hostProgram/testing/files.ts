import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";

/** Writes executable files below the root, and gives the root. */
export async function writeTree(root: string, files: Record<string, string>): Promise<string> {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(root, name);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, content, { mode: 0o755 });
  }
  return root;
}
