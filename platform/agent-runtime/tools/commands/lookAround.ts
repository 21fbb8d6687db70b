import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { tokenizeShellCommand } from "@corvane/client-sdk/toolCalls/shellCommands.ts";
import { isOnOtherComputer } from "@corvane/node/otherComputers.ts";
import { listFiles } from "../files/listFiles.ts";
import { readFile } from "../files/readFile.ts";
import type { Tool, ToolContext, ToolResult } from "../tool.ts";

/** A shell would make something else of these. The tokenizer refuses the others. */
const EXPANDED = process.platform === "win32" ? /[*?[\]#]/ : /[*?[\]#\\]/;

/** The options that change nothing of what is shown here. */
const OPTIONS = new Map([
  ["pwd", /^$/],
  ["ls", /^-[1AFahlp]+$/],
  ["cat", /^-n$/],
  ["head", /^-n?\d{1,6}$/],
  ["tail", /^-n?\d{1,6}$/],
]);
const DEFAULT_LINES = 10;

const LINE_REMARK = "(Each line comes after its number and a tab, which are no part of the file.)";
/** What is said of a file that ends before the wanted line. */
const LENGTH = /has only (\d+) lines/;
const BEYOND_END = 1e9;

interface Looking {
  readonly program: string;
  readonly paths: readonly string[];
  /** Of `head` and `tail`. */
  readonly lines: number;
}

function readCommand(command: string): Looking | undefined {
  if (EXPANDED.test(command)) return undefined;
  const [program = "", ...given] = tokenizeShellCommand(command) ?? [];
  const known = OPTIONS.get(program);
  const [first, second = "", ...others] = given;
  const words = first === "-n" && program !== "cat" ? [`-n${second}`, ...others] : given;
  const options = words.filter((word) => word.startsWith("-"));
  const paths = words.filter((word) => !word.startsWith("-"));
  if (!known || !options.every((option) => known.test(option))) return undefined;
  const hasFitting = program === "ls" || (program === "pwd" ? paths.length === 0 : paths.length > 0);
  const lines = Number(/\d+/.exec(options.at(-1) ?? "")?.[0] ?? DEFAULT_LINES);
  return hasFitting && lines > 0 ? { program, paths, lines } : undefined;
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

const joined = <Item>(lists: readonly (readonly Item[] | undefined)[]) => lists.flatMap((list) => list ?? []);

/**
 * Answers a command that only looks at files as the tools for that do: no program starts, so nobody is asked.
 * Nothing for any other command.
 */
export async function lookAround(command: string, context: ToolContext): Promise<ToolResult | undefined> {
  const looking = readCommand(command);
  if (!looking) return undefined;
  const { program, paths, lines } = looking;
  const { cwd } = context.turn.session;
  if (program === "pwd") return { text: await realpath(cwd) };
  const use = (tool: Tool, input: object) => tool.prepare(input, context.translate).run(context);
  if (program === "ls") {
    const folders = paths.length ? paths : ["."];
    if ((await Promise.all(folders.map((name) => isForCommand(cwd, name)))).includes(true)) return undefined;
    const lists: string[] = [];
    for (const folder of folders) lists.push((await use(listFiles, { path: folder })).text);
    return {
      text:
        lists.length > 1 ? lists.map((list, at) => `${folders[at]}:\n${list}`).join("\n\n") : lists.join(""),
    };
  }
  const results: ToolResult[] = [];
  for (const file of paths) {
    const end = program === "tail" ? await use(readFile, { path: file, from: BEYOND_END }) : undefined;
    const length = Number(LENGTH.exec(end?.text ?? "")?.[1] ?? 0);
    const part = program === "cat" ? {} : { lines, from: Math.max(1, length - lines + 1) };
    results.push(await use(readFile, { path: file, ...part }));
  }
  const texts = results.map(({ text }, at) => (paths.length > 1 ? `==> ${paths[at]} <==\n${text}` : text));
  return {
    text: [...texts, LINE_REMARK].join("\n"),
    shown: texts.join("\n"),
    images: joined(results.map(({ images }) => images)),
    resources: { sources: joined(results.map(({ resources }) => resources?.sources)) },
  };
}
