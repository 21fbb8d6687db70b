/*
 * Runs the attachment step over one note that mixes code spans, a quote, a fenced block and
 * pictures, with a resolver that knows four spellings and refuses the rest. The expected body is
 * the input with only the attachable lines replaced, so any other change to the text fails the
 * test. It ends with a note without files and with media that lack a directory.
 */
import { expect, test } from "vitest";
import { preparePersonalWikiReferencedFiles } from "./referencedFiles.ts";

const body = [
  "See `/w/a [1].PDF`, again ` ./a [1].PDF ` and `/etc/passwd`, ``/w/a.pdf`` and `npm`.",
  "> `/w/a.pdf`",
  "~~~",
  "`/w/a.pdf`",
  "```",
  "`/w/a.pdf`",
  "~~~~",
  "![May](img/May%20sales.png) ![June](no.png)",
  "`C:\\w\\Makefile`\r",
  "",
].join("\n");

test("a note's local files become attachments, but neither quoted nor refused ones", async () => {
  const names: Readonly<Record<string, string>> = {
    "/w/a [1].PDF": "a [1].PDF",
    "./a [1].PDF": "a [1].PDF",
    "C:\\w\\Makefile": "Makefile",
    "img/May sales.png": "May sales.png",
  };
  // Both spellings of the PDF answer one path, so they must share file-2.pdf.
  const resolveFile = async (file: string) => {
    const name = names[file];
    if (name === undefined) throw new Error("refused");
    return { name, path: `/w/${name}` };
  };
  const media = [{ sourcePath: "/m.png", name: "image-1.png" }];
  const found = await preparePersonalWikiReferencedFiles(body, resolveFile, media, "assets");
  const link = "[a &#91;1&#93;.PDF](<assets/file-2.pdf>)";
  // The body ends with a newline, so -2 is the Makefile line; its carriage return must survive
  // behind the link.
  const lines = body.split("\n").with(-2, "[Makefile](<assets/file-3.bin>)\r");
  lines[0] = `See ${link}, again ${link} and \`/etc/passwd\`, \`\`/w/a.pdf\`\` and \`npm\`.`;
  lines[7] = "![May](<assets/file-4.png>) ![June](no.png)";
  expect(found.bodyMarkdown).toBe(lines.join("\n"));
  expect(found.assets.map(({ name }) => name)).toEqual([
    "image-1.png",
    "file-2.pdf",
    "file-3.bin",
    "file-4.png",
  ]);
  expect(await preparePersonalWikiReferencedFiles("text", resolveFile)).toEqual({
    bodyMarkdown: "text",
    assets: [],
  });
  await expect(preparePersonalWikiReferencedFiles("", resolveFile, media)).rejects.toThrow(
    "MEDIA_UNAVAILABLE",
  );
});
