import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { cp, readFile } from "node:fs/promises";
import { devNull } from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { digestOf } from "./transfers.ts";

/** What earlier executions on the same package changed, and this one starts from. */
export interface EarlierChanges {
  /** Of a patch with nothing else, unless that brings several together. */
  readonly sha256?: string | undefined;
  /** Of the files as the patches left them, by their path in the repository; empty for those that they deleted. */
  readonly digests: Readonly<Record<string, string>>;
  /** The names of patches that don't fit, or not beside those before them. */
  readonly unfitting?: readonly string[];
}

/** Links could lead out of the repository. */
const SPECIAL_FILE = /^(?:old|new|new file|deleted file) mode (?!100)/m;

/** Undefined if the patch doesn't fit, or there is no Git; the folder is then as before. */
async function applyPatch(folder: string, patch: string): Promise<EarlierChanges["digests"] | undefined> {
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
    digests[name] = existsSync(file) ? await digestOf(file) : "";
  }
  return digests;
}

/** Agents who worked at the same time have each made a patch. What the patches have changed is copied to `copies`. */
export async function applyEarlierChanges(
  folder: string,
  patches: readonly string[],
  copies: string,
): Promise<Required<Pick<EarlierChanges, "digests" | "unfitting">>> {
  const digests: Record<string, string> = {};
  const unfitting: string[] = [];
  for (const patch of patches) {
    const applied = await applyPatch(folder, patch);
    if (applied) Object.assign(digests, applied);
    else unfitting.push(path.basename(patch));
  }
  for (const [name, sha256] of Object.entries(digests))
    if (sha256) await cp(path.join(folder, name), path.join(copies, name));
  return { digests, unfitting };
}
