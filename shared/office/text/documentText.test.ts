/*
 * Checks that Word files, workbooks, slides and PDFs come out as the exact text that a reader
 * should get. Most tests build a tiny file in memory, from raw XML, with ExcelJS or as a PDF
 * string, hand its bytes to documentText and compare the whole result or the lines that matter.
 * Where the container adds nothing, readBlocks gets bare slide markup, pageText gets pieces of
 * text with made-up positions, and withLikelySigns gets plain strings. The tests share no state
 * beyond the three helpers for Word markup. As the expectations are literal, a change of wording,
 * blanks or order in the output shows up here.
 */
import { withLikelySigns } from "@corvane/client-sdk/documents/symbolFonts.ts";
import {
  presentationOf,
  samplePdf,
  workbookOf,
  zipOf,
} from "@corvane/client-sdk/documents/testing/samples.ts";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { readBlocks } from "./blocks.ts";
import { documentComments, documentText } from "./documentText.ts";
import { pageText } from "./pageLines.ts";

/**
 * Wraps the body in the main part of a .docx. The other parts are spread in last, so one that is
 * also named word/document.xml would replace the body.
 */
const word = async (body: string, parts: Readonly<Record<string, string>> = {}) =>
  documentText(await zipOf({ "word/document.xml": `<w:body>${body}</w:body>`, ...parts }), ".docx");
/**
 * Text and properties go into the markup unescaped, so a caller has to write entities for signs
 * such as & and < itself.
 */
