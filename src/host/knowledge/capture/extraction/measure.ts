import { isExcluded } from "./cleaning.ts";
import { collapse, isElement, isText, type HtmlElement, type HtmlParent } from "./tree.ts";

/** How long a text is once its white space is collapsed, so that neighbours can be added up. */
interface Extent {
  readonly length: number;
  readonly leadingSpace: boolean;
  readonly trailingSpace: boolean;
}

/** What a text with its markup weighs as the content of a page, without what cleaning removes. */
export interface Measure {
  readonly text: Extent;
  /** The summed lengths of the links' texts. */
  readonly links: number;
  /** Paragraphs, code blocks and tables. */
  readonly blocks: number;
  readonly hasCodeOrTable: boolean;
  readonly hasSubheading: boolean;
}

const NO_TEXT: Extent = { length: 0, leadingSpace: false, trailingSpace: false };

const extentOf = (text: string): Extent => ({
  length: collapse(text).length,
  leadingSpace: /^\s/.test(text),
  trailingSpace: /\s$/.test(text),
});

function join(first: Extent, second: Extent): Extent {
  const isSpace = ({ leadingSpace, trailingSpace }: Extent) => leadingSpace || trailingSpace;
  if (second.length === 0) {
    if (!isSpace(second)) return first;
    return {
      length: first.length,
      leadingSpace: first.length === 0 || first.leadingSpace,
      trailingSpace: true,
    };
  }
  if (first.length === 0) return isSpace(first) ? { ...second, leadingSpace: true } : second;
  return {
    length: first.length + second.length + (first.trailingSpace || second.leadingSpace ? 1 : 0),
    leadingSpace: first.leadingSpace,
    trailingSpace: second.trailingSpace,
  };
}

/** Measures every element below the parent in one pass, and tells of each as it would be after cleaning. */
export function measure(
  parent: HtmlParent,
  onElement: (element: HtmlElement, measured: Measure) => void = () => undefined,
  isLeftOut: (element: HtmlElement) => boolean = isExcluded,
): Measure {
  let text = NO_TEXT;
  let links = 0;
  let blocks = 0;
  let hasCodeOrTable = false;
  let hasSubheading = false;
  for (const node of parent.childNodes) {
    if (isText(node)) text = join(text, extentOf(node.value));
    if (!isElement(node)) continue;
    const inner = measure(node, onElement, isLeftOut);
    onElement(node, inner);
    if (isLeftOut(node)) continue;
    const { tagName } = node;
    const isCodeOrTable = tagName === "pre" || tagName === "table";
    text = join(text, inner.text);
    links += inner.links + (tagName === "a" ? inner.text.length : 0);
    blocks += inner.blocks + (isCodeOrTable || tagName === "p" ? 1 : 0);
    hasCodeOrTable ||= isCodeOrTable || inner.hasCodeOrTable;
    hasSubheading ||= tagName === "h2" || tagName === "h3" || inner.hasSubheading;
  }
  return { text, links, blocks, hasCodeOrTable, hasSubheading };
}

/** Readers come for prose, code and tables; links lead elsewhere, though documentation is full of them. */
export const score = ({ text, links, blocks }: Measure, isDocumentation: boolean): number =>
  text.length - links * (isDocumentation ? 0.25 : 2) + 20 * blocks;
