import { defaultTreeAdapter, parse, type DefaultTreeAdapterTypes } from "parse5";
import { captureFailure } from "../failure.ts";

/** Browsers stop at 512. Each level more makes every element below it slower to parse. */
const MAX_DEPTH = 2000;

export type HtmlNode = DefaultTreeAdapterTypes.ChildNode;
export type HtmlElement = DefaultTreeAdapterTypes.Element;
export type HtmlParent = DefaultTreeAdapterTypes.ParentNode;

/** Parses a page as a browser without scripts does. */
export function parsePage(html: string): DefaultTreeAdapterTypes.Document {
  let depth = 0;
  const treeAdapter: typeof defaultTreeAdapter = {
    ...defaultTreeAdapter,
    onItemPush() {
      depth += 1;
      if (depth > MAX_DEPTH) throw captureFailure("sourceTooLarge");
    },
    onItemPop() {
      depth -= 1;
    },
  };
  return parse(html, { scriptingEnabled: false, treeAdapter });
}

export const isElement = (node: HtmlNode | HtmlParent): node is HtmlElement => "tagName" in node;

export const isText = (node: HtmlNode): node is DefaultTreeAdapterTypes.TextNode => node.nodeName === "#text";

export const attribute = ({ attrs }: HtmlElement, name: string): string | undefined =>
  attrs.find((each) => each.name === name)?.value;

/** Everything below the parent, in document order. */
export function* descendants(parent: HtmlParent): Generator<HtmlNode> {
  const open = parent.childNodes.toReversed();
  for (let node = open.pop(); node; node = open.pop()) {
    yield node;
    if (!isElement(node)) continue;
    for (let index = node.childNodes.length - 1; index >= 0; index -= 1)
      open.push(node.childNodes[index] as HtmlNode);
  }
}

export const elementsIn = (parent: HtmlParent) => descendants(parent).filter(isElement);

export const findElement = (parent: HtmlParent, test: (element: HtmlElement) => boolean) =>
  elementsIn(parent).find(test);

/** Lines may end with an element, also those of code. */
export const rawText = (parent: HtmlParent): string =>
  descendants(parent)
    .map((node) => (isText(node) ? node.value : node.nodeName === "br" ? "\n" : ""))
    .toArray()
    .join("");

export const collapse = (text: string): string => text.replace(/\s+/g, " ").trim();

/** The text as a reader sees it; empty for a missing element. */
export const textOf = (parent: HtmlParent | undefined): string => (parent ? collapse(rawText(parent)) : "");