const paragraph = (text: string, properties = "") =>
  `<w:p><w:pPr>${properties}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
/**
 * An empty cell still gets an empty paragraph. readBlocks leaves that paragraph out but keeps the
 * cell, and so the place of its column.
 */
const cell = (content: string, properties = "") =>
  `<w:tc><w:tcPr>${properties}</w:tcPr>${content || "<w:p/>"}</w:tc>`;

test("a Word table keeps its columns, whatever is empty or merged", async () => {
  // The last row has two cells for three columns. Its first one spans two, so tableBlocks adds an
  // empty text after it and "70 EUR" lands in the third column. The pipe within "Total | all" must
  // come out escaped, or it would open a further column.
  const rows = [
    [cell(paragraph("Customer")), cell(paragraph("2025")), cell(paragraph("2026"))],
    [cell(paragraph("Acme")), cell(""), cell(paragraph("70"))],
    [cell(paragraph("Total | all"), '<w:gridSpan w:val="2"/>'), cell(paragraph("70") + paragraph("EUR"))],
  ];
  const table = `<w:tbl>${rows.map((cells) => `<w:tr>${cells.join("")}</w:tr>`).join("")}</w:tbl>`;
  expect(await word(table)).toBe(
    "| Customer | 2025 | 2026 |\n| --- | --- | --- |\n| Acme |  | 70 |\n| Total \\| all |  | 70 EUR |",
  );
  // The blanks before b() must survive, although readBlocks trims the text of a paragraph: it
  // hands them over apart, as `indent`.
  expect(await word(paragraph("if (a)") + paragraph("  b()"))).toBe("if (a)\n\n  b()");
  // A letter within a frame is no table.
  expect(await word(`<w:tbl><w:tr>${cell(paragraph("Dear Ann,") + paragraph("yes."))}</w:tr></w:tbl>`)).toBe(
    "Dear Ann,\n\nyes.",
  );
  // A table within a cell can't be written into a row of another one. holdsTable recognises it by
  // its first two lines, and the blocks of the outer row then follow each other as they are.
  const invoice = `<w:tbl><w:tr>${cell(paragraph("Invoice"))}${cell(table)}</w:tr></w:tbl>`;
  expect(await word(invoice)).toBe(`Invoice\n\n${await word(table)}`);
});

test("raised digits don't become part of the number before them", async () => {
  const raised = '<w:rPr><w:vertAlign w:val="superscript"/><w:sz w:val="19"/></w:rPr>';
  const run = (text: string, look = "") => `<w:r>${look}<w:t>${text}</w:t></w:r>`;
  // The paragraph's own properties are raised as well. They concern its mark and not its runs, so
  // "45" has to stay as it is. Without the raised sign the amount would read 451 million.
  const note = `<w:p><w:pPr>${raised}</w:pPr>${run("45")}${run("1", raised)}${run(" million, 3")}${run("rd", raised)}</w:p>`;
  expect(await word(note)).toBe("45¹ million, 3rd");
  // Slides say it with an attribute of the run's properties instead of an element of its own.
  const slide = '<a:p><a:r><a:t>10</a:t></a:r><a:r><a:rPr baseline="30000"/><a:t>6</a:t></a:r></a:p>';
  expect(readBlocks(slide)).toEqual(["10⁶"]);
  // Here y grows downwards. Each piece is 10 wide, so pieces at 0, 10 and 20 touch, and only size
  // and height can tell the raised digit: 7 against 12, and 5 units higher.
  const placed = (text: string, x: number, y: number, size: number) => ({ text, x, y, size, width: 10 });
  const page = [placed("45", 0, 85, 12), placed("1", 10, 80, 7), placed(" million", 20, 85, 12)];
  expect(pageText(page)).toBe("45¹ million");
  // As browsers print them.
  expect(pageText([placed("10", 0, 85, 12), placed("6", 10, 81, 10)])).toBe("10⁶");
  // Being smaller and higher isn't enough: "12 of 40" beside a large 7 is a text of its own, and a
  // blank must part the two.
  expect(pageText([placed("7", 0, 85, 30), placed("12 of 40", 10, 78, 9)])).toBe("7 12 of 40");
});

test("what is struck out, and the signs of equations, are there", async () => {
  const run = (text: string, look = "") =>
    `<w:r><w:rPr>${look}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
  // An element without a value switches the look on, and the value 0 switches it off again.
  const [struck, kept] = ["<w:strike/>", '<w:strike w:val="0"/>'];
  // Two struck runs follow each other. They become "~~90~~ ~~€~~" at first, and when the paragraph
  // ends, the inner marks around the blank are dropped, which gives "~~90 €~~". The strike in the
  // paragraph's properties is that of its mark, and must not reach "Fee ".
  const price = `<w:p><w:pPr><w:rPr>${struck}</w:rPr></w:pPr>${run("Fee ")}${run("90", struck)}${run(" €", struck)}${run(" 80 €", kept)}</w:p>`;
  const math = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`;
  // A fraction has to become one line of text. Brackets around numerator and denominator keep
  // a(b+c) over 2 from being read as a(b+c/2) or the like.
  const equation = `<w:p><m:f><m:num>${math("a")}<m:d><m:e>${math("b+c")}</m:e></m:d></m:num><m:den>${math("2")}</m:den></m:f></w:p>`;
  expect(await word(price + equation)).toBe("Fee ~~90 €~~ 80 €\n\n(a(b+c))/(2)");
  const slide =
    '<a:p><a:r><a:rPr strike="sngStrike"/><a:t>9</a:t></a:r><a:r><a:rPr strike="noStrike"/><a:t> 8</a:t></a:r></a:p>';
  // The attribute has a value in both runs, so its mere presence proves nothing: "noStrike" must
  // leave the 8 unmarked.
  expect(readBlocks(slide)).toEqual(["~~9~~ 8"]);
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Guests");
  sheet.addRows([
    ["Ann", 2],
    ["Bob", 3],
  ]);
  // Only A1 gets the font, so the expected text also shows that the mark doesn't spread to B1 or
  // to the row below.
  sheet.getCell("A1").font = { strike: true };
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  expect(await documentText(bytes, ".xlsx")).toContain("A1: ~~Ann~~ | B1: 2\nA2: Bob");
});

test("signs from symbol fonts and the words of diagrams are there, and reading aids aren't", async () => {
  const symbol = (font: string, char: string) => `<w:sym w:font="${font}" w:char="${char}"/>`;
  const run = (content: string) => `<w:r>${content}</w:r>`;
  // The last sign becomes a "<". readBlocks ends a text at the next "<" and decodes entities only
  // afterwards, so a bare one put into the markup would cut the text off there.
  const size = [
    run(`<w:t>25 </w:t>${symbol("Symbol", "F0B1")}<w:t> 2 </w:t>${symbol("Symbol", "F06D")}<w:t>m</w:t>`),
    run('<w:rPr><w:rFonts w:ascii="Wingdings" w:hAnsi="Wingdings"/></w:rPr><w:t> \uF0E0 </w:t>'),
    run(`${symbol("MS Gothic", "2612")}${symbol("Symbol", "F03C")}`),
  ].join("");
  // The default says no, but `checked` without a value says yes and counts for more, hence the
  // ticked box.
  const box =
    '<w:fldChar><w:ffData><w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox></w:ffData></w:fldChar>';
  // The result counts from 0, so 1 picks the second entry, "Yes".
  const list =
    '<w:ddList><w:result w:val="1"/><w:listEntry w:val="No"/><w:listEntry w:val="Yes"/></w:ddList>';
  // The small reading above the word stands in `rt`, which readBlocks skips up to its end tag.
  // Otherwise the word would be there twice, once by its sound.
  const name = run(
    "<w:ruby><w:rt><w:r><w:t>とうきょう</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>東京</w:t></w:r></w:rubyBase></w:ruby>",
  );
  const diagram = "<dgm:pt><dgm:t><a:p><a:r><a:t>Order</a:t></a:r></a:p></dgm:t></dgm:pt>";
  // Only the diagram's data is related here and no drawing of it, so this is the fallback of
  // diagramBlocks. The target is relative to the folder of the document, word/.
  const parts = {
    "word/_rels/document.xml.rels":
      '<Relationship Id="r1" Type="x/diagramData" Target="diagrams/data1.xml"/>',
    "word/diagrams/data1.xml": diagram,
  };
  expect(await word(`<w:p>${size}</w:p><w:p>${name}${run(box)}${run(list)}</w:p>`, parts)).toBe(
    "25 ± 2 μm → ☒<\n\n東京☑Yes\n\nOrder",
  );
  // The letter à has the code E0, the same sign that stands as F0E0 in the run above. With
  // Wingdings it is an arrow; the à in the next run has no such font and must stay a letter.
  const arrow = '<a:r><a:rPr><a:sym typeface="Wingdings" charset="2"/></a:rPr><a:t>à</a:t></a:r>';
  expect(readBlocks(`<a:p><a:r><a:t>5 </a:t></a:r>${arrow}<a:r><a:t> 7 à 9</a:t></a:r></a:p>`)).toEqual([
    "5 → 7 à 9",
  ]);
});

// Without a font the surroundings have to decide. F0E0 becomes an arrow between 5 and 7 but stays
// untouched before a mail address, where an arrow would be wrong. In that same text the bullet at
// the start of a line is still replaced.
test.each([
  ["25 \uF0B1 2 \uF06Dm", "25 ± 2 μm"],
  ["5 \uF0E0 7\n  \uF0B7 one\n\uF06C two", "5 → 7\n  • one\n● two"],
  ["\uF061\uF020\uF03D 5", "α\uF020= 5"],
  ["\uF0E0 ann@example.com \uF09B ann\n\uF0B7 French", "\uF0E0 ann@example.com \uF09B ann\n• French"],
])("%j, of which no font is known, reads %j", (text, read) => expect(withLikelySigns(text)).toBe(read));

test("clauses have their numbers, and what readers see beside the text is there", async () => {
  // Levels count from 0, but the places in their text from 1: "%1.%2" on level 1 holds the numbers
  // of levels 0 and 1.
  const level = (at: number, format: string, text: string) =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
  // The tab within `tabs` describes a tab stop. It is no sign of the text, and without the
  // isInTabs check of readBlocks it would add a tab to the clause.
  const clause = (text: string, at: number) =>
    paragraph(
      text,
      `<w:tabs><w:tab/></w:tabs><w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="5"/></w:numPr>`,
    );
  // The two headings have no number of their own: list 5 comes to them through their style, at
  // level 0. Level 0 counts in Chinese, yet `isLgl` on level 1 asks for plain digits, so the
  // clause below 第一条 is 1.1 and not 一.1. The replacement puts that element before `lvlText`, where
  // `$&` repeats what was found.
  const text = await word(
    [
      paragraph("付款", '<w:pStyle w:val="a"/>'),
      clause("Price", 1),
      clause("Fee", 2),
      clause("Tax", 3),
      paragraph("违约", '<w:pStyle w:val="a"/>'),
      clause("Late", 1),
      "<w:p><w:r><w:rPr><w:vanish/></w:rPr><w:t>hidden</w:t></w:r><w:moveFrom><w:r><w:t>moved</w:t></w:r></w:moveFrom>",
      '<w:r><w:sym w:font="Wingdings" w:char="F0FE"/><w:t> Yes</w:t><w:footnoteReference w:id="2"/></w:r></w:p>',
    ].join(""),
    {
      "word/styles.xml": `<w:style w:styleId="a"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="5"/></w:numPr></w:pPr></w:style>`,
      "word/numbering.xml": `<w:abstractNum w:abstractNumId="1">${level(0, "chineseCounting", "第%1条")}${level(1, "decimal", "%1.%2").replace("<w:lvlText", "<w:isLgl/>$&")}${level(2, "lowerLetter", "(%3)")}${level(3, "decimalEnclosedCircle", "%4")}</w:abstractNum><w:num w:numId="5"><w:abstractNumId w:val="1"/></w:num>`,
      "word/footnotes.xml": `<w:footnote w:id="2">${paragraph("Since May")}</w:footnote>`,
      "word/comments.xml": `<w:comment w:id="0" w:author="Li">${paragraph("Check this")}</w:comment>`,
      "word/_rels/document.xml.rels": '<Relationship Id="r1" Type="x/header" Target="header1.xml"/>',
      "word/header1.xml": paragraph("Contract 7"),
    },
  );
  // The second heading starts the levels below it anew, hence 2.1 after 1.1. The header comes
  // first and the notes after the body. Hidden text is nowhere, while moved text is missing from
  // the body but named among the tracked changes.
  expect(text.split("\n\n")).toEqual([
    "Contract 7",
    "# 第一条 付款",
    "   1.1 Price",
    "      (a) Fee",
    "         ① Tax",
    "# 第二条 违约",
    "   2.1 Late",
    "☑ Yes[^footnote-2]",
    "[^footnote-2]: Since May",
    "[^comment-0]: Li: Check this",
    "Tracked changes, which the text above has as accepted:",
    "[moved away: moved]☑ Yes[^footnote-2]",
  ]);
});

test("a Word file of Office 365 is read whole, whatever names its parts have", async () => {
  const related = (type: string, name: string) =>
    `<Relationship Id="${type}" Type="x/${type}" Target="${name}"/>`;
  // None of the usual names, such as word/document.xml or word/styles.xml, is in this file. The
  // main part is found through _rels/.rels, and styles and comments through the relationships of
  // that part, whose own file is named after it.
  const bytes = await zipOf({
    "_rels/.rels": related("officeDocument", "/word/document2.xml"),
    "word/document2.xml": paragraph("Rent", '<w:pStyle w:val="a"/>') + paragraph("4250 EUR"),
    "word/_rels/document2.xml.rels": related("styles", "styles2.xml") + related("comments", "comments2.xml"),
    "word/styles2.xml": '<w:style w:styleId="a"><w:name w:val="heading 1"/></w:style>',
    "word/comments2.xml": `<w:comment w:id="0" w:author="Li">${paragraph("Check this")}</w:comment>`,
  });
  expect(await documentText(bytes, ".docx")).toBe("# Rent\n\n4250 EUR\n\n[^comment-0]: Li: Check this");
  // Asked for alone, comments come without the mark that ties them to the text, and without
  // waiting for a promise.
  expect(documentComments(bytes, ".docx")).toEqual(["Li: Check this"]);
});

test("lists that begin with another number count from there", async () => {
  const level = (at: number, text: string) =>
    `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="${text}"/></w:lvl>`;
  // Each such list uses the same abstract numbering, and only overrides the start of one level.
  const list = (id: number, at: number, start: number) =>
    `<w:num w:numId="${id}"><w:abstractNumId w:val="1"/><w:lvlOverride w:ilvl="${at}"><w:startOverride w:val="${start}"/></w:lvlOverride></w:num>`;
  const clause = (id: number, at: number) =>
    paragraph("x", `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${id}"/></w:numPr>`);
  // Abstract numbering 1 has no levels, just a link to the style "Clauses". The levels are in
  // number 2, which claims that style, so the link must be followed for a number to appear at all.
  const numbering = `<w:abstractNum w:abstractNumId="1"><w:numStyleLink w:val="Clauses"/></w:abstractNum><w:abstractNum w:abstractNumId="2"><w:styleLink w:val="Clauses"/>${level(0, "%1.")}${level(1, "%1.%2")}</w:abstractNum>`;
  // Lists of one abstract numbering share their counters. List 5 gives 1, list 6 starts at 7 and
  // goes on to 8, list 7 starts its second level at 3 below that 8, and list 5 then goes on with 9
  // instead of 2.
  const body = [clause(5, 0), clause(6, 0), clause(6, 0), clause(7, 1), clause(7, 1), clause(5, 0)].join("");
  const lists = '<w:num w:numId="5"><w:abstractNumId w:val="1"/></w:num>' + list(6, 0, 7) + list(7, 1, 3);
  const text = await word(body, { "word/numbering.xml": numbering + lists });
  expect(text.match(/[\d.]+/g)).toEqual(["1.", "7.", "8.", "8.3", "8.4", "9."]);
  // How it was before a tracked change counts for nothing.
  const change = '<w:pPrChange><w:pPr><w:numPr><w:numId w:val="6"/></w:numPr></w:pPr></w:pPrChange>';
  // The former properties name list 6, which starts at 7. They stand after the current ones, so if
  // they were read, their list would replace list 5 and the numbers would begin with 7 instead of
  // 1.
  const changed = clause(5, 0).replace("</w:pPr>", `${change}$&`) + clause(5, 0);
  expect((await word(changed, { "word/numbering.xml": numbering + lists })).match(/\d/g)).toEqual(["1", "2"]);
});

