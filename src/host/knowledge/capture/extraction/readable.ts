import { Readability } from "@mozilla/readability";
import { DOMParser } from "linkedom";
import { parseFragment, type DefaultTreeAdapterTypes } from "parse5";
import { isElement, isText, type HtmlElement, type HtmlNode } from "./tree.ts";

/** The part of a DOM that copies a page into it. */
interface DomNode {
  setAttribute(name: string, value: string): void;
  appendChild(child: DomNode): void;
  remove(): void;
}

interface DomDocument extends DomNode {
  readonly documentElement: DomNode;
  createElement(name: string): DomNode;
  createTextNode(text: string): DomNode;
}

export interface ReadableArticle {
  readonly content: DefaultTreeAdapterTypes.DocumentFragment;
  readonly title: string;
  readonly byline: string;
}

/** Links stay as they are written without a `base`; whoever reads them resolves them. */
const isCopied = (node: HtmlNode) => isText(node) || (isElement(node) && node.tagName !== "base");

function copyInto(document: DomDocument, root: HtmlElement): void {
  const copies: [HtmlElement, DomNode][] = [];
  const copy = (element: HtmlElement, parent: DomNode) => {
    const created = document.createElement(element.tagName);
    for (const { name, value } of element.attrs) created.setAttribute(name, value);
    parent.appendChild(created);
    copies.push([element, created]);
  };
  copy(root, document);
  for (let next = copies.pop(); next; next = copies.pop()) {
    const [element, created] = next;
    for (const child of element.childNodes.filter(isCopied)) {
      if (isElement(child)) copy(child, created);
      else if (isText(child)) created.appendChild(document.createTextNode(child.value));
    }
  }
}

/** What Mozilla's reader view would show of the page. It works on a copy. */
export function readArticle(root: HtmlElement): ReadableArticle | undefined {
  const document = new DOMParser().parseFromString("<html></html>", "text/html") as unknown as DomDocument;
  document.documentElement.remove();
  copyInto(document, root);
  // No text is too short; 0 would stand for the default of 500 characters.
  const article = new Readability(document as never, { charThreshold: 1, keepClasses: true }).parse();
  if (!article?.content) return undefined;
  const { content, title, byline } = article;
  return { content: parseFragment(content), title: title ?? "", byline: byline ?? "" };
}
