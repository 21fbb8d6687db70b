import type { Nodes, Root } from "mdast";

/** Of a file: no address, and no sentence. */
const LINK =
  /\[([^[\]\n]{1,300})\]\(((?![a-z][\w+.-]*:)(?=[^()\n]* )(?:[^\s()<>"]|(?<=\S) (?=\S)|\([^()<>"\n]*\)){1,300}\.[a-z\d]{1,5})\)/gi;

/** Models link "[Q3 report.docx](Q3 report.docx)" as they link other files, though Markdown allows no blanks there. */
export function drawSpacedLinks(node: Root | Nodes): void {
  if (!("children" in node) || node.type === "link" || node.type === "linkReference") return;
  const children: Nodes[] = node.children;
  const drawn = children.flatMap((child): Nodes[] => {
    drawSpacedLinks(child);
    if (child.type !== "text" || !child.value.includes("](")) return [child];
    const parts: Nodes[] = [];
    let done = 0;
    for (const { 0: whole, 1: name = "", 2: url = "", index } of child.value.matchAll(LINK)) {
      parts.push({ type: "text", value: child.value.slice(done, index) });
      parts.push({ type: "link", url, children: [{ type: "text", value: name }] });
      done = index + whole.length;
    }
    return done > 0 ? [...parts, { type: "text", value: child.value.slice(done) }] : [child];
  });
  Object.assign(node, { children: drawn });
}
