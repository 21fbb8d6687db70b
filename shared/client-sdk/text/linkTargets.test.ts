/*
 * Checks which hrefs count as local files and which attachment a link leads to, and that pictures
 * are found beside a huge embedded one. Other hosts and schemes must give undefined, also when
 * their slashes are percent-encoded or written as backslashes.
 */
import { expect, test } from "vitest";
import { normalizeLocalFileReference, resolveMessageAttachment, shownPictures } from "./linkTargets.ts";

// "#v1.2" is cut off because "report.md" already ends in an extension; "out/C" has none, so
// "out/C#-Tips.md" stays whole.
test.each([
  ["file:///C:/Plans/q3.md", "C:/Plans/q3.md"],
  ["file://localhost/tmp/q3%20plan.md#top", "/tmp/q3 plan.md"],
  ["out/C#-Tips.md", "out/C#-Tips.md"],
  ["LICENSE#L3", "LICENSE"],
  ["report.md#v1.2", "report.md"],
  ["file://files.example/share/run.exe", undefined],
  ["file://ann@localhost/tmp/q3.md", undefined],
  ["//files.example/share/run.exe", undefined],
  ["\\\\files.example\\share\\run.exe", undefined],
  ["%2F%2Ffiles.example/run.exe", undefined],
  ["javascript:alert(1)", undefined],
  ["a".repeat(5000), undefined],
])("%s names %s", (href, path) => expect(normalizeLocalFileReference(href)).toBe(path));

test("a link finds its attachment by id, by path, or by a name that only one has", () => {
  const attachments = [
    { id: "A1", name: "plan.md", path: "out\\plan.md" },
    { id: "a2", name: "plan.md" },
    { id: "a3", name: "costs.xlsx" },
    { id: "a4", name: "보고서.pdf".normalize("NFD") },
  ];
  const idOf = (href: string) => resolveMessageAttachment(href, attachments)?.id;
  const links = [
    "attachment://a1",
    "./out/plan.md",
    "costs.xlsx",
    "보고서.pdf",
    "plan.md",
    "attachment://a9",
  ];
  // Two attachments are called "plan.md" and neither has that as its path, so the bare name finds
  // none.
  expect(links.map(idOf)).toEqual(["A1", "A1", "a3", "a4", undefined, undefined]);
});

test("a text with a large embedded picture can be read for its others", () => {
  const embedded = `data:image/png;base64,${"A".repeat(12_000_000)}`;
  expect([...shownPictures(`![](${embedded}) ![](a(1).png)`)].map(({ length }) => length)).toEqual([
    embedded.length,
    8,
  ]);
});
