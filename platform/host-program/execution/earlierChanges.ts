import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { devNull } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { digestOf } from "./transfers.ts";

/** What an earlier execution on the same package changed, and this one starts from. */
export interface EarlierChanges {
  /** Of the patch. */
  readonly sha256: string;
  /** Of the files as the patch left them, by their path in the repository. */
  readonly digests: Readonly<Record<string, string>>;
}

/** Links could lead out of the repository. */
const SPECIAL_FILE = /^(?:old|new|new file|deleted file) mode (?!100)/m;

/** Undefined if the patch doesn't fit, or there is no Git; the folder is then as before. */
export async function applyEarlierChanges(
  folder: string,
  patch: string,
): Promise<EarlierChanges | undefined> {
  if (SPECIAL_FILE.test(await readFile(patch, "latin1"))) return undefined;
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith("GIT_"));
  const options = ["--apply", "--numstat", "-z", "--whitespace=nowarn"];
  const applied = await promisify(execFile)("git", ["-C", folder, "apply", ...options, patch], {
    // Windows looks for the program in the working directory first.
    cwd: import.meta.dirname,
    env: {
      ...Object.fromEntries(inherited),
      // Inside a repository of the user's, Git would skip the files.
      GIT_CEILING_DIRECTORIES: path.dirname(folder),
      GIT_CONFIG_GLOBAL: devNull,
      GIT_CONFIG_NOSYSTEM: "1",
    },
    maxBuffer: 64 * 1024 * 1024,
    windowsHide: true,
  }).catch(() => undefined);
  if (!applied) return undefined;
  const digests: Record<string, string> = {};
  for (const entry of applied.stdout.split("\0").filter(Boolean)) {
    const name = entry.split("\t").slice(2).join("\t");
    const file = path.join(folder, name);
    if (existsSync(file)) digests[name] = await digestOf(file);
  }
  return { sha256: await digestOf(patch), digests };
}
