import { expect, test } from "vitest";
import { deliveredName } from "./outputs.ts";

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
