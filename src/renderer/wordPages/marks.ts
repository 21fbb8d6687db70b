import { markAnchors } from "./anchors.ts";

/**
 * `docx-preview` draws a Word file's text, but leaves out or mistakes what depends on its pages. That is marked in the
 * file before, and found again in what is drawn. The signs are no characters, so no text has them.
 */
const [START, END] = ["\uFDD0", "\uFDD1"];
const MARK = new RegExp(`${START}([^${END}]*)${END}`);
const PAGE_FIELD = /^\s*(PAGE|NUMPAGES|SECTIONPAGES)\b/i;

interface Field {
  instruction: string;
  isResult: boolean;
  /** Its stored result holds for one page only. */
  isMarked: boolean;
}

/** Marks the fields and breaks of one of the file's parts. */
export function markPart(part: Document): void {
  const space = part.documentElement.namespaceURI;
  const all = (name: string, within: Document | Element = part) =>
    Array.from(within.getElementsByTagNameNS(space, name));
  const attributeOf = (element: Element | undefined, name: string) =>
    element?.getAttributeNS(space, name) ?? "";
  const create = (name: string, ...children: readonly (Element | string)[]) => {
    const element = part.createElementNS(space, `w:${name}`);
    element.append(...children);
    return element;
  };
  const mark = (value: string) => create("t", START + value + END);

  markAnchors(part, mark);

  for (const text of all("t").filter((each) => each.textContent.includes("\t"))) {
    const pieces = text.textContent.split("\t").map((piece) => create("t", piece));
    text.replaceWith(...pieces.flatMap((piece, at) => (at > 0 ? [create("tab"), piece] : piece)));
  }

  for (const field of all("fldSimple")) {
    const [, name] = PAGE_FIELD.exec(attributeOf(field, "instr")) ?? [];
    const look = all("rPr", field)[0];
    if (name) field.replaceWith(create("r", ...(look ? [look] : []), mark(name.toUpperCase())));
    else field.replaceWith(...field.childNodes);
  }

  const fields: Field[] = [];
  for (const item of all("r").flatMap((run) => Array.from(run.children))) {
    const field = fields.at(-1);
    const type = item.localName === "fldChar" ? attributeOf(item, "fldCharType") : "";
    if (type === "begin") fields.push({ instruction: "", isResult: false, isMarked: false });
    else if (type && field) {
      const [, name] = PAGE_FIELD.exec(field.instruction) ?? [];
      if (name && !field.isMarked) item.before(mark(name.toUpperCase()));
      field.isMarked = name !== undefined;
      field.isResult = true;
      if (type === "end") fields.pop();
    } else if (item.localName === "instrText" && field) field.instruction += item.textContent;
    else if (item.localName === "rPr" || fields.every(({ isResult, isMarked }) => isResult && !isMarked))
      continue;
    item.remove();
  }

  for (const kind of ["footnote", "endnote"])
    for (const reference of all(`${kind}Reference`))
      reference.replaceWith(mark(`${kind} ${attributeOf(reference, "id")}`));

  for (const end of all("br").filter((each) => attributeOf(each, "type") === "page"))
    end.replaceWith(mark("break"));
  // Where the pages began when the file was last open.
  for (const start of all("lastRenderedPageBreak")) {
    const paragraph = start.closest("*|p") ?? start;
    const [first] = all("t", paragraph);
    const isFirst = first && start.compareDocumentPosition(first) & Node.DOCUMENT_POSITION_FOLLOWING;
    if (isFirst) start.replaceWith(mark("top"));
    else start.remove();
  }

  // Without a rule, a line's height is a multiple.
  for (const spacing of all("spacing").filter(
    (each) => attributeOf(each, "line") && !attributeOf(each, "lineRule"),
  ))
    spacing.setAttributeNS(space, "w:lineRule", "auto");

  for (const head of all("tblHeader").filter((each) => !attributeOf(each, "val")))
    head.setAttributeNS(space, "w:val", "1");

  const sections = all("sectPr");
  for (const [at, section] of sections.entries()) {
    const before = sections[at - 1];
    // A section without headers and footers of its own has those of the one before it.
    for (const name of ["headerReference", "footerReference"])
      for (const inherited of before ? all(name, before) : [])
        if (all(name, section).every((own) => attributeOf(own, "type") !== attributeOf(inherited, "type")))
          section.prepend(inherited.cloneNode(true));
    const next = sections[at + 1];
    if (!next) continue;
    const isContinuous = attributeOf(all("type", next)[0], "val") === "continuous";
    section.closest("*|p")?.append(create("r", mark(isContinuous ? "section" : "section break")));
  }
}

/** Puts an element in place of each mark, with its value in `data-mark`. */
export function findMarks(root: Node): void {
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const marked: Text[] = [];
  while (texts.nextNode())
    if (MARK.test(texts.currentNode.nodeValue ?? "")) marked.push(texts.currentNode as Text);
  for (const text of marked)
    text.replaceWith(
      ...text.data.split(new RegExp(MARK, "g")).map((piece, at) => {
        if (at % 2 === 0) return piece;
        const element = document.createElement("span");
        element.dataset["mark"] = piece;
        // Tab stops are set before the pages are counted.
        if (PAGE_FIELD.test(piece)) element.textContent = "8";
        return element;
      }),
    );
}
