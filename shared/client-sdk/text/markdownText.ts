import type { Nodes, Root } from "mdast";
import { fromMarkdown } from "mdast-util-from-markdown";
import { isTooCostlyToParse } from "./markdownCost.ts";
import { markdownSyntax, type MarkdownKind } from "./markdownSyntax.ts";

export const parseMarkdown = (text: string, kind: MarkdownKind = "answer"): Root =>
  isTooCostlyToParse(text)
    ? { type: "root", children: [{ type: "paragraph", children: [{ type: "text", value: text }] }] }
    : fromMarkdown(text, markdownSyntax(text, kind));

/** The lower-cased id of an `attachment://` URL. */
export const attachmentLinkId = (url: string): string | undefined =>
  /^attachment:\/\/([\w-]+)(?:[/?#]|$)/i.exec(url)?.[1]?.toLowerCase();

export function collectAttachmentLinkIds(text: string): Set<string> {
  if (!/attachment:\/\//i.test(text)) return new Set();
  const definitions = new Map<string, string>();
  const urls: string[] = [];
  const references: string[] = [];
  const walk = (node: Nodes): void => {
    if (node.type === "definition")
      definitions.set(node.identifier, definitions.get(node.identifier) ?? node.url);
    else if (node.type === "link" || node.type === "image") urls.push(node.url);
    else if (node.type === "linkReference" || node.type === "imageReference")
      references.push(node.identifier);
    if ("children" in node && node.type !== "footnoteDefinition") node.children.forEach(walk);
  };
  walk(parseMarkdown(text));
  const all = urls.concat(references.map((identifier) => definitions.get(identifier) ?? ""));
  return new Set(all.flatMap((url) => attachmentLinkId(url) ?? []));
}

export interface CodeBlock {
  readonly value: string;
  readonly language?: string;
}

/** Other words in angle brackets, such as "<missing>", are the writer's own. */
const HTML =
  /^<(?:[!?]|\/?(?:a|abbr|audio|b|big|blockquote|body|br|button|center|cite|code|col|colgroup|del|details|div|em|figcaption|figure|font|footer|h[1-6]|head|header|hr|html|i|iframe|img|input|ins|kbd|li|mark|ol|p|picture|pre|q|s|samp|script|section|small|span|strike|strong|style|sub|summary|sup|svg|table|tbody|td|tfoot|th|thead|tr|u|ul|video|wbr)(?=[\s/>]|$))/i;

const SPACED_CONTAINERS = new Set(["root", "blockquote", "list", "listItem", "table", "tableRow"]);

/** Without any of these a text says just what it holds, as most messages do. */
const SYNTAX = /[\\`*_~#<>|[\]&]|^[ \t]*(?:[-+=:]|\d+[.)])|^(?: {4}| *\t)/m;

export function markdownToPlainText(markdown: string): { text: string; codeBlocks: CodeBlock[] } {
  const codeBlocks: CodeBlock[] = [];
  if (!SYNTAX.test(markdown)) return { text: markdown.replace(/\s+/g, " ").trim(), codeBlocks };
  const reduce = (node: Nodes): string => {
    if (node.type === "code")
      codeBlocks.push({ value: node.value, ...(node.lang && { language: node.lang }) });
    if (node.type === "code" || node.type === "definition") return "";
    if (node.type === "html" && HTML.test(node.value.trimStart())) return "";
    if (node.type === "break") return " ";
    if ("value" in node) return node.value;
    if ("alt" in node) return node.alt ?? "";
    return "children" in node
      ? node.children.map(reduce).join(SPACED_CONTAINERS.has(node.type) ? " " : "")
      : "";
  };
  return { text: reduce(parseMarkdown(markdown)).replace(/\s+/g, " ").trim(), codeBlocks };
}

const MAX_TITLE_LENGTH = 80;

export function markdownTitle(text: string, fallback: string): string {
  const line = /^ {0,3}#{1,6}[ \t]+(\S.*)$/m.exec(text)?.[1] ?? /\S.*/.exec(text)?.[0] ?? fallback;
  const title = line
    .slice(0, 2000)
    .replace(/^[-*>#\d.)\s]+/, "")
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/[*_`~]/g, "")
    .replace(/\s+/g, " ")
    .trim();
  return Array.from(title || fallback)
    .slice(0, MAX_TITLE_LENGTH)
    .join("");
}