test("a workbook reads as it is shown, with its formulas", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Sales");
  // 0.1349 is shown as 13%, so the exact value has to follow in brackets. The sum 0.1 + 0.2 is
  // slightly more than 0.3 in floating point and must still read 0.3.
  sheet.addRow([new Date("2026-01-01"), 0.1349, 1234.5, "00042", 0.1 + 0.2]);
  // C2 brings its result along, but D2 has none stored, so 2470 must be worked out from the 2469
  // in C2.
  sheet.addRow([
    new Date("2026-01-01T09:30:00Z"),
    42,
    { formula: "C1*2", result: 2469 },
    { formula: "C2+1" },
  ]);
  // A1 has a format in which day and month are easily confused. The expected date is 2026-01-01
  // whatever the format's order.
  const formats = { A1: "m/d/yy", A2: "yyyy-mm-dd h:mm", B1: "0%", B2: "00000", C1: '"¥"#,##0.00' };
  for (const [address, numFmt] of Object.entries(formats)) sheet.getCell(address).numFmt = numFmt;
  // The note makes row 3 exist although it has no value, which is why the row added below becomes
  // row 4.
  sheet.getCell("A3").note = "Ask Ann";
  sheet.getColumn(6).hidden = true;
  sheet.addRow(["old"]).hidden = true;
  workbook.addWorksheet("Notes", { state: "hidden" });
  const text = await documentText(new Uint8Array(await workbook.xlsx.writeBuffer()), ".xlsx");
  // A hidden column is named even if it is empty, as F is here. Hidden rows and sheets are marked
  // and not left out. The last, empty entry comes from the line break at the end of the text.
  expect(text.split("\n")).toEqual([
    "## Sheet: Sales",
    "(Hidden columns: F)",
    "A1: 2026-01-01 | B1: 13% (0.1349) | C1: ¥1,234.50 | D1: 00042 | E1: 0.3",
    "A2: 2026-01-01 09:30 | B2: 00042 | C2: 2469 (=C1*2) | D2: 2470 (=C2+1)",
    "A4: old (hidden row)",
    "Comment on A3: Ask Ann",
    "## Sheet: Notes (hidden)",
    "",
  ]);
});

