import type { List, Nodes, PhrasingContent } from "mdast";
import { gfmToMarkdown } from "mdast-util-gfm";
import { toMarkdown, type Options } from "mdast-util-to-markdown";
import { isTooCostlyToParse } from "./markdownCost.ts";
import { ownNumber } from "./markdownSyntax.ts";
import { parseMarkdown } from "./markdownText.ts";

const OPTIONS: Options = {
  bullet: "-",
  rule: "-",
  listItemIndent: "one",
  // What is a web address is a link by now.
  extensions: (gfmToMarkdown({ tablePipeAlign: false }).extensions ?? []).filter(
    ({ unsafe }) => !unsafe?.some(({ character }) => character === "@"),
  ),
  handlers: {
    // A backslash would read as a sign of the text where its source is shown.
    break: (_node, _parent, state) => (state.stack.includes("tableCell") ? "<br>" : "  \n"),
  },
};

const write = (node: Nodes): string => toMarkdown(node, OPTIONS).trimEnd();

const ADDRESS =
  /\bhttps?:\/\/[^\s<>"'，。；：！？、（）【】「」《》“”]*[^\s<>"'，。；：！？、（）【】「」《》“”.,;:!?)\]*_~]/gi;

function literalLines(text: string): PhrasingContent[] {
  return text.split(/\r?\n/).flatMap((line, index) => {
    const parts: PhrasingContent[] = index > 0 ? [{ type: "break" }] : [];
    let done = 0;
    for (const { 0: url, index: start } of line.matchAll(ADDRESS)) {
      parts.push({ type: "text", value: line.slice(done, start) });
      parts.push({ type: "link", url, children: [{ type: "text", value: url }] });
      done = start + url.length;
    }
    return [...parts, { type: "text", value: line.slice(done) }];
  });
}

/** Elsewhere, only a list's first number counts, so another list begins where the next one doesn't follow. */
function listsOf(list: List): List[] {
  const lists: List[] = [];
  for (const item of list.children) {
    const number = ownNumber(item);
    const last = lists.at(-1);
    if (last && number === undefined) last.children.push(item);
    else lists.push({ ...list, ...(number !== undefined && { start: number }), children: [item] });
  }
  return lists;
}

/** Other programs would draw or hide it, but an answer shows it as text. */
const isShownHtml = (node: Nodes) => node.type === "html" && !/^<(?:br\s*\/?>|!--)/i.test(node.value);
const HOLDS_BLOCKS = new Set(["root", "blockquote", "listItem", "footnoteDefinition"]);

/** Takes the text before or behind emphasis out of it, and returns what was there. */
function cut(node: Nodes | undefined, edge: RegExp): string {
  const found = node?.type === "text" ? (edge.exec(node.value)?.[0] ?? "") : "";
  if (found && node?.type === "text") node.value = node.value.replace(edge, "");
  return found;
}

/** Elsewhere, "**总计：**500" shows its marks, since a letter follows the punctuation. "**总计**：500" doesn't. */
function freeEmphasis(children: Nodes[]): Nodes[] {
  return children.flatMap((node, index): Nodes[] => {
    if (node.type !== "emphasis" && node.type !== "strong" && node.type !== "delete") return [node];
    const [before, after] = [children[index - 1], children[index + 1]];
    const isInWord = before?.type === "text" && /[\p{L}\p{N}]$/u.test(before.value);
    const goesOn = after?.type === "text" && /^[\p{L}\p{N}]/u.test(after.value);
    const start = isInWord ? cut(node.children[0], /^[\s\p{P}\p{S}]+/u) : "";
    const end = goesOn ? cut(node.children.at(-1), /[\s\p{P}\p{S}]+$/u) : "";
    return [{ type: "text", value: start }, node, { type: "text", value: end }];
  });
}

function adapt(node: Nodes): void {
  if (!("children" in node)) return;
  const children = node.children.flatMap((child): Nodes[] => {
    if (child.type === "list") return listsOf(child);
    if (child.type !== "html" || !isShownHtml(child)) return [child];
    const text = literalLines(child.value);
    return HOLDS_BLOCKS.has(node.type) ? [{ type: "paragraph", children: text }] : text;
  });
  children.forEach(adapt);
  Object.assign(node, { children: freeEmphasis(children) });
}

/** An answer as a note or an ".md" file, which reads there, and in other programs, as it did before. */
export function answerAsFile(answer: string): string {
  if (isTooCostlyToParse(answer)) return answer;
  const root = parseMarkdown(answer);
  adapt(root);
  return write(root);
}

const paragraph = (text: string) =>
  write({ type: "paragraph", children: literalLines(text.replace(/^\n+|\n+$/g, "")) });

const FENCED = /^(```[^`\n]*\n(?:[^]*?\n)?```)[^\S\n]*$/m;

/** What somebody typed, or a file holds, as a note or an ".md" file: every sign stands for itself, but code's fences. */
export const literalAsFile = (text: string): string =>
  text
    .split(FENCED)
    .flatMap((part, index) => (index % 2 === 1 ? part : part.split(/\n(?:[^\S\n]*\n)+/).map(paragraph)))
    .filter(Boolean)
    .join("\n\n");

/** A cell of a table there. */
export const literalAsCell = (text: string): string =>
  /[\\`*_~[\]<&|\n]/.test(text) ? write({ type: "tableCell", children: literalLines(text) }) : text;
