/*
 * Checks the readers for a note's folder, text and file name at their limits: good values come
 * back in the wiki's form, bad ones throw the field's own code.
 */
import { expect, test } from "vitest";
import {
  readPersonalWikiBody,
  readPersonalWikiFileName,
  readPersonalWikiParentPath,
} from "./personalWikiFields.ts";

test("a wiki's folder is one inside it", () => {
  // Only Windows takes a backslash as a separator and gets `/` for it; elsewhere it is part of a
  // name and stays.
  const parted = process.platform === "win32" ? "docs/notes" : "docs\\notes";
  expect(["", "docs/notes", "docs\\notes"].map(readPersonalWikiParentPath)).toEqual([
    "",
    "docs/notes",
    parted,
  ]);
  const outside = [
    "/docs",
    "C:/docs",
    "C:docs",
    "docs:x",
    "docs//notes",
    "docs/",
    "docs/../x",
    ".",
    "a\nb",
    undefined,
  ];
  for (const path of outside) {
    expect(() => readPersonalWikiParentPath(path)).toThrow("WORKBENCH_ACP_PERSONAL_WIKI_PATH_INVALID");
  }
});

test("notes and files come into the wiki in its own form, or not at all", () => {
  expect(["", "a\r\nb\rc\n"].map(readPersonalWikiBody)).toEqual(["", "a\nb\nc\n"]);
  expect(readPersonalWikiFileName(" 周报.pdf ")).toBe("周报.pdf");
  // The first text is one character over the limit.
  for (const body of ["x".repeat(2_000_001), "a\0", "a\f", undefined]) {
    expect(() => readPersonalWikiBody(body)).toThrow("WORKBENCH_ACP_PERSONAL_WIKI_WRITE_INVALID");
  }
  // Blank names fail after trimming; 256 characters are one too many.
  for (const name of ["  ", "a/b", "a\\b", "..", "a\nb", "x".repeat(256)]) {
    expect(() => readPersonalWikiFileName(name)).toThrow("WORKBENCH_ACP_PERSONAL_WIKI_IMPORT_INVALID");
  }
});
