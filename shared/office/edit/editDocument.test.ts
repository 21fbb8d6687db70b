import { readFile } from "node:fs/promises";
import { workbookOf, zipOf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import ExcelJS from "exceljs";
import PptxGenJS from "pptxgenjs";
import { expect, test } from "vitest";
import { isSealed } from "../make/seal.ts";
import { workbookFromMarkdown } from "../make/workbook.ts";
import { documentText } from "../text/documentText.ts";
import { editDocument } from "./editDocument.ts";
import type { Passage } from "./passage.ts";

/** An offer with a letterhead, a footnote, a tracked change and a box, and a price list with a chart and a pivot table. */
const [offer, prices] = await Promise.all(
  ["offer.docx", "prices.xlsx"].map((name) => readFile(new URL(`testing/${name}`, import.meta.url))),
);

async function edited(
  file: Uint8Array | undefined,
  extension: string,
  passage: Passage,
): Promise<Uint8Array> {
  const edit = await editDocument(file as Uint8Array, extension, passage);
  if (!("bytes" in edit) || !edit.bytes) throw new Error(JSON.stringify(edit));
  return edit.bytes;
}

const partsOf = (file: Uint8Array | undefined) =>
  new Map(
    Array.from(openZip(file as Uint8Array), (entry) => [
      entry.name,
      Buffer.from(entry.rawData()).toString("latin1"),
    ]),
  );

async function partOf(file: Uint8Array, name: string): Promise<string> {
  const entry = Array.from(openZip(file)).find((each) => each.name === name);
  return Buffer.from((await entry?.read(1 << 20)) ?? []).toString();
}

test.each([
  ["a price", "a price of 48,500 EUR", "a price of 52,000 EUR"],
  [
    "typed quotation marks",
    'Ms O\'Brien,\n\nwe offer the works "as agreed"',
    'Mrs O\'Brien,\n\nwe offer the works "as agreed"',
  ],
  ["words with a footnote", "48,500 EUR[^footnote-2], payable", "9 EUR[^footnote-2], due"],
  ["words around a footnote", "EUR[^footnote-2], payable within", ", payable within EUR[^footnote-2]"],
  [
    "a table",
    "| Deck |  | 18,500 EUR |\n| Total |",
    "| Deck | 4 | 18,000 EUR |\n| Rail | 1 | 500 EUR |\n| Total |",
  ],
  ["a row that goes", "| Piles | 12 | 30,000 EUR |\n| Deck |  | 18,500 EUR |", "| Deck |  | 18,500 EUR |"],
  ["a list", "1. Work begins in May.\n\n2. It ends", "1. Work begins in May.\n\n2. It pauses.\n\n3. It ends"],
  ["lines of a paragraph", "John Smith\nSales", "John Smith\nHead of Sales\nPhone 0171"],
  ["a box", "until 30 June", "until 31 July"],
  ["the letterhead", "12 Quay Street", "7 Pier Road"],
])("in a Word file, %s changes and nothing else", async (_, old, text) => {
  const file = await edited(offer, ".docx", { old, new: text });
  const before = await documentText(offer as Uint8Array, ".docx");
  const signs = (given: string) => given.replace("O'Brien", "O’Brien").replace(/"(.*?)"/, "“$1”");
  // The tracked changes repeat their paragraph.
  expect(await documentText(file, ".docx")).toBe(before.replaceAll(signs(old), signs(text)));
  const [parts, changed] = [partsOf(offer), partsOf(file)];
  expect([...parts.keys()].filter((name) => parts.get(name) !== changed.get(name))).toHaveLength(1);
});

test("with a paragraph of a Word file go the notes and comments about it, and no others", async () => {
  const about = (id: number) =>
    `<w:commentRangeStart w:id="${id}"/><w:r><w:t>Pay ${id}</w:t></w:r><w:commentRangeEnd w:id="${id}"/><w:r><w:commentReference w:id="${id}"/></w:r><w:r><w:footnoteReference w:id="${id}"/></w:r>`;
  const notes = (kind: string) =>
    `<w:${kind}s>${[1, 2].map((id) => `<w:${kind} w:id="${id}" w:author="Ann"><w:p><w:r><w:t>Secret ${kind} ${id}</w:t></w:r></w:p></w:${kind}>`).join("")}</w:${kind}s>`;
  const minutes = await zipOf({
    "word/document.xml": `<w:document><w:body>${[1, 2].map((id) => `<w:p>${about(id)}</w:p>`).join("")}</w:body></w:document>`,
    "word/comments.xml": notes("comment"),
    "word/footnotes.xml": notes("footnote"),
  });
  const file = await edited(minutes, ".docx", { old: "Pay 1[^comment-1][^footnote-1]\n\n", new: "" });
  expect(await documentText(file, ".docx")).toBe(
    "Pay 2[^comment-2][^footnote-2]\n\n[^footnote-2]: Ann: Secret footnote 2\n\n[^comment-2]: Ann: Secret comment 2",
  );
  // Some programs give each mark the next note, whatever its number.
  expect((await partOf(file, "word/footnotes.xml")).match(/<w:footnote /g)).toHaveLength(1);

  const [first, second] = [1, 2].map((id) => `Pay ${id}[^comment-${id}][^footnote-${id}]`);
  expect(
    await editDocument(minutes, ".docx", { old: `${first}\n\n${second}`, new: `${second}\n\n${first}` }),
  ).toEqual({ refusal: expect.stringContaining("can't be moved") });
  const turned = await edited(minutes, ".docx", { old: `${first}`, new: "[^comment-1][^footnote-1]Now pay" });
  expect(await partOf(turned, "word/document.xml")).not.toContain("[^");
});

test("a new slide looks like the one before it, without its chart, and an empty one of a template is filled in", async () => {
  const deck = new PptxGenJS();
  deck.defineSlideMaster({
    title: "Ours",
    objects: [
      { placeholder: { options: { name: "t", type: "title", x: 1, y: 0, w: 8, h: 1 }, text: "" } },
      { placeholder: { options: { name: "b", type: "body", x: 1, y: 1, w: 8, h: 3 }, text: "" } },
    ],
  });
  for (const title of ["Cover", "Costs"]) {
    const slide = deck.addSlide({ masterName: "Ours" });
    slide.addText(title, { placeholder: "t", color: "FF0000" });
    slide.addText("Wages", { placeholder: "b" });
    slide.addChart(deck.ChartType.bar, [{ name: "2026", labels: ["Q1"], values: [3] }]);
  }
  deck.addSlide({ masterName: "Ours" });
  const bytes = (await deck.write({ outputType: "nodebuffer" })) as Buffer;
  const [costs, profit] = ["## Slide 2\n\nCosts\n\nWages", "## Slide 3\n\nProfit\n\nMore\n\nThan ever"];
  const added = await edited(bytes, ".pptx", { old: costs, new: `${costs}\n\n${profit}` });
  const file = await edited(added, ".pptx", { old: "## Slide 4", new: "## Slide 4\n\nThanks" });
  const before = await documentText(bytes, ".pptx");
  expect(await documentText(file, ".pptx")).toBe(
    before.replace(/## Slide 3\s*/, `${profit}\n\n## Slide 4\n\nThanks`),
  );
  expect(await partOf(file, "ppt/slides/slide4.xml")).toMatch(/FF0000[^]*Profit/);
  expect(await partOf(file, "ppt/slides/_rels/slide4.xml.rels")).toMatch(/^(?!.*chart).*slideLayout/s);
});

const PLACES = [
  ["title", "body"],
  ["ctrTitle", "subTitle"],
] as const;

test("a slide that somebody takes out is gone with its notes and pictures, and a text that isn't all of it leaves it there", async () => {
  const deck = new PptxGenJS();
  for (const name of ["Cover", "Wages", "Costs"]) {
    const slide = deck.addSlide();
    slide.addText(name, { x: 1, y: 1, ...(name === "Cover" && { hyperlink: { slide: 2 } }) });
    slide.addText("Draft", { x: 1, y: 2 });
    slide.addNotes(`About ${name}`);
    slide.addChart(deck.ChartType.bar, [{ name, labels: ["Q1"], values: [3] }]);
  }
  const bytes = (await deck.write({ outputType: "nodebuffer" })) as Buffer;
  const text = await documentText(bytes, ".pptx");
  const wages = text.slice(text.indexOf("## Slide 2"), text.indexOf("## Slide 3"));
  for (const old of [wages, "## Slide 2\nWages\nDraft"]) {
    const file = await edited(bytes, ".pptx", { old, new: "" });
    expect(await documentText(file, ".pptx")).toBe(text.replace(wages, "").replace("Slide 3", "Slide 2"));
    const names = [...partsOf(file).keys()];
    for (const folder of ["slides", "notesSlides", "charts", "embeddings"])
      expect(names.filter((name) => name.startsWith(`ppt/${folder}/`) && /\d\.\w+$/.test(name))).toHaveLength(
        2,
      );
    expect(await partOf(file, "[Content_Types].xml")).not.toContain("/slide2.xml");
    expect(await partOf(file, "ppt/slides/slide1.xml")).not.toContain("hlinkClick");
  }
  const file = await edited(bytes, ".pptx", { old: "## Slide 2\nDraft", new: "" });
  expect(await documentText(file, ".pptx")).toBe(text.replace("Wages\n\nDraft", "Wages"));
  const agenda = await edited(bytes, ".pptx", { old: "## Slide 1\nDraft", new: "Final" });
  expect(await documentText(agenda, ".pptx")).toBe(text.replace("Draft", "Final"));
});

/** As office programs store it: each slide's texts stand in places of its layout. */
function companyDeck(...slides: readonly string[]) {
  const relations = (...targets: readonly (readonly [type: string, target: string])[]) =>
    `<Relationships>${targets.map(([type, target], at) => `<Relationship Id="r${at}" Type="x/${type}" Target="/ppt/${target}"/>`).join("")}</Relationships>`;
  const layout = (type: string, [title, text]: readonly string[]) =>
    `<p:sldLayout xmlns:p="p" type="${type}"><p:sp><p:ph type="${title}"/><p:spPr/><p:txBody></p:txBody></p:sp><p:sp><p:ph type="${text}" idx="1"/><p:spPr/><p:txBody></p:txBody></p:sp></p:sldLayout>`;
  const ids = (prefix: string) =>
    slides
      .map((_, at) => `<${prefix}:sldId id="${256 + at}"${prefix === "p" ? ` r:id="r${at + 1}"` : ""}/>`)
      .join("");
  return zipOf({
    "[Content_Types].xml": `<Types><Override PartName="/m" ContentType="x.slideMaster+xml"/>${slides.map(() => '<Override PartName="/s" ContentType="x.slide+xml"/>').join("")}</Types>`,
    "ppt/presentation.xml": `${slides.length > 0 ? `<p:sldIdLst>${ids("p")}</p:sldIdLst>` : ""}<p:sldSz cx="1"/><p14:section><p14:sldIdLst>${ids("p14")}</p14:sldIdLst></p14:section>`,
    "ppt/_rels/presentation.xml.rels": relations(
      ["slideMaster", "m"],
      ...slides.map((_, at) => ["slide", `slides/slide${at + 1}.xml`] as const),
    ),
    "ppt/slideLayouts/slideLayout1.xml": layout("title", PLACES[1]),
    "ppt/slideLayouts/slideLayout2.xml": layout("obj", PLACES[0]),
    ...Object.fromEntries(
      slides.flatMap((xml, at) => [
        [`ppt/slides/slide${at + 1}.xml`, xml],
        [
          `ppt/slides/_rels/slide${at + 1}.xml.rels`,
          relations(["slideLayout", `slideLayouts/slideLayout${at === 0 ? 1 : 2}.xml`]),
        ],
      ]),
    ),
  });
}

const slideOf = ([title, text]: readonly string[], words: readonly string[], drawing = "") =>
  `<p:sld><p:spTree><p:grpSpPr/>${[title, text].map((type, at) => `<p:sp><p:ph type="${type}"/><p:txBody><a:p><a:r><a:t>${words[at]}</a:t></a:r></a:p></p:txBody></p:sp>`).join("")}${drawing}</p:spTree></p:sld>`;

test("slides are added to a template of a cover alone or of none, and before others, and leave these as they are", async () => {
  const cover = slideOf(PLACES[1], ["Our year", "Ann"]);
  const costs = slideOf(PLACES[0], ["Costs", "Wages"], "<p:sp><p:spPr/><p:txBody><a:p/></p:txBody></p:sp>");
  const more = "## Slide 2\n\nProfit\n\nMore";
  for (const [slides, old, text, layouts] of [
    [[], "", `## Slide 1\n\nOur year\n\nAnn\n\n${more}`, [1, 2]],
    [[cover], "## Slide 1\n\nOur year\n\nAnn", `## Slide 1\n\nOur year\n\nAnn\n\n${more}`, [1, 2]],
    [[cover, costs], "## Slide 2\n\nCosts", `${more}\n\n## Slide 3\n\nCosts`, [1, 2, 2]],
  ] as const) {
    const file = await edited(await companyDeck(...slides), ".pptx", { old, new: text });
    const rest = slides.length > 1 ? "\n\n## Slide 3\n\nCosts\n\nWages" : "";
    expect(await documentText(file, ".pptx")).toBe(`## Slide 1\n\nOur year\n\nAnn\n\n${more}${rest}`);
    for (const [at, layout] of layouts.entries())
      expect(await partOf(file, `ppt/slides/_rels/slide${at + 1}.xml.rels`)).toContain(
        `slideLayout${layout}.xml`,
      );
    // Its neighbour's drawings stay there.
    if (rest) expect(await partOf(file, "ppt/slides/slide3.xml")).not.toContain("<p:spPr/>");
  }
  const deck = await companyDeck(cover, costs);
  expect(await editDocument(deck, ".pptx", { old: "## Slide 2", new: "## Slide 2\n\nNew" })).toEqual({
    refusal: expect.stringContaining("has texts already"),
  });
});

test("new words look as those did whose place they take", async () => {
  const row = { old: "| Total |  | 48,500 EUR |", new: "| Sum |  | 9 EUR |" };
  const file = await edited(offer, ".docx", { old: "price of 48,500 EUR", new: "total price of 52,000 EUR" });
  const xml = await partOf(await edited(file, ".docx", row), "word/document.xml");
  const runs = Array.from(xml.matchAll(/<w:r>(?:(?!<\/w:r>).)*<\/w:r>/g), ([run]) => run);
  const isBold = (text: string) => runs.find((run) => run.includes(`${text}<`))?.includes("<w:b/>");
  expect(["52,000 EUR", "total price of ", "Sum", "9 EUR"].map(isBold)).toEqual([true, false, true, true]);
});

test("a row that is added counts in totals, charts, pivot tables, names and on other sheets", async () => {
  const old = "A5: Bread | B5: 3 | C5: €4.00 | D5: €12.00";
  const file = await edited(prices, ".xlsx", { old, new: `${old}\nA6: Cocoa | B6: 5 | C6: €20` });
  const [list, notes] = (await documentText(file, ".xlsx")).split("## Sheet: ").slice(1);
  expect(list?.split("\n").slice(5, 9)).toEqual([
    "A5: Bread | B5: 3 | C5: €4.00 | D5: €12.00 (=B5*C5)",
    "A6: Cocoa | B6: 5 | C6: €20.00 | D6: €100.00 (=B6*C6)",
    "A7: Total | D7: €234.00 (=SUM(D2:D6))",
    "A9: With tax | D9: €278.46 (=Total*(1+Notes!B1))",
  ]);
  expect(notes).toContain("€30.00 (=MAX(Prices!C2:C6))\nA3: Total there | B3: €234.00 (=Prices!D7)");
  expect(await partOf(file, "xl/charts/chart1.xml")).toContain("<c:f>Prices!$D$2:$D$6</c:f>");
  expect(await partOf(file, "xl/pivotCache/pivotCacheDefinition1.xml")).toMatch(
    /refreshOnLoad="1".*ref="A1:D6"/,
  );
  expect(await partOf(file, "xl/workbook.xml")).toMatch(/\$A\$2:\$A\$6<.*\$D\$7</);
  // Other programs know functions that are unknown here.
  const results = (await partOf(file, "xl/worksheets/sheet2.xml")).match(/<\/f><v>\d+/g);
  expect(results).toEqual(["</f><v>7"]);
});

test("a sum of all until its row leaves out the row that is added below it", async () => {
  const row = (number: number) =>
    `<row r="${number}"><c r="A${number}"><v>${number}</v></c><c r="B${number}"><f>SUM(A$1:A${number})</f></c></row>`;
  const file = await workbookOf([
    `<worksheet><sheetData>${row(1)}${row(2)}<row r="3"><c r="A3"><f>SUM(A1:A2)</f></c></row></sheetData></worksheet>`,
  ]);
  const grown = await edited(file, ".xlsx", { old: "A2: 2", new: "A2: 2\nA3: 9" });
  const formulas = (await partOf(grown, "xl/worksheets/sheet0.xml")).match(/(?<=<f>)[^<]+/g);
  expect(formulas).toEqual(["SUM(A$1:A1)", "SUM(A$1:A2)", "SUM(A$1:A3)", "SUM(A1:A3)"]);
});

test.each([
  ["above", 3, ["A1", "B1+A2", "B2+A3"], ["A1", "B1+A2", "B2+A3", "B3+A4"], ["A1", "B1+A2"]],
  ["below", 5, ["B2+A1", "B3+A2", "A3"], ["B2+A1", "B3+A2", "B4+A3", "A4"], ["B2+A1", "A2"]],
])(
  "a balance counts on from the row %s where one is added or deleted",
  async (_, second, old, longer, shorter) => {
    const rows = old.map(
      (formula, at) =>
        `<row r="${at + 1}"><c r="A${at + 1}"><v>${at + 1}</v></c><c r="B${at + 1}"><f>${formula}</f></c></row>`,
    );
    const file = await workbookOf([`<worksheet><sheetData>${rows.join("")}</sheetData></worksheet>`]);
    const formulasAfter = async (passage: string, text: string) => {
      const changed = await edited(file, ".xlsx", { old: passage, new: text });
      return (await partOf(changed, "xl/worksheets/sheet0.xml")).match(/(?<=<f>)[^<]+/g);
    };
    expect(await formulasAfter("A2: 2\nA3: 3", "A2: 2\nA3: 9\nA4: 3")).toEqual(longer);
    expect(await formulasAfter(`A2: 2 | B2: ${second}\nA3: 3`, "A3: 3")).toEqual(shorter);
  },
);

const list = (lines: string) => lines.replace(/^ +/gm, "");

test.each([
  [
    "a new total below a new row",
    "A5: Bread | B5: 3 | C5: €4.00 | D5: €12.00 (=B5*C5)\nA6: Total | D6: €134.00 (=SUM(D2:D5))",
    "A5: Bread | B5: 3 | C5: €4.00 | D5: €12.00 (=B5*C5)\nA6: Cocoa | C6: 20\nA7: Total | D7: €134.00 (=SUM(D2:D6))",
    ["A6: Cocoa | C6: €20.00 | D6: €0.00 (=B6*C6)", "A7: Total | D7: €134.00 (=SUM(D2:D6))"],
  ],
  [
    "a row that goes",
    "A3: Coffee | B3: 2 | C3: €30.00 | D3: €60.00 (=B3*C3)\nA4: Milk",
    "A4: Milk",
    ["A3: Milk | B3: 10", "A5: Total | D5: €74.00 (=SUM(D2:D4))", "(=MAX(Prices!C2:C4))", "(=Prices!D5)"],
  ],
  ["a formula", "D3: €60.00 (=B3*C3)", "D3: =B3*C3*0.9", ["D3: €54.00 (=B3*C3*0.9)", "D6: €128.00"]],
  ["a share", "A1: Tax | B1: 0.19", 'A1: "VAT" | B1: 7%', ['A1: "VAT" | B1: 7%', "D8: €143.38"]],
  [
    "a date",
    "A7: | D7:\nA8: With tax",
    "A7: Due | D7: 2026-05-01\nA8: With tax",
    ["A7: Due | D7: 2026-05-01"],
  ],
  ["a word without its cell", "With tax", "Gross", ["A8: Gross | D8: €159.46"]],
  ["a chart's title", "Sums by item", "Sales", []],
])("in a workbook, %s is changed", async (_, old, text, shown) => {
  const file = await edited(prices, ".xlsx", { old, new: text });
  const found = await documentText(file, ".xlsx");
  expect(shown.filter((line) => !found.includes(line))).toEqual([]);
});

test("what lies around new rows moves with its cells", async () => {
  const cell = (name: string, content: string) => `<c r="${name}" s="1">${content}</c>`;
  const sheet =
    `<worksheet><sheetData><row r="1">${cell("A1", "<v>1</v>")}</row>` +
    `<row r="2">${cell("A2", '<f t="shared" ref="A2:A4" si="0">A1+1</f><v>2</v>')}</row>` +
    `<row r="3">${cell("A3", '<f t="shared" si="0"/><v>3</v>')}</row>` +
    `<row r="4">${cell("A4", '<f t="shared" si="0"/><v>4</v>')}</row></sheetData>` +
    `<conditionalFormatting sqref="A1:A2 C4"/><mergeCells count="2"><mergeCell ref="B2:D2"/><mergeCell ref="B1:B2"/></mergeCells></worksheet>`;
  const file = await workbookOf([sheet], {
    "xl/worksheets/_rels/sheet0.xml.rels": ["comments", "drawing"]
      .map((type) => `<Relationship Id="${type}" Type="x/${type}" Target="../${type}.xml"/>`)
      .join(""),
    "xl/comments.xml": '<comment ref="A4"><text><t>Why?</t></text></comment>',
    "xl/drawing.xml":
      "<xdr:twoCellAnchor><xdr:from><xdr:row>3</xdr:row></xdr:from><xdr:to><xdr:row>9</xdr:row></xdr:to></xdr:twoCellAnchor>",
    "xl/calcChain.xml": '<c r="A2"/>',
  });
  const grown = await edited(file, ".xlsx", {
    old: "A2: 2 (=A1+1, filled to A4)",
    new: "A2: 2 (=A1+1, filled to A4)\nA3: 7\nA4: 8",
  });
  const text = await documentText(grown, ".xlsx");
  expect(text).toBe(
    list(`## Sheet: S0
      A1: 1
      A2: 2 (=A1+1)
      A3: 7
      A4: 8
      A5: 9 (=A4+1)
      A6: 10 (=A5+1)
      Comment on A6: Why?
    `),
  );
  const xml = await partOf(grown, "xl/worksheets/sheet0.xml");
  expect(xml).toContain('sqref="A1:A4 C6"');
  expect(xml.match(/(?<=mergeCell ref=")[^"]+/g)).toEqual(["B2:D2", "B1:B2", "B3:D3", "B4:D4"]);
  expect((await partOf(grown, "xl/drawing.xml")).match(/\d+(?=<\/xdr:row>)/g)).toEqual(["5", "11"]);
  expect(partsOf(grown).has("xl/calcChain.xml")).toBe(false);
});

test("check boxes stay beside their cells, and go on writing to them", async () => {
  const rows = [1, 2, 3].map((row) => `<row r="${row}"><c r="A${row}"><v>${row}</v></c></row>`).join("");
  const anchor = "<anchor><from><xdr:row>2</xdr:row></from><to><xdr:row>3</xdr:row></to></anchor>";
  const file = await workbookOf(
    [`<sheetData>${rows}</sheetData><controls><controlPr linkedCell="$B$3">${anchor}</controlPr></controls>`],
    {
      "xl/worksheets/_rels/sheet0.xml.rels": ["ctrlProp", "vmlDrawing"]
        .map((type) => `<Relationship Id="${type}" Type="x/${type}" Target="../${type}.xml"/>`)
        .join(""),
      "xl/ctrlProp.xml": '<formControlPr fmlaLink="$B$3"/>',
      "xl/vmlDrawing.xml":
        "<v:shape><x:Anchor>1, 0, 2, 0, 2, 0, 3, 0</x:Anchor><x:FmlaLink>$B$3</x:FmlaLink></v:shape>",
    },
  );
  const grown = await edited(file, ".xlsx", { old: "A1: 1", new: "A1: 1\nA2: 9" });
  const parts = ["worksheets/sheet0", "ctrlProp", "vmlDrawing"].map((name) =>
    partOf(grown, `xl/${name}.xml`),
  );
  const xml = (await Promise.all(parts)).join("");
  expect(xml.match(/\$B\$\d/g)).toEqual(["$B$4", "$B$4", "$B$4"]);
  expect(xml.match(/(?<=xdr:row>)\d/g)).toEqual(["3", "4"]);
  expect(xml).toContain("<x:Anchor>1, 0, 3, 0, 2, 0, 4, 0<");
});

test("a field that Word fills from elsewhere keeps its new words, and a list of results isn't left as it was", async () => {
  const field = (text: string) =>
    `<w:sdt><w:sdtPr><w:dataBinding w:xpath="x"/></w:sdtPr><w:sdtContent><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:sdtContent></w:sdt>`;
  const form = await zipOf({ "word/document.xml": field("Acme") + field("Hull") });
  const xml = await partOf(await edited(form, ".docx", { old: "Acme", new: "Bolt" }), "word/document.xml");
  expect(xml).toMatch(/^<w:sdt><w:sdtPr><\/w:sdtPr>.*Bolt.*<w:dataBinding.*Hull/);

  const sorted = '<f t="array" ref="B1:B2">_xlfn._xlws.SORT(A1:A2)</f><v>1</v>';
  const workbook = await workbookOf([
    `<sheetData><row r="1"><c r="A1"><v>1</v></c><c r="B1">${sorted}</c></row><row r="2"><c r="A2"><v>2</v></c><c r="B2"><v>2</v></c></row></sheetData>`,
  ]);
  const text = await documentText(await edited(workbook, ".xlsx", { old: "A1: 1", new: "A1: 9" }), ".xlsx");
  expect(text).toBe("## Sheet: S0\nA1: 9 | B1: =SORT(A1:A2), filled to B2\nA2: 2\n");
});

test("a table's columns keep their formulas, totals and names", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Plan '26");
  sheet.addTable({
    name: "Sales",
    ref: "A1",
    totalsRow: true,
    columns: [{ name: "Item" }, { name: "Count", totalsRowFunction: "sum" }, { name: "Double" }],
    rows: [["Tea", 4, { formula: "Sales[[#This Row],[Count]]*2", result: 8 }]],
  });
  workbook.addWorksheet("Sums").getCell("A1").value = { formula: "SUM(Sales[Count])", result: 4 };
  let file: Uint8Array = new Uint8Array(await workbook.xlsx.writeBuffer());
  file = await edited(file, ".xlsx", { old: "A2: Tea | B2: 4", new: "A2: Tea | B2: 4\nA3: Rice | B3: 7" });
  file = await edited(file, ".xlsx", { old: "B1: Count", new: "B1: Pieces" });
  expect(await documentText(file, ".xlsx")).toBe(
    list(`## Sheet: Plan '26
      A1: Item | B1: Pieces | C1: Double
      A2: Tea | B2: 4 | C2: 8 (=Sales[[#This Row],[Pieces]]*2)
      A3: Rice | B3: 7 | C3: 14 (=Sales[[#This Row],[Pieces]]*2)
      A4: Total | B4: 11 (=SUBTOTAL(109,Sales[Pieces]))
      ## Sheet: Sums
      A1: 11 (=SUM(Sales[Pieces]))
    `),
  );
  expect(await partOf(file, "xl/tables/table1.xml")).toMatch(
    /ref="A1:C4".*<autoFilter ref="A1:C3">.*name="Pieces"/,
  );
});

test("words in cells keep their own brackets, signs and paths", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("S");
  sheet.addRows([["Smith (2019)"], ["see (=x)"], [String.raw`C:\new\a`], [-5]]);
  sheet.getCell("A4").numFmt = '"EUR "0;"EUR "(0)';
  let file: Uint8Array = new Uint8Array(await workbook.xlsx.writeBuffer());
  for (const [old, text] of [
    ["A1: Smith (2019)", "A1: Smith (2020)"],
    ["Smith", "Smyth"],
    ["A2: see (=x)", "A2: see (=y)"],
    [String.raw`A3: C:\new\a`, String.raw`A3: C:\new\b`],
    ["A4: EUR (5)", "A4: EUR (6)"],
  ] as const)
    file = await edited(file, ".xlsx", { old, new: text });
  const xml = await partOf(file, "xl/worksheets/sheet1.xml");
  expect(xml.match(/(?<=<t[^>]*>|<v>)[^<]+/g)).toEqual([
    "Smyth (2020)",
    "see (=y)",
    String.raw`C:\new\b`,
    "-6",
  ]);
});

