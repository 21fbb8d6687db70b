import type { Heading, Link, List, Nodes, PhrasingContent, Root, RootContent } from "mdast";
import { gfmToMarkdown } from "mdast-util-gfm";
import { toMarkdown, type Options } from "mdast-util-to-markdown";
import { LINK_REST } from "../messages/links.ts";
import {
  literalBlocks,
  literalLinkUrl,
  literalSpans,
  type LiteralBlock,
  type LiteralSpan,
} from "./literalText.ts";
import { joinItems, pageParts } from "./documentLines.ts";
import { isTooCostlyToParse } from "./markdownCost.ts";
import { ownNumber } from "./markdownSyntax.ts";
import { parseMarkdown } from "./markdownText.ts";

// What is a web address is a link by now.
const extensions = (gfmToMarkdown({ tablePipeAlign: false }).extensions ?? []).filter(
  ({ unsafe }) => !unsafe?.some(({ character }) => character === "@"),
);
const writeTable = extensions.find(({ handlers }) => handlers?.table)?.handlers?.table;

const OPTIONS: Options = {
  bullet: "-",
  rule: "-",
  listItemIndent: "one",
  extensions,
  handlers: {
    // Some programs know a table by three dashes.
    table: (...given) =>
      (writeTable?.(...given) ?? "").replace(/(?<=^[^\n]*\n)[^\n]*/, (line) => line.replaceAll("-", "---")),
    // A backslash would read as a sign of the text where its source is shown.
    break: (_node, _parent, state) => (state.stack.includes("tableCell") ? "<br>" : "  \n"),
  },
};

const write = (node: Nodes): string => toMarkdown(node, OPTIONS).trimEnd();

const ADDRESS = new RegExp(String.raw`\bhttps?:\/\/${LINK_REST}`, "gi");
const link = (url: string, text = url): Link => ({
  type: "link",
  url,
  children: [{ type: "text", value: text }],
});

/** The text as it stands, with links. */
function plainLines(text: string): PhrasingContent[] {
  return text.split(/\r?\n/).flatMap((line, index) => {
    const parts: PhrasingContent[] = index > 0 ? [{ type: "break" }] : [];
    let done = 0;
    for (const { 0: url, index: start } of line.matchAll(ADDRESS)) {
      parts.push({ type: "text", value: line.slice(done, start) }, link(url));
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
    const text = plainLines(child.value);
    return HOLDS_BLOCKS.has(node.type) ? [{ type: "paragraph", children: text }] : text;
  });
  children.forEach(adapt);
  Object.assign(node, { children: freeEmphasis(children) });
}

/** An answer without charts and other views as a file, which reads there, and in other programs, as it did before. */
export function markdownAsFile(answer: string): string {
  if (isTooCostlyToParse(answer)) return answer;
  const root = parseMarkdown(answer);
  adapt(root);
  return write(root);
}

/** Each sign of a text stands for itself: for what was extracted from files, or has no markup. */
export const plainAsFile = (text: string): string =>
  text
    .split(/\n(?:[^\S\n]*\n)+/)
    .map((lines) => write({ type: "paragraph", children: plainLines(lines.replace(/^\n+|\n+$/g, "")) }))
    .filter(Boolean)
    .join("\n\n");

/** A cell of a table there. */
export const plainAsCell = (text: string): string =>
  /[\\`*_~[\]<&|\n]/.test(text) ? write({ type: "tableCell", children: plainLines(text) }) : text;

const NO_BREAK_SPACE = "\u00a0";
/** Blanks at the start of a line would be gone. */
const keepIndent = (text: string) =>
  text.replace(/^[ \t]+/gm, (blanks) => NO_BREAK_SPACE.repeat(blanks.replaceAll("\t", "    ").length));

const phrasing = (spans: readonly LiteralSpan[]): PhrasingContent[] =>
  spans.flatMap((span): PhrasingContent[] => {
    switch (span.kind) {
      case "text":
        return plainLines(span.text);
      case "code":
        return [{ type: "inlineCode", value: span.text }];
      case "link":
        return [link(literalLinkUrl(span.text), span.text)];
      case "strong":
        return [{ type: "strong", children: phrasing(span.spans) }];
      case "mention":
        return [{ type: "text", value: `@${span.name}` }];
    }
  });

const spansOf = (text: string) => phrasing(literalSpans(text));

const paragraphsOf = (text: string): RootContent[] =>
  keepIndent(text)
    .split(/\n(?:[^\S\n]*\n)+/)
    .flatMap((lines) => {
      const children = spansOf(lines.replace(/^\n+|\n+$/g, ""));
      return children.length > 0 ? [{ type: "paragraph" as const, children }] : [];
    });

function nodesOf(block: LiteralBlock): RootContent[] {
  switch (block.kind) {
    case "lines":
      return paragraphsOf(block.text);
    case "heading":
      return [
        {
          type: "heading",
          depth: Math.min(block.level, 6) as Heading["depth"],
          children: spansOf(block.text),
        },
      ];
    case "list":
      return paragraphsOf(
        block.items.map(({ indent, marker, text }) => `${" ".repeat(indent)}${marker} ${text}`).join("\n"),
      );
    case "columns":
    case "table":
      return [
        {
          type: "table",
          children: block.rows.map((cells) => ({
            type: "tableRow",
            children: cells.map((cell) => ({ type: "tableCell", children: spansOf(cell) })),
          })),
        },
      ];
    case "code":
      return [{ type: "code", lang: block.language || null, value: block.text }];
  }
}

function blocksAsFile(blocks: readonly LiteralBlock[]): string {
  const root: Root = { type: "root", children: blocks.flatMap(nodesOf) };
  adapt(root);
  return write(root);
}

/** What somebody has typed or pasted. */
export const literalAsFile = (text: string): string => blocksAsFile(literalBlocks(text));

/** The text that was read from a document. Of all files, only Markdown holds Markdown. */
export function documentAsFile(text: string, mediaType: string): string {
  if (mediaType === "text/markdown") return text;
  if (mediaType === "application/pdf")
    return blocksAsFile(
      pageParts(text).map((part) =>
        part.isTable ? { kind: "code", language: "", text: part.text } : { kind: "lines", text: part.text },
      ),
    );
  // Of the other formats, the readers have marked the headings.
  const isAsWritten = /^(?:text\/(?!html)|application\/json)/.test(mediaType);
  return blocksAsFile(isAsWritten ? literalBlocks(text) : literalBlocks(joinItems(text), true));
}
