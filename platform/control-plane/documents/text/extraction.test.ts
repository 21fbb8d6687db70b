import { KNOWLEDGE_FILE_TYPES } from "@corvane/client-sdk/agents/knowledge.ts";
import {
  presentationOf,
  sampleDocument,
  samplePdf,
  workbookOf,
} from "@corvane/client-sdk/documents/testing/samples.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { Document, HeadingLevel, LevelFormat, Packer, Paragraph } from "docx";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { splitIntoChunks } from "./chunking.ts";
import { extractChunks, extractDocument } from "./extraction.ts";
import { extractText } from "./extractText.ts";
import { indexTerms, markTerms, queryTerms } from "./terms.ts";

const HTML = "<head><title>x</title></head><h1>Plan</h1><script>no()</script><p>Tea &amp; 茶</p>";
const zip = (files: Readonly<Record<string, string>>) =>
  writeZip(Object.entries(files).map(([name, text]) => ({ name, content: Buffer.from(text) })));

const samples: Readonly<Record<string, () => Promise<Uint8Array>>> = {
  html: async () => Buffer.from(HTML),
  mhtml: async () =>
    Buffer.from(
      'Content-Type: multipart/related; boundary="b"\r\n\r\n--b\r\nContent-Type: text/html\r\n' +
        "Content-Transfer-Encoding: quoted-printable\r\n\r\n<h1>Plan</h1>Tea &amp; =E8=8C=\r\n=B6\r\n--b--",
    ),
  md: async () => Buffer.concat([Buffer.from("# Plan\nTea & "), Buffer.from([0xb2, 0xe8])]),
  docx: () =>
    Packer.toBuffer(
      new Document({
        sections: [
          {
            children: [
              new Paragraph({ text: "Plan", heading: HeadingLevel.HEADING_1 }),
              new Paragraph("Tea & 茶"),
            ],
          },
        ],
      }),
    ),
  async xlsx() {
    const workbook = new ExcelJS.Workbook();
    workbook.addWorksheet("Plan").addRow(["Tea & 茶"]);
    return new Uint8Array(await workbook.xlsx.writeBuffer());
  },
  pptx: () => presentationOf("<a:p><a:t>Plan</a:t></a:p><a:p><a:t>Tea &amp; </a:t><a:t>茶</a:t></a:p>"),
  epub: () =>
    zip({
      "META-INF/container.xml": '<ns0:rootfile full-path="b/c.opf"/>',
      "b/c.opf": '<opf:item id="one" href="1.xhtml"/><opf:itemref idref="one"/>',
      "b/1.xhtml": `<title/><script src="a.js"/>${HTML}`,
    }),
  xmind: () =>
    zip({
      "content.json": JSON.stringify([
        { rootTopic: { title: "Plan", children: { attached: [{ title: "Tea & 茶" }] } } },
      ]),
    }),
};

test.each(Object.entries(samples))("reads the headings and text of %s", async (extension, sample) => {
  const text = await extractText(await sample(), KNOWLEDGE_FILE_TYPES.get(extension) ?? "");
  expect(splitIntoChunks(text)).toEqual([
    { headingPath: ["Plan"], content: expect.stringMatching(/^(- )?Tea & 茶$/) },
  ]);
});

test("lists in a Word document keep their bullets and numbers", async () => {
  const item = (text: string, level: number, kind: "numbered" | "bulleted") =>
    new Paragraph({
      text,
      ...(kind === "bulleted" ? { bullet: { level } } : { numbering: { reference: "steps", level } }),
    });
  const levels = [0, 1].map((level) => ({ level, format: LevelFormat.DECIMAL, text: `%${level + 1}.` }));
  const children = [
    item("Order", 0, "numbered"),
    item("Ask", 1, "numbered"),
    item("Compare", 1, "numbered"),
    item("Pay", 0, "numbered"),
    item("By card", 0, "bulleted"),
  ];
  const bytes = await Packer.toBuffer(
    new Document({ numbering: { config: [{ reference: "steps", levels }] }, sections: [{ children }] }),
  );
  const text = await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("docx") ?? "");
  expect(text.split("\n\n")).toEqual(["1. Order", "   1. Ask", "   2. Compare", "2. Pay", "- By card"]);
});

