/*
 * Converts a workbook of one long and one short sheet to HTML, groups its rows, and compares the
 * page before and after.
 */
import { expect, test } from "vitest";
import { workbookOf } from "../testing/samples.ts";
import { convertLocalXlsxDocumentToHtml } from "./preview.ts";
import { withLazyRowGroups } from "./rowGroups.ts";

const rowsOf = (html: string) => html.match(/<tr.*?<\/tr>/g);

test("a long sheet is cut into groups between merged cells, and keeps every row", async () => {
  // The text ` rowspan="60"` in A2 must not count as a merge, or the first group would run far
  // past row 25.
  const bytes = await workbookOf(
    [
      '<dimension ref="A1:AW70"/><row r="2" ht="75"><c r="A2"><v> rowspan="60"</v></c></row><mergeCell ref="B19:C22"/><mergeCell ref="D22:D25"/>',
      '<row><c r="A1"><v>short</v></c></row>',
    ],
    { "xl/styles.xml": '<fonts><font><b/></font></fonts><cellXfs><xf fontId="0"/></cellXfs>' },
  );
  // The shared class is turned back into its inline style, so that the rows can be compared with
  // the ungrouped ones.
  const html = new TextDecoder().decode(await convertLocalXlsxDocumentToHtml({ bytes, name: "a.xlsx" }));
  const grouped = withLazyRowGroups(html);
  const [, style] = /\.c0\{(.*?)\}/.exec(grouped)!;
  expect(style).toContain("font-weight:700");
  expect(rowsOf(grouped.replaceAll('class="c0"', `style="${style}"`))).toEqual(rowsOf(html));
  // The chained merges reach row 25 and stretch the first group: 24 rows of 28px and one of 75
  // points, 100px, make 772px.
  expect(
    Array.from(
      grouped.matchAll(/class="row-group" style="[^"]* (\d+)px"><table[^>]*><colgroup>.*?scope="row">(\d+)/g),
      ([, height, row]) => `from ${row}: ${height}px`,
    ),
  ).toEqual(["from 1: 772px", "from 26: 560px", "from 46: 560px", "from 66: 140px"]);
  expect(grouped.endsWith(html.slice(html.indexOf('<section class="sheet sheet-1"')))).toBe(true);

  // Without its marker the same page comes back unchanged.
  const other = html.replace(" data-cvn-spreadsheet", "");
  expect(withLazyRowGroups(other)).toBe(other);
});
