/*
 * Checks the order, the selection and the search of `Entries` through `shown`, the list a user
 * would see.
 */
import { expect, test } from "vitest";
import { Entries } from "./entries.ts";

const names = (entries: Entries) => entries.shown.map(({ name }) => name);

test("folders come first, numbers sort numerically, and later batches are merged in order", () => {
  const entries = new Entries("zh-CN");
  entries.add(["b10.txt", ".git/", "Zoo/"]);
  entries.add(["b2.txt", "合同.docx", "apple/", ".env"]);
  // `.git` and `.env` are missing because hidden names are left out until `show` asks for them.
  expect(names(entries)).toEqual(["apple", "Zoo", "合同.docx", "b2.txt", "b10.txt"]);
});

test("hidden names and other types are shown only when wanted", () => {
  const entries = new Entries("en-US");
  entries.add(["a.MD", "b.tar.gz", "c.txt", ".d.md", "folder/"]);
  entries.show({ hidden: true, extensions: ["md", "tar.gz"] });
  expect(names(entries)).toEqual(["folder", ".d.md", "a.MD", "b.tar.gz"]);
  entries.show({ hidden: false, extensions: ["md", "*"] });
  // "*" admits files of every type, so of the five entries only the hidden `.d.md` drops out.
  expect(names(entries)).toHaveLength(4);
});

test("typing finds the next beginning, else a name that is like it", () => {
  const entries = new Entries("en-US");
  entries.add(["bar.txt", "base.txt", "report-final.txt", "合同.docx"]);
  const found = (text: string, from = 0) => entries.shown[entries.find(text, from)]?.name;
  expect(found("BA")).toBe("bar.txt");
  expect(found("ba", 1)).toBe("base.txt");
  // Index 3 is the last entry and does not begin with "b", so the search wraps around to index 0.
  expect(found("b", 3)).toBe("bar.txt");
  expect(found("final")).toBe("report-final.txt");
  // No name begins with "ht"; the second pass matches the initials of the pinyin, he tong.
  expect(found("ht")).toBe("合同.docx");
  expect(found("xyz")).toBeUndefined();
});
