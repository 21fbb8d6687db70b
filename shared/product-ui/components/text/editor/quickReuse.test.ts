import { Tree, TreeFragment } from "@lezer/common";
import { GFM, parser as commonmark } from "@lezer/markdown";
import { expect, test } from "vitest";
import { boundedParagraphs } from "./boundedParagraphs.ts";
import { QuickReuse } from "./quickReuse.ts";

const markdown = commonmark.configure([GFM, boundedParagraphs]);
const parser = new QuickReuse(markdown);

const section = (index: number) => `## Part ${index}

Decided **last week**, see [the plan](plan.md).

- [ ] one
- two

  more of two
${index % 7 === 0 ? "\n1. another list\n\n    and its code\n" : ""}
${index % 5 === 0 ? "```js\nlet a;\n\n- b\n```\n\n| a | b |\n|---|---|\n| 1 | 2 |\n" : "> quoted\n"}
`;
const note = Array.from({ length: 400 }, (_, index) => section(index)).join("");

function outline(tree: Tree): string {
  const nodes: string[] = [];
  tree.iterate({ enter: ({ name, from, to }) => void nodes.push(`${name} ${from}-${to}`) });
  return nodes.join("\n");
}

function countNew(tree: Tree, known: ReadonlySet<Tree>): number {
  if (known.has(tree)) return 0;
  return tree.children.reduce(
    (count, child) => count + (child instanceof Tree ? countNew(child, known) : 0),
    1,
  );
}

function allOf(tree: Tree, found = new Set<Tree>()): Set<Tree> {
  found.add(tree);
  for (const child of tree.children) if (child instanceof Tree) allOf(child, found);
  return found;
}

test.each(["x", "\n\n", "- ", "```\n"])(
  "after %j is typed, only little is read again, and rightly",
  (typed) => {
    let [text, tree] = [note, parser.parse(note)];
    let fragments = TreeFragment.addTree(tree);
    for (const share of [0, 0.01, 0.3, 0.5, 0.77, 1]) {
      const at = Math.floor(share * text.length);
      text = text.slice(0, at) + typed + text.slice(at);
      const change = { fromA: at, toA: at, fromB: at, toB: at + typed.length };
      const known = allOf(tree);
      tree = parser.parse(text, TreeFragment.applyChanges(fragments, [change]));
      fragments = TreeFragment.addTree(tree);
      expect(outline(tree)).toBe(outline(markdown.parse(text)));
      // Taken over one by one, it would be up to 900 nodes, and more with each section.
      expect(countNew(tree, known)).toBeLessThan(180);
    }
  },
);
