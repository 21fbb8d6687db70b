/*
 * Checks which relative paths an attachment may have, by their length, characters and segments,
 * and that the last segment equals the name.
 */
import { expect, test } from "vitest";
import { isWorkbenchAttachmentRelativePath } from "./attachmentFiles.ts";

test("a path stays below its folder, ends in the file's name and works on every system", () => {
  const accepts = (path: string) => isWorkbenchAttachmentRelativePath(path, path.split("/").at(-1) ?? "");
  const accepted = ["a.txt", "docs/.a/b c.txt", "console.md", "com10.txt", `${"a".repeat(255)}/b`];
  const refused = "/a a//b a/ ./a a/../b a\\b C:a a\n a./b aux/b Aux.md com7.log".split(" ");
  // Added apart because splitting at spaces can't yield an entry that contains one. The last has 3
  // × 1366 + 1 = 4099 characters, over the limit of 4096.
  refused.push("", "a /b", `${"a".repeat(256)}/b`, `${"ab/".repeat(1366)}a`);
  expect(accepted.filter((path) => !accepts(path))).toEqual([]);
  expect(refused.filter(accepts)).toEqual([]);
  expect(isWorkbenchAttachmentRelativePath("docs/a.txt", "b.txt")).toBe(false);
});