test.each([
  ["1,300.00", "1.250", "1,250.00", /from “1.250”. Write 1.25 if/],
  ["1,300.00", "1.250,50", "1,250.50", /^$/],
  ["1.30", "1.250", "1.25", /^$/],
  ["2.00", "2,400", "2,400.00", /Write 2.4 if/],
])("where %s stood, %s is %s", async (old, given, text, remark) => {
  const workbook = new ExcelJS.Workbook();
  const cell = workbook.addWorksheet("S").getCell("A1");
  cell.value = Number(old.replace(",", ""));
  cell.numFmt = "#,##0.00";
  const file = new Uint8Array(await workbook.xlsx.writeBuffer());
  const edit = await editDocument(file, ".xlsx", { old: `A1: ${old}`, new: `A1: ${given}` });
  expect(edit).toMatchObject({ remark: expect.stringMatching(remark) });
  expect(await documentText((edit as { bytes: Uint8Array }).bytes, ".xlsx")).toContain(`A1: ${text}\n`);
});

test("whoever writes a text among numbers is told, and 0.07 is 7% where shares stand", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("S");
  sheet.addRows([[12.5], [0.19]]);
  sheet.getCell("A2").numFmt = "0%";
  const file = new Uint8Array(await workbook.xlsx.writeBuffer());
  expect(await editDocument(file, ".xlsx", { old: "A1: 12.5", new: "A1: 13 or 14" })).toMatchObject({
    remark: expect.stringContaining("A1 holds a text now"),
  });
  const share = await edited(file, ".xlsx", { old: "A2: 19%", new: "A2: 0.07" });
  expect(await documentText(share, ".xlsx")).toContain("A2: 7%");
});

