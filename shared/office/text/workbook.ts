import { columnName, columnNumber } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import {
  attributesOf,
  decodeXmlEntities,
  officeXmlText,
  XmlScanner,
  type XmlElement,
} from "@corvane/client-sdk/documents/xml.ts";
import { shownFormula } from "../formulaNames.ts";
import { numberFormats } from "./numberFormats.ts";
import { openParts, relationshipsOf, type ReadPart } from "./parts.ts";

const MAIN = "xl/workbook.xml";
const MAX_COLUMN = 16_384;

const scan = {
  cell: new XmlScanner("c"),
  column: new XmlScanner("col"),
  columns: new XmlScanner("cols"),
  comment: new XmlScanner("comment"),
  formula: new XmlScanner("f"),
  inline: new XmlScanner("is"),
  properties: new XmlScanner("workbookPr"),
  row: new XmlScanner("row"),
  sheet: new XmlScanner("sheet"),
  string: new XmlScanner("si"),
  value: new XmlScanner("v"),
};

export interface TextCell {
  readonly column: number;
  /** What the sheet shows. */
  readonly text: string;
  readonly exact?: string;
  /** With "=", and how far it has been filled. */
  readonly formula?: string;
}

export interface TextRow {
  readonly number: number;
  readonly isHidden: boolean;
  /** Those with content. */
  readonly cells: readonly TextCell[];
}

export interface TextSheet {
  readonly name: string;
  readonly isHidden: boolean;
  /** As "C" or "F:H". */
  readonly hiddenColumns: readonly string[];
  readonly comments: readonly { readonly cell: string; readonly text: string }[];
  /** To be read once. */
  readonly rows: Iterable<TextRow>;
}

/** Its result says as much. */
const A_DATE = /^=DATE\(\d+,\d+,\d+\)$/;

const isOn = (flag: string | undefined) => flag === "1" || flag === "true";

/** Without the reading aids above Japanese and Chinese words, which would repeat them. */
const stringText = (xml: string) =>
  officeXmlText(xml.includes("rPh") ? xml.replace(/<(\w+:)?rPh\b.*?<\/\1rPh>/gs, "") : xml);

function formulaOf(element: XmlElement | undefined): string | undefined {
  if (!element?.content) return undefined;
  const formula = `=${shownFormula(decodeXmlEntities(element.content))}`;
  const [, end] = attributesOf(element).get("ref")?.split(":") ?? [];
  return end === undefined ? formula : `${formula}, filled to ${end}`;
}

function commentsOf(read: ReadPart, sheetPart: string) {
  const part = relationshipsOf(read, sheetPart).find(({ type }) => type === "comments")?.target;
  return Array.from(scan.comment.all(part === undefined ? "" : read(part)), (element) => ({
    cell: attributesOf(element).get("ref") ?? "",
    text: officeXmlText(element.content).trim(),
  }));
}

/** The sheets of a ".xlsx" file that its owner can get to see, with their cells as they are shown. */
export function* readWorkbook(bytes: Uint8Array): Generator<TextSheet> {
  const read = openParts(bytes);
  const main = read(MAIN);
  const related = relationshipsOf(read, MAIN);
  const parts = new Map(
    related.flatMap(({ id, type, target }) => (type === "worksheet" ? [[id, target] as const] : [])),
  );
  const strings = Array.from(scan.string.all(read("xl/sharedStrings.xml")), ({ content }) =>
    stringText(content),
  );
  const countsFrom1904 = isOn(attributesOf(scan.properties.first(main)).get("date1904"));
  const show = numberFormats(read("xl/styles.xml"), countsFrom1904);

  const valueOf = ({ content }: XmlElement, attributes: ReadonlyMap<string, string>) => {
    const type = attributes.get("t") ?? "n";
    if (type === "inlineStr") return { text: stringText(scan.inline.first(content)?.content ?? "") };
    const stored = decodeXmlEntities(scan.value.first(content)?.content ?? "");
    if (type === "s") return { text: strings[Number(stored)] ?? "" };
    if (type === "b") return { text: stored === "1" ? "TRUE" : "FALSE" };
    return type === "n" ? show(stored, Number(attributes.get("s") ?? 0)) : { text: stored };
  };

  function* rowsOf(xml: string): Generator<TextRow> {
    let number = 0;
    for (const row of scan.row.all(xml)) {
      const rowAttributes = attributesOf(row);
      number = Number(rowAttributes.get("r")) || number + 1;
      const cells: TextCell[] = [];
      let column = 0;
      for (const element of scan.cell.all(row.content)) {
        const attributes = attributesOf(element);
        column = columnNumber(/^[a-z]{1,3}/i.exec(attributes.get("r") ?? "")?.[0] ?? "") || column + 1;
        if (column > MAX_COLUMN) break;
        const [value, formula] = [
          valueOf(element, attributes),
          formulaOf(scan.formula.first(element.content)),
        ];
        const saysMore = formula && !(value.text && A_DATE.test(formula));
        if (value.text || formula) cells.push({ column, ...value, ...(saysMore && { formula }) });
      }
      if (cells.length > 0) yield { number, isHidden: isOn(rowAttributes.get("hidden")), cells };
    }
  }

  for (const element of scan.sheet.all(main)) {
    const attributes = attributesOf(element);
    const [state, part] = [attributes.get("state"), parts.get(attributes.get("r:id") ?? "")];
    if (part === undefined || state === "veryHidden") continue;
    const xml = read(part);
    yield {
      name: attributes.get("name") ?? "",
      isHidden: state === "hidden",
      hiddenColumns: Array.from(scan.column.all(scan.columns.first(xml)?.content ?? ""), attributesOf)
        .filter((column) => isOn(column.get("hidden")))
        .map((column) => [...new Set([column.get("min"), column.get("max")])])
        .map((range) => range.map((each) => columnName(Math.min(Number(each) || 1, MAX_COLUMN))).join(":")),
      comments: commentsOf(read, part),
      rows: rowsOf(xml),
    };
  }
}
