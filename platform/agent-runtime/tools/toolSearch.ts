import { isRecord, isString, parseGivenJson } from "@corvane/client-sdk/validation/values.ts";
import { text } from "./input.ts";
import { defineTool, ToolFailure, type Tool } from "./tool.ts";

/**
 * Providers take a limited number of tools, and a conversation can't change its list of them without having
 * all of it read anew. So the model finds the rest by a search, and calls them through a tool that is listed.
 */

export const FIND_TOOLS = "find_tools";
export const CALL_TOOL = "call_tool";

const MAX_FOUND = 8;
const MAX_FOUND_LENGTH = 24_000;
const MAX_NAMES_LENGTH = 12_000;
/** Of those that match less. */
const MAX_OTHERS_LENGTH = 3_000;

const wordsOf = (query: string): string[] =>
  Array.from(new Intl.Segmenter(undefined, { granularity: "word" }).segment(query.replaceAll(/[_-]+/g, " ")))
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment.toLowerCase());

/** The best matches first. A word counts more the fewer tools have it, and more in a name than in a description. */
export function searchTools(tools: readonly Tool[], query: string): readonly Tool[] {
  const exact = tools.find(({ name }) => name === query.trim());
  if (exact) return [exact];
  const texts = tools.map(
    ({ name, description }) => [name.toLowerCase(), description.toLowerCase()] as const,
  );
  const scores = tools.map(() => 0);
  for (const word of new Set(wordsOf(query))) {
    // "issues" finds "issue" too.
    const stem = word.length > 3 ? word.replace(/e?s$/, "") : word;
    const matches = texts.map(([name, description]) =>
      name.includes(stem) ? 3 : description.includes(stem) ? 1 : 0,
    );
    const rarity = Math.log(1 + tools.length / Math.max(matches.filter(Boolean).length, 1));
    for (const [index, match] of matches.entries()) scores[index] = (scores[index] ?? 0) + match * rarity;
  }
  return [...tools.entries()]
    .filter(([index]) => scores[index])
    .toSorted(([one], [other]) => (scores[other] ?? 0) - (scores[one] ?? 0))
    .map(([, tool]) => tool);
}

const describe = ({ name, description, parameters }: Tool): string =>
  `${name}: ${description}\nInput schema: ${JSON.stringify(parameters)}`;

/** As many of the first ones as there is room for, but one at least. */
function fitting(texts: readonly string[], maxLength: number): readonly string[] {
  let length = 0;
  const end = texts.findIndex((text, index) => (length += text.length) > maxLength && index > 0);
  return end < 0 ? texts : texts.slice(0, end);
}

function namesOf(tools: readonly Tool[], maxLength: number): string {
  const names = fitting(
    tools.map(({ name }) => name),
    maxLength,
  );
  const rest = tools.length - names.length;
  return names.join(", ") + (rest > 0 ? ` and ${rest} more` : "");
}

/** The two tools. Their descriptions name the connectors, since their tools may come later than the list. */
export function toolSearch(
  topics: readonly string[],
  connectors: readonly string[],
  load: () => Promise<{ readonly tools: readonly Tool[]; readonly missing: readonly string[] }>,
): Tool[] {
  const about = topics.length ? ` There are some for ${topics.join(", ")}.` : "";
  const more = connectors.length
    ? ` These connectors may have more: ${connectors.join(", ").slice(0, 1_000).toWellFormed()}.`
    : "";
  return [
    defineTool({
      name: FIND_TOOLS,
      kind: "other",
      isStep: false,
      isReadOnly: true,
      description: `Finds tools that are not in your list, with their input schemas.${about}${more} Look here before you say that something can't be done.`,
      fields: { query: text("What the tool should do, as English keywords, such as: create issue.") },
      title: ({ query }, translate) => translate("findTools", { name: query }),
      async run({ query }) {
        const { tools, missing } = await load();
        // Without the reason, an agent can only say that it has no such tool.
        const lacks = missing.length
          ? `\n\nThese connectors have no tools now. If the task needs one, tell the user why it can't be used:\n- ${missing.join("\n- ")}`
          : "";
        const found = searchTools(tools, query);
        if (!found.length) {
          const names = namesOf(tools, MAX_NAMES_LENGTH) || "none";
          return { text: `Nothing matches. These are the tools: ${names}${lacks}`, shown: "" };
        }
        const described = fitting(found.slice(0, MAX_FOUND).map(describe), MAX_FOUND_LENGTH);
        const others = found.slice(described.length);
        // Else a connector would seem to have no more than these.
        const more = others.length
          ? `\n\nThese match less. Search for a name to call it: ${namesOf(others, MAX_OTHERS_LENGTH)}`
          : "";
        return {
          text: `Call these with ${CALL_TOOL}:\n\n${described.join("\n\n")}${more}${lacks}`,
          shown: found
            .slice(0, described.length)
            .map(({ name }) => name)
            .join("\n"),
        };
      },
    }),
    defineTool({
      name: CALL_TOOL,
      kind: "other",
      isReadOnly: true,
      description: `Calls a tool that ${FIND_TOOLS} has found.`,
      fields: {
        name: text(),
        input: text("Its input, as JSON text that follows the tool's schema."),
      },
      title: ({ name }) => name,
      run: () => Promise.reject(new ToolFailure("TOOL_UNKNOWN", `There is no tool ${CALL_TOOL}.`)),
    }),
  ];
}

/** What a model's call is for: itself, or the tool that it names. Models may also write the input as an object. */
export function unwrapCall<Call extends { readonly name: string; readonly input: string }>(call: Call): Call {
  if (call.name !== CALL_TOOL) return call;
  const wrapped = parseGivenJson(call.input);
  if (!isRecord(wrapped) || !isString(wrapped.name)) return call;
  const { name, input = {} } = wrapped;
  return { ...call, name, input: isString(input) ? input : JSON.stringify(input) };
}