const MERGED =
  "<w:tbl>" +
  ["<w:vMerge w:val='restart'/>|Deck|4", "<w:vMerge/>||5", "|Rail|6"]
    .map((row) => row.split("|"))
    .map(
      ([merge, ...texts]) =>
        `<w:tr>${texts.map((text, at) => `<w:tc><w:tcPr>${at ? "" : merge}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`).join("")}</w:tr>`,
    )
    .join("") +
  "</w:tbl>";

test.each([
  ["a row that goes", "| Deck | 4 |\n", "", ["Deck | 5", "Rail | 6"]],
  [
    "a row that is added",
    "| Deck | 4 |",
    "| Deck | 4 |\n| Beam | 9 |",
    ["Deck | 4", "Deck (merged, as above) | 5", "Beam | 9", "Rail | 6"],
  ],
  ["a cell of its own", "|  | 5 |", "| Beam | 5 |", ["Deck | 4", "Beam | 5", "Rail | 6"]],
])("with %s, cells that several rows share keep their words", async (_, old, text, rows) => {
  const file = await edited(await zipOf({ "word/document.xml": MERGED }), ".docx", { old, new: text });
  const found = (await documentText(file, ".docx")).split("\n").filter((line) => !line.includes("---"));
  expect(found).toEqual(rows.map((row) => `| ${row} |`));
});

