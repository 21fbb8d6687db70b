import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { tokenizeShellCommand } from "@corvane/client-sdk/toolCalls/shellCommands.ts";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import { listFiles } from "../files/listFiles.ts";
import { openFile } from "../files/openFile.ts";
import { authorizePath } from "../files/places.ts";
import { readFile } from "../files/readFile.ts";
import { foundText, searchPlace } from "../files/searchFiles.ts";
import { MAX_OUTPUT_LENGTH, shortenResult } from "../shortenResult.ts";
import { lookIntoGit, partsOf, readGitLook } from "./gitLooks.ts";
import type { Tool, ToolContext, ToolResult } from "../tool.ts";

/** A shell would make something else of these, unless they are quoted. The tokenizer refuses the others. */
const EXPANDED = process.platform === "win32" ? /[*?[\]#]/ : /[*?[\]#\\]/;
const QUOTED = /'[^']*'|"[^"\\]*"/g;

/** The options that change nothing of what is shown here. */
const OPTIONS = new Map([
  ["pwd", /^$/],
  ["ls", /^-[1AFahlp]+$/],
  ["cat", /^-n$/],
  ["head", /^-n?\d{1,6}$/],
  ["tail", /^-n?\d{1,6}$/],
  ["wc", /^-l$/],
  ["grep", /^-[FHinr]+$/],
]);
/** They mean the same to every kind of pattern. */
const PLAIN = /^[^\\^$.*+?()[\]{}|]+$/;
const PLAIN_GLOB = /^[^\\/[\]]+$/;
/** Messages of failure go to the model all the same. */
const WITHOUT_ERRORS = /\s2>\s?\/dev\/null\s*$/;
const DEFAULT_LINES = 10;
const LINE_FEED = 10;

const LINE_REMARK = "(Each line comes after its number and a tab, which are no part of the file.)";
/** What is said of a file that ends before the wanted line. */
const LENGTH = /has only (\d+) lines/;
const BEYOND_END = 1e9;

interface Looking {
  readonly program: string;
  readonly paths: readonly string[];
  readonly options: readonly string[];
  /** Of `head` and `tail`. */
  readonly lines: number;
}

const isPlainGrep = (options: readonly string[], [pattern = "", ...places]: readonly string[]): boolean =>
  PLAIN.test(pattern) && (places.length > 0 || options.join("").includes("r"));

/** As `find [PLACE…] -name PATTERN`. */
function readFind(words: readonly string[]): Looking | undefined {
  const at = words.indexOf("-name");
  const [places, pattern = ""] = [words.slice(0, at), words[at + 1]];
  const isPlain = at >= 0 && words.length === at + 2 && PLAIN_GLOB.test(pattern);
  if (!isPlain || places.some((place) => place.startsWith("-"))) return undefined;
  return { program: "find", paths: [pattern, ...places], options: [], lines: 0 };
}

/** The words of a command of which no shell makes anything else. */
export const plainWords = (command: string): readonly string[] =>
  EXPANDED.test(command.replace(QUOTED, "")) ? [] : (tokenizeShellCommand(command) ?? []);

function readCommand(command: string): Looking | undefined {
  const [program = "", ...given] = plainWords(command);
  if (program === "find") return readFind(given);
  const known = OPTIONS.get(program);
  const [first, second = "", ...others] = given;
  const words = first === "-n" && ["head", "tail"].includes(program) ? [`-n${second}`, ...others] : given;
  const options = words.filter((word) => word.startsWith("-"));
  const paths = words.filter((word) => !word.startsWith("-"));
  if (!known || !options.every((option) => known.test(option))) return undefined;
  const hasFitting = program === "ls" || (program === "pwd" ? paths.length === 0 : paths.length > 0);
  const lines = Number(/\d+/.exec(options.at(-1) ?? "")?.[0] ?? DEFAULT_LINES);
  // Without the option it prints more than one number, or reads what it is given.
  const isWhole = program === "wc" ? options.length > 0 : program !== "grep" || isPlainGrep(options, paths);
  return hasFitting && isWhole && lines > 0 ? { program, paths, options, lines } : undefined;
}

/** A file's own line in a list is left to the command, and so are other computers. */
async function isForCommand(folder: string, name: string): Promise<boolean> {
  const place = path.resolve(folder, name);
  if (isOnOtherComputer(folder, place)) return true;
  return stat(place).then(
    (found) => !found.isDirectory(),
    () => false,
  );
}

/** Undefined if it can't find all that the command would. */
async function searchAsCommand(
  { program, options, paths: [pattern = "", ...places] }: Looking,
  context: ToolContext,
): Promise<ToolResult | undefined> {
  const inNames = program === "find";
  const given = options.join("");
  const glob = escapePattern(pattern).replaceAll("\\*", ".*").replaceAll("\\?", ".");
  const wanted = { query: inNames ? `^${glob}$` : pattern, isPattern: inNames, inNames };
  const found = [];
  for (const place of places.length > 0 ? places : ["."]) {
    const isFolder = !(await isForCommand(context.turn.session.cwd, place));
    if (!inNames && isFolder && !given.includes("r")) return undefined;
    const part = await searchPlace(
      context,
      { ...wanted, path: place },
      {
        // Without a folder, `grep` names files from the working folder.
        startName: places.length === 0 && !inNames ? "" : place,
        isCased: !given.includes("i"),
        hasNames: isFolder || places.length > 1 || given.includes("H"),
        hasNumbers: given.includes("n"),
      },
    );
    if (!part) return undefined;
    found.push(part);
  }
  return { text: await foundText(context, found) };
}

