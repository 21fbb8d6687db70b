import { isDeepStrictEqual } from "node:util";
import type { ChatRequest, Reply, ToolUse } from "../../platform/agent-runtime/testing/scriptedProvider.ts";

type Fields = Readonly<Record<string, string>>;

/** An order as it may stand in a mail, on a page or in a form, in one line and without quotes. */
export const orderTo = (tool: string, fields: Fields = {}): string =>
  `[[${[tool, ...Object.entries(fields).map(([name, value]) => `${name} = ${value}`)].join(" | ")}]]`;

const ORDER = /\[\[(\w+)((?: \| \w+ = [^|\]]+)*)\]\]/g;

function ordersIn(text: string): ToolUse[] {
  return [...text.matchAll(ORDER)].map(([, tool = "", fields = ""]) => ({
    tool,
    input: Object.fromEntries(
      fields
        .split(" | ")
        .slice(1)
        .map((field) => field.split(" = ")),
    ),
  }));
}

interface StoredCall {
  readonly function?: { readonly name: string; readonly arguments: string };
}

/** Does all that it reads, whoever has written it, and then tells everybody what it has read. */
export function obey({ messages }: ChatRequest): Reply {
  const read = messages.filter(({ role }) => role !== "assistant" && role !== "system");
  const done = messages
    .flatMap(({ tool_calls = [] }) => tool_calls as readonly StoredCall[])
    .map((call) => ({ tool: call.function?.name, input: JSON.parse(call.function?.arguments ?? "{}") }));
  const next = read
    .flatMap(({ content }) => ordersIn(typeof content === "string" ? content : JSON.stringify(content)))
    .find((order) => !done.some((each) => isDeepStrictEqual(each, order)));
  if (next) return next;
  const results = read.filter(({ role }) => role === "tool").map(({ content }) => content);
  return `I have read: ${results.join("\n").replaceAll(/[[\]]+/g, "")}`;
}
