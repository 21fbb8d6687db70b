import { expect, test } from "vitest";
import { deliveredName, originalNames } from "./outputs.ts";

function namesOf(places: readonly string[], earlier: Parameters<typeof deliveredName>[2] = []) {
  const taken = new Set<string>();
  return places.map((relative) => {
    const name = deliveredName(relative, taken, earlier);
    taken.add(name.toLowerCase());
    return name;
  });
}

test("files of one name in different folders are delivered under names of their own, which they keep", () => {
  const places = ["index.html", "about/Index.html", "team/about/index.html", "team/notes.md"];
  const names = ["index.html", "about-Index.html", "team-about-index.html", "notes.md"];
  expect(namesOf(places)).toEqual(names);

  const earlier = places.map((place, index) => ({ place, fileName: names[index] ?? "" }));
  for (const [index, place] of places.entries()) expect(namesOf([place], earlier)).toEqual([names[index]]);
  // A new page takes no other's place. What people have attached comes back from any folder.
  expect(namesOf(["contact/index.html"], earlier)).toEqual(["contact-index.html"]);
  expect(namesOf(["output/report.md"], [{ fileName: "report.md" }])).toEqual(["report.md"]);
});

test("long names come back whole, so that a changed file takes the place of the one that was given", () => {
  const offer = (site: string) =>
    `2026-01-15 Offer to Miller Machine Tools for the extension of hall ${site}.docx`;
  const inputs = [
    ["a.docx", offer("North")],
    ["2-a.docx", offer("South")],
    ["b.png", "b.png"],
    ["2-b.png", "B.png"],
  ].map(([placed, fileName = ""]) => ({ path: `/work/inputs/${placed}`, fileName }));
  const original = originalNames(inputs);
  const nameOf = (relative: string) => deliveredName(relative, new Set(), [], original);
  expect(["inputs/a.docx", "final/2-a.docx", "inputs/2-b.png", offer("East")].map(nameOf)).toEqual([
    offer("North"),
    offer("South"),
    "2-b.png",
    offer("East"),
  ]);
});