test("headings with a typed number and items of an inner list are found as they are read", async () => {
  const paragraph = (look: string, text: string) =>
    `<w:p><w:pPr>${look}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const item = '<w:numPr><w:ilvl w:val="1"/><w:numId w:val="1"/></w:numPr>';
  const letter = await zipOf({
    "word/document.xml":
      paragraph('<w:outlineLvl w:val="0"/>', "1. Scope") + paragraph(item, "oak") + paragraph(item, "steel"),
  });
  const before = await documentText(letter, ".docx");
  const old = before.slice(0, before.indexOf("oak") + 3);
  const file = await edited(letter, ".docx", {
    old,
    new: old.replace("Scope", "Works").replace("oak", "ash"),
  });
  const item2 = before.split("\n").find((line) => line.endsWith("steel")) ?? "";
  const last = await edited(file, ".docx", { old: item2, new: item2.replace("steel", "iron") });
  expect(await documentText(last, ".docx")).toBe(
    before.replace("Scope", "Works").replace("oak", "ash").replace("steel", "iron"),
  );
  const emptied = await edited(last, ".docx", { old: item2.replace("steel", "iron"), new: "   -" });
  expect(await documentText(emptied, ".docx")).not.toMatch(/iron|- *-/);
});

test.each([
  [".docx", "48,500 EUR", { count: 2 }],
  [".docx", "49,500 EUR", { count: 0 }],
  [".xlsx", "B2: 4\nB3: 3", { count: 0 }],
  [".xlsx", "A1: Item", { count: 2 }],
  [".xlsx", "D3: €60.00", { refusal: expect.stringContaining("D3 is calculated: =B3*C3") }],
])("in a %s file, %s isn't replaced", async (extension, old, outcome) => {
  const file = (extension === ".docx" ? offer : prices) as Uint8Array;
  expect(await editDocument(file, extension, { old, new: "D3: 1" })).toEqual(outcome);
});

test("a heading is found beside an item that begins with the same word", async () => {
  const letter = await zipOf({
    "word/document.xml": [
      '<w:outlineLvl w:val="0"/>|Terms',
      '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>|Terms of payment',
    ]
      .map((each) => each.split("|"))
      .map(([look, text]) => `<w:p><w:pPr>${look}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`)
      .join(""),
  });
  const file = await edited(letter, ".docx", { old: "# Terms", new: "# Rules" });
  expect(await documentText(file, ".docx")).toMatch(/^(?:# )?Rules\n[^]*Terms of payment/);
});

test("a sheet is added that reckons with the others", async () => {
  const sums = "## Sheet: Sums\nA1: Tea | B1: €50.00 (=Prices!D2)\nA2: Share | B2: 19%\n";
  const file = await edited(prices, ".xlsx", { old: "A2: Tea", new: `A2: Tea\n${sums}` });
  expect(await documentText(file, ".xlsx")).toMatch(
    new RegExp(`^## Sheet: Prices[^]*${escapePattern(sums)}$`),
  );
  for (const name of ["xl/workbook.xml", "xl/_rels/workbook.xml.rels"])
    expect(await partOf(file, name)).toContain('d="rId4Added"');
  expect(await partOf(file, "[Content_Types].xml")).toContain("sheet4.xml");
  const slash = { old: "A2: Tea", new: "## Sheet: Q1/Q2\nA1: 1" };
  expect(await editDocument(prices as Uint8Array, ".xlsx", slash)).toHaveProperty("refusal");
});

