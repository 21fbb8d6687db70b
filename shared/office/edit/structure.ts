import { UnsupportedEdit } from "./passage.ts";
import { readTextFlows, type Cell, type Row } from "./textFlow.ts";
import { XmlChanges } from "./xmlChanges.ts";

/** Paragraphs and table rows that are made after others, or go. */

const element = (name: string) => String.raw`<(\w+:${name})\b(?:[^<>]*/>|[^<>]*>[^]*?</\1>)`;
/** What exists once, or belongs to the words that stand there. */
const OWN = (
  "AlternateContent drawing pict object del moveFrom sectPr extLst tblHeader bookmarkStart bookmarkEnd " +
  "commentRangeStart commentRangeEnd commentReference footnoteReference endnoteReference hlinkClick " +
  "lastRenderedPageBreak fldChar instrText pPrChange rPrChange trPrChange tcPrChange"
)
  .split(" ")
  .map((name) => new RegExp(element(name), "g"));
const IDS = / w14:(?:paraId|textId)="\w*"/g;
const WRAPPERS = /<\/?w:(?:ins|moveTo|hyperlink|fldSimple|smartTag)(?:\s[^<>]*)?>/g;

const withoutOwn = (xml: string): string =>
  OWN.reduce((rest, own) => rest.replace(own, ""), xml)
    .replace(IDS, "")
    .replace(WRAPPERS, "");

/** What begins or ends there with something outside of the paragraph, or is more than words. */
const HOLDS_MORE = /<\w+:(?:sectPr|drawing|pict|object|AlternateContent)[\s/>]/;
const PAIRS = [
  [/<w:bookmarkStart\s/g, /<w:bookmarkEnd\s/g],
  [/<w:commentRangeStart\s/g, /<w:commentRangeEnd\s/g],
  [/<w:fldChar [^<>]*"begin"/g, /<w:fldChar [^<>]*"end"/g],
] as const;

/** Whether a paragraph can go without taking more with it than its words. */
export const isOnlyText = (xml: string): boolean =>
  !HOLDS_MORE.test(xml) && PAIRS.every(([start, end]) => xml.match(start)?.length === xml.match(end)?.length);

/** A paragraph that looks like another one. */
export function paragraphLike(template: string, text: string): string {
  const xml = withoutOwn(template);
  const { main } = readTextFlows(xml);
  const changes = new XmlChanges(xml);
  changes.replaceText(main, 0, main.text.length - 1, main.text.slice(0, -1), text);
  return changes.apply();
}

const PARAGRAPHS = /<w:p[\s>/][^]*$/;

export const cellText = (xml: string): string => readTextFlows(xml).main.text.trim();

/** What stands in a cell that looks like another one. */
export function cellLike(xml: string, text: string): string {
  const [first] = readTextFlows(xml).main.paragraphs;
  return xml.replace(PARAGRAPHS, () => (first ? paragraphLike(xml.slice(first.start, first.end), text) : ""));
}

/** The cells by their columns. One that takes several columns stands in the first of them. */
export const columnsOf = ({ cells }: Row): (Cell | undefined)[] =>
  cells.flatMap((cell) => [cell, ...Array<undefined>(Math.min(cell.span, 64) - 1).fill(undefined)]);

/** A table row that looks like another one. */
export function rowLike(template: string, texts: readonly string[]): string {
  const xml = withoutOwn(template);
  const { main } = readTextFlows(xml);
  const row = main.paragraphs[0]?.row;
  if (!row || /<(?:w:|a:)tbl[\s>]|\s(?:rowSpan|vMerge)="/.test(xml))
    throw new UnsupportedEdit("A row like the one above can't be added to this table: its cells are merged.");
  const changes = new XmlChanges(xml);
  for (const [at, cell] of columnsOf(row).entries()) {
    const { start = 0, paragraphs = [] } = cell ?? {};
    const kept = paragraphs.find(({ from, to }) => to > from) ?? paragraphs[0];
    if (!kept) continue;
    const text = texts[at] ?? "";
    const merge = /<w:vMerge\b[^<>]*\/>/.exec(xml.slice(start, kept.start));
    // Without a text of its own, it goes on with the cell above.
    if (merge)
      changes.replaceElement(
        start + merge.index,
        start + merge.index + merge[0].length,
        text ? "" : "<w:vMerge/>",
      );
    for (const paragraph of paragraphs)
      if (paragraph !== kept) changes.replaceElement(paragraph.start, paragraph.end, "");
    changes.replaceText(main, kept.from, kept.to, main.text.slice(kept.from, kept.to), text);
  }
  return changes.apply();
}

const WITHOUT_PARAGRAPH = [
  [/(<w:tc>|<\/w:tcPr>|<w:tcPr\/>|<\/w:tbl>)(?=\s*<\/w:tc>)/g, "$1<w:p/>"],
  [/(<w:(?:txbxContent|hdr|ftr|footnote|endnote)(?:\s[^<>]*[^/<>])?>)(?=\s*<\/w:)/g, "$1<w:p/>"],
  [/(<a:lstStyle\/>|<\/a:lstStyle>|<a:bodyPr[^<>]*\/>|<\/a:bodyPr>)(?=\s*<\/\w+:txBody>)/g, "$1<a:p/>"],
] as const;

/** Office programs call a file damaged in which a cell or box holds no paragraph. */
export const withParagraphs = (xml: string): string =>
  WITHOUT_PARAGRAPH.reduce((rest, [place, filled]) => rest.replace(place, filled), xml);