async function countLines(paths: readonly string[], context: ToolContext): Promise<ToolResult> {
  const counts: [number, string][] = [];
  for (const given of paths) {
    const place = await authorizePath(context, given, "read", "read");
    await using file = await openFile(place.path, place.name);
    let count = 0;
    for await (const chunk of file.createReadStream({ autoClose: false, signal: context.signal }))
      for (const byte of chunk as Buffer) if (byte === LINE_FEED) count += 1;
    counts.push([count, given]);
  }
  if (counts.length > 1) counts.push([counts.reduce((sum, [count]) => sum + count, 0), "total"]);
  return { text: counts.map((line) => line.join(" ")).join("\n") };
}

const joined = <Item>(lists: readonly (readonly Item[] | undefined)[]) => lists.flatMap((list) => list ?? []);

/** Clients take no empty list. */
function resourcesOf(results: readonly ToolResult[]): ToolResult["resources"] {
  const sources = joined(results.map(({ resources }) => resources?.sources));
  return sources.length > 0 ? { sources } : undefined;
}

/** The tools for files, where the agent has its folder. */
interface FileTools {
  readonly list: Tool;
  readonly read: Tool;
}

const LOCAL: FileTools = { list: listFiles, read: readFile };

/** Undefined for one that is left to the shell after all. */
async function look(
  looking: Looking,
  context: ToolContext,
  { list, read }: FileTools,
): Promise<ToolResult | undefined> {
  const { program, paths, lines } = looking;
  const { cwd, settings } = context.turn.session;
  if (program === "pwd") return { text: settings.cloud?.directory ?? (await realpath(cwd)) };
  if (settings.cloud && !["ls", "cat", "head", "tail"].includes(program)) return undefined;
  const use = (tool: Tool, input: object) => tool.prepare(input, context.translate).run(context);
  if (program === "ls") {
    const folders = paths.length ? paths : ["."];
    const areForCommand = settings.cloud
      ? []
      : await Promise.all(folders.map((name) => isForCommand(cwd, name)));
    if (areForCommand.includes(true)) return undefined;
    const lists: string[] = [];
    for (const folder of folders) lists.push((await use(list, { path: folder })).text);
    const text =
      lists.length > 1 ? lists.map((list, at) => `${folders[at]}:\n${list}`).join("\n\n") : lists.join("");
    return { text: await shortenResult(context.turn.session, text, MAX_OUTPUT_LENGTH) };
  }
  if (program === "wc") return countLines(paths, context);
  if (program === "find" || program === "grep") return searchAsCommand(looking, context);
  const results: ToolResult[] = [];
  for (const file of paths) {
    const end = program === "tail" ? await use(read, { path: file, from: BEYOND_END }) : undefined;
    const length = Number(LENGTH.exec(end?.text ?? "")?.[1] ?? 0);
    const part = program === "cat" ? {} : { lines, from: Math.max(1, length - lines + 1) };
    results.push(await use(read, { path: file, ...part }));
  }
  const texts = results.map(({ text }, at) => (paths.length > 1 ? `==> ${paths[at]} <==\n${text}` : text));
  return {
    text: [...texts, LINE_REMARK].join("\n"),
    shown: texts.join("\n"),
    images: joined(results.map(({ images }) => images)),
    resources: resourcesOf(results),
  };
}

/** Agents often go first where they are. */
const staysIn = (folder: string, command: string): boolean => {
  const [program, place, ...others] = tokenizeShellCommand(command) ?? [];
  return (
    program === "cd" && !!place && others.length === 0 && path.resolve(folder, place) === path.resolve(folder)
  );
};

/** The commands of a line that are carried out one after the other, as long as they succeed. */
export const commandsFrom = (folder: string, line: string): readonly string[] =>
  partsOf(line, "&&").filter((each, index) => index > 0 || !staysIn(folder, each));

/**
 * Answers a command that only looks at files as the tools for that do: no program starts, so nobody is asked.
 * Nothing for any other command.
 */
export async function lookAround(
  command: string,
  context: ToolContext,
  tools = LOCAL,
): Promise<ToolResult | undefined> {
  const { cwd, settings } = context.turn.session;
  const folder = settings.cloud?.directory ?? cwd;
  const parts = commandsFrom(folder, command);
  const readLook = (each: string) => (settings.cloud ? undefined : readGitLook(each));
  const commands = parts.map((each) => readLook(each) ?? readCommand(each.replace(WITHOUT_ERRORS, "")));
  // The shell goes no further when `grep` finds nothing.
  const goesOn = commands
    .slice(0, -1)
    .every((each) => each && ("filters" in each ? each.filters.length === 0 : each.program !== "grep"));
  const looks = commands.filter((each) => each !== undefined);
  if (!goesOn || looks.length === 0 || looks.length < commands.length) return undefined;
  const results: ToolResult[] = [];
  for (const each of looks) {
    const result = await ("filters" in each ? lookIntoGit(each, context) : look(each, context, tools));
    if (!result) return undefined;
    results.push(result);
    if ("hasFailed" in result) break;
  }
  // For a file outside the folder, people have been asked already.
  if (!context.permits.isChecked) await context.permits.check();
  const [first] = results;
  if (results.length === 1) return first;
  return {
    text: results.map(({ text }) => text).join("\n"),
    shown: results.map(({ text, shown = text }) => shown).join("\n"),
    images: joined(results.map(({ images }) => images)),
    resources: resourcesOf(results),
  };
}
