/*
 * Edits what surrounds a sheet's rows, working on the XML as text. The builders for widths, merges
 * and the filter each make one whole element and hand it to withElement, which replaces the old
 * one or finds the place for it. They return new text and touch no part, whereas moving notes and
 * showing rows change the workbook's parts directly.
 */
import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { followTexts } from "../edit/links.ts";
import { shapeAt } from "../edit/moveRows.ts";
import type { WorkbookParts } from "../edit/workbookParts.ts";

/** What stands around a sheet's rows, in the order in which Excel wants it. */
const ORDER =
  "cols sheetData sheetCalcPr sheetProtection protectedRanges scenarios autoFilter sortState dataConsolidate customSheetViews mergeCells phoneticPr conditionalFormatting dataValidations hyperlinks printOptions pageMargins pageSetup headerFooter rowBreaks colBreaks customProperties cellWatches ignoredErrors smartTags drawing legacyDrawing legacyDrawingHF picture oleObjects controls webPublishItems tableParts extLst".split(
    " ",
  );

/** Puts an element in place of the one that the sheet has, or where it belongs. */
export function withElement(xml: string, name: string, element: string): string {
  // The closing tag must repeat the opening one's prefix. An empty element removes what is found,
  // and passing it through a function keeps any "$" in it literal.
  const own = new RegExp(`<((?:\\w+:)?${name})(?:\\s[^<>]*)?(?:/>|>[^]*?</\\1>)`);
  if (own.test(xml)) return xml.replace(own, () => element);
  const later = new RegExp(
    `<(?:\\w+:)?(?:${ORDER.slice(ORDER.indexOf(name) + 1).join("|")})[\\s/>]|</(?:\\w+:)?worksheet>`,
  );
  // Everything but cols belongs after the rows, so the search starts at their end. A new
  // autoFilter, for example, lands before mergeCells if there is one, otherwise before the next
  // later element or the closing worksheet tag.
  const from = name === "cols" ? 0 : Math.max(0, xml.search(/<\/(?:\w+:)?sheetData>/));
  return xml.slice(0, from) + xml.slice(from).replace(later, (found) => element + found);
}

const columns = new XmlScanner("col");

export interface ColumnWidth {
  /** In letters. */
  readonly width?: number;
  readonly isHidden?: boolean;
}

/** From the first column on. Nothing for one that stays. */
export function withWidths(xml: string, prefix: string, widths: readonly (ColumnWidth | null)[]): string {
  // Without sheetData the slice is empty and no columns are known.
  const known = Array.from(
    columns.all(xml.slice(0, Math.max(0, xml.search(/<(?:\w+:)?sheetData[\s/>]/)))),
    attributesOf,
  );
  const element = (
    attributes: ReadonlyMap<string, string>,
    min: number,
    max: number,
    given?: ColumnWidth | null,
  ) => {
    // Later entries win, so other attributes, such as a style, survive while the range is
    // replaced. A null entry then keeps width and visibility as they were; one without a width
    // still sets hidden.
    const all = new Map([...attributes, ["min", String(min)], ["max", String(max)]]);
    if (given?.width) all.set("width", String(given.width)).set("customWidth", "1");
    if (given) all.set("hidden", given.isHidden ? "1" : "0");
    return `<${prefix}col${Array.from(all, ([name, value]) => ` ${name}="${value}"`).join("")}/>`;
  };
  // One col can span many columns, so it is split. With two widths and an old col from 1 to 5,
  // this gives 1 to 1 and 2 to 2, and the rest below gives 3 to 5.
  const each = widths.map((width, at) => {
    const own = known.find((one) => Number(one.get("min")) <= at + 1 && Number(one.get("max")) > at);
    return own || width ? element(own ?? new Map(), at + 1, at + 1, width) : "";
  });
  const others = known
    .filter((one) => Number(one.get("max")) > widths.length)
    .map((one) => element(one, Math.max(Number(one.get("min")), widths.length + 1), Number(one.get("max"))));
  const all = [...each, ...others].join("");
  return all ? withElement(xml, "cols", `<${prefix}cols>${all}</${prefix}cols>`) : xml;
}

export function withMerges(xml: string, prefix: string, ranges: readonly string[]): string {
  const merges = ranges.map((range) => `<${prefix}mergeCell ref="${range}"/>`).join("");
  // No ranges make an empty string, which removes the old element.
  return withElement(
    xml,
    "mergeCells",
    merges && `<${prefix}mergeCells count="${ranges.length}">${merges}</${prefix}mergeCells>`,
  );
}

export const withFilter = (xml: string, prefix: string, range: string): string =>
  withElement(xml, "autoFilter", range && `<${prefix}autoFilter ref="${range}"/>`);

const SHAPE = /<v:shape\b[^]*?<\/v:shape>/g;

/**
 * Whitespace must follow the name, so containers such as mergeCells don't match.
 */
const NOTE = /<((?:\w+:)?(?:comment|threadedComment|hyperlink|mergeCell))\s([^<>]*?)(?:\/>|>[^]*?<\/\1>)/g;

/**
 * Other rows have taken the place of these, as in a list that is sorted. What was said of them, such as a comment, goes to
 * where they are now, or away if they are gone.
 */
export function moveNotes(
  parts: WorkbookParts,
  part: string,
  rows: ReadonlySet<number>,
  moves: ReadonlyMap<number, number>,
): void {
  const kept = followTexts(parts, part);
  const withNotes = (xml: string) =>
    xml.replace(NOTE, (note, name: string, attributes: string) => {
      const own = attributesOf({ attributes });
      // A range counts by its first cell. Without a ref the row is 0, which no sheet has, so the
      // note stays.
      const [, column = "", row = 0] = /^([A-Z]+)(\d+)/.exec(own.get("ref") ?? "") ?? [];
      const now = moves.get(Number(row));
      if (!rows.has(Number(row)) || kept.has(own.get("r:id") ?? "")) return note;
      // Merges go even if their row has only moved.
      if (now === undefined || name.endsWith("mergeCell")) return "";
      return note.replace(/(?<=\sref=")[^"]*/, `${column}${now}`);
    });
  // A container left without children is removed too, as the format wants at least one in it.
  parts.change(part, (xml) =>
    withNotes(xml).replace(/<((?:\w+:)?(?:hyperlinks|mergeCells))(?:\s[^<>]*)?>\s*<\/\1>/g, ""),
  );
  for (const { type, target } of parts.related(part))
    if (/^(?:comments|threadedComment)$/.test(type)) parts.change(target, withNotes);
    else if (type === "vmlDrawing")
      parts.change(target, (xml) =>
        xml.replace(SHAPE, (shape) => {
          // Rows count from zero here, so 4 means row 5. A shape without one gives NaN, which
          // isn't among the rows, and stays.
          const row = Number(/<x:Row>(\d+)/.exec(shape)?.[1]) + 1;
          const now = moves.get(row);
          if (!rows.has(row)) return shape;
          return now === undefined ? "" : shapeAt(shape, row, now);
        }),
      );
}

/** A filter has hidden those that stood there before. */
export const showAllRows = (parts: WorkbookParts, part: string): void =>
  parts.change(part, (xml) =>
    xml
      .replace(/(<(?:\w+:)?row\s[^<>]*?) hidden="(?:1|true)"/g, "$1")
      .replace(/<(?:\w+:)?filterColumn\b[^]*?<\/(?:\w+:)?filterColumn>/g, ""),
  );
