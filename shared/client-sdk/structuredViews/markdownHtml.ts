import { micromark } from "micromark";
import { gfm, gfmHtml } from "micromark-extension-gfm";
import { escapeHtml } from "../text/html.ts";
import { isTooCostlyToParse } from "../text/markdownCost.ts";
import { masks } from "../text/masks.ts";
import { webAddresses } from "../text/webAddresses.ts";
import { parseJson } from "../validation/values.ts";
import { readJsonRenderBlockHeading, VISUALIZATION_LANGUAGE } from "./blocks.ts";
import { parseVisualizationPayload } from "./visualization.ts";

const tableRow = (cells: readonly (string | number | null)[]) =>
  `| ${cells.map((cell) => String(cell ?? "").replace(/[|\\\r\n]/g, " ")).join(" | ")} |`;

/** Nothing draws them there, so a view becomes its fallback text and a chart its table. */
function flattenViews(markdown: string): string {
  return markdown.replace(/^```(\S*)\n([^]*?)\n```$/gm, (block, language: string, code: string) => {
    const chart =
      language.toLowerCase() === VISUALIZATION_LANGUAGE
        ? parseVisualizationPayload(parseJson(code))
        : undefined;
    if (!chart) return readJsonRenderBlockHeading(code, language)?.fallbackText ?? block;
    const header = chart.columns.map(({ id, label }) => label ?? id);
    return `**${chart.title}**\n\n${[header, header.map(() => "---"), ...chart.rows].map(tableRow).join("\n")}\n`;
  });
}

/** Line breaks beside these lay out the HTML, and those in code stay as they are; the others stand in the text. */
const LAYOUT =
  /<br \/>\n|\n?<pre>[^]*?<\/pre>\n?|\n?<\/?(?:blockquote|h\d|hr|li|ol|p|section|table|tbody|td|th|thead|tr|ul)\b[^>]*>\n?|<[^>]*>|\n/g;

const breakLines = (html: string) => html.replace(LAYOUT, (part) => (part === "\n" ? "<br />\n" : part));

/**
 * Markdown for readers outside the application. Raw HTML but `<br>` stays text. Images and links to the author's
 * files would lead nowhere, so they become their labels.
 */
export function markdownToHtml(markdown: string, keepsLineBreaks = false): string {
  const html = micromark(flattenViews(markdown), {
    extensions: [gfm({ singleTilde: false }), webAddresses, masks],
    htmlExtensions: [gfmHtml()],
  })
    .replace(/<img src="[^"]*" alt="([^"]*)"[^>]*>/g, "$1")
    .replace(/<a href="(?!https?:|mailto:|#)[^>]*>([^]*?)<\/a>/gi, "$1")
    .replace(/<code[^]*?<\/code>|&lt;br\s*\/?&gt;/gi, (part) => (part.startsWith("<") ? part : "<br />"));
  return keepsLineBreaks ? breakLines(html) : html;
}

export const plainTextToHtml = (text: string): string =>
  text
    .split(/\n{2,}/)
    .map((paragraph) => `<p>${escapeHtml(paragraph).replaceAll("\n", "<br>")}</p>`)
    .join("");

/** The formatted form of a copied text, for the clipboard. */
export const copiedMarkdown = (text: string, keepsLineBreaks = false): string =>
  isTooCostlyToParse(text) ? plainTextToHtml(text) : markdownToHtml(text, keepsLineBreaks);
