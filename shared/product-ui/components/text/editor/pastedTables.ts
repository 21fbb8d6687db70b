import { syntaxTree } from "@codemirror/language";
import type { EditorState, Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { plainBlocks, type LiteralBlock } from "@corvane/client-sdk/text/literalText.ts";

const rowOf = (cells: readonly string[]) =>
  `| ${cells.map((cell) => cell.trim().replaceAll("|", "\\|")).join(" | ")} |`;

/** Spreadsheets put a cell of several lines between quotes. */
const oneLineCells = (text: string) =>
  text.replace(/(^|\t)"((?:[^"]|"")*)"(?=[\t\n]|$)/gm, (written, start: string, cell: string) =>
    cell.includes("\n") ? start + cell.trim().replaceAll('""', '"').replaceAll("\n", "<br>") : written,
  );

/** Word processors put a tab between an item's mark and its text. */
const MARK = /^\s*(?:[^\p{L}\p{N}\s]|o|[(（]?(?:(?:\d{1,4}\.){0,5}\d{1,4}|\p{L}{1,4})[.)、）])\s*$/u;
const isTable = (block: LiteralBlock) =>
  block.kind === "columns" &&
  // Code and lists are indented; nobody copies a spreadsheet's empty first column.
  block.rows.some(([first]) => first?.trim()) &&
  !block.rows.every(([mark = "", ...texts]) => texts.length === 1 && MARK.test(mark));

const FENCE = /^[\s>]*(?:`{3}|~{3})/m;

function isInCode(state: EditorState): boolean {
  const tree = syntaxTree(state);
  for (let node = tree.resolveInner(state.selection.main.from, -1); ; node = node.parent) {
    if (/Code|Front/.test(node.name)) return true;
    if (!node.parent) return false;
  }
}

/** What makes the text before the selection end with an empty line. */
function gapBefore({ doc, selection }: EditorState): string {
  const { from } = selection.main;
  const line = doc.lineAt(from);
  if (doc.sliceString(line.from, from).trim()) return "\n\n";
  return line.number > 1 && doc.line(line.number - 1).text.trim() ? "\n" : "";
}

/** Rows of a spreadsheet become a table: in Markdown, tabs are blanks, and nobody could tell the columns any more. */
export function withPastedTables(text: string, state: EditorState): string {
  // A part of another note may hold code, too.
  if (!text.includes("\t") || FENCE.test(text) || isInCode(state)) return text;
  const blocks = plainBlocks(oneLineCells(text.replace(/\r\n?/g, "\n")));
  if (!blocks.some(isTable)) return text;
  let [result, isAfterTable] = ["", false];
  for (const [at, block] of blocks.entries()) {
    if (block.kind !== "columns" && block.kind !== "lines") continue;
    if (block.kind === "columns" && isTable(block)) {
      const [header = [], ...rows] = block.rows;
      const lines = [rowOf(header), rowOf(header.map(() => "---")), ...rows.map(rowOf)];
      const gap = result.trim() ? "\n\n" : gapBefore(state);
      result = `${result.trimEnd()}${gap}${lines.join("\n")}\n\n`;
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

/** For Markdown alone: in other texts, tabs stay what they are. */
export const pastedTables: Extension = EditorView.clipboardInputFilter.of(withPastedTables);
