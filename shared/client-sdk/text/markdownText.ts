/*
 * Parses Markdown into a tree and draws simpler things from it: attachment ids, plain words, code
 * blocks and titles. parseMarkdown is the one way to a tree here. The plain-text functions first
 * test for signs of syntax, and walk the tree with wordsOf only if there are some. markdownTitle
 * in turn runs single lines through markdownToPlainText.
 */
import type { Code, List, ListItem, Nodes, Root } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { withCellCode } from "./cellCode.ts";
import { isTooCostlyToParse } from "./markdownCost.ts";
import { markdownSyntax, ownNumber, type MarkdownKind } from "./markdownSyntax.ts";

export function parseMarkdown(written: string, kind: MarkdownKind = "answer"): Root {
  // A text that costs too much becomes one paragraph holding it unchanged, so callers get a Root
  // either way.
  if (isTooCostlyToParse(written))
    return { type: "root", children: [{ type: "paragraph", children: [{ type: "text", value: written }] }] };
  const text = withCellCode(written);
  // The syntax has to be chosen from the very text that is parsed, because its rules depend on
  // what stands in there, such as which definitions are used.
  return fromMarkdown(text, markdownSyntax(text, kind));
}

/** The lower-cased id of an `attachment://` URL. */
export const attachmentLinkId = (url: string): string | undefined =>
  /^attachment:\/\/([\w-]+)(?:[/?#]|$)/i.exec(url)?.[1]?.toLowerCase();

/**
 * References are resolved only after the walk, since a definition may stand below the link that
 * uses it. Ids come out once each, in lower case.
 */
export function collectAttachmentLinkIds(text: string): Set<string> {
  if (!/attachment:\/\//i.test(text)) return new Set();
  const definitions = new Map<string, string>();
  const urls: string[] = [];
  const references: string[] = [];
  const walk = (node: Nodes): void => {
    // The first definition of an identifier wins, as in Markdown itself.
    if (node.type === "definition")
      definitions.set(node.identifier, definitions.get(node.identifier) ?? node.url);
    else if (node.type === "link" || node.type === "image") urls.push(node.url);
    else if (node.type === "linkReference" || node.type === "imageReference")
      references.push(node.identifier);
    if ("children" in node && node.type !== "footnoteDefinition") node.children.forEach(walk);
  };
  walk(parseMarkdown(text));
  // A reference without a definition, like a URL of another scheme, gives no id and drops out in
  // flatMap.
  const all = urls.concat(references.map((identifier) => definitions.get(identifier) ?? ""));
  return new Set(all.flatMap((url) => attachmentLinkId(url) ?? []));
}

export interface CodeBlock {
  readonly value: string;
  readonly language?: string;
}

/** Other words in angle brackets, such as "<missing>" or "a <b and c> d", are the writer's own. */
const HTML =
  /^<(?:[!?]|\/?(?:a|abbr|audio|b|big|blockquote|body|br|button|center|cite|code|col|colgroup|del|details|div|em|figcaption|figure|font|footer|h[1-6]|head|header|hr|html|i|iframe|img|input|ins|kbd|li|mark|ol|p|picture|pre|q|s|samp|script|section|small|span|strike|strong|style|sub|summary|sup|svg|table|tbody|td|tfoot|th|thead|tr|u|ul|video|wbr)(?=\s*\/?>|\s[^>]*=|$))/i;

/**
 * Between the children of other nodes, such as the parts of a paragraph, a gap could tear a word
 * in two.
 */
const SPACED_CONTAINERS = new Set(["root", "blockquote", "list", "listItem", "table", "tableRow"]);

/** Without any of these a text says just what it holds, as most messages do. */
const SYNTAX = /[\\`*_~#<>|[\]&]|^[ \t]*(?:[-+=:]|\d+[.)])|^(?: {4}| *\t)/m;

/**
 * Counts on from the start unless an item has its own number. For "3. 7. 8. 8." it begins at 2,
 * then yields 3, the own number 7, 8 by counting, and the own number 8.
 */
function* numberedItems({ ordered, start, children }: List): Generator<[prefix: string, item: ListItem]> {
  let number = (start ?? 1) - 1;
  for (const item of children) {
    number = ownNumber(item) ?? number + 1;
    yield [ordered ? `${number}. ` : "", item];
  }
}

/** Its words without marks, with `gap` between its blocks and lines. `onCode` takes the code out. */
function wordsOf(root: Root, gap: string, onCode?: (code: Code) => void): string {
  const reduce = (node: Nodes): string => {
    if (node.type === "code" && onCode) onCode(node);
    // Without `onCode` a code block goes on to the value below and stays among the words.
    if ((node.type === "code" && onCode) || node.type === "definition") return "";
    // Has to come before the next check, which would drop a "<br>" as a known tag and join the
    // words around it.
    if (node.type === "break" || (node.type === "html" && /^<br\b/i.test(node.value))) return gap;
    if (node.type === "html" && HTML.test(node.value.trimStart())) return "";
    if (node.type === "list")
      return Array.from(numberedItems(node), ([prefix, item]) => prefix + reduce(item)).join(gap);
    if ("value" in node) return node.value;
    if ("alt" in node) return node.alt ?? "";
    if (!("children" in node)) return "";
    // Cells stay on one line even where the gap is a line end.
    const separator = node.type === "tableRow" ? " " : SPACED_CONTAINERS.has(node.type) ? gap : "";
    return node.children.map(reduce).join(separator);
  };
  return reduce(root);
}

export function markdownToPlainText(
  markdown: string,
  kind?: MarkdownKind,
): { text: string; codeBlocks: CodeBlock[] } {
  const codeBlocks: CodeBlock[] = [];
  // Skips the parser, but folds blanks and line ends just as the last line does, so both ways give
  // a single line.
  if (!SYNTAX.test(markdown)) return { text: markdown.replace(/\s+/g, " ").trim(), codeBlocks };
  const text = wordsOf(parseMarkdown(markdown, kind), " ", ({ value, lang }) =>
    codeBlocks.push({ value, ...(lang && { language: lang }) }),
  );
  return { text: text.replace(/\s+/g, " ").trim(), codeBlocks };
}

/** Its words line by line. */
export const markdownLines = (markdown: string): string =>
  SYNTAX.test(markdown) ? wordsOf(parseMarkdown(markdown), "\n") : markdown;

/**
 * The title is counted in code points, the heading in UTF-16 units.
 */
const [MAX_TITLE_LENGTH, MAX_HEADING_LENGTH] = [80, 180];

/** The first heading, which a note then has in its place, so that nothing of it may go. Else the first line's beginning. */
export function markdownTitle(text: string, fallback: string): string {
  const wordsIn = (line = "") => markdownToPlainText(line.slice(0, 2000)).text;
  const heading = wordsIn(/^ {0,3}#{1,6}[ \t]+\S.*$/m.exec(text)?.[0]);
  // The cut may split a surrogate pair; toWellFormed replaces the half that is left.
  if (heading) return heading.slice(0, MAX_HEADING_LENGTH).toWellFormed();
  const line = wordsIn(/\S.*/.exec(text)?.[0]).replace(/^[-*#\s]+/, "");
  const [prefix = "", number] = /^(\d+)[.)]\s+/.exec(line) ?? [];
  // "5. May 2026" is no item.
  const isItem = number !== undefined && new RegExp(`^\\s*${Number(number) + 1}[.)]\\s`, "m").test(text);
  // "1. a" above "2. b" gives "a", while "5. May 2026" keeps its number unless some line starts
  // with "6." or "6)".
  const title = isItem ? line.slice(prefix.length) : line;
  return Array.from(title || fallback)
    .slice(0, MAX_TITLE_LENGTH)
    .join("");
}
