import { placeAnchors } from "./anchors.ts";
import { cutAt, cutBelow, type Room } from "./cut.ts";

/** A section's empty pages, with its headers and footers. */
export interface Section {
  readonly first?: HTMLElement | undefined;
  readonly even?: HTMLElement | undefined;
  readonly other: HTMLElement;
  readonly startNumber?: number | undefined;
}

/** Where a page began in Word, ours begins, too, unless most of it would stay empty. */
const FILLED = 0.6;

const isFull = (body: Element) => (body as HTMLElement).style.columnFill === "auto";

/** Distributes a document's paragraphs and tables over pages, as they come. */
export class Pager {
  readonly pages: HTMLElement[] = [];
  readonly #into: HTMLElement;
  readonly #notes: ReadonlyMap<string, Element>;
  #section: Section | undefined;
  #number = 0;
  #height = 0;
  #page = document.createElement("section");
  #body: Element = this.#page;

  constructor(into: HTMLElement, notes: ReadonlyMap<string, Element>) {
    this.#into = into;
    this.#notes = notes;
  }

  /** `look` is an empty element for its text, with the columns. */
  startSection(section: Section, look: Element, isOnNewPage: boolean): void {
    const isFirst = isOnNewPage || this.pages.length === 0;
    this.#section = section;
    if (isFirst) this.#startPage(look, true);
    else {
      const body = look.cloneNode(false) as Element;
      this.#body.setAttribute("style", `${this.#body.getAttribute("style") ?? ""}; margin-bottom: 0`);
      this.#body.after(body);
      this.#body = body;
    }
  }

  #startPage(look: Element, isFirst = false): void {
    const section = this.#section;
    if (!section) return;
    this.#number = (isFirst ? section.startNumber : undefined) ?? this.#number + 1;
    // Each measurement would lay all of them out again.
    this.#page.remove();
    const isEven = this.#number % 2 === 0;
    const model = (isFirst && section.first) || (isEven && section.even) || section.other;
    this.#page = model.cloneNode(true) as HTMLElement;
    this.#page.dataset["number"] = String(this.#number);
    this.#into.append(this.#page);
    for (const margin of this.#page.querySelectorAll(":scope > :is(header, footer)"))
      placeAnchors(margin, this.#page);
    this.pages.push(this.#page);
    this.#height = Math.max(
      Number.parseFloat(getComputedStyle(this.#page).minHeight) || 0,
      this.#page.getBoundingClientRect().height,
    );
    const body = look.cloneNode(false) as HTMLElement;
    Object.assign(body.style, { columnFill: "", height: "" });
    this.#body = body;
    this.#page.querySelector(":scope > article")?.replaceWith(this.#body);
  }

  end(): void {
    this.#into.append(...this.pages);
  }

  #excess(): number {
    this.#showNotes();
    const excess = this.#page.getBoundingClientRect().height - this.#height;
    // Once its columns are full, what has no room stands in another one beside them.
    return isFull(this.#body) ? this.#body.scrollWidth - this.#body.clientWidth : excess;
  }

  /** What is left of the page. Columns are filled one after the other once they don't all fit. */
  #roomFor(excess: number): Room {
    const body = this.#body as HTMLElement;
    const { left, top, bottom, width, height } = body.getBoundingClientRect();
    const { columnCount, columnGap } = getComputedStyle(body);
    const count = Number(columnCount) || 1;
    if (count === 1) return { end: bottom - excess, placeOf: (rect) => rect };
    const room = isFull(body) ? height : height - excess;
    Object.assign(body.style, { columnFill: "auto", height: `${room}px` });
    const each = (width + (Number.parseFloat(columnGap) || 0)) / count;
    return {
      end: count * room,
      placeOf: (rect) => {
        const before = Math.max(0, Math.floor((rect.left - left + 1) / each)) * room - top;
        return { top: rect.top + before, bottom: rect.bottom + before };
      },
    };
  }

  /** Those that this page's text refers to. */
  #showNotes(): void {
    this.#page.querySelector(":scope > ol")?.remove();
    const references = this.#page.querySelectorAll<HTMLElement>('article [data-mark^="footnote "]');
    const notes = Array.from(
      references,
      ({ dataset }) => this.#notes.get(dataset["mark"] ?? "") ?? [],
    ).flat();
    if (notes.length === 0) return;
    const list = document.createElement("ol");
    list.append(...notes);
    Array.from(this.#page.querySelectorAll(":scope > article")).at(-1)?.after(list);
  }

  #isFilled(): boolean {
    const { top } = this.#page.getBoundingClientRect();
    const last = this.#body.lastElementChild;
    return last !== null && last.getBoundingClientRect().bottom - top > this.#height * FILLED;
  }

  add(block: HTMLElement): void {
    const isText = block instanceof HTMLParagraphElement;
    if (isText && block.querySelector('[data-mark="top"]') && this.#isFilled()) this.#startPage(this.#body);
    const end = isText ? block.querySelector('[data-mark="break"]') : null;
    const following = end ? (cutAt(block, end) as HTMLElement) : undefined;
    end?.remove();
    this.#place(block);
    if (!following) return;
    this.#startPage(this.#body);
    if (following.textContent.trim() || following.querySelector("img, svg, [data-mark]")) this.add(following);
  }

  #place(block: HTMLElement): void {
    this.#body.append(block);
    placeAnchors(block, this.#page);
    if (this.#excess() <= 1) return;
    // What keeps it from the next paragraph needs no room at a page's end.
    const margin = block.style.marginBottom;
    block.style.marginBottom = "0";
    const excess = this.#excess();
    if (excess <= 1) return;
    const isAlone =
      this.#body.children.length === 1 && this.#page.querySelectorAll("article > *").length === 1;
    const room = this.#roomFor(excess);
    if (this.#excess() <= 1) return;
    const rest = cutBelow(block, room) as HTMLElement;
    rest.style.marginBottom = margin;
    // Nothing can be done about what is higher than a page.
    if (rest === block && isAlone) return;
    const moved = [rest];
    if (rest === block) {
      block.remove();
      for (let last; (last = this.#body.lastElementChild) && last !== this.#body.firstElementChild;) {
        if (!last.classList.contains("stays-with-next")) break;
        moved.unshift(last as HTMLElement);
        last.remove();
      }
    }
    this.#showNotes();
    this.#startPage(this.#body);
    for (const each of moved) this.#place(each);
  }
}