const STYLES = '<w:style w:styleId="H2"><w:name w:val="heading 2"/></w:style>';

test("a section that is added has a heading, text, list and table like the others", async () => {
  const paragraph = (text: string, look = "") =>
    `<w:p><w:pPr>${look}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const contract = await zipOf({
    "word/styles.xml": STYLES,
    "word/document.xml":
      paragraph("Delivery", '<w:pStyle w:val="H2"/>') + paragraph("By ship.") + "<w:tbl><w:tr/></w:tbl>",
  });
  const section =
    "## Payment\n\nWithin **30 days**, 2**3**2.\n\n- by card\n- in cash\n\n| Day | Sum |\n| --- | --- |\n| 1 May | 500 |";
  const file = await edited(contract, ".docx", { old: "By ship.", new: `By ship.\n\n${section}` });
  expect(await documentText(file, ".docx")).toBe(
    `## Delivery\n\nBy ship.\n\n${section.replace("**30 days**", "30 days").replace("card\n", "card\n\n")}`,
  );
  // Side by side, the two tables would be one.
  expect(await partOf(file, "word/document.xml")).toContain("</w:tbl><w:p/><w:tbl>");
  const filled = await edited(contract, ".docx", {
    old: "By ship.",
    new: "| Day | Sum |\n| --- | --- |\n| 1 May | 5 |",
  });
  expect(await documentText(filled, ".docx")).toBe(
    "## Delivery\n\n| Day | Sum |\n| --- | --- |\n| 1 May | 5 |",
  );
});