test("a table in a Word document is one", async () => {
  const text = await extractText(await sampleDocument(), KNOWLEDGE_FILE_TYPES.get("docx") ?? "");
  expect(text).toContain("\n\n| Region | Q3 |\n| --- | --- |\n| 华东 | 4890 |\n\nOutlook");
});

test("a slide's table is one, and what stands below it is no row", async () => {
  const cell = (text: string) => `<a:tc><a:p><a:t>${text}</a:t></a:p></a:tc>`;
  const rows = [
    ["Region", "Q3"],
    ["华东", "4890"],
  ].map((texts) => `<a:tr>${texts.map(cell).join("")}</a:tr>`);
  const bytes = await presentationOf(`<a:tbl>${rows.join("")}</a:tbl><a:p><a:t>Source: CRM</a:t></a:p>`);
  expect(await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("pptx") ?? "")).toBe(
    "# Region Q3\n| Region | Q3 |\n| --- | --- |\n| 华东 | 4890 |\n\nSource: CRM",
  );
});

test("hidden sheets and slides are known to be hidden", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("Prices").addRow([5]);
  workbook.addWorksheet("Old", { state: "hidden" }).addRow([4]);
  const sheets = new Uint8Array(await workbook.xlsx.writeBuffer());
  const slides = await presentationOf('<p:sld show="0"><a:p><a:t>Old plan</a:t></a:p></p:sld>');
  const read = (bytes: Uint8Array, type: string) => extractText(bytes, KNOWLEDGE_FILE_TYPES.get(type) ?? "");
  expect((await read(sheets, "xlsx")) + (await read(slides, "pptx"))).toMatch(
    /^# Prices\n5\n\n# Old \(hidden\)\n4# Old plan \(hidden\)\n/,
  );
});

test("a sheet that holds only text boxes is read", async () => {
  const parts = {
    "xl/worksheets/_rels/sheet1.xml.rels":
      '<Relationship Id="r1" Type="x/drawing" Target="../drawings/drawing1.xml"/>',
    "xl/drawings/drawing1.xml": "<xdr:txBody><a:p><a:r><a:t>Without VAT</a:t></a:r></a:p></xdr:txBody>",
  };
  const bytes = await workbookOf(['<row r="1"><c r="A1"><v>5</v></c></row>', ""], parts);
  const text = await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("xlsx") ?? "");
  expect(text).toMatch(/# S1\n\nWithout VAT$/);
});

test("what a sheet's cells open doesn't keep the next sheet from whoever gets only the beginning", async () => {
  const parts = {
    "xl/worksheets/_rels/sheet0.xml.rels":
      '<Relationship Id="r1" Type="x/hyperlink" Target="https://a.de/" TargetMode="External"/>',
  };
  const row = (value: number) => `<row r="1"><c r="A1"><v>${value}</v></c></row>`;
  const bytes = await workbookOf([`${row(5)}<hyperlink ref="A1" r:id="r1"/>`, row(6)], parts);
  const text = await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("xlsx") ?? "", true);
  expect(text).toBe("# S0\n5\n\n# S1\n6\n\nLink at S0!A1: https://a.de/");
});

test.each([
  ["F0B7", "•"],
  ["F095", "●"],
])("the sign %s of a PDF's symbol font is read as %s", async (code, sign) => {
  const map = `begincmap 1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <2A> <${code}> endbfchar`;
  const pdf = samplePdf("* Rice")
    .replace("/Helvetica", "/Helvetica/ToUnicode 9 0 R")
    .replace("trailer", `9 0 obj <</Length ${map.length}>> stream\n${map}\nendstream endobj\ntrailer`);
  expect(await extractText(Buffer.from(pdf), "application/pdf")).toBe(`${sign} Rice`);
});

test.each(["Quarterly plan", "季度计划"])("reads %s from a PDF in a thread", async (content) => {
  const job = { content: Buffer.from(samplePdf(content)), mediaType: "application/pdf" };
  expect(await extractChunks(job, new AbortController().signal)).toEqual({
    chunks: [{ headingPath: [], content }],
  });
});

