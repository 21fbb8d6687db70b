import { lstat, mkdir, readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import { isWithin } from "../files/paths.ts";
import { findOwnPlace, type Place } from "../files/places.ts";
import { keepRecipe } from "../files/recipes.ts";
import { takeTurns } from "../files/takeTurns.ts";
import type { Session } from "../../sessions/session.ts";
import { MAX_OUTPUT_LENGTH, shortenResult } from "../shortenResult.ts";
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
  if (
    program !== "mkdir" ||
    names.length === 0 ||
    names.some((word) => word.startsWith("-") || word.includes(ANY))
  )
    return undefined;
  const folders: Place[] = [];
  for (const name of names) {
    const place = await findOwnPlace(context, name);
    if (!place || (await statOf(place.path))?.isDirectory() === false) return undefined;
    folders.push(place);
  }
  return folders;
}

/** Stands for a `*` that isn't quoted. No file name holds it. */
const ANY = "\uFFFF";

/** The files that are meant by a name with a `*`, as a shell finds them after what the command has moved until then. */
async function readNames(
  word: string,
  context: ToolContext,
  earlier: readonly Renaming[],
): Promise<readonly string[] | undefined> {
  if (!word.includes(ANY)) return [word];
  const folder = await findOwnPlace(context, path.dirname(word));
  const isFolder = folder && (await statOf(folder.path))?.isDirectory();
  if (!isFolder || earlier.some(({ target }) => path.dirname(target.path) === folder.path)) return undefined;
  const base = path.basename(word);
  const pattern = new RegExp(`^${escapePattern(base).replaceAll(ANY, "[^]*")}$`);
  const moved = new Set(earlier.map(({ source }) => source.path));
  const isMeant = (name: string) =>
    pattern.test(name) &&
    (base.startsWith(".") || !name.startsWith(".")) &&
    !moved.has(path.join(folder.path, name));
  const names = (await readdir(folder.path)).filter(isMeant);
  return names.map((name) => path.join(path.dirname(word), name));
}

/** Undefined unless the command moves files of the folder to where nothing is. */
async function readRenamings(
  command: string,
  context: ToolContext,
  newFolders: readonly string[],
  earlier: readonly Renaming[],
): Promise<readonly Renaming[] | undefined> {
  const [program, ...given] = plainWords(command);
  const words = given.filter((word) => !/^-[nv]+$/.test(word));
  if (program !== "mv" || words.some((word) => word.startsWith("-"))) return undefined;
  const to = words.pop();
  const goal = to && !to.includes(ANY) && words.length > 0 ? await findOwnPlace(context, to) : undefined;
  if (!to || !goal) return undefined;
  const names: string[] = [];
  for (const word of words) {
    const found = await readNames(word, context, earlier);
    if (!found) return undefined;
    names.push(...found);
  }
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

const QUOTED_OR_SIGN = /'[^']*'|"[^"]*"|\*|\s*[;\n]\s*/g;

/** All is checked before anything is done, so it doesn't matter what parts the commands. */
const asOneLine = (command: string): string =>
  command
    .trim()
    .replace(/;$/, "")
    .replace(QUOTED_OR_SIGN, (part) => (part === "*" ? ANY : /^['"]/.test(part) ? part : " && "));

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
  const missing: string[] = [];
  for (const each of commandsFrom(session.cwd, asOneLine(command))) {
    const made = await readNewFolders(each, context);
    for (const folder of made ?? []) folders.set(folder.path, folder);
    if (made) continue;
    const moved = await readRenamings(each, context, [...folders.keys()], renamings);
    if (!moved) return undefined;
    renamings.push(...moved);
    if (moved.length === 0) missing.push(each.trim().replaceAll(ANY, "*"));
  }
  const targets = new Set(renamings.map(({ target }) => target.path));
  if (targets.size + folders.size + missing.length === 0 || targets.size < renamings.length) return undefined;
  if (missing.length > 0)
    throw new ToolFailure(
      "TOOL_FILE_NOT_FOUND",
      `No file is meant by this, so nothing is done yet: ${missing.join(", ")}. Leave it out.`,
    );
  await permits.require("change");
  const watched = await watchFolder(session.cwd);
  try {
    for (const folder of folders.keys()) await mkdir(folder, { recursive: true });
    for (const renaming of renamings) await rename(renaming, session);
  } finally {
    const { files } = await watched.report(turn);
    if (files.length > 0) report({ resources: { files } });
  }
  const lines = [
    ...Array.from(folders.values(), ({ name }) => `The folder ${name} is there.`),
    ...renamings.map(({ source, target }) => `${source.name} is ${target.name} now.`),
  ];
  return {
    text: await shortenResult(session, lines.join("\n"), MAX_OUTPUT_LENGTH),
    shown: "",
    output: { previewPaths: renamings.map(({ target }) => target.name) },
  };
}
