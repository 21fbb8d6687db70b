import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { devNull } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { digestOf } from "./transfers.ts";

/** What earlier executions on the same package changed, and this one starts from. */
export interface EarlierChanges {
  /** Of the patch, unless there are several, which the new one brings together. */
  readonly sha256?: string | undefined;
  /** Of the files as the patch left them, by their path in the repository. */
  readonly digests: Readonly<Record<string, string>>;
  /** The names of patches that don't fit beside those before them. */
  readonly unfitting?: readonly string[];
}

/** Links could lead out of the repository. */
const SPECIAL_FILE = /^(?:old|new|new file|deleted file) mode (?!100)/m;

/** Undefined if the patch doesn't fit, or there is no Git; the folder is then as before. */
async function applyPatch(
  folder: string,
  patch: string,
): Promise<Pick<EarlierChanges, "digests"> | undefined> {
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
  return { digests };
}

/** Agents who worked at the same time have each made a patch. Undefined if none fits. */
export async function applyEarlierChanges(
  folder: string,
  patches: readonly string[],
): Promise<EarlierChanges | undefined> {
  const digests: Record<string, string> = {};
  const unfitting: string[] = [];
  for (const patch of patches) {
    const applied = await applyPatch(folder, patch);
    if (applied) Object.assign(digests, applied.digests);
    else unfitting.push(path.basename(patch));
  }
  const [only = ""] = patches;
  if (unfitting.length === patches.length) return undefined;
  return { digests, unfitting, ...(patches.length === 1 && { sha256: await digestOf(only) }) };
}