test("what is merged over several rows of a Word table stands in each of them", async () => {
  // A merge begins with "restart"; a cell without a value or with "continue" goes on with it. For
  // July, the cell above already ends in the mark, which shortMerged takes off first, so that it
  // doesn't stand there twice. The empty amount isn't merged and stays empty.
  const rows = [
    [cell(paragraph("Customer")), cell(paragraph("Month")), cell(paragraph("EUR"))],
    [cell(paragraph("Miller"), '<w:vMerge w:val="restart"/>'), cell(paragraph("May")), cell(paragraph("5"))],
    [cell("", "<w:vMerge/>"), cell(paragraph("June")), cell(paragraph("7"))],
    [cell("", '<w:vMerge w:val="continue"/>'), cell(paragraph("July")), cell("")],
  ];
  const table = `<w:tbl>${rows.map((cells) => `<w:tr>${cells.join("")}</w:tr>`).join("")}</w:tbl>`;
  expect((await word(table)).split("\n").slice(2)).toEqual([
    "| Miller | May | 5 |",
    "| Miller (merged, as above) | June | 7 |",
    "| Miller (merged, as above) | July |  |",
  ]);
});

test("what is merged over several rows of a sheet is read, and found, in each of them", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Orders");
  sheet.addRows([["Orders"], [], ["Miller\nLtd", "May", 5], ["", "June", 7], ["Smith", "May", 9]]);
  // The title covers rows 1 and 2, and row 2 holds nothing else, so it gets no line. Row 4 has
  // cells of its own beside the merged name and therefore repeats it, with a blank where the name
  // had its line break.
  sheet.mergeCells("A1:C2");
  sheet.mergeCells("A3:A4");
  const text = await documentText(new Uint8Array(await workbook.xlsx.writeBuffer()), ".xlsx");
  expect(text.split("\n").slice(1)).toEqual([
    "A1: Orders",
    "A3: Miller\\nLtd | B3: May | C3: 5",
    "A4: Miller Ltd (merged, as above) | B4: June | C4: 7",
    "A5: Smith | B5: May | C5: 9",
    "",
  ]);
});

