import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { isFileHere } from "../files/places.ts";
import type { ToolContext } from "../tool.ts";
import { namedScripts } from "./namedScripts.ts";

const MAX_SCRIPTS = 50;
const MAX_BYTES = 1 << 20;
/** Whatever else is run may be a shell script, whatever it is called. */
const OTHER_LANGUAGE = /\.(?:[cm]?[jt]sx?|json|py|rb|pl|php|lua|r|ps1|bat|cmd|awk|scpt|mk)$|makefile$/i;

/**
 * What a command may run of the folder's files, also through its shell scripts: one that is as the user has read it may
 * load another that isn't.
 */
export async function startedScripts(
  command: string,
  recipes: readonly string[],
  context: ToolContext,
): Promise<string[]> {
  const { cwd } = context.turn.session;
  const found = new Set(namedScripts(command, recipes));
  // It grows meanwhile.
  for (const script of found) {
    if (found.size >= MAX_SCRIPTS) break;
    if (OTHER_LANGUAGE.test(script) || !(await isFileHere(context, script))) continue;
    const file = path.resolve(cwd, script);
    if ((await stat(file)).size > MAX_BYTES) continue;
    const text = await readFile(file, "utf8");
    for (const folder of new Set([".", path.dirname(script)]))
      for (const started of namedScripts(text, recipes, folder))
        if (await isFileHere(context, started)) found.add(started);
  }
  return [...found];
}
