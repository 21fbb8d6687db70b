import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { followLinks, isWithin } from "./paths.ts";

const MAX_GITFILE_BYTES = 8_192;

const statOf = (file: string) => stat(file).catch(() => undefined);

/** What a folder's `.git` resolves to, whether it is a directory, a link or a gitfile. */
async function gitDirectoryOf(folder: string): Promise<string> {
  const entry = path.join(folder, ".git");
  const found = await statOf(entry);
  const isGitfile = found?.isFile() && found.size <= MAX_GITFILE_BYTES;
  const target = isGitfile ? /^gitdir: *(.+)/.exec(await readFile(entry, "utf8"))?.[1] : undefined;
  return followLinks(target === undefined ? entry : path.resolve(folder, target.trim()));
}

/** How git itself recognises one, whatever its name and wherever the `.git` that points to it lies. */
async function isGitDirectory(folder: string): Promise<boolean> {
  const has = (name: string) => statOf(path.join(folder, name));
  return Boolean((await has("HEAD")) && ((await has("objects")) ?? (await has("commondir"))));
}

async function controlPathsOf(folder: string): Promise<string[]> {
  const directory = await gitDirectoryOf(folder);
  // These two are often links into the working tree.
  const linked = await Promise.all(
    ["config", "hooks"].map((name) => followLinks(path.join(directory, name))),
  );
  return [directory, ...linked];
}

/** Whether a file under `root` is part of a repository's configuration or hooks, which git executes. */
export async function isGitInternal(root: string, file: string): Promise<boolean> {
  if (/(?:^|[\\/])\.git(?:[\\/]|$)/i.test(path.relative(root, file))) return true;
  for (let folder = path.dirname(file); ; folder = path.dirname(folder)) {
    const controlPaths = await controlPathsOf(folder).catch(() => []);
    if (controlPaths.some((each) => isWithin(root, each) && isWithin(each, file))) return true;
    if (isWithin(root, folder) && (await isGitDirectory(folder))) return true;
    if (folder === path.dirname(folder)) return false;
  }
}