test("a sheet's text boxes are read with it", async () => {
  // The way from the sheet to its text box goes through the sheet's own relationships, with a
  // target relative to xl/worksheets/.
  const parts = {
    "xl/worksheets/_rels/sheet0.xml.rels":
      '<Relationship Id="r1" Type="x/drawing" Target="../drawings/drawing1.xml"/>',
    "xl/drawings/drawing1.xml": "<xdr:txBody><a:p><a:r><a:t>Without VAT</a:t></a:r></a:p></xdr:txBody>",
  };
  const bytes = await workbookOf(['<row r="1"><c r="A1"><v>5</v></c></row>'], parts);
  expect(await documentText(bytes, ".xlsx")).toBe("## Sheet: S0\nA1: 5\nText over the cells: Without VAT\n");
});

test("slides come as they are shown, with their tables and notes", async () => {
  const row = (...texts: string[]) =>
    `<a:tr>${texts.map((text) => `<a:tc><a:txBody><a:p><a:r><a:t>${text}</a:t></a:r></a:p></a:txBody></a:tc>`).join("")}</a:tr>`;
  // The table has a single row. Since it isn't nested and has more than one cell, tableBlocks
  // still writes it as a table, with that row as the header and the empty cell in its place.
  const slide = `<p:sld show="0"><a:p><a:t>Plan</a:t></a:p><a:tbl>${row("Acme", "", "70")}</a:tbl></p:sld>`;
  expect(await documentText(await presentationOf(slide), ".pptx")).toBe(
    "## Slide 1 (hidden)\n\nPlan\n\n| Acme |  | 70 |\n| --- | --- | --- |",
  );
});

