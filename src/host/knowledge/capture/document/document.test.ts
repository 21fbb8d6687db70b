import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import type { ContentBlock } from "../extraction/document.ts";
import { imageInfo, type EmbeddedImage } from "./images.ts";
import { writeDocument } from "./writeDocument.ts";

const paragraph = (text: string, marks = {}): ContentBlock => ({
  type: "paragraph",
  content: [{ text, ...marks }],
});

async function partsOf(blocks: readonly ContentBlock[], images = new Map<string, EmbeddedImage>()) {
  const entries = openZip(await writeDocument({ blocks }, images));
  const texts = entries.map(async (entry) => [entry.name, Buffer.from(await entry.read(1e9)).toString()]);
  return Object.fromEntries(await Promise.all(texts)) as Record<string, string>;
}

const bodyOf = async (blocks: readonly ContentBlock[]) =>
  (await partsOf(blocks))["word/document.xml"]?.replace(/^.*<w:body>|<w:sectPr\/>.*$/g, "");

test("an empty page is a whole document", async () => {
  const parts = await partsOf([]);
  expect(Object.keys(parts)).toEqual([
    "[Content_Types].xml",
    "_rels/.rels",
    "word/document.xml",
    "word/_rels/document.xml.rels",
    "word/styles.xml",
    "word/numbering.xml",
  ]);
  expect(parts["word/_rels/document.xml.rels"]).toMatch(/Id="r1".*styles\.xml.*Id="r2".*numbering\.xml/);
});

test("texts are written as they are, less what XML can't hold", async () => {
  const body = await bodyOf([
    paragraph('a\u0001 <b> & "c"\ud800\n😀', { bold: true, code: true }),
    { type: "code", text: "1\n2\n3" },
  ]);
  expect(body).toContain("a &lt;b&gt; &amp; &quot;c&quot;</w:t><w:br/>");
  expect(body).toContain(">😀<");
  expect(body?.match(/<w:br\/>/g)).toHaveLength(3);
});

test("links lead to web pages only", async () => {
  const parts = await partsOf([
    paragraph("a", { href: "https://example.com/?a&b" }),
    paragraph("b", { href: "https://u:p@example.com/" }),
    paragraph("c", { href: "file:///etc/passwd" }),
  ]);
  expect(parts["word/document.xml"]?.match(/<w:hyperlink /g)).toHaveLength(1);
  expect(parts["word/_rels/document.xml.rels"]).toContain(
    'Target="https://example.com/?a&amp;b" TargetMode="External"',
  );
});

test("every list counts for itself, at its depth", async () => {
  const inner: ContentBlock = { type: "list", ordered: false, start: Number.NaN, items: [[paragraph("b")]] };
  const table: ContentBlock = {
    type: "table",
    rows: [{ cells: [{ header: false, rowSpan: 1, colSpan: 1, blocks: [inner] }] }],
  };
  const parts = await partsOf([
    { type: "list", ordered: true, start: 4, items: [[paragraph("a"), inner, table]] },
  ]);
  const levels = parts["word/document.xml"]?.matchAll(/<w:ilvl w:val="(\d)"\/><w:numId w:val="(\d)"/g);
  expect(levels?.map(([, level, list]) => `${level}/${list}`).toArray()).toEqual(["0/1", "1/2", "0/3"]);
  const instances = parts["word/numbering.xml"]?.matchAll(
    /abstractNumId w:val="(\d)"\/><w:lvlOverride w:ilvl="(\d)"><w:startOverride w:val="(\d)"/g,
  );
  expect(instances?.map(([, ...values]) => values.join("")).toArray()).toEqual(["104", "011", "001"]);
});

const cell = (text: string, rowSpan = 1, colSpan = 1) => ({
  header: false,
  rowSpan,
  colSpan,
  blocks: [paragraph(text)],
});

test("cells that span rows reach into the rows below, and an empty row is none", async () => {
  const rows = [
    { cells: [] },
    { cells: [cell("a", 3, 2), cell("b")] },
    { cells: [cell("c")] },
    { cells: [] },
  ];
  const body = await bodyOf([
    { type: "table", rows },
    { type: "table", rows: [{ cells: [] }] },
  ]);
  const drawn = body
    ?.split("<w:tr>")
    .slice(1)
    .map((row) =>
      row
        .matchAll(/gridSpan w:val="(\d)"\/>(?:<w:vMerge( w:val="restart")?\/>)?<\/w:tcPr>.*?<\/w:tc>/g)
        .map(([text, span, start]) => `${span}${start ? "+" : text.includes("vMerge") ? "|" : ""}`)
        .toArray(),
    );
  expect(drawn).toEqual([["2+", "1"], ["2|", "1"], ["2|"]]);
  expect(body?.match(/<w:tbl>/g)).toHaveLength(1);
});

test("a few cells with huge spans end with a failure, not with gigabytes", async () => {
  const rows = [
    { cells: Array.from({ length: 1000 }, () => cell("a", 65_534)) },
    ...Array.from({ length: 65_000 }, () => ({ cells: [] })),
  ];
  await expect(writeDocument({ blocks: [{ type: "table", rows }] }, new Map())).rejects.toThrow(
    "sourceTooLarge",
  );
});

test("images are drawn in their proportions, or told by their text", async () => {
  const bytes = PNG.sync.write(new PNG({ width: 1200, height: 800 }));
  const info = imageInfo(bytes);
  expect(info).toEqual({ extension: "png", width: 1200, height: 800 });
  if (!info) return;
  const image = (assetId: string): ContentBlock => ({ type: "image", assetId, alt: "A cat" });
  const parts = await partsOf(
    [image("image-1"), image("image-2")],
    new Map([["image-1", { ...info, bytes }]]),
  );
  expect(parts["word/document.xml"]).toContain('<wp:extent cx="5715000" cy="3810000"/>');
  expect(parts["word/document.xml"]).toContain(">A cat</w:t>");
  expect(Object.keys(parts)).toContain("word/media/image-1.png");
});

const jpeg = (marker: number, length = 17) =>
  Buffer.from([
    0xff,
    0xd8,
    0xff,
    0xe0,
    0,
    4,
    1,
    1,
    0xff,
    marker,
    0,
    length,
    8,
    0,
    200,
    1,
    44,
    ...Array<number>(10).fill(0),
  ]);

test.each([
  ["a progressive JPEG", jpeg(0xc2), { extension: "jpeg", width: 300, height: 200 }],
  ["an arithmetic-coded JPEG", jpeg(0xc9), undefined],
  ["a JPEG that ends early", jpeg(0xc0, 90), undefined],
  ["a GIF", Buffer.from("GIF89a000000000000000000000"), undefined],
  ["a PNG without width", PNG.sync.write(new PNG({ width: 1, height: 1 })).fill(0, 16, 20), undefined],
])("%s", (_case, bytes, info) => {
  expect(imageInfo(bytes)).toEqual(info);
});
