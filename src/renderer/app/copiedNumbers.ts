import { clipboardHtml } from "@corvane/client-sdk/text/clipboardHtml.ts";

const TEXT = ".cvn-markdown";
const BOX = "input[type=checkbox]";
const PARTS = "ol, ul, table, thead, tbody, tr";

function numbersOf(items: readonly Element[]): Map<Element, number> {
  const numbers = new Map<Element, number>();
  for (const list of new Set(items.map((item) => item.parentElement as HTMLOListElement))) {
    let number = list.start - 1;
    for (const item of list.children) {
      number = item.hasAttribute("value") ? (item as HTMLLIElement).value : number + 1;
      numbers.set(item, number);
    }
  }
  return numbers;
}

/** Whoever selects the end of an item alone doesn't want its number. */
function isCut(item: Element, { startContainer, startOffset }: Range): boolean {
  if (!item.contains(startContainer)) return false;
  const before = document.createRange();
  before.setStart(item, 0);
  before.setEnd(startContainer, startOffset);
  return before.toString().trim() !== "";
}

/** What is selected, with the lists and tables around it. */
function cloneSelected(range: Range, around: Element): HTMLElement {
  let content: Node = range.cloneContents();
  for (let part: Element | null = around; part?.matches(PARTS); part = part.parentElement) {
    const shell = part.cloneNode(false) as Element;
    shell.append(content);
    content = shell;
  }
  const root = document.createElement("div");
  root.append(content);
  for (const part of root.querySelectorAll("svg, .select-none")) part.remove();
  // The names of linked files are words of the text.
  for (const button of root.querySelectorAll("button")) button.replaceWith(...button.childNodes);
  return root;
}

function textOf(root: HTMLElement): string {
  Object.assign(root.style, { position: "fixed", opacity: "0" });
  // The browser would pass over the text of long answers, which it only lays out near the screen.
  for (const part of root.querySelectorAll<HTMLElement>("*"))
    part.style.setProperty("content-visibility", "visible", "important");
  document.body.append(root);
  try {
    return root.innerText;
  } finally {
    root.remove();
  }
}

/**
 * In the plain text of a selection, the browser leaves out the numbers of lists, such as the days of dates, what is
 * ticked, and a table's first cell where it is empty, so that values stand below other headings.
 */
export function copyNumbers(): void {
  addEventListener("copy", (event) => {
    const [selection, { target, clipboardData }] = [getSelection(), event];
    if (event.defaultPrevented || !clipboardData || selection?.rangeCount !== 1) return;
    if (target instanceof Element && target.closest("input, textarea, [contenteditable]")) return;
    const range = selection.getRangeAt(0);
    const common = range.commonAncestorContainer;
    const around = common instanceof Element ? common : common.parentElement;
    if (!around || range.collapsed) return;
    const selected = (parts: string) =>
      [...around.querySelectorAll(parts)].filter((part) => range.intersectsNode(part));
    const items = selected("ol > li");
    if (![...items, ...selected(`tr, td, ${BOX}`)].some((part) => part.closest(TEXT))) return;

    const root = cloneSelected(range, around);
    const copies = root.querySelectorAll<HTMLLIElement>("ol > li");
    if (copies.length !== items.length) return;
    const numbers = numbersOf(items);
    for (const [at, item] of items.entries()) copies[at]?.setAttribute("value", `${numbers.get(item)}`);
    const boxes = root.querySelectorAll<HTMLInputElement>(BOX);
    for (const box of boxes) box.toggleAttribute("checked", box.checked);
    clipboardData.setData("text/html", clipboardHtml(root.innerHTML));
    for (const [at, item] of items.entries()) {
      const copy = copies[at];
      const first = copy?.firstElementChild;
      const start = first?.matches("p") && !first.previousSibling?.textContent?.trim() ? first : copy;
      if (item.closest(TEXT) && !isCut(item, range)) start?.prepend(`${numbers.get(item)}. `);
    }
    for (const box of boxes)
      box.replaceWith(
        `${box.closest("li")?.parentElement?.matches("ul") ? "- " : ""}[${box.checked ? "x" : " "}]`,
      );
    clipboardData.setData("text/plain", textOf(root));
    event.preventDefault();
  });
}