test("a PDF's text says which pages are scans, which its passages leave out", async () => {
  const content = Buffer.from(samplePdf("Plan", 2).replace(/(?<=\b6 0 obj .*)\/Contents 4 0 R/, ""));
  const [job, { signal }] = [{ content, mediaType: "application/pdf" }, new AbortController()];
  expect(await extractDocument(job, signal)).toEqual({ text: "Plan\n\n(No text on this page.)" });
  expect(await extractChunks(job, signal)).toEqual({ chunks: [{ headingPath: [], content: "Plan" }] });
});

test.each([
  ["where a line ends within it", "合同", "一份", "合\n同", "。"],
  ["as a name that a list spaces out", "张三", "欧阳明、", "张　三", " 李四"],
])("a Chinese word is found %s", (_, query, before, word, after) => {
  const [text, terms] = [before + word + after, queryTerms(query)];
  expect(indexTerms(text)).toEqual(expect.arrayContaining(terms));
  expect(markTerms(text, terms)).toEqual([
    { text: before, matched: false },
    { text: word, matched: true },
    { text: after, matched: false },
  ]);
});

test("a divided word is found whole, and by its parts", () => {
  const text = "A manu-\nfacturer of long-\nterm tools, in Auf\u00ADtrags\u00ADbestätigung";
  expect(indexTerms(text)).toEqual(
    expect.arrayContaining(
      queryTerms("manufacturer long term Auftragsbestätigung Auf\u00ADtragsbestätigung"),
    ),
  );
  const found = (query: string) =>
    markTerms(text, queryTerms(query)).flatMap((piece) => (piece.matched ? piece.text : []));
  expect(found("manufacturer")).toEqual(["manu-\nfacturer"]);
  expect(found("term")).toEqual(["term"]);
});

test("each row of a list says whose it is, where a merged cell stands beside several", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Orders");
  sheet.addRows([
    ["Customer", "Month", "EUR", "Total"],
    ["Miller", "May", 5, "CHF 12"],
    ["", "June", 7, ""],
    ["Smith", "May", 9, 9],
  ]);
  for (const range of ["A2:A3", "D2:D3"]) sheet.mergeCells(range);
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  const text = await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("xlsx") ?? "");
  expect(text.split("\n").slice(-3)).toEqual([
    "| Miller | May | 5 | CHF 12 |",
    "| Miller | June | 7 | CHF 12 〃 |",
    "| Smith | May | 9 | 9 |",
  ]);
  const row = (begins: boolean, month: string) =>
    `<w:tr><w:tc><w:tcPr><w:vMerge${begins ? ' w:val="restart"' : ""}/></w:tcPr><w:p><w:r><w:t>${begins ? "Miller" : ""}</w:t></w:r></w:p></w:tc><w:tc><w:p><w:r><w:t>${month}</w:t></w:r></w:p></w:tc></w:tr>`;
  const table = `<w:body><w:tbl>${row(true, "May")}${row(false, "June")}</w:tbl></w:body>`;
  expect(
    await extractText(await zip({ "word/document.xml": table }), KNOWLEDGE_FILE_TYPES.get("docx") ?? ""),
  ).toContain("| Miller | June |");
});

