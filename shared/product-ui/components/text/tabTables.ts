import { plainBlocks, type LiteralBlock } from "@corvane/client-sdk/text/literalText.ts";

const rowOf = (cells: readonly string[]) =>
  `| ${cells.map((cell) => cell.trim().replaceAll("|", "\\|")).join(" | ")} |`;

/** Word processors put a tab between an item's mark and its text. */
const MARK = /^\s*(?:[^\p{L}\p{N}\s]|o|[(（]?(?:(?:\d{1,4}\.){0,5}\d{1,4}|\p{L}{1,4})[.)、）])\s*$/u;
/** An item, a quotation or a table's row, which may hold tabs, too. */
const MARKDOWN = /^\s*[-*+>] |\|/;
const isTable = (block: LiteralBlock) =>
  block.kind === "columns" &&
  // Code and lists are indented; nobody copies a spreadsheet's empty first column.
  block.rows.some(([first]) => first?.trim()) &&
  !block.rows.every(([mark = "", ...texts]) => texts.length === 1 && MARK.test(mark)) &&
  !block.rows.every((cells) => MARKDOWN.test(cells.join("\t")));

const FENCE = /^[\s>]*(?:`{3}|~{3})/m;

/**
 * Rows of a spreadsheet, or with tabs between their cells, become a table: in Markdown, tabs are blanks, and nobody
 * could tell the columns any more. `gap` goes before a table that begins the text.
 */
export function withTabTables(text: string, gap = ""): string {
  // A part of another note may hold code, too.
  if (!text.includes("\t") || FENCE.test(text)) return text;
  const blocks = plainBlocks(text);
  if (!blocks.some(isTable)) return text;
  let [result, isAfterTable] = ["", false];
  for (const [at, block] of blocks.entries()) {
    if (block.kind !== "columns" && block.kind !== "lines") continue;
    if (block.kind === "columns" && isTable(block)) {
      const [header = [], ...rows] = block.rows;
      const lines = [rowOf(header), rowOf(header.map(() => "---")), ...rows.map(rowOf)];
      result = `${result.trimEnd()}${result.trim() ? "\n\n" : gap}${lines.join("\n")}\n\n`;
      isAfterTable = true;
      continue;
    }
    const lines =
      block.kind === "lines" ? block.text : block.rows.map((cells) => cells.join("\t")).join("\n");
    result += isAfterTable ? lines.replace(/^\n+/, "") : `${at > 0 ? "\n" : ""}${lines}`;
    isAfterTable = false;
  }
  return result;
}
