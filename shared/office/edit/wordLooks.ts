import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import type { ReadPart } from "../text/parts.ts";
import { paragraphMarks } from "../text/word.ts";
import type { PassageLine } from "./lines.ts";
import type { Paragraph, TextFlow } from "./textFlow.ts";

/** The look of a new paragraph, and its text without what its style writes before it. */
export interface NewParagraph {
  /** A paragraph's XML. */
  readonly template: string;
  readonly text: string;
}

const HEADING = /^(#{1,6}) +/;
/** Other lines, such as a date, have a look of their own now and then. */
const SHORT_LINE = 60;
const MAX_DISTANCE = 500;

const styles = new XmlScanner("style");
const valueOf = (xml: string, name: string) =>
  new RegExp(`<w:${name}\\s[^<>]*?w:val="([^"]*)"`).exec(xml)?.[1];

/** Finds how the paragraphs of a Word document look that are of a kind. */
export class WordLooks {
  readonly #styles: string;
  readonly #marksOf: ReturnType<typeof paragraphMarks>;

  constructor(read: ReadPart) {
    this.#styles = read("word/styles.xml");
    this.#marksOf = paragraphMarks(this.#styles, read("word/numbering.xml"));
  }

  /** By the nearest paragraph that is one, too. */
  find(
    xml: string,
    { paragraphs, text }: TextFlow,
    beside: Paragraph,
    line: PassageLine,
  ): NewParagraph | undefined {
    const at = paragraphs.indexOf(beside);
    const near = Array.from({ length: MAX_DISTANCE }, (_, step) => [at + step, at - step])
      .flat()
      .flatMap((place) => paragraphs[place] ?? [])
      .filter((each) => !each.row && text.slice(each.from, each.to).trim() !== "");
    const marked = near.map((each) => {
      const template = xml.slice(each.start, each.end);
      return { template, length: each.to - each.from, ...this.#marks(template) };
    });
    const [signs = "", marks = ""] = HEADING.exec(line.text) ?? [];
    const level = marks.length;
    const words = line.text.slice(signs.length);
    if (level > 0) {
      const found = marked.find(({ heading }) => heading === level) ?? this.#styled(level);
      return (
        found && {
          template: found.template,
          text: found.marker ? line.text.slice(line.marker.length) : words,
        }
      );
    }
    const item = /^\s*[-•] /.test(line.marker)
      ? marked.find(({ marker, depth }) => marker === "-" && depth === line.depth)
      : undefined;
    if (item) return { template: item.template, text: line.text.slice(line.marker.length) };
    const plain = marked.filter(({ marker, heading }) => !marker && heading === 0);
    const like = plain.find(({ length }) => length > SHORT_LINE) ?? plain[0];
    return { template: like?.template ?? "<w:p></w:p>", text: words };
  }

  #marks(paragraph: string) {
    const look = /<w:pPr>[^]*?<\/w:pPr>/.exec(paragraph)?.[0].replace(/<w:pPrChange\b[^]*/, "") ?? "";
    const level = valueOf(look, "ilvl");
    return this.#marksOf({
      style: valueOf(look, "pStyle"),
      list: valueOf(look, "numId"),
      level: level === undefined ? undefined : Number(level),
    });
  }

  /** A heading of which there is none yet. */
  #styled(level: number) {
    const style = styles
      .all(this.#styles)
      .find(({ content }) => valueOf(content, "name")?.toLowerCase() === `heading ${level}`);
    const id = style && attributesOf(style).get("w:styleId");
    const template = `<w:p><w:pPr><w:pStyle w:val="${id}"/></w:pPr></w:p>`;
    return id === undefined ? undefined : { template, ...this.#marks(template) };
  }
}
