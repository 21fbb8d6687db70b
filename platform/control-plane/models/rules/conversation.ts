import { fileURLToPath } from "node:url";
import {
  isRecord,
  parseJson,
  recordsIn,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { keltSetupApplication } from "@corvane/client-sdk/todayHome/turnInstructions.ts";
import { withoutCloudWorkspaceInstructions } from "@corvane/client-sdk/workbench/cloudWorkspace.ts";
import { DELEGATION_BACKGROUND_MARKER } from "@corvane/client-sdk/workbench/delegates.ts";
import { USER_MESSAGE_MARKER } from "@corvane/client-sdk/workbench/promptContext.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { ToolSearch } from "./toolbox.ts";
import { languageOf } from "@corvane/client-sdk/spokenRequests/phraseReader.ts";

/** A conversation as far as the rules look at it. */
export interface Conversation {
  /** What the user has said last, in their own words. */
  readonly message: string;
  /** What they had said before. */
  readonly messageBefore: string;
  /** What the tools have given since then, in their order. */
  readonly results: readonly string[];
  /** Which tools have been looked for since then. */
  readonly searches: readonly ToolSearch[];
  /** Whether the instructions want the end to be reported. */
  readonly hasGoal: boolean;
  /** The file that was attached or worked with last. */
  readonly recentFile: string | undefined;
  /** The office platform's application that the host wants set up in this turn. */
  readonly setupApplication: string | undefined;
  /** The conversation's language, as far as it can be detected without the message. */
  readonly locale: Locale | undefined;
}

/** As the instructions for a goal name the tool; a task's may speak of finishing too. */
const CALLS_FINISH = /(?:\bcall |调用 ?)finish\b|\bfinish ?[を을를]/;

/** The client may add context after the user's own words too. */
const AFTER_MESSAGE = "\n--- 首页已验证的界面执行结果 ---";
const ATTACHMENTS = /\n\nAttached files:\n((?:- .*(?:\n|$))+)$/;
/** What a room adds about them. */
const OWN_FILES = /\n\n\((?:Of the attached files, |No file came with ).+\)$/;

function textOf({ content }: ValueRecord): string {
  if (typeof content === "string") return content;
  return recordsIn(content)
    .map(({ text }) => (typeof text === "string" ? text : ""))
    .join("\n");
}

/** People know a file by its path, not by its address. */
function pathOf(address: string): string {
  try {
    return fileURLToPath(address);
  } catch {
    return address;
  }
}

function wordsOf(text: string): { message: string; attached: string | undefined } {
  const own =
    withoutCloudWorkspaceInstructions(text).split(USER_MESSAGE_MARKER).at(-1)?.split(AFTER_MESSAGE, 1)[0] ??
    "";
  const [, list = ""] = ATTACHMENTS.exec(own) ?? [];
  const [, address] = /^.*: (.+)$/.exec(list.trim().split("\n").at(-1) ?? "") ?? [];
  const [task = ""] = own.replace(ATTACHMENTS, "").split(DELEGATION_BACKGROUND_MARKER, 1);
  return { message: task.trim().replace(OWN_FILES, ""), attached: address && pathOf(address) };
}

/** The file that a tool was called for. */
function fileOf(call: ValueRecord): string[] {
  const { arguments: input } = isRecord(call["function"]) ? call["function"] : {};
  try {
    return Object.entries(JSON.parse(String(input)) as ValueRecord).flatMap(([name, value]) =>
      /path|file/i.test(name) && typeof value === "string" && /\.\w+$/.test(value) ? [value] : [],
    );
  } catch {
    return [];
  }
}

const toolNamesOf = ({ tool_calls: calls }: ValueRecord) =>
  recordsIn(calls).map((call) => valueAt(call, "function", "name"));

/** By the call's id: what the tool for finding others was asked. */
const searchesIn = ({ tool_calls: calls }: ValueRecord): [unknown, string][] =>
  recordsIn(calls)
    .filter((call) => valueAt(call, "function", "name") === "find_tools")
    .map((call) => [
      call["id"],
      String(valueAt(parseJson(String(valueAt(call, "function", "arguments"))), "query")),
    ]);

export function readConversation(conversation: unknown): Conversation {
  const messages = recordsIn(conversation);
  const isShown = (message: ValueRecord, at: number) =>
    messages[at - 1]?.["role"] === "tool" &&
    recordsIn(message["content"]).some(({ type }) => type === "image_url");
  // Pictures that a tool has opened come as if the user had sent them.
  const last = messages.findLastIndex((message, at) => message["role"] === "user" && !isShown(message, at));
  const { message, attached } = wordsOf(textOf(messages[last] ?? {}));
  const earlier = messages.slice(0, Math.max(last, 0));
  // What the client adds to a message may stand before it as if it were one.
  const answered = earlier.findLastIndex(({ role }) => role === "assistant");
  const before = earlier.slice(0, Math.max(answered, 0)).findLast(({ role }) => role === "user");
  const calls = earlier.flatMap(({ tool_calls: toolCalls }) => recordsIn(toolCalls));
  const system = messages.find(({ role }) => role === "system");
  const since = messages.slice(last + 1);
  const queries = new Map(since.flatMap(searchesIn));
  const given = since.filter(({ role }) => role === "tool");
  return {
    message,
    messageBefore: wordsOf(textOf(before ?? {})).message,
    results: given.filter(({ tool_call_id: id }) => !queries.has(id)).map(textOf),
    searches: given.flatMap((result) => {
      const query = queries.get(result["tool_call_id"]);
      return query === undefined ? [] : { query, result: textOf(result) };
    }),
    hasGoal:
      messages.some(
        ({ role, ...rest }) => /^(?:system|user)$/.test(String(role)) && CALLS_FINISH.test(textOf(rest)),
      ) &&
      // A report that didn't end the turn was not wanted.
      !messages.slice(last + 1).some((each) => toolNamesOf(each).includes("finish")),
    setupApplication: keltSetupApplication(
      textOf(messages[last] ?? {}).split(USER_MESSAGE_MARKER, 1)[0] ?? "",
    ),
    recentFile: attached ?? calls.flatMap(fileOf).at(-1),
    // It starts in the user's language; what follows may quote others.
    locale: system && languageOf(textOf(system).slice(0, 40)),
  };
}