test("whoever is asked what reviewers say and have changed reads it, in each format", async () => {
  const by = (name: string) => `w:author="${name}"`;
  const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
  const deleted = (text: string) => `<w:del ${by("Bob")}><w:r><w:delText>${text}</w:delText></w:r></w:del>`;
  // Two deletions by Bob follow each other and must be told as one, "30". The added paragraph mark
  // has no words and gets no entry. The square brackets in the other author's name turn round,
  // since square ones enclose the entry itself.
  const clause = `<w:p><w:pPr><w:rPr><w:ins ${by("Bob")}/></w:rPr></w:pPr>${run("Within ")}${deleted("3")}${deleted("0")}<w:ins ${by("Doe, Ann [Law]")}>${run("90")}</w:ins>${run(" days")}</w:p>`;
  // An empty deletion is no change, so "Signed" isn't repeated among them. The last text closes
  // and reopens its element around a line break, which comes out as a single blank.
  const others = `<w:p>${run("Signed")}${deleted("")}</w:p><w:p>${run("Bye")}${deleted("Fee:</w:delText><w:br/><w:delText> 5: ")}</w:p>`;
  expect((await word(clause + others)).split("\n\n")).toEqual([
    "Within 90 days",
    "Signed",
    "Bye",
    "Tracked changes, which the text above has as accepted:",
    "Within [deleted by Bob: 30][added by Doe, Ann (Law): 90] days",
    "Bye[deleted by Bob: Fee: 5: ]",
  ]);

  const said = (text: string) => `<p188:txBody><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p188:txBody>`;
  // The reply is put before the comment's own words in the markup below, but has to be read after
  // them.
  const reply = `<p188:replyLst><p188:reply authorId="{B}">${said("Done")}</p188:reply></p188:replyLst>`;
  // Two formats of comments meet here, each with its own list of authors. Author {A} is in neither
  // list, so "Why?" has to come without a name instead of getting lost.
  const slide = await presentationOf("<p:sld><a:p><a:t>June</a:t></a:p></p:sld>", {
    "ppt/slides/_rels/slide1.xml.rels":
      '<Relationship Type="x/comments" Target="../comments/a.xml"/><Relationship Type="x/comments" Target="../comments/b.xml"/>',
    "ppt/commentAuthors.xml": '<p:cmAuthor id="0" name="Ann"/>',
    "ppt/authors.xml": '<p188:author id="{B}" name="Bob"/>',
    "ppt/comments/a.xml": '<p:cm authorId="0"><p:text>Not &lt; May</p:text></p:cm>',
    "ppt/comments/b.xml": `<p188:cm authorId="{A}">${reply}${said("Why?")}</p188:cm>`,
  });
  expect((await documentText(slide, ".pptx")).split("\n\n").slice(1)).toEqual([
    "June",
    "Comment: Ann: Not < May",
    "Comment: Why?",
    "Comment: Bob: Done",
  ]);
  expect(documentComments(slide, ".pptx")).toEqual(["Ann: Not < May", "Why?", "Bob: Done"]);

  const remark = (type: string, place: string, entries: string) =>
    `<</Type/Annot/Subtype/${type}/Rect[${place}]/T(Ann)${entries}>>`;
  // The struck area runs from 20 to 69, which is "Payment" alone, so just that word is quoted. The
  // other remarks mark no words and quote the line beside them. The last one has the flag for
  // hidden and must not appear.
  const remarks = [
    remark("StrikeOut", "20 96 69 112", "/QuadPoints[20 112 69 112 20 96 69 96]"),
    remark("Text", "150 100 170 120", "/Contents(Ask Bob)"),
    remark("Line", "150 100 170 120", "/L[150 100 170 120]/Contents(Move up)"),
    remark("Text", "150 100 170 120", "/F 2/Contents(Hidden)"),
  ];
  const pdf = samplePdf("Payment in May").replace("/MediaBox", `/Annots[${remarks.join("")}]/MediaBox`);
  expect((await documentText(Buffer.from(pdf), ".pdf")).trim().split("\n")).toEqual([
    "## Page 1",
    "Payment in May",
    "Strikeout by Ann on “Payment”",
    "Comment by Ann beside “Payment in May”: Ask Bob",
    "Comment by Ann beside “Payment in May”: Move up",
  ]);
});

