/*
 * Checks how a package's suggested texts are found and how a second file selection combines with
 * the first, using in-memory files.
 */
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { expect, test } from "vitest";
import { mergePackageFiles, readSkillMetadata } from "./skillPackage.ts";

/**
 * The archive is named pack.zip whatever its entry, which gives the fallback name pack.
 */
const zip = async (name: string, text: string) =>
  new File([await writeZip([{ name, content: new TextEncoder().encode(text) }])], "pack.zip");

test.each([
  [
    "front matter in an archive",
    () => zip("a/SKILL.md", "\uFEFF---\r\nname: sum\r\ndescription: Adds\r\n---\r\n# Other"),
    { name: "sum", description: "Adds" },
  ],
  [
    "the body",
    async () => new File(["# Totals\n\nAdds figures."], "x.md"),
    { name: "Totals", description: "Adds figures." },
  ],
  ["the package's name", () => zip("README.md", "# No"), { name: "pack", manifestPresent: false }],
])("a skill's texts come from %s", async (_, file, expected) => {
  // Spreading expected last lets a case override manifestPresent; the README case sets it to
  // false.
  expect(await readSkillMetadata([await file()])).toMatchObject({ manifestPresent: true, ...expected });
});

test.each([
  [["SKILL.md", "a.md"], ["a.md"], ["SKILL.md", "a.md"], { replaced: 1, isSwitched: false }],
  [["SKILL.md"], ["b.zip"], ["b.zip"], { isSwitched: true }],
  [["a.md"], ["b.md"], ["b.md"], { isSwitched: true }],
])("%j and then %j select %j", (current, added, names, outcome) => {
  const filesOf = (chosen: string[]) => chosen.map((name) => new File(["x"], name));
  const { files, ...rest } = mergePackageFiles(filesOf(current), filesOf(added));
  // Names are compared in order, kept files before added ones. The switch cases leave replaced
  // unchecked.
  expect([files.map(({ name }) => name), rest]).toMatchObject([names, outcome]);
});