test("lines come where they belong, also beside breaks", async () => {
  const letter = await zipOf({
    "word/document.xml":
      '<w:p><w:r><w:br w:type="column"/></w:r><w:r><w:t>May 2013</w:t><w:br/><w:t>Hull</w:t></w:r></w:p>',
  });
  const below = await edited(letter, ".docx", { old: "Hull", new: "Hull\n\nA new line" });
  const above = await edited(below, ".docx", { old: "Hull", new: "Old Town\nHull" });
  expect(await documentText(above, ".docx")).toBe("May 2013\nOld Town\nHull\n\nA new line");
});

test("a letter made from a template opens as a letter, without the template's macros", async () => {
  const type = (kind: string) =>
    `<Override PartName="/word/document.xml" ContentType="application/vnd.${kind}.main+xml"/>`;
  const macros = '<Override PartName="/word/vbaProject.bin" ContentType="x"/>';
  const template = await zipOf({
    "[Content_Types].xml": type("ms-word.template.macroEnabledTemplate") + macros,
    "word/_rels/document.xml.rels":
      '<Relationship Id="a" Target="vbaProject.bin"/><Relationship Id="b" Target="x.xml"/>',
    "word/document.xml": "<w:p><w:r><w:t>Dear X</w:t></w:r></w:p>",
    "word/vbaProject.bin": "a macro",
  });
  const letter = await edited(template, ".docx", { old: "Dear X", new: "Dear Ann" });
  expect([...partsOf(letter).keys()]).not.toContain("word/vbaProject.bin");
  expect(await partOf(letter, "[Content_Types].xml")).toBe(
    type("openxmlformats-officedocument.wordprocessingml.document"),
  );
  expect(await partOf(letter, "word/_rels/document.xml.rels")).toBe('<Relationship Id="b" Target="x.xml"/>');
  const same = await edited(template, ".dotm", { old: "Dear X", new: "Dear Ann" });
  expect([...partsOf(same).keys()]).toContain("word/vbaProject.bin");
});

