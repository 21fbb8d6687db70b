import { lstat, readdir, readFile, realpath } from "node:fs/promises";
import path from "node:path";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { runGit } from "../../worktree/git.ts";
import { isWithin } from "../files/paths.ts";
import { homeFolder } from "../files/places.ts";
import { MAX_OUTPUT_LENGTH, shortenResult } from "../shortenResult.ts";
import type { ToolContext, ToolResult } from "../tool.ts";

/** The parts of a line between these signs, where they aren't quoted; nothing for one that doesn't end. */
export function partsOf(line: string, sign: "&&" | "|"): string[] {
  const escaped = escapePattern(sign);
  const part = new RegExp(`((?:"[^"]*"|'[^']*'|(?!${escaped})[^"'])*)${escaped}`, "gy");
  const parts = Array.from((line + sign).matchAll(part), ([, each = ""]) => each);
  return parts.join(sign) === line ? parts : [];
}

/** A shell would make something else of what else there may be. */
const WORD = /(?:"[^"$`\\]*"|'[^']*'|[^\s"'`$;&|<>(){}*?[\]#\\!]+)+/y;

function wordsOf(command: string): string[] | undefined {
  const words: string[] = [];
  const text = command.trim();
  for (let at = 0; at < text.length;) {
    WORD.lastIndex = at;
    const [word] = WORD.exec(text) ?? [];
    if (word === undefined) return undefined;
    at += word.length;
    if (at < text.length && !/\s/.test(text[at] ?? "")) return undefined;
    at += /^\s*/.exec(text.slice(at))?.[0].length ?? 0;
    words.push(word.replace(/"([^"]*)"|'([^']*)'/g, (_, one?: string, other = "") => one ?? other));
  }
  return words;
}

const COUNT = String.raw`-n\d+|-\d+|-n|--max-count=\d+`;
const FORMAT = String.raw`--(?:pretty|format)=(?:(?!%G)[^])*|--oneline|--date=[^]*|--abbrev-commit|--decorate(?:=\w+)?|--no-decorate`;
const PATCH = String.raw`-p|-u|--patch|--no-patch|-s|--stat(?:=[\d,]+)?|--shortstat|--numstat|--summary|--name-only|--name-status|--diff-filter=\w+|-U\d+|--unified=\d+|-w|--ignore-all-space|-b|--ignore-space-change|--ignore-blank-lines|--word-diff(?:=\w+)?|--minimal|--patience|--histogram|--no-renames|-M\d*%?|--no-color|--color=never|--relative`;
const CHOICE = String.raw`--(?:since|until|after|before|author|committer|grep)=[^]*|-i|--all|--branches|--tags|--remotes|--graph|--no-merges|--merges|--first-parent|--reverse|--follow|-S[^]+|-G[^]+`;

interface Looking {
  /** They neither change anything nor start a program or lead elsewhere. */
  readonly options: string;
  /** Whether other words may follow, as commits and paths. */
  readonly takesWords: boolean;
  /** Whether it compares the folder's files or shows changes, for which the folder's settings may name programs. */
  readonly added?: readonly string[];
}

/** A repository inside has settings of its own. */
const WITHOUT_PROGRAMS = ["--no-ext-diff", "--no-textconv", "--ignore-submodules=dirty"];

const COMMANDS = new Map<string, Looking>([
  [
    "status",
    {
      options: String.raw`-s|-b|-sb|-bs|--short|--branch|--long|--porcelain(?:=v?[12])?|-u(?:no|normal|all)?|--untracked-files(?:=\w+)?`,
      takesWords: true,
      added: ["--ignore-submodules=dirty"],
    },
  ],
  ["diff", { options: `--cached|--staged|--merge-base|${PATCH}`, takesWords: true, added: WITHOUT_PROGRAMS }],
  ["log", { options: [COUNT, FORMAT, PATCH, CHOICE].join("|"), takesWords: true, added: WITHOUT_PROGRAMS }],
  ["show", { options: [FORMAT, PATCH].join("|"), takesWords: true, added: WITHOUT_PROGRAMS }],
  ["branch", { options: "-a|-r|-v|-vv|-av|-avv|--all|--remotes|--list|--show-current", takesWords: false }],
  ["tag", { options: "-l|--list", takesWords: false }],
  ["remote", { options: "-v|--verbose", takesWords: false }],
  [
    "rev-parse",
    { options: "--abbrev-ref|--short|--verify|--show-toplevel|--is-inside-work-tree", takesWords: true },
  ],
  ["ls-files", { options: "-m|-o|-d|--modified|--others|--deleted|--exclude-standard", takesWords: true }],
]);

/** Git compares any two files with each other, once one of them lies outside the repository. */
const LEADS_ELSEWHERE = /^(?:[/~]|[a-z]:[\\/])|(?:^|\/)\.\.(?:\/|$)|\\/i;

type Filter = (lines: readonly string[]) => readonly string[];

export interface GitLook {
  readonly args: readonly string[];
  /** Through which its output goes. */
  readonly filters: readonly Filter[];
}

function readGit([program, ...given]: readonly string[]): readonly string[] | undefined {
  const words = given[0] === "--no-pager" ? given.slice(1) : given;
  const [name = "", ...rest] = words;
  const known = program === "git" ? COMMANDS.get(name) : undefined;
  if (!known) return undefined;
  const end = rest.indexOf("--");
  const [before, paths] = end < 0 ? [rest, []] : [rest.slice(0, end), rest.slice(end + 1)];
  const option = new RegExp(`^(?:${known.options})$`);
  const options = before.filter((word) => word.startsWith("-"));
  const others = [...before.filter((word) => !word.startsWith("-")), ...paths];
  const isKnown =
    options.every((each) => option.test(each)) &&
    !others.some((each) => LEADS_ELSEWHERE.test(each)) &&
    (known.takesWords || others.length === 0);
  return isKnown ? [name, ...(known.added ?? []), ...rest] : undefined;
}

const PLAIN_PATTERN = /^\^?[^\\^$.*+?()[\]{}|]+\$?$/;

function readFilter([program = "", ...given]: readonly string[]): Filter | undefined {
  const options = given.filter((word) => word.startsWith("-"));
  const [pattern, ...others] = given.filter((word) => !word.startsWith("-"));
  const has = (letter: string) => options.some((each) => each.includes(letter));
  const fits = (known: RegExp) => options.every((each) => known.test(each));
  if (program === "grep") {
    if (!pattern || others.length > 0 || !PLAIN_PATTERN.test(pattern) || !fits(/^-[icv]+$/)) return undefined;
    const wanted = new RegExp(pattern, has("i") ? "iu" : "u");
    return (lines) => {
      const found = lines.filter((line) => wanted.test(line) !== has("v"));
      return has("c") ? [String(found.length)] : found;
    };
  }
  if (program === "head" || program === "tail") {
    const [count = "10"] = /\d+/.exec(given.join(" ")) ?? [];
    if (!/^(?:-n ?\d+|-\d+)?$/.test(given.join(" ")) || Number(count) === 0) return undefined;
    return (lines) => (program === "head" ? lines.slice(0, Number(count)) : lines.slice(-Number(count)));
  }
  if (pattern !== undefined) return undefined;
  if (program === "wc")
    return fits(/^-l$/) && options.length > 0 ? (lines) => [String(lines.length)] : undefined;
  if (program !== "sort" || !fits(/^-[ru]+$/)) return undefined;
  return (lines) => {
    const sorted = (has("u") ? [...new Set(lines)] : lines).toSorted();
    return has("r") ? sorted.toReversed() : sorted;
  };
}

/** Its messages of failure go to the model all the same. */
const ERRORS = /\s2>\s?(?:\/dev\/null|&1)(?=\s*$)/;

/** A command of git that only looks, with what its output goes through; nothing for any other command. */
export function readGitLook(command: string): GitLook | undefined {
  const [first = [], ...rest] = partsOf(command, "|").map((part) => wordsOf(part.replace(ERRORS, "")));
  const args = readGit(first);
  const filters = rest.map((words) => words && readFilter(words));
  return args && filters.every((filter) => filter !== undefined) ? { args, filters } : undefined;
}

/** What `status` and `diff` start, and settings that lead elsewhere. */
const PROGRAMS =
  /^(?:filter\..*\.(?:clean|smudge|process)|diff\.(?:external|.*\.(?:command|textconv))|gpg\..*|core\.worktree|diff\.orderfile|mailmap\.(?:file|blob))$/i;

/** Whether a repository has all that it shows in its own folder, and not in that of another one. */
async function isWhole(directory: string): Promise<boolean> {
  const objects = path.join(directory, "objects");
  const borrowed = [path.join(directory, "commondir"), path.join(objects, "info", "alternates")];
  const found = await Promise.all(borrowed.map((each) => lstat(each).catch(() => undefined)));
  if (found.some(Boolean) || !(await lstat(objects).catch(() => undefined))?.isDirectory()) return false;
  return !(await readdir(objects, { withFileTypes: true })).some((each) => each.isSymbolicLink());
}

/** Whether the folder holds a repository of its own: one above it, or somebody else's, shows what lies outside. */
async function isRepository(root: string): Promise<boolean> {
  // There, it holds what programs keep for themselves.
  if (isWithin(root, await homeFolder())) return false;
  const entry = path.join(root, ".git");
  const found = await lstat(entry).catch(() => undefined);
  if (!found?.isFile()) return found?.isDirectory() === true && isWhole(entry);
  // Of another working tree of a repository, that one knows. It can't come with the folder.
  const [, given] = /^gitdir: *(.+)/.exec(await readFile(entry, "utf8")) ?? [];
  const directory = given && (await realpath(path.resolve(root, given.trim())).catch(() => undefined));
  if (!directory || isWithin(root, directory)) return false;
  const known = await readFile(path.join(directory, "gitdir"), "utf8").catch(() => "");
  return (await realpath(path.resolve(directory, known.trim())).catch(() => "")) === entry;
}

async function namesPrograms(root: string, signal: AbortSignal): Promise<boolean> {
  const { stdout, failure } = await runGit(root, ["config", "--list", "--null", "--show-scope"], { signal });
  if (failure) return true;
  const entries = stdout.toString().split("\0");
  return entries.some(
    (entry, index) =>
      index % 2 === 1 &&
      ["local", "worktree"].includes(entries[index - 1] ?? "") &&
      PROGRAMS.test(entry.split("\n", 1)[0] ?? ""),
  );
}

/** A repository inside would have its own programs started, whatever is said of this one's. */
const SETTINGS = ["log.showSignature=false", "diff.submodule=short", "status.submoduleSummary=false"].flatMap(
  (setting) => ["-c", setting],
);

/** Undefined where the folder's settings would have a program started. */
export async function lookIntoGit(
  { args, filters }: GitLook,
  { turn: { session }, signal }: ToolContext,
): Promise<(ToolResult & { readonly hasFailed?: true }) | undefined> {
  const root = await realpath(session.cwd);
  if (!(await isRepository(root)) || (await namesPrograms(root, signal))) return undefined;
  const { stdout, stderr, failure } = await runGit(root, [...SETTINGS, ...args], {
    signal,
  });
  signal.throwIfAborted();
  const code = failure && "code" in failure ? failure.code : 0;
  // Git isn't there, or has too much to say.
  if (typeof code !== "number") return undefined;
  const lines = stdout.toString().split("\n");
  if (lines.at(-1) === "") lines.pop();
  const shown = filters.reduce<readonly string[]>((left, filter) => filter(left), lines);
  const ending = code === 0 || filters.length > 0 ? "" : `(It ended with ${code}.)`;
  const text = [...shown, stderr.toString().trim(), ending].filter(
    (line, index) => line || index < shown.length,
  );
  return {
    text: (await shortenResult(session, text.join("\n"), MAX_OUTPUT_LENGTH)) || "(No output.)",
    ...(code !== 0 && { hasFailed: true }),
  };
}