test("columns with a name above several of them have both names, and forms keep their lines", async () => {
  const workbook = new ExcelJS.Workbook();
  const heads = [
    ["Department", "2026", "", "", ""],
    ["", "Q1", "", "Q2", ""],
    ["", "Plan", "Actual", "Plan", "Actual"],
    ["Sales", 5, 6, 7, 8],
  ];
  const form = [
    ["Name", "Ann Miller", "", ""],
    ["City", "Rome", "Country", "Italy"],
    ["Phone", 4711],
  ];
  const teams = [
    ["North", "", "South", ""],
    ["Ann", "Bob", "Carl", "Dora"],
    ["Eve", "Finn", "Gina", "Hugo"],
    ["Room", 5, "Room", 6],
  ];
  const sheets = {
    Budget: [heads, "A1:A3", "B1:E1", "B2:C2", "D2:E2"],
    Form: [form, "B1:D1"],
    Teams: [teams, "A1:B1", "C1:D1"],
  } as const;
  for (const [name, [rows, ...merges]] of Object.entries(sheets)) {
    const sheet = workbook.addWorksheet(name);
    sheet.addRows(rows.map((row) => [...row]));
    for (const range of merges) sheet.mergeCells(range);
  }
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  expect(
    (await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("xlsx") ?? "")).match(/^\|.*[A-Za-z].*$/gm),
  ).toEqual([
    "| Department | 2026 Q1 Plan | 2026 Q1 Actual | 2026 Q2 Plan | 2026 Q2 Actual |",
    "| Sales | 5 | 6 | 7 | 8 |",
    "| Name | Ann Miller |  |  |",
    "| City | Rome | Country | Italy |",
    "| Phone | 4711 |  |  |",
    "| North |  | South |  |",
    "| Ann | Bob | Carl | Dora |",
    "| Eve | Finn | Gina | Hugo |",
    "| Room | 5 | Room | 6 |",
  ]);

  const cell = (text: string, properties = "") =>
    `<w:tc><w:tcPr>${properties}</w:tcPr><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`;
  const wide = '<w:gridSpan w:val="2"/>';
  const rows = [
    cell("Budget 2026", '<w:gridSpan w:val="5"/>'),
    cell("Department", '<w:vMerge w:val="restart"/>') + cell("Q1", wide) + cell("Q2", wide),
    cell("", "<w:vMerge/>") + ["Plan", "Actual", "Plan", "Actual"].map((text) => cell(text)).join(""),
    ["Sales", "5", "6", "7", "8"].map((text) => cell(text)).join(""),
  ];
  const table = `<w:body><w:tbl>${rows.map((row) => `<w:tr>${row}</w:tr>`).join("")}</w:tbl></w:body>`;
  expect(
    await extractText(await zip({ "word/document.xml": table }), KNOWLEDGE_FILE_TYPES.get("docx") ?? ""),
  ).toBe(
    "Budget 2026\n\n| Department | Q1 Plan | Q1 Actual | Q2 Plan | Q2 Actual |\n| --- | --- | --- | --- | --- |\n| Sales | 5 | 6 | 7 | 8 |",
  );
});

test("tables below each other on a sheet have their own columns, and a gap within one is none", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Overview");
  sheet.addRows([
    ["Total", "", 11],
    ["Customer", "City", "Sales"],
    ["Miller", "Rome", 5],
    [],
    ["Smith", "Bonn", "open"],
    ["Weber", "Wien", 6],
    [],
    ["Warehouse"],
    ["Article", "Stock"],
    ["Paper", 50],
    [],
    ["Order", "Pieces"],
    ["K-1", 7],
    [],
    ["Total", 2000],
    ["Tax", 380],
  ]);
  for (const row of [12, 15]) sheet.getRow(row).font = { bold: true };
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  const [line, three] = ["| --- | --- |", "| --- | --- | --- |"];
  expect(await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("xlsx") ?? "")).toBe(
    `# Overview\n\n| Total |  | 11 |\n${three}\n\n| Customer | City | Sales |\n${three}\n| Miller | Rome | 5 |\n| Smith | Bonn | open |\n| Weber | Wien | 6 |\n\nWarehouse\n\n| Article | Stock |\n${line}\n| Paper | 50 |\n\n| Order | Pieces |\n${line}\n| K-1 | 7 |\n| Total | 2000 |\n| Tax | 380 |`,
  );
});

