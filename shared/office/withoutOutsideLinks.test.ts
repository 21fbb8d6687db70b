/*
 * Checks that addresses a program would load by itself are replaced or removed, in packages as
 * well as in bare or gzipped files, while hyperlinks and text survive. Samples are built in
 * memory, sent through withoutOutsideLinks and, if zipped, read back with openParts. Two further
 * promises are covered: markup in a disguising encoding is rejected, and input without anything to
 * change comes back as the same object.
 */
import { gzipSync } from "node:zlib";
import { zipOf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { expect, test } from "vitest";
import { openParts } from "./text/parts.ts";
import { withoutOutsideLinks } from "./withoutOutsideLinks.ts";

/**
 * Must equal the replacement that the code writes, since whole parts are compared.
 */
const NOWHERE = "http://127.0.0.1:1/";

test.each([
  [
    "picture",
    String.raw`<Relationship Id="a" Type="x/image" Target="\\stranger\a.png" TargetMode="External"/>`,
  ],
  ["film", `<Relationship TargetMode='External' Target='http://stranger/b' Type='x/video'/>`],
  ["OpenDocument picture", `<draw:image xlink:type="simple" xlink:href="file:///home/a.png"/>`],
  ["disguised address", `<draw:image xlink:href="&#46;&#46;/a.png"/>`],
])("a %s from outside leads nowhere, and the rest stays", async (_, link) => {
  // Must come out unchanged: external hyperlinks, and pictures that lie within the package.
  const rest = [
    `<Relationship Type="x/hyperlink" Target="https://example.com/" TargetMode="External"/>`,
    `<Relationship Type="x/image" Target="../media/a.png"/>`,
    `<text:a xlink:href="https://example.com/">条款</text:a><draw:image xlink:href="Pictures/a.png"/>`,
  ].join("");
  const name = link.startsWith("<Rel") ? "ppt/slides/_rels/slide1.xml.rels" : "content.xml";
  // UTF-16 with a byte order mark, and a comment with a lone quote that must not upset the search
  // for attributes.
  const given = `\ufeff<?xml version="1.0" encoding="UTF-16"?><!-- <a " -->${link}${rest}`;
  const file = await zipOf({ [name]: Buffer.from(given, "utf16le"), "a.xml": "<a>条款</a>" });
  const read = openParts(await withoutOutsideLinks(file));
  // Only the address of the first link differs, and its quotes become double. The byte order mark
  // is gone and the declaration says UTF-8, as changed parts are written in it.
  expect(read(name)).toBe(
    `<?xml version="1.0" encoding="UTF-8"?><!-- <a " -->${link.replace(/(Target|xlink:href)=(["']).*?\2/, `$1="${NOWHERE}"`)}${rest}`,
  );
  expect(read("a.xml")).toBe("<a>条款</a>");
});

const HERE = "file:///home/a.png";

/**
 * Removes tags that were escaped into text, as in a title: they may still name the file, but load
 * nothing.
 */
const withoutText = (markup: string) => markup.replace(/&lt;[^>]*>/g, "");

/** As they are, they are all shown by LibreOffice, whatever the file is called. */
test.each([
  [
    "web page",
    `<p><IMG/sRc=&#102;ile:///home/a.png><base href=/home/><a href="https://example.com/">条款</a>`,
  ],
  [
    "styles",
    String.raw`<p style="background:u\72l(${HERE})">条款<style>b{background:url(${HERE})}@import "${HERE}"</style>`,
  ],
  ["hidden element", `<title><img src="${HERE}">条款</title><!-- --><script src="${HERE}">"</p>"</script>`],
  [
    "rich text",
    String.raw`{\rtf1 {\field{\*\fldinst {\b INCL}UDE\'50ICTURE "${HERE}"}{\fldrslt a}}{\b \'cc\'f5}}`,
  ],
  [
    "flat OpenDocument",
    `<?xml version="1.0"?><o:document xmlns:o="o"><d:image x:href="${HERE}"/>条款</o:document>`,
  ],
  [
    "vector picture",
    `<!-- > --><svg xmlns="s"><image href="${HERE}"/><a href="https://example.com/">条款</a></svg>`,
  ],
])("a %s names no file of this computer", async (_, text) => {
  const isRichText = text.startsWith("{");
  // A changed gzip file comes back unpacked, so both results can be decoded alike.
  const [packed, plain] = [gzipSync(text), Buffer.from(text)];
  for (const given of isRichText ? [plain] : [plain, packed]) {
    const harmless = new TextDecoder().decode(await withoutOutsideLinks(given));
    expect(withoutText(harmless)).not.toMatch(/home|<script/);
    expect(harmless).toContain(isRichText ? String.raw`{\fldrslt a}}{\b \'cc\'f5}}` : "条款");
    if (text.includes("example")) expect(harmless).toContain(`<a href="https://example.com/">`);
  }
  const nested = await zipOf({ "Pictures/a.png": text, "content.xml": "<a/>" });
  expect(withoutText(openParts(await withoutOutsideLinks(nested))("Pictures/a.png"))).not.toContain("home");
});

test("no encoding hides markup", async () => {
  // Without a byte order mark, a zero byte follows each letter. Within the package the failure
  // gets through because content.xml is a part that names what is loaded; other parts would be
  // emptied instead.
  const wide = Buffer.from(`<draw:image xlink:href="${HERE}"/>`, "utf16le");
  await expect(withoutOutsideLinks(wide)).rejects.toThrow("OFFICE_PACKAGE_INVALID");
  const file = await zipOf({ "content.xml": wide });
  await expect(withoutOutsideLinks(file)).rejects.toThrow("OFFICE_PACKAGE_INVALID");
});

test("what names nothing stays as it is: binary files, tables and hyperlinks", async () => {
  // The three bytes after "\bin3 " are data, so those braces close no group.
  const link = String.raw`{\rtf1{\field{\*\fldinst HYPERLINK "https://example.com/"}{\fldrslt a}}{\pict\bin3 }}}}`;
  for (const text of ["\u0001<img src='/home/a.png'>", "a,b\n<b,/home/a.png", link]) {
    const file = Buffer.from(text);
    // Compares identity: the same buffer is returned, not an equal copy.
    expect(await withoutOutsideLinks(file)).toBe(file);
  }
});

test("a file without such links stays as it is", async () => {
  const file = await zipOf({ "content.xml": `<draw:image xlink:href="Pictures/a.png"/>` });
  expect(await withoutOutsideLinks(file)).toBe(file);
});
