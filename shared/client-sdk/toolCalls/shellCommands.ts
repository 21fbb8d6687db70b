/*
 * Reads the command out of a call and words it for display. The running label tries searching,
 * then reading, then listing, and falls back to the shortened command itself. Its operands come
 * from a small tokenizer that gives up on what it can't split plainly, so such a stage contributes
 * no file or query.
 */
import type { Translate } from "@corvane/localization";
import { readJsonRecord } from "../text/embeddedJson.ts";
import { hasControlCharacter, isString, isTextList } from "../validation/values.ts";
import type { ToolCallHeader } from "./names.ts";
import { sanitizeToolOutput } from "./results.ts";

const MAX_DISPLAY_LENGTH = 160;

/**
 * The input may be a record or the bare command. A list of words is joined by spaces, without
 * quotes, so the word boundaries are lost.
 */
export function shellCommandText({ input }: ToolCallHeader): string {
  const record = readJsonRecord(input);
  const command = record ? (record["command"] ?? record["cmd"]) : input;
  return isTextList(command) ? command.join(" ") : isString(command) ? command : "";
}

/** The command on one line, without credentials. */
export function shellCommandDisplay(command: string): string {
  const line = sanitizeToolOutput(command).replace(/\s+/g, " ").trim();
  // The cut can halve a surrogate pair; toWellFormed replaces the lone half.
  return line.length > MAX_DISPLAY_LENGTH ? `${line.slice(0, MAX_DISPLAY_LENGTH).toWellFormed()}…` : line;
}

/** The words of a simple command; undefined when a shell would expand or combine anything in it. */
export function tokenizeShellCommand(command: string): string[] | undefined {
  const text = command.trim().replace(/^&\s+/, "");
  if (hasControlCharacter(text) || /[$`%]/.test(text)) return undefined;
  // Sticky, so each word must start where the last one ended. In a"b" the first word meets a quote
  // instead of a space, and the whole command is refused.
  const token = /(?:"([^"]*)"|'([^']*)'|([^\s"';&|<>(){}]+))(?:\s+|$)/y;
  const tokens: string[] = [];
  while (token.lastIndex < text.length) {
    const match = token.exec(text);
    if (!match) return undefined;
    tokens.push(match[1] ?? match[2] ?? match[3] ?? "");
  }
  return tokens;
}

/** The operands of the first pipeline stage that runs one of the programs. */
function operandsOf(command: string, programs: RegExp): string[] {
  const stages = command.split(/\|+|&&|;/).map((stage) => tokenizeShellCommand(stage) ?? []);
  // The match must be the whole first word: "cat" counts, "/bin/cat" doesn't.
  const [, ...rest] = stages.find(([program = ""]) => programs.exec(program)?.[0] === program) ?? [];
  // Options and bare numbers go: "head -n 20 a.txt" leaves "a.txt".
  return rest.filter((word) => !/^(?:-|\d+$)/.test(word));
}

const SEARCH = /\b(?:rg|grep|find)\b/i;
const READ = /\b(?:cat|sed|head|tail|less|stat|wc)\b/i;
const LIST = /\b(?:ls|tree)\b/i;

export function shellCommandRunningLabel(call: ToolCallHeader, t: Translate): string {
  const text = sanitizeToolOutput(shellCommandText(call));
  if (SEARCH.test(text)) {
    // A pattern comes first for rg and grep, but last in 'find . -name "*.ts"', whose operands are
    // "." and "*.ts".
    const query = operandsOf(text, /rg|grep/i)[0] ?? operandsOf(text, /find/i).at(-1);
    return query
      ? t("work.execution.tool.running.search", { query })
      : t("work.execution.tool.running.searchFiles");
  }
  const file = operandsOf(text, READ).at(-1);
  if (file) return t("work.execution.tool.running.readFile", { target: file });
  const folder = operandsOf(text, LIST).at(-1);
  if (folder) return t("work.execution.tool.running.checkFilesTarget", { target: folder });
  const command = shellCommandDisplay(text);
  return command
    ? t("work.execution.tool.running.commandDetail", { command })
    : t("work.execution.tool.running.command");
}
