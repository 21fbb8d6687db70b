/*
 * Checks link resolution, the snapshot query and the tree against one small set of entries. The
 * set has two folders, notes within and beside them, and a single image, so that each lookup has
 * something to find and something to pass over.
 */
import { expect, test } from "vitest";
import type { PersonalWikiEntry, PersonalWikiLocalSnapshot } from "../types.ts";
import { findEmbeddedFileTarget, findMarkdownLinkTarget, resolveRelativeEntryLink } from "./entryLinks.ts";
import { buildWikiEntryTree } from "./entryTree.ts";
import { querySnapshot } from "./querySnapshot.ts";

/**
 * Derives name and parent from the path. Without a slash the index is -1, which the maximum turns
 * into an empty parent, the key of the tree's root.
 */
const entry = (path: string, kind: PersonalWikiEntry["kind"] = "MARKDOWN"): PersonalWikiEntry => ({
  kind,
  mediaType: kind === "FILE" ? "image/png" : "text/markdown",
  modifiedAt: "2027-01-01T00:00:00.000Z",
  name: path.slice(path.lastIndexOf("/") + 1),
  parentPath: path.slice(0, Math.max(0, path.lastIndexOf("/"))),
  path,
  size: 1,
});

const entries = [
  entry("a", "DIRECTORY"),
  entry("a/Plan (1).md"),
  entry("a/pic.png", "FILE"),
  entry("b", "DIRECTORY"),
  entry("b/Other.md"),
  entry("top.md"),
];

// The source lies in `a`, so one step up reaches the root and two leave it. The last case names an
// existing folder, which a link to a file must not return.
test.each([
  ["../top.md", "top.md"],
  ["../../top.md", undefined],
  ["<Plan%20(1).md#part>", "a/Plan (1).md"],
  ["./pic.png?x", "a/pic.png"],
  ["/top.md", undefined],
  ["file:top.md", undefined],
  ["%E0%A4%A", undefined],
  ["../b", undefined],
])("a relative link %s", (target, path) =>
  expect(resolveRelativeEntryLink(entries, target, "a/source.md")?.path).toBe(path),
);

// The source note needn't be among the entries, as only its folder counts. The three hits cover
// the three lookups in turn; the image is no note and stays unfound.
test("names are found beside the note, from the root and anywhere", () => {
  const find = (target: string) => findMarkdownLinkTarget(entries, target, "a/source.md")?.path;
  expect([find("plan (1)"), find("b/other"), find("x/OTHER"), find("pic.png")]).toEqual([
    "a/Plan (1).md",
    "b/Other.md",
    "b/Other.md",
    undefined,
  ]);
  expect(findEmbeddedFileTarget(entries, "<PIC.png>", "top.md")?.path).toBe("a/pic.png");
});

// The title is enough as a link here, because it leads back to the same note by name from the
// root.
test("without an index, a link that is being typed is offered, too", () => {
  const snapshot = { entries, graphNodes: [], graphEdges: [] } as unknown as PersonalWikiLocalSnapshot;
  const query = { kind: "entries", path: "top.md", target: "plan" } as const;
  expect(querySnapshot(snapshot, query, "en-US").entries).toMatchObject([
    { path: "a/Plan (1).md", link: "Plan (1)" },
  ]);
});

// Reversed input shows that the order of the entries doesn't matter. The stray note is a file at
// the top, so it follows the folders and sorts by its name, `x.md`, after `top.md`.
test("the tree lists folders first, and keeps what has lost its folder", () => {
  const root = buildWikiEntryTree([entry("lost/x.md"), ...entries.toReversed()], "en-US");
  expect(root.children.map(({ path }) => path)).toEqual(["a", "b", "top.md", "lost/x.md"]);
  expect(root.children[0]?.children.map(({ path }) => path)).toEqual(["a/pic.png", "a/Plan (1).md"]);
});
