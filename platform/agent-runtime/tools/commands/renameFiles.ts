import { lstat, mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { isWithin } from "../files/paths.ts";
import { findOwnPlace, type Place } from "../files/places.ts";
import { keepRecipe } from "../files/recipes.ts";
import { takeTurns } from "../files/takeTurns.ts";
import type { Session } from "../../sessions/session.ts";
import { ToolFailure, type ToolContext, type ToolResult } from "../tool.ts";
import { watchFolder } from "./folderChanges.ts";
import { commandsFrom, plainWords } from "./lookAround.ts";

interface Renaming {
  readonly source: Place;
  readonly target: Place;
}

const statOf = (file: string) => lstat(file).catch(() => undefined);

/** Undefined unless the command makes folders in the working folder, and nothing else. */
async function readNewFolders(command: string, context: ToolContext): Promise<readonly Place[] | undefined> {
  const [program, ...given] = plainWords(command);
  const names = given.filter((word) => !/^-[pv]+$/.test(word));
  if (program !== "mkdir" || names.length === 0 || names.some((word) => word.startsWith("-")))
    return undefined;
  const folders: Place[] = [];
  for (const name of names) {
    const place = await findOwnPlace(context, name);
    if (!place || (await statOf(place.path))?.isDirectory() === false) return undefined;
    folders.push(place);
  }
  return folders;
}

/** Undefined unless the command moves files of the folder to where nothing is. */
async function readRenamings(
  command: string,
  context: ToolContext,
  newFolders: readonly string[],
): Promise<readonly Renaming[] | undefined> {
  const [program, ...given] = plainWords(command);
  const names = given.filter((word) => !/^-[nv]+$/.test(word));
  if (program !== "mv" || names.some((word) => word.startsWith("-"))) return undefined;
  const to = names.pop();
  const goal = to && names.length > 0 ? await findOwnPlace(context, to) : undefined;
  if (!to || !goal) return undefined;
  const isThere = async (folder: string) =>
    newFolders.some((made) => isWithin(folder, made)) || (await statOf(folder))?.isDirectory() === true;
  const isFolder = await isThere(goal.path);
  if (!isFolder && (names.length > 1 || /[\\/]$/.test(to))) return undefined;
  const renamings: Renaming[] = [];
  for (const name of names) {
    const source = await findOwnPlace(context, name);
    if (!source || !(await statOf(source.path))?.isFile()) return undefined;
    const inFolder = path.join(goal.path, path.basename(source.path));
    const target = isFolder ? await findOwnPlace(context, inFolder) : goal;
    if (!target || (await statOf(target.path)) || !(await isThere(path.dirname(target.path))))
      return undefined;
    renamings.push({ source, target });
  }
  return renamings;
}

const rename = ({ source, target }: Renaming, session: Session): Promise<void> =>
  takeTurns(target.path, async () => {
    // Programs may load it by its new name, as if it had been written there.
    await keepRecipe(session, source.name, () => readFile(source.path, "utf8").catch(() => ""));
    await keepRecipe(session, target.name, async () => "");
    await moveWhenFree(source.path, target.path, async () => {
      // Somebody may have taken the name since, and would lose their file.
      if (await statOf(target.path))
        throw new ToolFailure("TOOL_FILE_CHANGED", `${target.name} exists by now. Take another name.`);
    });
  });

/**
 * Gives files of the working folder other names, and makes folders for them, as a command does that is nothing but that.
 * Like writing there, it needs no permission unless each change is asked about. Nothing for any other command, such as one
 * that replaces a file.
 */
export async function renameFiles(command: string, context: ToolContext): Promise<ToolResult | undefined> {
  const { turn, permits, report } = context;
  const { session } = turn;
  const renamings: Renaming[] = [];
  const folders = new Map<string, Place>();
  for (const each of commandsFrom(session.cwd, command)) {
    const made = await readNewFolders(each, context);
    for (const folder of made ?? []) folders.set(folder.path, folder);
    if (made) continue;
    const moved = await readRenamings(each, context, [...folders.keys()]);
    if (!moved) return undefined;
    renamings.push(...moved);
  }
  const targets = new Set(renamings.map(({ target }) => target.path));
  if (targets.size + folders.size === 0 || targets.size < renamings.length) return undefined;
  await permits.require("change");
  const watched = await watchFolder(session.cwd);
  try {
    for (const folder of folders.keys()) await mkdir(folder, { recursive: true });
    for (const renaming of renamings) await rename(renaming, session);
  } finally {
    const { files } = await watched.report(turn);
    if (files.length > 0) report({ resources: { files } });
  }
  return {
    text: [
      ...Array.from(folders.values(), ({ name }) => `The folder ${name} is there.`),
      ...renamings.map(({ source, target }) => `${source.name} is ${target.name} now.`),
    ].join("\n"),
    shown: "",
    output: { previewPaths: renamings.map(({ target }) => target.name) },
  };
}