test("whoever can't point at a link reads what it opens, in each format", async () => {
  const link = (id: string, address: string) =>
    `<Relationship Id="${id}" Type="x/hyperlink" Target="${address}" TargetMode="External"/>`;
  // The address of r7 has an entity in it, which must be decoded to a plain & in the text. That of
  // r8 is also the linked text itself in the body below, so telling it again would add nothing.
  const rels = link("r7", "https://a.de/?b=1&amp;c=2") + link("r8", "https://a.de/");
  const linked = (id: string, text: string) =>
    `<w:hyperlink r:id="${id}"><w:r><w:t>${text}</w:t></w:r></w:hyperlink>`;
  const body = `<w:p>${linked("r7", "Register")} or ${linked("r8", "https://a.de/")}</w:p>`;
  expect(await word(body, { "word/_rels/document.xml.rels": rels })).toMatch(
    /\n\nLink at “Register”: https:\/\/a.de\/\?b=1&c=2$/,
  );
  // The link covers the first run only, so "now" must not become part of its name.
  const run =
    '<a:r><a:rPr><a:hlinkClick r:id="r8"/></a:rPr><a:t>Register</a:t></a:r><a:r><a:t>now</a:t></a:r>';
  const slide = await presentationOf(`<a:p>${run}</a:p>`, { "ppt/slides/_rels/slide1.xml.rels": rels });
  expect(await documentText(slide, ".pptx")).toMatch(/\n\nLink at “Register”: https:\/\/a.de\/$/);
  const workbook = new ExcelJS.Workbook();
  const contacts = workbook.addWorksheet("A");
  contacts.getCell("B2").value = { text: "Register", hyperlink: "https://a.de/" };
  // The cell already shows the address that its link would write to, so only B2 gets a line for
  // its link.
  contacts.getCell("B3").value = { text: "ann@a.de", hyperlink: "mailto:ann@a.de" };
  const sheet = new Uint8Array(await workbook.xlsx.writeBuffer());
  expect(await documentText(sheet, ".xlsx")).toMatch(/B3: ann@a.de\nLink at B2: https:\/\/a.de\/\n$/);
  const place = (left: number, right: number, address: string) =>
    `<</Type/Annot/Subtype/Link/Rect[${left} 96 ${right} 112]/A<</S/URI/URI(${address})>>>>`;
  // The two areas meet at 67, between the words, so each link has to get its own word and not the
  // whole line.
  const places = place(20, 67, "https://a.de/") + place(67, 150, "https://b.de/");
  // The links are put in wherever the PDF has a MediaBox, and yet each address is expected once.
  const pdf = samplePdf("Register Leave", 2).replaceAll("/MediaBox", `/Annots[${places}]/MediaBox`);
  expect((await documentText(Buffer.from(pdf), ".pdf")).match(/^Link.*/gm)).toEqual([
    "Link at “Register”: https://a.de/",
    "Link at “Leave”: https://b.de/",
  ]);
});

test("a page's table keeps its columns, and text in columns its order", () => {
  const piece = (text: string, x: number, y: number) => ({ text, x, y, size: 10, width: text.length * 5 });
  const table = [
    [piece("Customer", 0, 10), piece("2025", 100, 10), piece("2026", 150, 10)],
    // The first cell has two lines, which come before the rest of its row.
    [piece("Acme", 0, 24), piece("Holding", 0, 36), piece("70", 150, 24)],
  ];
  // At 5 units a sign, x = 100 is the 20th place of a line and x = 150 the 30th. "Customer"
  // therefore gets 12 blanks behind it and "Acme" 26, which shows that the column of 2025 is empty
  // there.
  expect(pageText(table.flat()).split("\n")).toEqual([
    "Customer            2025      2026",
    "Acme                          70",
    "Holding",
  ]);
  // Browsers let marks that follow each other share their room.
  const marks = [
    piece("《甲》", 0, 10),
    piece("、", 25, 10),
    piece("《乙》", 30, 10),
    piece("（一）", 50, 10),
  ];
  // With 10 units a sign the first piece reaches to 30, while the next one begins at 25. Such an
  // overlap must bring neither a blank nor a new line.
  expect(pageText(marks.map((each) => ({ ...each, width: each.text.length * 10 })))).toBe(
    "《甲》、《乙》（一）",
  );
  const column = (x: number) => Array.from({ length: 12 }, (_, at) => piece(`line ${at}`, x, 12 * at));
  const lines = pageText([...column(0), ...column(200)]).split("\n");
  // Both columns have the same words, so the first one's texts twice are what is expected: the
  // left column down to its end, then the right one, and not line by line across both.
  expect(lines).toEqual([...column(0), ...column(0)].map(({ text }) => text));
});

