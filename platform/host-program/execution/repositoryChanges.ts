import { lstat, open, readdir, readFile, stat } from "node:fs/promises";
import path from "node:path";
import { isRepositoryPath } from "@corvane/client-sdk/quickCreate/developmentPackage.ts";
import ignore, { type Ignore } from "ignore";
import { filePatch, type FileState } from "./gitPatch.ts";
import type { Repository } from "./repository.ts";

const MAX_FILE_BYTES = 64 * 1024 * 1024;
const SCRATCH_NAME = /^(?:\.tmp|\.?venv|node_modules|__pycache__)$/;

interface IgnoreFile {
  readonly prefix: string;
  readonly rules: Ignore;
}

/** Regular files, as Git would list them: those that were there, and new ones unless they are ignored. */
async function* listFiles(
  root: string,
  isKnown: (relative: string) => boolean,
  prefix = "",
  inherited: readonly IgnoreFile[] = [],
): AsyncGenerator<string> {
  const entries = await readdir(path.join(root, prefix), { withFileTypes: true });
  const ignoreFiles = [...inherited];
  if (entries.some((entry) => entry.name === ".gitignore" && entry.isFile()))
    ignoreFiles.push({
      prefix,
      rules: ignore().add(await readFile(path.join(root, prefix, ".gitignore"), "utf8")),
    });
  for (const entry of entries) {
    const relative = prefix + entry.name;
    if (!isRepositoryPath(relative) || !(entry.isFile() || entry.isDirectory())) continue;
    const name = entry.isDirectory() ? `${relative}/` : relative;
    const isIgnored = () =>
      SCRATCH_NAME.test(entry.name) ||
      ignoreFiles
        .map((file) => file.rules.test(name.slice(file.prefix.length)))
        .findLast(({ ignored, unignored }) => ignored || unignored)?.ignored;
    if (!isKnown(name) && isIgnored()) continue;
    if (entry.isFile()) yield name;
    else yield* listFiles(root, isKnown, name, ignoreFiles);
  }
}

type ChangedRepository = Pick<Repository, "folder" | "source" | "baseCommit"> &
  Partial<Pick<Repository, "newerPackage" | "earlierChanges" | "earlierFolder">>;

/**
 * Writes what was changed in the repository as a patch, which alone carries folders, deletions and hidden files. Of one that
 * was attached anew meanwhile, that is only what this agent has changed: its user has decided on the earlier changes.
 * Returns the paths of the files that it holds. One that is too large for it is only delivered by itself.
 */
export async function writeChanges(
  { folder, source, baseCommit, newerPackage, earlierChanges, earlierFolder = "" }: ChangedRepository,
  target: string,
): Promise<ReadonlySet<string>> {
  const { workspace, contents } = source;
  const given = new Map(workspace.map((entry) => [entry.path, entry]));
  const earlier = new Set(newerPackage === undefined ? [] : Object.keys(earlierChanges?.digests ?? {}));
  const isExecutable = (name: string, mode: number) =>
    process.platform === "win32" ? given.get(name)?.executable === true : (mode & 0o100) !== 0;
  async function stateBefore(name: string): Promise<FileState | undefined> {
    const entry = given.get(name);
    if (!earlier.has(name))
      return entry && { ...entry, bytes: Buffer.from(contents[entry.sha256] ?? "", "base64") };
    const file = path.join(earlierFolder, name);
    const status = await stat(file).catch(() => undefined);
    return status && { bytes: await readFile(file), executable: isExecutable(name, status.mode) };
  }
  const known = new Set(given.keys());
  for (const name of given.keys())
    for (const { index } of name.matchAll(/\//g)) known.add(name.slice(0, index + 1));
  const present = new Set<string>();
  if ((await lstat(folder).catch(() => undefined))?.isDirectory())
    for await (const name of listFiles(folder, (each) => known.has(each))) present.add(name);

  await using output = await open(target, "w");
  const changed = new Set<string>();
  for (const name of [...new Set([...present, ...given.keys(), ...earlier])].toSorted()) {
    const file = path.join(folder, name);
    const status = present.has(name) ? await stat(file) : undefined;
    if (status && status.size > MAX_FILE_BYTES) continue;
    const after = status && { bytes: await readFile(file), executable: isExecutable(name, status.mode) };
    const patch = filePatch(name, await stateBefore(name), after, baseCommit);
    if (patch === "") continue;
    changed.add(file);
    await output.appendFile(patch);
  }
  return changed;
}
