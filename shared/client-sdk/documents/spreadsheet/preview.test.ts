/*
 * Runs whole workbooks, mostly built in memory from snippets of sheet XML, through the conversion
 * and checks the HTML that comes out. Most tests reduce the page to "reference text" pairs with
 * cellsOf, or fill its notices with noticed, which puts a text's key where the translation would
 * be. The later tests cover sizes and damage: what is cut, what stays visible behind it, and which
 * packages yield no page.
 */
import type { Translate } from "@corvane/localization";
import { expect, test } from "vitest";
import { escapeHtml } from "../../text/html.ts";
import { patchLastEntry, sampleWorkbook, workbookOf } from "../testing/samples.ts";
import { withWorkbookNotices } from "./notice.ts";
import { convertLocalXlsxDocumentToHtml } from "./preview.ts";
import { withLazyRowGroups } from "./rowGroups.ts";

/**
 * Passes on undefined when the conversion gives no page, so that a test can tell this from an
 * empty one.
 */
const preview = async (bytes: Uint8Array | Promise<Uint8Array>) => {
  const page = await convertLocalXlsxDocumentToHtml({ bytes: await bytes, name: "a.xlsx" });
  return page && new TextDecoder().decode(page);
};

/** With each text's key in its place. */
const noticed = (page = "") => withWorkbookNotices(page, ((key) => `<${key}>`) as Translate);

/**
 * Leaves out empty cells, as the pattern wants at least one character between the tags. The text
 * stays escaped, which is why expectations hold "&lt;" and "&amp;".
 */
const cellsOf = (html = "") =>
  Array.from(
    html.matchAll(/<td data-cvn-cell="(\w+)"[^>]*>([^<]+)</g),
    ([, cell, text]) => `${cell} ${text}`,
  );

test("a workbook of another program keeps its sheets, values, merges and theme colours", async () => {
  const html = await preview(sampleWorkbook());
  expect(Array.from(html!.matchAll(/<label[^>]*>([^<]*)/g), ([, name]) => name)).toEqual(["销售", "Notes"]);
  expect(cellsOf(html)).toEqual(
    expect.arrayContaining([
      "A3 华东",
      "D3 TRUE",
      "D4 FALSE",
      "A4 &lt;b&gt;North&lt;/b&gt;",
      "B5 7430",
      "C5 8095",
      "C1 Draft",
    ]),
  );
  // The merge A1:D1 leaves a single cell in its row, which spans four columns; B1 to D1 aren't
  // written.
  expect(html).toContain(
    '<tr class="sheet-row frozen-row"><th class="row-heading frozen-row" scope="row">1</th><td data-cvn-cell="A1" data-cvn-range="A1:D1" colspan="4" style="background:#4f81bd;color:#ffffff;font-weight:700;font-size:19px;text-align:center;vertical-align:middle;white-space:pre-wrap;border-bottom:2px solid #bfbfbf">第三季度销售</td></tr>',
  );
  expect(html).toContain('<col style="width:145px"><col style="width:112px">');
});

test("a workbook whose charts or pictures are missing says so", async () => {
  const sheet = '<row><c r="A1"><v>1</v></c></row>';
  const pages = await Promise.all(
    [undefined, "xl/charts/chart1.xml", "xl/media/image1.png"].map((name) =>
      preview(workbookOf([sheet], name ? { [name]: "x" } : {})),
    ),
  );
  // The translated text is escaped, so the key's angle brackets arrive as entities. The bare
  // brackets around them show that the text fills its whole element.
  const says = pages.map((page) => noticed(page).includes(">&lt;documentPreview.withoutDrawings&gt;<"));
  expect(says).toEqual([false, true, true]);
});

test("a workbook whose comments are missing says so", async () => {
  const sheet = '<row><c r="A1"><v>1</v></c></row>';
  const page = await preview(workbookOf([sheet], { "xl/comments1.xml": "x" }));
  expect(noticed(page)).toContain("documentPreview.withoutComments");
});

