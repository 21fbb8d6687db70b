/*
 * Builds small ZIP packages in memory and checks which ones `isOfficePackage` accepts. The valid
 * word package is the base that the cases extend or patch.
 */
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { expect, test } from "vitest";
import { isOfficePackage } from "./officePackage.ts";

const DOCUMENT = ["[Content_Types].xml", "_rels/.rels", "word/document.xml"];
const packageOf = async (...names: string[]) =>
  Buffer.from(await writeZip(names.map((name) => ({ name, content: "<x/>" }))));

test("a package is one complete archive of its own kind", async () => {
  const document = await packageOf(...DOCUMENT);
  expect(isOfficePackage(document, ".docx")).toBe(true);
  expect(isOfficePackage(document, ".docm")).toBe(true);
  expect(isOfficePackage(document, ".xlsx")).toBe(false);
  // Something may hide behind the archive, or in what only one of its two directories names.
  expect(isOfficePackage(Buffer.concat([document, Buffer.from("x")]), ".docx")).toBe(false);
  const renamed = Buffer.from(document);
  // The first match lies in a local header, so the directory still names `word/document.xml` and
  // the two disagree.
  renamed.write("x", renamed.indexOf("word/"));
  expect(isOfficePackage(renamed, ".docx")).toBe(false);
  const bomb = Buffer.from(document);
  // Offset 24 of a directory header holds the declared expanded size; 200 MiB is over the limit of
  // 100 MiB.
  bomb.writeUInt32LE(200 * 1024 * 1024, bomb.indexOf("PK\u0001\u0002") + 24);
  expect(isOfficePackage(bomb, ".docx")).toBe(false);
  expect(isOfficePackage(Buffer.from("PK"), ".docx")).toBe(false);
});

// `WORD/document.xml` repeats an earlier name once in lower case; `xl/workbook.xml` is another
// kind's main part.
test.each(["xl/workbook.xml", "WORD/document.xml", "../x", "a/./b", "/x", "a%2fb", "a\\b"])(
  "a package with %s is refused",
  async (name) => expect(isOfficePackage(await packageOf(...DOCUMENT, name), ".docx")).toBe(false),
);
