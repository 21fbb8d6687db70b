/*
 * Tests the requests of FolderReader and startingPoint on a real temporary tree with a folder, a
 * file, a link to the folder and a dangling link. The tests share the tree and one reader, so each
 * visit sets the folder that the following calls work in.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { FolderReader, startingPoint } from "./folders.ts";

const root = mkdtempSync(path.join(tmpdir(), "folders-"));
const inRoot = (name: string) => path.join(root, name);
mkdirSync(inRoot("docs"));
writeFileSync(inRoot("report.md"), "text");
symlinkSync(inRoot("docs"), inRoot("link"));
symlinkSync(inRoot("nowhere"), inRoot("broken"));
afterAll(() => rmSync(root, { recursive: true }));

const { requests } = new FolderReader(root);

test("a folder is read in batches, and links are listed as their targets", async () => {
  // 500 names exceed the first batch of 200, so the listing comes as 200, then 300 of a possible
  // 400, then an empty batch that ends it.
  for (let number = 0; number < 500; number += 1) writeFileSync(inRoot(`docs/${number}`), "");
  const { trail } = await requests.visit(inRoot("docs"));
  expect(trail.at(-2)).toEqual({ name: path.basename(root), path: root + path.sep });
  const batches: (readonly string[])[] = [];
  do batches.push(await requests.more());
  while (batches.at(-1)?.length);
  expect(batches.length).toBeGreaterThan(2);
  expect(new Set(batches.flat()).size).toBe(500);
  await requests.visit(root);
  // The system promises no order, hence the sort. The dangling link is listed without a slash,
  // like a file.
  expect([...(await requests.more())].sort()).toEqual(["broken", "docs/", "link/", "report.md"]);
  expect(await requests.details(["report.md", "broken"])).toEqual([
    expect.objectContaining({ size: 4 }),
    null,
  ]);
  await expect(requests.visit(inRoot("nowhere"))).rejects.toThrow("ENOENT");
});

test("a typed name resolves to a folder, an existing file, a new file, or nothing", async () => {
  await requests.visit(root);
  const results: Record<string, string> = {};
  // With the extension md, "report" becomes report.md and is found, while docs/a.txt keeps its own
  // extension. "gone/a" fails because its parent doesn't exist, and "docs/x/" because a slash at
  // the end asks for a folder that isn't there.
  for (const typed of ["docs", "~", "report", "report.md", "new", "docs/a.txt", "gone/a", "docs/x/", " "]) {
    const target = await requests.resolve(typed, "md");
    results[typed] =
      target.kind === "invalid" ? "invalid" : `${target.kind} ${path.relative(root, target.path)}`;
  }
  expect(results).toEqual({
    docs: "folder docs",
    "~": "folder ",
    report: "file report.md",
    "report.md": "file report.md",
    new: "new new.md",
    "docs/a.txt": "new docs/a.txt",
    "gone/a": "invalid",
    "docs/x/": "invalid",
    " ": "folder ",
  });
  // The first two fail the check of the name; "docs" passes it and fails in mkdir, because it
  // exists.
  for (const name of ["../up", "..", "docs"]) await expect(requests.createFolder(name)).rejects.toThrow();
});

test("a dialog starts at its default path, or else at the first fallback that exists", async () => {
  const fallbacks = [undefined, inRoot("gone"), inRoot("docs")];
  expect(await startingPoint(root, fallbacks)).toEqual({ folder: root, name: "" });
  expect(await startingPoint(inRoot("new.md"), fallbacks)).toEqual({ folder: root, name: "new.md" });
  // Neither path gives a folder: one is relative, the other's parent is missing. Both keep their
  // name and take the third fallback.
  for (const given of ["new.md", inRoot("gone/new.md")]) {
    expect(await startingPoint(given, fallbacks)).toEqual({ folder: inRoot("docs"), name: "new.md" });
  }
});