test("a mail address that is corrected in a list opens the new one", async () => {
  const book = new ExcelJS.Workbook();
  book
    .addWorksheet("People")
    .addRows([
      [{ text: "kim@a.de", hyperlink: "mailto:kim@a.de" }],
      [{ text: "lee@a.de", hyperlink: "mailto:lee@a.de" }],
    ]);
  const list = new Uint8Array(await book.xlsx.writeBuffer());
  const linksIn = async (old: string, text: string) => {
    const file = await edited(list, ".xlsx", { old, new: text });
    return (await partOf(file, "xl/worksheets/_rels/sheet1.xml.rels")).match(/(?<=mailto:)[^"]+/g);
  };
  expect(await linksIn("A1: kim@a.de", "A1: kim@b.de")).toEqual(["kim@b.de", "lee@a.de"]);
  expect(await linksIn("A1: kim@a.de\nA2: lee@a.de", "A2: lee@a.de")).toEqual(["lee@a.de"]);
});

test("a workbook that was made from Markdown can still be made anew", async () => {
  const { bytes } = await workbookFromMarkdown("| Tea | 12 |");
  const { sealDocument } = await import("../make/seal.ts");
  const made = await sealDocument(bytes);
  expect(await isSealed(await edited(made, ".xlsx", { old: "B1: 12", new: "B1: 14" }))).toBe(true);
});
