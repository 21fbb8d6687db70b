import { literalBlocks, literalSpans, type LiteralBlock, type LiteralSpan } from "./literalText.ts";
import { markdownToPlainText } from "./markdownText.ts";
import type { TextKind } from "./textKind.ts";
import { trimText } from "./trimText.ts";

const NO_BREAK_SPACE = "\u00a0";
const MARKS = /[`*_~<|]|\](?=\s*[([:])|^[#>]|^[-+](?=\s|[-+]+$)|&(?=#?\w+;)|\\(?=[`*_~<>|\]#$])/gm;
/** A backslash before them would stand there as one, too. */
const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "\\": "&#92;" };

const wordsOf = (spans: readonly LiteralSpan[]): string =>
  spans
    .map((span) =>
      span.kind === "strong" ? wordsOf(span.spans) : span.kind === "mention" ? `@${span.name}` : span.text,
    )
    .join("");

const withSigns = (spans: readonly LiteralSpan[]): string =>
  spans
    .map((span) => {
      switch (span.kind) {
        case "text":
          return span.text.replace(MARKS, (sign) => ENTITIES[sign] ?? `\\${sign}`);
        case "code":
          return `\`${span.text}\``;
        case "link":
          return span.text;
        case "strong":
          return `**${withSigns(span.spans)}**`;
        case "mention":
          return `@${span.name}`;
      }
    })
    .join("");

/** Most texts say the same as Markdown, and stay as they are: they may go on to a program. */
function linesOf(text: string): string {
  const spans = literalSpans(text);
  const isSame = markdownToPlainText(text).text === wordsOf(spans).replace(/\s+/g, " ").trim();
  return isSame ? text : withSigns(spans);
}

const paragraphsOf = (text: string): string =>
  text
    // Blanks at the start of a line would be gone.
    .replace(/^[ \t]+(?=\S)/gm, (blanks) => NO_BREAK_SPACE.repeat(blanks.replaceAll("\t", "    ").length))
    .split(/\n(?:[^\S\n]*\n)+/)
    .map(linesOf)
    .join("\n\n");

const rowOf = (cells: readonly string[]): string =>
  `| ${cells.map((cell) => linesOf(cell.trim()).replace(/(?<!\\)\|/g, "\\|")).join(" | ")} |`;

const MARKERS: Readonly<Record<string, string>> = { "•": "-", "☐": "- [ ]", "☑": "- [x]" };

function markdownOf(block: LiteralBlock): string {
  switch (block.kind) {
    case "lines":
      return paragraphsOf(block.text.replace(/^\n+|\s+$/g, ""));
    case "heading":
      return `${"#".repeat(block.level)} ${linesOf(block.text)}`;
    case "list":
      return block.items
        .map(
          ({ indent, marker, text }) => `${" ".repeat(indent)}${MARKERS[marker] ?? marker} ${linesOf(text)}`,
        )
        .join("\n");
    case "columns":
    case "table": {
      const [header = [], ...rows] = block.rows;
      return [rowOf(header), `|${" --- |".repeat(header.length)}`, ...rows.map(rowOf)].join("\n");
    }
    case "code": {
      const inner = Array.from(block.text.matchAll(/`+/g), ([marks]) => marks.length);
      const fence = "`".repeat(Math.max(3, ...inner.map((length) => length + 1)));
      return `${fence}${block.language}\n${block.text}\n${fence}`;
    }
  }
}

/** What people have typed or pasted, among what models write. */
const literalAsMarkdown = (text: string): string =>
  literalBlocks(text).map(markdownOf).filter(Boolean).join("\n\n");

/** A text among others that are Markdown: whatever its kind, it reads there as it does by itself. */
export const textBetween = (text: string, kind: TextKind): string =>
  kind === "markdown" ? text : literalAsMarkdown(text);

/** Behind other words, a table's first line would be none of it, and its columns would be moved. */
export const startsBlock = (text: string): boolean => literalBlocks(trimText(text))[0]?.kind !== "lines";

export const labelledText = (label: string, text: string): string =>
  `${label}:${startsBlock(text) ? "\n\n" : " "}${text}`;

const readsOtherwise = (text: string): boolean => textBetween(text, "literal").trim() !== text.trim();

/** Those of what people have typed whose kind matters. */
export const literalOnes = (texts: readonly string[]): string[] =>
  [...new Set(texts.map(trimText))].filter(readsOtherwise);

/** The kind of a text that may have been put together: it is literal if all in it is that would read otherwise. */
export function mixedTextKind(text: string, literals: readonly string[]): TextKind {
  const found = literals.filter((each) => text.includes(each));
  // Behind a backslash, it is written as Markdown already.
  if (found.length === 0 || found.some((each) => text.includes(`\\${each}`))) return "markdown";
  const others = found
    .toSorted((one, other) => other.length - one.length)
    .reduce((rest, each) => rest.replaceAll(each, "x"), text);
  return readsOtherwise(others) ? "markdown" : "literal";
}
