import { syntaxTree } from "@codemirror/language";
import type { EditorState, Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { withTabTables } from "../tabTables.ts";

/** Spreadsheets put a cell of several lines between quotes. */
const oneLineCells = (text: string) =>
  text.replace(/(^|\t)"((?:[^"]|"")*)"(?=[\t\n]|$)/gm, (written, start: string, cell: string) =>
    cell.includes("\n") ? start + cell.trim().replaceAll('""', '"').replaceAll("\n", "<br>") : written,
  );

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

export function withPastedTables(text: string, state: EditorState): string {
  if (!text.includes("\t") || isInCode(state)) return text;
  const table = oneLineCells(text.replace(/\r\n?/g, "\n"));
  const pasted = withTabTables(table, gapBefore(state));
  return pasted === table ? text : pasted;
}

/** For Markdown alone: in other texts, tabs stay what they are. */
export const pastedTables: Extension = EditorView.clipboardInputFilter.of(withPastedTables);
