import { readFile } from "node:fs/promises";
import { builtScript } from "../builtScripts.ts";
import type { SchemeNames } from "./schemeAddresses.ts";

/**
 * The shell's script and the bridge script in one closure: the bridge gets `shellPage`, and nothing
 * that comes after them can reach it.
 */
export async function shellScript(bridge: string, names: SchemeNames): Promise<string> {
  const application = await readFile(bridge, "utf8");
  return `(() => {\nconst shellSchemes = ${JSON.stringify(names)};\n${builtScript("page")}\n${application}\n})();`;
}
