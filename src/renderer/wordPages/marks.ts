import type { Part } from "./part.ts";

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

export const markOf = (value: string): string => START + value + END;

/** Marks the fields and breaks of one of the file's parts. */
export function markPart(part: Part): void {
  const mark = (value: string) => part.create("t", markOf(value));

  for (const field of part.all("fldSimple")) {
    const [, name] = PAGE_FIELD.exec(part.attribute(field, "instr")) ?? [];
    const look = part.all("rPr", field)[0];
    if (name) field.replaceWith(part.create("r", ...(look ? [look] : []), mark(name.toUpperCase())));
    else field.replaceWith(...field.childNodes);
  }

  const fields: Field[] = [];
  for (const item of part.all("r").flatMap((run) => Array.from(run.children))) {
    const field = fields.at(-1);
    const type = item.localName === "fldChar" ? part.attribute(item, "fldCharType") : "";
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
    for (const reference of part.all(`${kind}Reference`))
      reference.replaceWith(mark(`${kind} ${part.attribute(reference, "id")}`));

  for (const end of part.all("br").filter((each) => part.attribute(each, "type") === "page"))
    end.replaceWith(mark("break"));
  // Where the pages began when the file was last open.
  for (const start of part.all("lastRenderedPageBreak")) {
    const paragraph = start.closest("*|p") ?? start;
    const [first] = part.all("t", paragraph);
    const isFirst = first && start.compareDocumentPosition(first) & Node.DOCUMENT_POSITION_FOLLOWING;
    if (isFirst) start.replaceWith(mark("top"));
    else start.remove();
  }

  // Without a rule, a line's height is a multiple.
  for (const spacing of part
    .all("spacing")
    .filter((each) => part.attribute(each, "line") && !part.attribute(each, "lineRule")))
    part.set(spacing, "lineRule", "auto");

  for (const indent of part.all("tblInd")) part.set(indent, "left", part.attribute(indent, "w"));

  for (const head of part.all("tblHeader").filter((each) => !part.attribute(each, "val")))
    part.set(head, "val", "1");

  const sections = part.all("sectPr");
  for (const [at, section] of sections.entries()) {
    const before = sections[at - 1];
    // A section without headers and footers of its own has those of the one before it.
    for (const name of ["headerReference", "footerReference"])
      for (const inherited of before ? part.all(name, before) : [])
        if (
          part
            .all(name, section)
            .every((own) => part.attribute(own, "type") !== part.attribute(inherited, "type"))
        )
          section.prepend(inherited.cloneNode(true));
    const next = sections[at + 1];
    if (!next) continue;
    const isContinuous = part.attribute(part.all("type", next)[0], "val") === "continuous";
    section.closest("*|p")?.append(part.create("r", mark(isContinuous ? "section" : "section break")));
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
        const element = document.createElement(piece.startsWith("ruby ") ? "ruby" : "span");
        element.dataset["mark"] = piece;
        if (piece.startsWith("ruby ")) {
          const [base, above] = JSON.parse(piece.slice("ruby ".length)) as string[];
          const reading = document.createElement("rt");
          reading.append(above ?? "");
          element.append(base ?? "", reading);
        }
        // Tab stops are set before the pages are counted.
        if (PAGE_FIELD.test(piece)) element.textContent = "8";
        return element;
      }),
    );
}
