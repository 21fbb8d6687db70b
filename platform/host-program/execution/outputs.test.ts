import { expect, test } from "vitest";
import { deliveredName } from "./outputs.ts";

test("files of one name in different folders are delivered under names of their own", () => {
  const taken = new Set<string>();
  const names = ["index.html", "about/Index.html", "team/about/index.html", "team/notes.md"].map(
    (relative) => {
      const name = deliveredName(relative, taken);
      taken.add(name.toLowerCase());
      return name;
    },
  );
  expect(names).toEqual(["index.html", "about-Index.html", "team-about-index.html", "notes.md"]);
});