test("a sheet that has more than is shown says so at its end", async () => {
  const cell = (name: string) => `<row><c r="${name}"><v>1</v></c></row>`;
  // Cells that have a style but no value lie beyond the last shown row and column here. Nothing
  // readable is lost with them, so this sheet must not say that it was cut.
  const blanks = `<row><c r="A5001" s="1"/><c r="IW5001" s="1"></c></row>`;
  const page = await preview(workbookOf([...["A5000", "A5001", "IW1"].map(cell), blanks]));
  // Grouping the rows comes first, so this also shows that the marks outlast it and can still be
  // filled.
  const shown = noticed(withLazyRowGroups(page ?? ""));
  const sheets = Array.from(shown.matchAll(/<section.*?<\/section>/gs), ([sheet]) => sheet);
  expect(sheets.map((sheet) => sheet.endsWith("cutSheet&gt;</p></section>"))).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

test.each([
  [32, false],
  [33, true],
])("of a workbook with %i sheets, the tabs say whether there are more: %s", async (count, hasMore) => {
  // The tabs take 32 sheets; the 33rd is dropped and brings the notice.
  const page = await preview(workbookOf(Array<string>(count).fill('<row><c r="A1"><v>1</v></c></row>')));
  expect(noticed(page).includes("cutWorkbook&gt;</p></nav>")).toBe(hasMore);
});

test("a workbook opens with its first visible sheet, and hidden sheets and rows are told from the others", async () => {
  const rows = '<row r="1" hidden="1"><c r="A1"><v>1</v></c></row><row r="2"><c r="A2"><v>2</v></c></row>';
  const names = ["hidden", "visible", "visible"].map(
    (state, index) => `<sheet name="S${index}" state="${state}" r:id="r${index}"/>`,
  );
  // Replaces the workbook part, so that S0 is hidden and S1 is the first visible sheet, with its
  // row 1 hidden. S2 has nothing to tell.
  const page = await preview(workbookOf(["", rows, ""], { "xl/workbook.xml": names.join("") }));
  const all = (pattern: RegExp) => Array.from(noticed(page).matchAll(pattern), ([, found]) => found);
  expect(all(/id="sheet-choice-(\d)"[^>]* checked/g)).toEqual(["1"]);
  expect(all(/for="sheet-choice-(\d)" class="hidden-tab"/g)).toEqual(["0"]);
  expect(all(/<tr class="[^"]*hidden-row"><th[^>]*>(\d)/g)).toEqual(["1"]);
  // Both notices have a class that starts with "hidden", so one pattern finds the hidden sheet 0
  // and sheet 1 with its hidden row.
  expect(all(/sheet-(\d)" aria-label="S\d"><p class="hidden/g)).toEqual(["0", "1"]);
});

// The first case reads "b$1" as B1 and drops a value without a reference and one in IW, the 257th
// column. In the second, 1114112 is one past the last Unicode code point and becomes U+FFFD, while
// "&nbsp;", which XML doesn't define, stays as written. The third has no shared string 3 and ends
// at row 5000. In the last, a merge that reaches past the shown rows must not swallow A2.
test.each([
  ['<row><c r="A1" s="1"/><c r="b$1"><v>7</v></c><c><v>8</v></c><c r="IW1"><v>9</v></c></row>', ["B1 7"]],
  [
    '<x:row><x:c r="A2" t="inlineStr"><x:is><x:t>&#x1F600;&#1114112;&nbsp;</x:t></x:is></x:c></x:row>',
    ["A2 😀\uFFFD&amp;nbsp;"],
  ],
  ['<row><c r="A1" t="s"><v>3</v></c><c r="A5000"><v>1</v></c><c r="A5001"><v>2</v></c></row>', ["A5000 1"]],
  ['<row><c r="A2"><v>1</v></c></row><mergeCell ref="A1:A6000"/>', ["A2 1"]],
])("reads %s", async (xml, cells) => {
  expect(cellsOf(await preview(workbookOf([xml])))).toEqual(cells);
});

// Day 46154 is 12 May 2026, and 0.01 of a day is 864 seconds, thus 14:24. The format "[$-F800]"
// follows the reader's computer, so it gives the fixed order instead. A pattern that can't be
// parsed leaves the plain number.
test.each([
  ["0.0%", 0.125, "12.5%"],
  ["#,##0.00", -1234567.5, "-1,234,567.50"],
  ["#,##0", 999.5, "1,000"],
  ["$#,##0.00", 1234500.5, "$1,234,500.50"],
  ["[$€-407]#,##0.00", 1234.5, "€1,234.50"],
  ['_-* #,##0.00 [$€-407]_-;-* #,##0.00 [$€-407]_-;_-* "-"??_-', -7, "-7.00 €"],
  ["dd.mm.yyyy", 46154, "12.05.2026"],
  ["[$-407]d. mmmm yyyy", 46154, "12. Mai 2026"],
  ["[$-F800]dddd, mmmm dd, yyyy", 46154, "2026-05-12"],
  ["mm:ss", 0.01, "14:24"],
  ['0 "Stück"', 7, "7 Stück"],
  ["General", 0.1 + 0.2, "0.3"],
  ["General", 123456789012345, "123456789012345"],
  ["no [format", 5, "5"],
])("a number with the format %s is shown as spreadsheet programs do", async (code, value, shown) => {
  // Style 1 is the second xf, which points to the format under test. The code is escaped because
  // some have quotes, which would end the attribute.
  const styles = `<numFmts><numFmt numFmtId="164" formatCode="${escapeHtml(code)}"/></numFmts><cellXfs><xf/><xf numFmtId="164"/></cellXfs>`;
  const row = `<row><c r="A1" s="1"><v>${value}</v></c></row>`;
  const [cell] = cellsOf(await preview(workbookOf([row], { "xl/styles.xml": styles })));
  expect(cell).toBe(`A1 ${shown}`);
});

test("formulas that were stored without a result have theirs, also those of shared and far formulas", async () => {
  // A1 needs a cell far down the next sheet, which is read after this one. VAST is no known
  // function, so its cell shows the formula.
  const sum = '<row><c r="A1"><f>S1!B4000</f><v/></c><c r="B1"><f>VAST(1)</f></c></row>';
  // Only B2 has the formula's text; the others refer to it by si, with B1 moving along and $A$1
  // staying. B1 is 1 and each of the 3999 rows below adds 2, so B4000 is 1 + 3999 * 2 = 7999.
  const balance = Array.from({ length: 3999 }, (_, at) => {
    const formula = at === 0 ? '<f t="shared" ref="B2:B4000" si="0">B1+$A$1</f>' : '<f t="shared" si="0"/>';
    return `<row><c r="B${at + 2}">${formula}</c></row>`;
  });
  const rows = `<row><c r="A1"><v>2</v></c><c r="B1"><v>1</v></c></row>${balance.join("")}`;
  // Two cells that wait for each other have no result and must show their formulas, not hang.
  const circle = '<row><c r="A1"><f>B1</f></c><c r="B1"><f>A1</f></c></row>';
  const cells = cellsOf(await preview(workbookOf([sum, rows, circle])));
  expect(cells.slice(0, 6)).toEqual(["A1 7999", "B1 =VAST(1)", "A1 2", "B1 1", "B2 3", "B3 5"]);
  expect(cells.slice(-2)).toEqual(["A1 =B1", "B1 =A1"]);
});

test("a text has neither its reading aids nor its escapes", async () => {
  // The rPh run is the reading aid and is skipped. "_x000D_" stands for a carriage return, and
  // "_x005F_" for an underscore, so "_x005F_x" reads "_x".
  const string = "<si><r><t>東京</t></r><rPh><t>トウキョウ</t></rPh><r><t>_x000D_都_x005F_x</t></r></si>";
  const bytes = workbookOf(['<row><c r="A1" t="s"><v>0</v></c></row>'], { "xl/sharedStrings.xml": string });
  expect(cellsOf(await preview(bytes))).toEqual(["A1 東京\r都_x"]);
});

test("a tiny file that claims millions of cells or repeats a huge string is cut, and later sheets still show", async () => {
  // Written out, 500 cells of four million letters would be two billion.
  const repeated = Array.from(
    { length: 500 },
    (_, row) => `<row><c r="A${row + 1}" t="s"><v>0</v></c></row>`,
  ).join("");
  const sheets = [
    repeated,
    ...Array<string>(30).fill('<dimension ref="A1:XFD1048576"/>'),
    '<row><c r="A1"><v>last</v></c></row>',
  ];
  const html = await preview(
    workbookOf(sheets, { "xl/sharedStrings.xml": `<si><t>${"x".repeat(4_000_000)}</t></si>` }),
  );
  // One MiB above the limit for the page, since headings and closing tags are written even where
  // rows no longer fit.
  expect(html!.length).toBeLessThan(33 * 1024 * 1024);
  expect(html).toContain(">last</td>");

  const rowsOf = async (ref: string) =>
    (await preview(workbookOf([`<dimension ref="${ref}"/>`])))!.split('scope="row"').length - 1;
  // Without any cell, all rows are padding. 26 columns allow 384 such rows, so all 40 show; the
  // second range is cut to 256 columns, and 10,000 / 256 leaves 39.
  expect([await rowsOf("A1:Z40"), await rowsOf("A1:XFD1048576")]).toEqual([40, 39]);
});

test.each(["<row>", "<row ", '<row a="', "<c><v>", "<"])("megabytes of %s take linear time", async (junk) => {
  // An attribute name of a million letters and 300,000 cells that never close come before the
  // junk. If each were searched for its end through the whole rest, the test would run out of
  // time; no time is measured here.
  const xml = `<row><c r="A1"><v>1</v></c><c r="B1" ${"a".repeat(1e6)}/>${"<c>".repeat(3e5)}</row>${junk.repeat(1e6)}`;
  expect(cellsOf(await preview(workbookOf([xml])))).toEqual(["A1 1"]);
});

test("damaged, encrypted and oversized packages yield no document", async () => {
  // The undamaged package is converted last, which shows that the others fail for their damage and
  // that patching left these bytes alone.
  const valid = await workbookOf(["<row/>".repeat(100)]);
  const packages = [
    new Uint8Array(),
    valid.subarray(0, valid.length - 30),
    patchLastEntry(valid, 8, 1),
    patchLastEntry(valid, 10, 12),
    // It inflates to more than it declares.
    patchLastEntry(valid, 24, 5),
    await workbookOf([" ".repeat(16 * 1024 * 1024 + 1)]),
  ];
  expect(await Promise.all(packages.map(preview))).toEqual(packages.map(() => undefined));
  expect(await preview(valid)).toContain('data-cvn-cell="A1"');
});
