/**
 * Reads an XLSX workbook in memory. A package beyond the archive limits fails; the limits on sheets, rows,
 * columns and cells cut what is read instead.
 *
 *     for await (const { name, cells } of (await openWorkbook(bytes)).sheets()) cells.get(1)?.get(1)?.value; // A1
 */
import { describeZip, openZip, type InflateRaw, type ZipEntry } from "../../zip/reader.ts";
import { normalizeArchivePath, resolvePartPath } from "../officePackage.ts";
import { attributesOf } from "../xml.ts";
import { unprefixed } from "./markup.ts";
import { CellReader, type StoredCell } from "./cells.ts";
import type { MissingResults } from "./formulas/results.ts";
import { MAX_XLSX_CELLS, readSheet, type Sheet } from "./sheet.ts";
import { parseSpreadsheetStyles, themeSpreadsheetColors } from "./styles.ts";

const MAX_XLSX_ENTRIES = 2048;
const MAX_XLSX_ENTRY_BYTES = 16 * 1024 * 1024;
const MAX_XLSX_TOTAL_BYTES = 64 * 1024 * 1024;
const MAX_XLSX_SHEETS = 32;
const MAX_SHEET_NAME_LENGTH = 128;
/** By all formulas together. A page calculates them while its user waits. */
const MAX_READ_CELLS = 20_000_000;

export interface Workbook {
  readonly sheetNames: readonly string[];
  /** The numbers of those that the program that made the workbook doesn't show. */
  readonly hiddenSheets: ReadonlySet<number>;
  /** Whether there are more than are read. */
  readonly hasMoreSheets: boolean;
  /** Charts or pictures, which aren't read. */
  readonly hasDrawings: boolean;
  /** Notes on cells, which aren't read. */
  readonly hasComments: boolean;
  /** CSS declarations, by a cell's `style`. */
  readonly styles: readonly string[];
  /** Reads each sheet on demand, with its cells as a spreadsheet program shows them. */
  sheets(): AsyncGenerator<Sheet>;
}

function parseZipDirectory(bytes: Uint8Array): ReadonlyMap<string, ZipEntry> {
  const { count, holdsDirectory } = describeZip(bytes);
  if (count > MAX_XLSX_ENTRIES || !holdsDirectory) throw new Error("XLSX_ZIP_DIRECTORY_INVALID");
  const entries = new Map<string, ZipEntry>();
  let total = 0;
  for (const entry of openZip(bytes)) {
    const isTooLarge = Math.max(entry.size, entry.compressedSize) > MAX_XLSX_ENTRY_BYTES;
    if (entry.isEncrypted || !entry.hasSupportedMethod || isTooLarge)
      throw new Error("XLSX_ZIP_ENTRY_UNSUPPORTED");
    total += entry.size;
    if (total > MAX_XLSX_TOTAL_BYTES) throw new Error("XLSX_ZIP_TOO_LARGE");
    const name = normalizeArchivePath(entry.name);
    if (name) entries.set(name, entry);
  }
  return entries;
}

/** The parts of a type that a part in `folder` points to, by their ids. */
function relatedParts(relationshipsXml: string, type: string, folder: string): ReadonlyMap<string, string> {
  const targets = new Map<string, string>();
  for (const relationship of unprefixed("Relationship").all(relationshipsXml).map(attributesOf)) {
    const [id, target] = [relationship.get("Id"), relationship.get("Target")];
    if (id && target && relationship.get("Type")?.endsWith(`/${type}`))
      targets.set(id, resolvePartPath(folder, target));
  }
  return targets;
}

/** In the order of their tabs. */
export function listSheets(workbookXml: string, relationshipsXml: string) {
  const targets = relatedParts(relationshipsXml, "worksheet", "xl");
  return unprefixed("sheet")
    .all(workbookXml)
    .map(attributesOf)
    .map((sheet) => ({
      name: sheet.get("name")?.trim() ?? "",
      part: targets.get(sheet.get("r:id")?.trim() ?? "") ?? "",
      isShown: sheet.get("state") !== "veryHidden",
      isHidden: sheet.get("state") === "hidden",
    }))
    .filter(({ name }) => name)
    .toArray();
}

const withoutResult = ({ value, formula }: StoredCell) =>
  value === "" && formula?.text ? `=${formula.text}` : value;

/** A thread gives `inflateRaw`, which is much faster but blocks. */
export async function openWorkbook(bytes: Uint8Array, inflateRaw?: InflateRaw): Promise<Workbook> {
  const entries = parseZipDirectory(bytes);
  const readZipText = async (name: string) => {
    const entry = entries.get(name);
    return new TextDecoder().decode(
      inflateRaw
        ? entry?.readSync(MAX_XLSX_ENTRY_BYTES, inflateRaw)
        : await entry?.read(MAX_XLSX_ENTRY_BYTES),
    );
  };
  const [workbook = "", relationships = "", sharedStrings = "", styles = "", theme = ""] = await Promise.all(
    ["workbook.xml", "_rels/workbook.xml.rels", "sharedStrings.xml", "styles.xml", "theme/theme1.xml"].map(
      (name) => readZipText(`xl/${name}`),
    ),
  );
  const all = listSheets(workbook, relationships).filter(({ part }) => entries.has(part));
  const shown = all.filter(({ isShown }) => isShown);
  const sheets = shown.slice(0, MAX_XLSX_SHEETS);
  if (sheets.length === 0) throw new Error("XLSX_SHEETS_MISSING");
  const cells = new CellReader({ workbook, sharedStrings, styles }, { maxStrings: MAX_XLSX_CELLS });
  const nameOf = ({ name }: (typeof sheets)[number]) => name.slice(0, MAX_SHEET_NAME_LENGTH);

  async function calculate(): Promise<MissingResults> {
    const { missingResults } = await import("./formulas/results.ts");
    const texts = [];
    for (const { name, part } of all) {
      const related = await readZipText(part.replace(/([^/]+)$/, "_rels/$1.rels"));
      const tables = relatedParts(related, "table", part.replace(/\/[^/]+$/, "")).values();
      texts.push({ name, xml: await readZipText(part), tables: await Promise.all(tables.map(readZipText)) });
    }
    return missingResults(cells, texts, MAX_READ_CELLS);
  }

  return {
    sheetNames: sheets.map(nameOf),
    hiddenSheets: new Set(sheets.keys().filter((index) => sheets[index]?.isHidden)),
    hasMoreSheets: shown.length > sheets.length,
    hasDrawings: entries.keys().some((name) => /^xl\/(?:charts|chartsheets|media)\//.test(name)),
    hasComments: entries.keys().some((name) => /^xl\/(?:threadedC|c)omments/.test(name)),
    styles: parseSpreadsheetStyles(styles, themeSpreadsheetColors(theme)),
    async *sheets() {
      let results: MissingResults | undefined;
      for (const sheet of sheets) {
        const [xml, at] = [await readZipText(sheet.part), all.indexOf(sheet)];
        if (cells.lacksResults(xml)) results ??= await calculate();
        yield readSheet(nameOf(sheet), xml, (element, attributes, position) => {
          const cell = cells.read(element, attributes);
          const { style, lacksResult } = cell;
          const result = lacksResult ? results?.(at, position) : undefined;
          if (lacksResult && !result) return { style, value: withoutResult(cell), isNumber: false };
          const { text, exact, isNumber } = cells.show(cell, result);
          return { style, value: text, exact, isNumber };
        });
      }
    },
  };
}