test("each part of a long table names its columns", async () => {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet("Prices");
  sheet.getCell("B1").value = "Valid from May";
  const rows = Array.from({ length: 400 }, (_, at) => [`K-${String(at + 1).padStart(4, "0")}`, at, "a | b"]);
  for (const [row, cells] of [["编号", "单价", "Notes"], ...rows].entries())
    for (const [at, value] of cells.entries()) sheet.getCell(row + 3, 2 + 2 * at).value = value;
  const bytes = new Uint8Array(await workbook.xlsx.writeBuffer());
  const chunks = splitIntoChunks(await extractText(bytes, KNOWLEDGE_FILE_TYPES.get("xlsx") ?? ""));
  const head = "| 编号 | 单价 | Notes |\n| --- | --- | --- |\n";
  expect(chunks[0]?.content.startsWith(`Valid from May\n\n${head}| K-0001 | 0 | a \\| b |`)).toBe(true);
  expect(chunks.slice(1).every(({ content }) => content.startsWith(`${head}| K-`))).toBe(true);
  const written = chunks.flatMap(({ content }) => content.match(/K-\d+/g));
  expect(written).toEqual(rows.map(([name]) => name));
  expect(Math.max(...chunks.map(({ content }) => content.length))).toBeLessThanOrEqual(1000);
  const list = rows.map(([name, price]) => `${name};${price},50`).join("\r\n");
  const parts = splitIntoChunks(`Prices, May;\r\nArticle;Price\r\n${list}`, "text/csv");
  expect(parts.length).toBeGreaterThan(4);
  expect(parts.every(({ content }) => /^(?:Prices, May;\n)?Article;Price\nK-\d{4};/.test(content))).toBe(
    true,
  );
  expect(parts.flatMap(({ content }) => content.match(/K-\d+/g))).toEqual(rows.map(([name]) => name));
});

test.each([
  ["a web page", "Article | Stock | 2026", (name: string) => `${name} | 5 | 7,50`],
  ["a text", "Article\tStock\t2026", (name: string) => `${name}\t5\t7,50`],
  ["a PDF", "  Article     Stock    2026", (name: string) => `${name} M3   5        7,50`],
])("each part of a long table in %s names its columns, also on the next page", (_, head, rowOf) => {
  const rows = Array.from({ length: 300 }, (__, at) => rowOf(`K-${String(at).padStart(4, "0")}`));
  const pages = `${head}\n${rows.slice(0, 150).join("\n")}\nPage 1\n\n${rows.slice(150).join("\n")}`;
  const parts = splitIntoChunks(`Prices\n${pages}\nAll prices with tax.`).map(({ content }) => content);
  expect(parts.length).toBeGreaterThan(4);
  expect(parts.filter((part) => !part.includes(head.trim()))).toEqual([]);
  expect(parts.flatMap((part) => part.match(/K-\d+/g))).toHaveLength(rows.length);
  const columns = "and the mayor spoke of the bridge    whose costs are not yet known to us\n".repeat(60);
  expect(
    splitIntoChunks(columns)
      .map(({ content }) => content)
      .join("\n"),
  ).toBe(columns.trim());
});

test("a table's head stays with its rows, and a row that is too long with nothing else", () => {
  const head = "| A | B |\n| --- | --- |\n";
  const long = `| 1 | ${"word ".repeat(400)}|`;
  const text = `${"x".repeat(980)}\n\n${head}${long}\n| 2 | two |`;
  const contents = splitIntoChunks(text).map(({ content }) => content);
  expect(contents[1]?.startsWith(`${head}| 1 |`)).toBe(true);
  expect(contents.at(-1)).toBe(`${head}| 2 | two |`);
  expect(contents.slice(2, -1).join(" ")).not.toContain("| A |");
});

test("a table of a text file keeps its first cell, though it is empty", () => {
  const text = "\tMon\tTue\nAnn\t1\t2";
  expect(splitIntoChunks(`\n${text}\n`)).toEqual([{ headingPath: [], content: text }]);
});

test("a heading without a text of its own is found, too", () => {
  const clauses =
    "# Lease\n## Rent\n### It is 900 EUR.\n### It is due on Monday.\n## Notice\nThree months.\n## Pets";
  expect(splitIntoChunks(clauses).map(({ headingPath, content }) => [...headingPath, content])).toEqual([
    ["Lease", "Rent", "It is 900 EUR.", "It is 900 EUR."],
    ["Lease", "Rent", "It is due on Monday.", "It is due on Monday."],
    ["Lease", "Notice", "Three months."],
    ["Lease", "Pets", "Pets"],
  ]);
});

test("a long section is cut at sentences and loses nothing", () => {
  const text = "这是一句用来测试切分的话。".repeat(400);
  const contents = splitIntoChunks(text).map(({ content }) => content);
  expect(contents.join("")).toBe(text);
  expect(contents.every((content) => content.length <= 1000 && content.endsWith("。"))).toBe(true);
});
