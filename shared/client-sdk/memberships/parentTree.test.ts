/*
 * Checks buildParentTree through an outline that puts children in brackets after their parent, so
 * one string shows both nesting and order.
 */
import { expect, test } from "vitest";
import { buildParentTree, type TreeNode } from "./parentTree.ts";

const outline = (nodes: TreeNode<{ name: string }>[]): string =>
  nodes.map(({ name, children }) => (children.length > 0 ? `${name}(${outline(children)})` : name)).join(" ");

test("dangling parents and loops become roots, and every level is sorted", () => {
  // Since f only hangs from the loop of d and e, it stays below d.
  const parents = { z: "a", y: "a", a: undefined, b: "gone", c: "c", d: "e", e: "d", f: "d" };
  const records = Object.entries(parents).map(([id, parentId]) => ({ id, name: id, parentId }));
  expect(outline(buildParentTree(records))).toBe("a(y z) b c d(f) e");
});
