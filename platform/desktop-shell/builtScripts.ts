import { readFileSync } from "node:fs";
import path from "node:path";

/** Beside the built host, or in `dist` for a run from source. */
const folders = ["../desktop-shell", "../../dist/desktop-shell"].map((folder) =>
  path.join(import.meta.dirname, folder),
);

const scripts = new Map<string, string>();

/** One of the shell's own scripts for pages, as it was built. */
export function builtScript(name: "page" | "bridge" | "frame" | "dialogs"): string {
  const known = scripts.get(name) ?? readScript(`${name}.js`);
  scripts.set(name, known);
  return known;
}

function readScript(file: string): string {
  for (const folder of folders) {
    try {
      return readFileSync(path.join(folder, file), "utf8");
    } catch {
      // Try the next folder.
    }
  }
  throw new Error(`The shell's script ${file} is not built`);
}
