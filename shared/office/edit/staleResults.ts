import { replaceReferences } from "@corvane/client-sdk/documents/spreadsheet/formulas/references.ts";
import {
  cellReference,
  columnNumber,
  parseCellReference,
  type CellPosition,
} from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { attributesOf, decodeXmlEntities } from "@corvane/client-sdk/documents/xml.ts";
import { SheetRows } from "./sheet.ts";
import type { WorkbookParts } from "./workbookParts.ts";

/**
 * Results that other programs have stored go where they no longer hold: without one, each reader calculates it. The others
 * stay, as not everybody knows every function.
 */

const FORMULA_CELL =
  /<((?:\w+:)?c)\s([^<>]*[^<>/])>\s*(<((?:\w+:)?f)\b[^<>]*(?:\/>|>([^<]*)<\/\4>))(?:(?!<\/\1>)[^])*<\/\1>/g;
const WHOLE_COLUMNS = /(?<![\w$.])\$?[A-Z]{1,3}:\$?[A-Z]{1,3}(?![\w(])/i;
const CHANGES_ANYWAY =
  /\b(?:(?:NOW|TODAY|RAND|RANDBETWEEN|RANDARRAY|OFFSET|INDIRECT|CELL|INFO)\(|ROW\(\s*\))/i;
/** A name, whose cells would have to be looked up. */
const NAME = /[\p{L}_\\][\p{L}\p{N}_.]*(?![\p{L}\p{N}_.]*\()/iu;

/** Cells of other workbooks, whose values this one has a copy of. */
const OUTSIDE =
  /(?:'[^'[]*\[\d+\](?:[^']|'')*'|\[\d+\][\p{L}\p{N}_.]*)!\$?[A-Z]*\$?\d*(?::\$?[A-Z]*\$?\d*)?/giu;

interface Area {
  readonly sheet: string;
  readonly first: CellPosition;
  readonly last: CellPosition;
}

/** The cells that a formula takes its values from. Nothing where that isn't plain. */
function areasOf(whole: string, ownSheet: string): Area[] | undefined {
  const formula = whole.replace(/"[^"]*"/g, "").replace(OUTSIDE, "0");
  // The cells that it was calculated from may have gone just now.
  if (
    whole === "" ||
    formula.includes("#REF!") ||
    WHOLE_COLUMNS.test(formula) ||
    CHANGES_ANYWAY.test(formula)
  )
    return undefined;
  const areas: Area[] = [];
  const rest = replaceReferences(formula, ({ sheet = ownSheet, first, last = first }) => {
    const positionOf = ({ row, column }: typeof first, missing: number) => ({
      row,
      column: column === undefined ? missing : columnNumber(column),
    });
    areas.push({
      sheet: sheet.toLowerCase(),
      first: positionOf(first, 1),
      last: positionOf(last, Infinity),
    });
    return undefined;
  });
  const words = rest.replace(/(?:'(?:[^']|'')+'!|[\p{L}_][\p{L}\p{N}_.]*!)?#REF!|\b(?:TRUE|FALSE)\b/giu, "");
  // As in "Jan:Mar!B2", which counts the sheets between, too.
  const hasSheetsBetween = areas.some(({ sheet }) => sheet.includes(":"));
  return hasSheetsBetween || NAME.test(words) ? undefined : areas;
}

/** A formula that gives several results has them stored in the cells around it. */
function withoutValuesIn(xml: string, ranges: readonly string[]): string {
  const rows = new SheetRows(xml);
  for (const range of ranges) {
    const [start, end] = range.split(":").map((corner) => parseCellReference(corner));
    if (!start || !end) continue;
    for (let { row } = start; row <= end.row; row += 1)
      for (const { column, attributes, content } of rows.cells(row)) {
        if (column < start.column || column > end.column || /<(?:\w+:)?f[\s>]/.test(content)) continue;
        const style = attributes.get("s");
        const name = cellReference({ row, column });
        rows.setCell(row, column, `<${rows.prefix}c r="${name}"${style ? ` s="${style}"` : ""}/>`);
      }
  }
  return rows.toString();
}

/** More than that takes a chain that is counted from its end. */
const MAX_ROUNDS = 50;

export function dropStaleResults(
  parts: WorkbookParts,
  sheets: readonly { readonly name: string; readonly part: string }[],
  changed: readonly (CellPosition & { readonly sheet: string })[],
): void {
  /** By sheet and column, between which rows something has changed. */
  const changes = new Map<string, [first: number, last: number]>();
  const columns = new Map<string, Set<number>>();
  const mark = (sheet: string, { row, column }: CellPosition) => {
    const [first, last] = changes.get(`${sheet}!${column}`) ?? [row, row];
    changes.set(`${sheet}!${column}`, [Math.min(first, row), Math.max(last, row)]);
    columns.set(sheet, (columns.get(sheet) ?? new Set()).add(column));
  };
  const hasChanged = ({ sheet, first, last }: Area) =>
    [...(columns.get(sheet) ?? [])].some((column) => {
      const [from, to] = changes.get(`${sheet}!${column}`) ?? [1, 0];
      return column >= first.column && column <= last.column && from <= last.row && to >= first.row;
    });
  for (const { sheet, ...position } of changed) mark(sheet.toLowerCase(), position);

  let kept = sheets.flatMap(({ name, part }) =>
    Array.from(parts.read(part).matchAll(FORMULA_CELL), ([, , attributes = "", , , formula = ""]) => {
      const reference = attributesOf({ attributes }).get("r") ?? "";
      const areas = areasOf(decodeXmlEntities(formula), name);
      return { sheet: name.toLowerCase(), reference, position: parseCellReference(reference), areas };
    }),
  );
  const stale = new Set<string>();
  for (let [round, count] = [0, -1]; count !== stale.size; round += 1) {
    count = stale.size;
    kept = kept.filter(({ sheet, reference, position, areas }) => {
      if (areas && round < MAX_ROUNDS && !areas.some(hasChanged)) return true;
      stale.add(`${sheet}!${reference}`);
      if (position) mark(sheet, position);
      return false;
    });
  }
  for (const { name, part } of sheets) {
    const spilled: string[] = [];
    parts.change(part, (xml) =>
      xml.replace(FORMULA_CELL, (cell, tag: string, attributes: string, formula: string) => {
        if (!stale.has(`${name.toLowerCase()}!${attributesOf({ attributes }).get("r") ?? ""}`)) return cell;
        const { 1: range } = /^[^>]*\st="array"[^>]*\sref="(\w+:\w+)"/.exec(formula) ?? [];
        if (range) spilled.push(range);
        return `<${tag} ${attributes.replace(/\s*\bt="\w+"/, "")}>${formula}</${tag}>`;
      }),
    );
    if (spilled.length > 0) parts.change(part, (xml) => withoutValuesIn(xml, spilled));
  }
}
