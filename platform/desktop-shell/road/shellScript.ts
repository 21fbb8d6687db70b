import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { SchemeNames } from "./schemeAddresses.ts";

/** The shell's own page script as it is built: beside the built host, or in `dist` for a run from source. */
const own = ["../desktop-shell/page.js", "../../../dist/desktop-shell/page.js"]
  .map((file) => path.join(import.meta.dirname, file))
  .find((file) => existsSync(file));

/**
 * The shell's script and the bridge script in one closure: the bridge gets `shellPage`, and nothing
 * that comes after them can reach it.
 */
export async function shellScript(bridge: string, names: SchemeNames): Promise<string> {
  if (own === undefined) throw new Error("The shell's page script is not built");
  const [shell, application] = await Promise.all([readFile(own, "utf8"), readFile(bridge, "utf8")]);
  return `(() => {\nconst shellSchemes = ${JSON.stringify(names)};\n${shell}\n${application}\n})();`;
}
