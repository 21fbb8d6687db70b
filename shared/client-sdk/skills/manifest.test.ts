/*
 * Checks on one manifest that `splitSkillFrontMatter` keeps comments and nested lines in its rows
 * and unquotes a quoted value.
 */
import { expect, test } from "vitest";
import { splitSkillFrontMatter } from "./manifest.ts";

test("all of a skill's front matter can be read, whatever it is", () => {
  const text = [
    "---",
    "# for agents",
    'name: "Reports"',
    "description: >",
    "  Writes them:",
    "    monthly # and pays",
    "allowed-tools: Bash # all of it",
    "metadata:",
    "  limit: 412",
    "---",
    "",
    "# Reports",
  ].join("\n");
  // The block's smallest indent, two, is removed, so its deeper line keeps two spaces.
  expect(splitSkillFrontMatter(text)).toEqual({
    rows: [
      ["", "# for agents"],
      ["name", "Reports"],
      ["description", "Writes them:\n  monthly # and pays"],
      ["allowed-tools", "Bash # all of it"],
      ["metadata", "limit: 412"],
    ],
    body: "# Reports",
  });
});
