import type { Break, Nodes, Root } from "mdast";

const breakLines = (node: Nodes): void => {
  if (!("children" in node)) return;
  for (const [index, child] of node.children.entries()) {
    if (child.type === "html" && /^<br\s*\/?>$/i.test(child.value))
      (node.children as Nodes[])[index] = {
        type: "break",
        position: child.position,
      } satisfies Break;
    else breakLines(child);
  }
};

/** A remark plugin: a table's cell has no other way to begin a new line than this tag. */
export const lineBreakTags = (): ((root: Root) => void) => breakLines;
