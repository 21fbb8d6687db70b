import { zipOf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { expect, test } from "vitest";
import { openParts } from "./text/parts.ts";
import { withoutOutsideLinks } from "./withoutOutsideLinks.ts";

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
  const rest = [
    `<Relationship Type="x/hyperlink" Target="https://example.com/" TargetMode="External"/>`,
    `<Relationship Type="x/image" Target="../media/a.png"/>`,
    `<text:a xlink:href="https://example.com/">条款</text:a><draw:image xlink:href="Pictures/a.png"/>`,
  ].join("");
  const name = link.startsWith("<Rel") ? "ppt/slides/_rels/slide1.xml.rels" : "content.xml";
  const given = `\ufeff<?xml version="1.0" encoding="UTF-16"?><!-- <a " -->${link}${rest}`;
  const file = await zipOf({ [name]: Buffer.from(given, "utf16le"), "a.xml": "<a>条款</a>" });
  const read = openParts(await withoutOutsideLinks(file));
  expect(read(name)).toBe(
    `<!-- <a " -->${link.replace(/(Target|xlink:href)=(["']).*?\2/, `$1="${NOWHERE}"`)}${rest}`,
  );
  expect(read("a.xml")).toBe("<a>条款</a>");
});

test("a file without such links stays as it is", async () => {
  const file = await zipOf({ "content.xml": `<draw:image xlink:href="Pictures/a.png"/>` });
  expect(await withoutOutsideLinks(file)).toBe(file);
});
