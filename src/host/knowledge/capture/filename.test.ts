import { expect, test } from "vitest";
import { documentFilename } from "./filename.ts";

test.each([
  ["a/b:c", "a_b_c"],
  [" About. . ", "About"],
  ["...", "example.com"],
  ["CON", "_CON"],
  ["lpt1.notes", "_lpt1.notes"],
  ["console", "console"],
  ["a\u202egnp", "a_gnp"],
  ["汉".repeat(200), "汉".repeat(155)],
  [`${"a".repeat(154)}😀`, "a".repeat(154)],
])("%s is saved as %s", (title, name) => {
  expect(documentFilename(title, new URL("https://example.com/"))).toBe(`${name}.docx`);
});
