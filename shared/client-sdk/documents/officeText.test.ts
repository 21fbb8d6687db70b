/*
 * Runs small packages, built in memory, through both readers of office files: the HTML preview of
 * Word documents and the Markdown extraction. The two helpers reduce each to a string, so a case
 * is just input and expected text. Bodies that the preview refuses show as undefined, while the
 * extraction rejects with a code.
 */
import { expect, test } from "vitest";
import { convertLocalDocxDocumentToHtml } from "./docxPreview.ts";
import { extractOfficeMarkdown } from "./officeMarkdown.ts";
import { patchLastEntry, sampleDocument, sampleWorkbook, workbookOf, zipOf } from "./testing/samples.ts";

/**
 * A refused document has no body to match, so it gives undefined rather than an empty string. The
 * `s` flag lets the match run across line breaks in the text.
 */
const bodyOf = async (bytes: Uint8Array) =>
  /<body>(.*)<\/body>/s.exec((await convertLocalDocxDocumentToHtml({ bytes, name: "a.docx" })) ?? "")?.[1];
/**
 * The callback words the headings, which is where "sheet 3" and "slide 1" in the expectations come
 * from.
 */
const markdown = async (bytes: Uint8Array | Promise<Uint8Array>, extension: string) =>
  extractOfficeMarkdown(await bytes, extension, (kind, number) => `${kind} ${number}`);

test("a Word document shows its text and tables, escaped", async () => {
  expect(await bodyOf(await sampleDocument())).toBe(
    "<p>季度报告</p><p>Sales grew in Q3 &lt;by 13%&gt; &amp; costs fell.</p><p><br></p><table><tr><td><p>Region</p></td><td><p>Q3</p></td></tr><tr><td><p>华东</p></td><td><p>4890</p></td></tr></table><p>Outlook</p>",
  );
});

const nested = (depth: number) => "<w:p>".repeat(depth) + "</w:p>".repeat(depth);

// Undefined stands for a refused body. The pair of 64 and 65 levels pins the nesting limit from
// both sides, so a changed limit has to change both. The text tags that are never closed must cost
// neither the paragraph around them nor a scan that outlasts the test's time limit.
test.each([
  ["a hyphen that parts no line", "<w:p><w:t>10</w:t><w:noBreakHyphen/><w:t>12</w:t></w:p>", "<p>10-12</p>"],
  ["a text box", "<w:p><w:t>a</w:t><w:tab/><w:p><w:t>b </w:t><w:br/></w:p></w:p>", "<p>a\tb\n</p>"],
  [
    "merged cells",
    '<w:tbl><w:tr><w:trPr><w:gridBefore w:val="1"/></w:trPr><w:tc><w:tcPr><w:gridSpan w:val="2"/></w:tcPr><w:p/></w:tc><w:tc><w:p/></w:tc></w:tr></w:tbl>',
    '<table><tr><td colspan="1"></td><td colspan="2"><p><br></p></td><td><p><br></p></td></tr></table>',
  ],
  ["64 levels", nested(64), "<p><br></p>"],
  ["65 levels", nested(65), undefined],
  ["too many blocks", "<w:p/>".repeat(20_001), undefined],
  ["a row outside a table", "<w:tr></w:tr>", undefined],
  ["an open table", "<w:p/><w:tbl>", undefined],
  ["a document type", "<!doctype x><w:p/>", undefined],
  ["text that never ends", `<w:p>${"<w:t>".repeat(1e6)}</w:p>`, "<p><br></p>"],
])("a body with %s", async (_, body, html) => {
  expect(await bodyOf(await zipOf({ "word/document.xml": `<w:body>${body}</w:body>` }))).toBe(html);
});

test("office files become Markdown", async () => {
  // Markdown needs only the "<" escaped here, so ">" and "&" stay as they are, unlike in the HTML
  // above.
  expect(await markdown(sampleDocument(), ".docx")).toMatch(
    /^季度报告\n\nSales grew in Q3 \\<by 13%> & costs fell.\n\nRegion/,
  );
  expect(await markdown(sampleWorkbook(), ".xlsx")).toContain(
    "## sheet 3: Notes\n\n| a\\|b<br>c |  | Draft |\n| --- | --- | --- |",
  );
  // The same box stands in both Choice and Fallback but must be read once, and the tab stop in the
  // paragraph's properties must not become a tab. Markdown gives the box a paragraph of its own,
  // whereas the preview keeps it in line.
  const box = "<w:txbxContent><w:p><w:t>Box: </w:t></w:p></w:txbxContent>";
  const anchor = `<mc:Choice>${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback>`;
  const boxed = `<w:body><w:p><w:pPr><w:tabs><w:tab/></w:tabs></w:pPr>${anchor}<w:t>Due in May</w:t></w:p></w:body>`;
  expect(await markdown(zipOf({ "word/document.xml": boxed }), ".docx")).toBe("Box:\n\nDue in May");
  expect(await bodyOf(await zipOf({ "word/document.xml": boxed }))).toBe("<p>Box: Due in May</p>");
  // Slide 10 is listed first and stored as UTF-16 with a byte order mark. It must still come
  // second, and the headings count positions, not the numbers in the names.
  const slides = {
    "ppt/slides/slide10.xml": Buffer.from("\uFEFF<a:p><a:t>十</a:t></a:p>", "utf16le"),
    "ppt/slides/slide2.xml": "<a:t>two</a:t>",
  };
  expect(await markdown(zipOf(slides), ".pptx")).toBe("## slide 1\n\ntwo\n\n## slide 2\n\n十");
});

test("packages that are damaged or would grow without end are refused with their code", async () => {
  const valid = await zipOf({ "ppt/slides/slide1.xml": "<a:t>one</a:t>" });
  // One MiB above the limit for a single part.
  const video = { "word/document.xml": "<w:t>text</w:t>", "media/video": new Uint8Array(33 * 1024 * 1024) };
  const cases = [
    [Buffer.concat([valid, Buffer.of(0)]), ".pptx", "OFFICE_ZIP_INVALID"],
    [patchLastEntry(valid, 24, 99), ".pptx", "OFFICE_ZIP_INVALID"],
    [await zipOf({ "a/../b": "" }), ".pptx", "OFFICE_ZIP_INVALID"],
    [patchLastEntry(valid, 8, 1), ".pptx", "OFFICE_ENCRYPTED"],
    [await zipOf(video), ".pptx", "OFFICE_ZIP_TOO_LARGE"],
    [await workbookOf(['<row><c r="ZZZZZZ1"/></row>']), ".xlsx", "DOCUMENT_TOO_LARGE"],
    [await workbookOf([`<row><c r="XFD1"/></row>${"<row/>".repeat(1000)}`]), ".xlsx", "DOCUMENT_TOO_LARGE"],
  ] as const;
  for (const [bytes, extension, code] of cases)
    await expect(markdown(bytes, extension)).rejects.toThrow(`DESKTOP_PERSONAL_WIKI_${code}`);
  // The package refused as .pptx is read as .docx, where only the body counts against the limits.
  expect(await markdown(zipOf(video), ".docx")).toBe("text");
});
