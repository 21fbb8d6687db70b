import { readFile, rm } from "node:fs/promises";
import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import path from "node:path";
import { windowsProgram } from "@corvane/node/systemPrograms.ts";
import { runTool } from "@corvane/node/systemTools.ts";
import type { UserFolder } from "./paths.ts";

const KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";
const names: Record<UserFolder, string> = {
  desktop: "Desktop",
  documents: "Personal",
  downloads: "{374DE290-123F-4565-9164-39C4925E467B}",
};

type Folders = Partial<Record<UserFolder, string>>;

/** From an exported key: texts in quotes, and as bytes those that name variables. */
export function parseWindowsFolders(exported: string, environment: NodeJS.ProcessEnv): Folders {
  const variables = new Map(Object.entries(environment).map(([name, value]) => [name.toLowerCase(), value]));
  const values = new Map<string, string>();
  const lines = exported.replaceAll(/\\\r?\n */g, "");
  for (const [, name = "", text, bytes = ""] of lines.matchAll(
    /^"(.+?)"=(?:"(.*)"|hex\(2\):([\da-f,]*))/gim,
  )) {
    const value =
      text?.replaceAll(/\\(.)/g, "$1") ??
      Buffer.from(bytes.replaceAll(",", ""), "hex").toString("utf16le").replace(/\0.*/s, "");
    values.set(
      name,
      value.replaceAll(
        /%([^%]+)%/g,
        (whole, variable: string) => variables.get(variable.toLowerCase()) ?? whole,
      ),
    );
  }
  const found = Object.entries(names).map(([folder, name]) => [folder, values.get(name) ?? ""] as const);
  return Object.fromEntries(found.filter(([, folder]) => path.win32.isAbsolute(folder)));
}

/**
 * People and companies move these folders, and OneDrive gives them names in the user's language. What `reg` prints
 * lacks letters that the console doesn't have; what it exports has them all.
 */
export async function readWindowsFolders(environment: NodeJS.ProcessEnv): Promise<Folders> {
  const file = path.join(tmpdir(), `corvane-folders-${randomUUID()}.reg`);
  try {
    await runTool(windowsProgram("reg.exe", environment), ["export", KEY, file, "/y"], environment);
    return parseWindowsFolders(await readFile(file, "utf16le"), environment);
  } catch {
    // Companies can forbid it.
    return {};
  } finally {
    await rm(file, { force: true });
  }
}
