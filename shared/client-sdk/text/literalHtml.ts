/*
 * Turns a literal text into HTML by cutting it into blocks and giving each block its tags. Text
 * within a block is cut again into spans, which can nest where bold text holds other spans. Code
 * blocks skip that second step.
 */
import { escapeHtml } from "./html.ts";
import {
  endsWithEmptyLine,
  literalBlocks,
  literalLinkUrl,
  literalSpans,
  type LiteralBlock,
  type LiteralSpan,
} from "./literalText.ts";

const NO_BREAK_SPACE = "\u00a0";
const MAX_HEADING = 6;

/** Other programs join blanks, also where a line begins with them. */
const keepBlanks = (text: string) => text.replaceAll("\t", "    ").replace(/^ | (?= )/gm, NO_BREAK_SPACE);

function spanHtml(span: LiteralSpan): string {
  if (span.kind === "mention") return escapeHtml(`@${span.name}`);
  if (span.kind === "strong") return `<strong>${span.spans.map(spanHtml).join("")}</strong>`;
  // Escaping comes before the breaks are put in, or the signs of "<br>" would be escaped as well.
  const text = escapeHtml(keepBlanks(span.text)).replaceAll("\n", "<br>");
  if (span.kind === "code") return `<code>${text}</code>`;
  return span.kind === "link" ? `<a href="${escapeHtml(literalLinkUrl(span.text))}">${text}</a>` : text;
}

const inline = (text: string) => literalSpans(text).map(spanHtml).join("");

const tableHtml = (rows: readonly (readonly string[])[]) =>
  `<table>${rows.map((cells) => `<tr>${cells.map((cell) => `<td>${inline(cell)}</td>`).join("")}</tr>`).join("")}</table>`;

function blockHtml(block: LiteralBlock): string {
  switch (block.kind) {
    case "lines":
      // A break at the end of a paragraph shows no line, so "a\n" gets a second "<br>", and an
      // empty text still has a height.
      return `<p>${inline(block.text)}${endsWithEmptyLine(block.text) ? "<br>" : ""}</p>`;
    case "heading": {
      const tag = `h${Math.min(block.level, MAX_HEADING)}`;
      return `<${tag}>${inline(block.text)}</${tag}>`;
    }
    case "list":
      // Drawn as lines and not as an HTML list, which would count anew: "3." and "7)" stay as
      // typed.
      return `<p>${block.items
        .map(({ indent, marker, text }) => `${NO_BREAK_SPACE.repeat(indent)}${marker} ${inline(text)}`)
        .join("<br>")}</p>`;
    case "columns":
    case "table":
      return tableHtml(block.rows);
    case "code":
      // Blanks and breaks survive in "pre" as they are, so neither is exchanged here.
      return `<pre><code>${escapeHtml(block.text)}</code></pre>`;
  }
}

/** A literal text for readers outside the application, such as the clipboard's. */
export const literalHtml = (text: string): string => literalBlocks(text).map(blockHtml).join("");
