import type { Root, RootContent } from "mdast";

/** A remark plugin that folds top-level paragraphs into one, keeping the blank lines that the author typed. */
export function mergeAdjacentParagraphs(): (root: Root) => void {
  return (root) => {
    const merged: RootContent[] = [];
    for (const node of root.children) {
      const previous = merged.at(-1);
      if (
        node.type !== "paragraph" ||
        previous?.type !== "paragraph" ||
        !node.position ||
        !previous.position
      ) {
        merged.push(node);
        continue;
      }
      const lineBreaks = "\n".repeat(node.position.start.line - previous.position.end.line);
      previous.children.push({ type: "text", value: lineBreaks }, ...node.children);
      previous.position.end = node.position.end;
    }
    root.children = merged;
  };
}