test("each line of a page's table is in its own row, wherever the file has it", () => {
  const piece = (text: string, x: number, y: number) => ({ text, x, y, size: 10, width: text.length * 5 });
  const head = [piece("Date", 0, 10), piece("Payee", 60, 10), piece("Amount", 150, 10)];
  const rowAt = (day: string, amount: string, y: number) => [piece(day, 0, y), piece(amount, 150, y)];
  const ann = piece("Ann Lee", 60, 70);
  // A payee of several lines is centred on its row: 34 and 46 around 40, and 88, 100 and 112
  // around 100. The line at 88 thus lies above the row that it belongs to, 12 away from it and 18
  // from the row at 70.
  const [acme, bolt] = [
    [piece("Acme Machine", 60, 34), piece("Tools", 60, 46)],
    [piece("Bolt and", 60, 88), piece("Sons", 60, 100), piece("Ltd", 60, 112)],
  ];
  const [first, second, third] = [
    rowAt("1 May", "100", 40),
    rowAt("2 May", "200", 70),
    rowAt("3 May", "300", 100),
  ];
  const read =
    "Date | Payee | Amount\n1 May | Acme Machine Tools | 100\n2 May | Ann Lee | 200\n3 May | Bolt and Sons Ltd | 300";
  // Some programs write row by row, others what needs several lines behind all else.
  expect(pageText([head, first, acme, second, ann, third, bolt].flat())).toBe(read);
  // The same pieces in another order must give the same text, so rows have to come from the
  // positions and not from the order in the file.
  expect(pageText([head, first, second, ann, third, acme, bolt].flat())).toBe(read);
});

test("what stands above, below or beside a page's columns is neither lost nor taken apart", () => {
  const piece = (text: string, x: number, y: number) => ({ text, x, y, size: 10, width: text.length * 5 });
  const row = (name: string, y: number) => [piece(name, 0, y), piece("Acme", 60, y), piece("100", 150, y)];
  // Browsers write it behind the page's text.
  const head = [piece("Ann Lee", 0, 10), piece("12 May", 100, 10), piece("Page 1", 200, 10)];
  // Blanks and pipes shrink to one blank, so these checks are about lines and their order, not
  // about how columns are written.
  const read = (...texts: Parameters<typeof pageText>[0][]) =>
    pageText(texts.flat())
      .replace(/[ |]+/g, " ")
      .split("\n")
      .map((line) => line.trim());
  // At 41 signs it is 205 wide and runs across the columns at 60 and 150. It must stay whole
  // instead of being cut at them.
  const said = "Planned and built the machines of a plant";
  expect(
    read(
      row("2010", 60),
      [piece(said, 0, 74), piece(said, 0, 86)],
      row("2020", 130),
      [piece(said, 0, 144)],
      head,
    ),
  ).toEqual(["2010 Acme 100", said, said, "2020 Acme 100", said, "Ann Lee 12 May Page 1"]);
  // "Planned with" ends at 60 and "all the" begins at 62, almost where the second column does. The
  // small gap makes it one sentence, which goes on in the line below.
  const inParts = [piece("Planned with", 0, 100), piece("all the", 62, 100), piece("machines", 0, 112)];
  expect(read(row("2010", 60), inParts, row("2020", 160), head)).toContain("Planned with all the machines");
  const [terms, net] = [
    [piece("Terms of", 60, 90), piece("payment", 60, 102)],
    [piece("Net 30", 110, 90), piece("days", 110, 102)],
  ];
  // "Delivery and use" reaches from 60 to 140, over the place at 110 where "Net 30" begins below.
  // The texts there are then expected line by line, as they stand on the page.
  const wide = [piece("1", 0, 40), piece("Delivery and use", 60, 40), piece("Berlin", 150, 40)];
  expect(read(wide, [piece("2", 0, 90)], terms, net, head)).toEqual([
    "1 Delivery and use Berlin",
    "2 Terms of Net 30",
    "payment days",
    "Ann Lee 12 May Page 1",
  ]);
  // These dates stand 6 below a row and right of its columns. They keep lines of their own, and so
  // does "Machine", which is read after row 3 although it stands higher.
  const due = (day: string, y: number) => [piece(day, 200, y)];
  expect(
    read(
      row("1", 40),
      row("2", 70),
      due("4 May", 76),
      row("3", 100),
      [piece("Machine", 60, 94)],
      due("5 May", 106),
    ),
  ).toEqual(["1 Acme 100", "2 Acme 100", "4 May", "3 Acme 100", "Machine", "5 May"]);
});

test("what was entered into a PDF's form stands behind its labels", async () => {
  const field = (rect: string, entries: string) =>
    `<</Type/Annot/Subtype/Widget/Rect[${rect}]/DA(/Helv 12 Tf)${entries}>>`;
  // The second field is a box whose current state is "Yes", so it reads as ticked. In a PDF y
  // grows upwards, so this box at 77 is below the name at 97 and comes in the next line.
  const fields = [
    field("60 97 160 111", "/FT/Tx/T(name)/V(Ann Lee)"),
    field("20 77 32 89", "/FT/Btn/T(paid)/V/Yes/AS/Yes/AP<</N<</Yes 4 0 R/Off 4 0 R>>>>"),
  ];
  const pdf = samplePdf("Name").replace("/MediaBox", `/Annots[${fields.join("")}]/MediaBox`);
  expect(await documentText(Buffer.from(pdf), ".pdf")).toMatch(/Name +Ann Lee\n☑/);
});
