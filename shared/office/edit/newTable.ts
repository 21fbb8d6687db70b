/*
 * Builds the XML of a new Word table from rows of texts and returns it, leaving the document's XML
 * as it was. newTable asks modelFor for the nearest table with a visible grid, and copies that
 * one's cells and table properties. Without such a table it draws thin lines and gives the cells
 * the look of the words beside it. The columns share the width between the margins evenly.
 */
import { cellLike } from "./structure.ts";
import type { Paragraph, Table, TextFlow } from "./textFlow.ts";

/** A table that is added to a Word document. */

const BORDERS = ["top", "left", "bottom", "right", "insideH", "insideV"]
  .map((side) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="auto"/>`)
  .join("");
/**
 * Percentages count in fiftieths here, so 5000 is the full width.
 */
const WIDTH = '<w:tblW w:w="5000" w:type="pct"/>';
const PLAIN = `<w:tblPr>${WIDTH}<w:tblBorders>${BORDERS}</w:tblBorders></w:tblPr>`;
/** Between the margins of a page, where the document doesn't say. */
const PAGE_WIDTH = 9_000;

const look = /<w:tblPr>[^]*?<\/w:tblPr>/;
/** A letterhead's parts often stand in a table that nobody sees. */
const isVisible = (xml: string) =>
  /<w:tblStyle\s|<w:(?:tblBorders|tcBorders)>(?:(?!<\/w:t)[^])*?w:val="(?!none|nil)/.test(xml);

/** The nearest one that shows a table's rows and columns. */
function modelFor(xml: string, { paragraphs }: TextFlow, { start }: Paragraph): Table | undefined {
  // Many paragraphs share one table: the set keeps it once.
  const tables = new Set(paragraphs.flatMap(({ row }) => row?.table ?? []));
  // A single row or column says little about a grid. A table with another one inside is left out,
  // since a copied cell could bring the inner table along.
  return [...tables]
    .filter(({ rows }) => rows.length > 1 && rows.every(({ cells }) => cells.length > 1))
    .filter(
      (table) =>
        isVisible(xml.slice(table.start, table.end)) &&
        !/<w:tbl>[^]*<w:tbl>/.test(xml.slice(table.start, table.end)),
    )
    .toSorted((one, other) => Math.abs(one.start - start) - Math.abs(other.start - start))[0];
}

function textWidth(xml: string): number {
  // A missing number becomes NaN, which fails the comparison below and leads to PAGE_WIDTH. A page
  // of 11906 with margins of 1440 on both sides gives 9026.
  const numberIn = (name: string, attribute: string) =>
    Number(new RegExp(`<w:${name}\\s[^<>]*?w:${attribute}="(\\d+)"`).exec(xml)?.[1]);
  const width = numberIn("pgSz", "w") - numberIn("pgMar", "left") - numberIn("pgMar", "right");
  return width > 0 ? width : PAGE_WIDTH;
}

/**
 * Old marks go first, so that just one remains, even if it had switched bold off. The new one
 * follows the style and the fonts, as the format's order wants.
 */
const bold = (run: string) =>
  run
    .replace(/<w:b(?:Cs)?(?:\s[^<>]*)?\/>/g, "")
    .replace(/(<w:rPr>(?:<w:rStyle\s[^<>]*>)?(?:<w:rFonts\s[^<>]*>)?)/, "$1<w:b/>");

/** With the look of the others there, and else with plain lines. The first row holds the columns' names. */
export function newTable(
  xml: string,
  flow: TextFlow,
  beside: Paragraph,
  rows: readonly (readonly string[])[],
): string {
  const model = modelFor(xml, flow, beside);
  // Rows may differ in length, and the short ones are filled up with empty cells. At least one row
  // with a cell is needed, as the width is divided by this number.
  const columns = Math.max(...rows.map(({ length }) => length));
  const width = Math.floor(textWidth(xml) / columns);
  const { look: words } = beside.pieces.find(({ tag }) => tag) ?? { look: "" };
  const run = words || "<w:rPr></w:rPr>";
  const plainCell = (isHead: boolean) =>
    `<w:tcPr></w:tcPr><w:p><w:pPr><w:spacing w:before="40" w:after="40"/></w:pPr><w:r>${isHead ? bold(run) : run}<w:t>x</w:t></w:r></w:p>`;
  const cellAt = (row: number, column: number) => {
    // The first row copies the model's first, and the others its second. A column beyond the
    // model's takes the last cell of that row, so three columns can serve for five.
    const cells = model?.rows[Math.min(row, 1)]?.cells;
    const like = cells?.[column] ?? cells?.at(-1);
    return like ? xml.slice(like.start, like.end) : plainCell(row === 0);
  };
  const written = rows.map((texts, row) => {
    const cells = Array.from({ length: columns }, (_, column) => {
      // The copied width and merges belong to the model's grid and would break the new one.
      const cell = cellLike(cellAt(row, column), texts[column] ?? "").replace(
        /<w:(?:tcW|gridSpan|vMerge|hMerge)\b[^<>]*\/>/g,
        "",
      );
      const own = `<w:tcW w:w="${width}" w:type="dxa"/>`;
      return `<w:tc>${/<w:tcPr>/.test(cell) ? cell.replace("<w:tcPr>", `<w:tcPr>${own}`) : `<w:tcPr>${own}</w:tcPr>${cell}`}</w:tc>`;
    });
    return `<w:tr>${cells.join("")}</w:tr>`;
  });
  // A floating table's position is dropped, so that the new table stands in the text where it was
  // put.
  const ownLook =
    model && look.exec(xml.slice(model.start, model.end))?.[0].replace(/<w:tblpPr\b[^<>]*\/>/, "");
  const tableLook = ownLook?.replace(/<w:tblW\b[^<>]*\/>/, WIDTH) ?? PLAIN;
  const grid = `<w:gridCol w:w="${width}"/>`.repeat(columns);
  return `<w:tbl>${tableLook}<w:tblGrid>${grid}</w:tblGrid>${written.join("")}</w:tbl>`;
}
