import { recalledFactsText } from "@corvane/client-sdk/digitalCompanion/recalledFacts.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { unwrapCall } from "../tools/toolSearch.ts";
import type { Message, ToolRequest } from "./messages.ts";

/** What the user's companion remembers of them, as far as it stands in a conversation's messages. */

const LEFT_OUT = "[What was remembered of the user is left out here.]";

/** The calls whose results hold what the companion remembers. */
export const MEMORY_SEARCH = "memory_search";

export const isMemorySearch = (call: ToolRequest): boolean => unwrapCall(call).name === MEMORY_SEARCH;

export const memorySearchesIn = (messages: readonly Message[]): ReadonlySet<string> =>
  new Set(
    messages.flatMap((message) =>
      message.role === "assistant" ? message.tools.filter(isMemorySearch).map(({ id }) => id) : [],
    ),
  );

/** Whether anything that the companion remembers of the user stands there. */
export const holdsMemory = (messages: readonly Message[]): boolean =>
  memorySearchesIn(messages).size > 0 ||
  messages.some((message) => message.role === "user" && Boolean(message.recalled?.length));

export const recalledMessage = (recalled: readonly string[]): Message => ({
  role: "user",
  text: recalled.length > 0 ? recalledFactsText(recalled) : LEFT_OUT,
  isOwn: true,
  recalled,
});

/** It is told beside a summary, and doesn't count as a message of the conversation. */
export const isRecalled = (message: Message): boolean => message.role === "user" && !!message.recalled;

/**
 * The same messages without what the companion remembers of the user. Where some facts are named, all that surely is
 * about others stays.
 */
export function withoutMemory(messages: readonly Message[], factIds: readonly string[] = []): Message[] {
  const searches = memorySearchesIn(messages);
  const isOther = (line: string) => {
    const id = factIds.length > 0 ? valueAt(parseJson(line), "id") : undefined;
    return typeof id === "string" && !factIds.includes(id);
  };
  return messages.map((message): Message => {
    if (message.role === "tool" && searches.has(message.id)) {
      const others = message.text.split("\n").filter(isOther);
      return { ...message, text: [LEFT_OUT, ...others].join("\n") };
    }
    if (message.role !== "user" || !message.recalled?.length) return message;
    return recalledMessage(message.recalled.filter(isOther));
  });
}
