import type { MenuContent } from "../../os/input/contract.ts";
import type { KeyInput } from "../../interface.ts";
import styles from "./menu.css";

const MARGIN = 4;

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, Tab: 1 };

/**
 * A context menu, drawn over the page. Focus and selection stay where they are: they are what the menu is
 * about.
 */
class Menu {
  readonly chosen: Promise<number | null>;
  readonly #host = document.createElement("div");
  readonly #list = document.createElement("div");
  readonly #rows: readonly HTMLElement[];
  readonly #items: readonly HTMLElement[];
  readonly #resolve: (index: number | null) => void;
  readonly #listening = new AbortController();
  #current = -1;

  constructor({ labels, x, y }: MenuContent) {
    const { promise, resolve } = Promise.withResolvers<number | null>();
    this.chosen = promise;
    this.#resolve = resolve;
    this.#rows = labels.map((label) => {
      const row = document.createElement(label === null ? "hr" : "div");
      row.role = label === null ? "separator" : "menuitem";
      row.textContent = label;
      return row;
    });
    this.#items = this.#rows.filter(({ role }) => role === "menuitem");
    this.#list.role = "menu";
    this.#list.append(...this.#rows);
    this.#show();
    this.#place(x, y);
    this.#listen();
  }

  close(index: number | null = null): void {
    if (open === this) open = undefined;
    this.#listening.abort();
    this.#host.remove();
    this.#resolve(index);
  }

  press({ type, key, shift }: KeyInput): void {
    if (type === "keyUp") return;
    const current = this.#items[this.#current];
    const step = steps[key];
    if (key === "Escape") this.close();
    else if ((key === "Enter" || key === " ") && current) this.close(this.#rows.indexOf(current));
    else if (key === "Home") this.#highlight(0);
    else if (key === "End") this.#highlight(this.#items.length - 1);
    else if (step !== undefined) this.#move(shift ? -1 : step);
  }

  #move(step: number): void {
    const count = this.#items.length;
    const from = this.#current < 0 && step < 0 ? 0 : this.#current;
    this.#highlight((from + step + count) % count);
  }

  #highlight(index: number): void {
    this.#items[this.#current]?.classList.remove("current");
    this.#current = index;
    this.#items[index]?.classList.add("current");
  }

  #show(): void {
    const host = this.#host;
    const shadow = host.attachShadow({ mode: "closed" });
    // The page's policy may allow no style elements.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(styles);
    shadow.adoptedStyleSheets = [sheet];
    shadow.append(this.#list);
    host.popover = "manual";
    // Everything outside an open dialog is dead to the pointer.
    const holder = [...document.querySelectorAll("dialog:modal")].at(-1) ?? document.documentElement;
    holder.append(host);
    host.showPopover();
  }

  #place(x: number, y: number): void {
    const { width, height } = this.#list.getBoundingClientRect();
    // Above the pointer where there is no room below it.
    const above = y + height + MARGIN > innerHeight && y - height >= MARGIN;
    const left = Math.min(x, innerWidth - width - MARGIN);
    const top = Math.min(above ? y - height : y, innerHeight - height - MARGIN);
    this.#host.style.left = `${Math.max(MARGIN, left)}px`;
    this.#host.style.top = `${Math.max(MARGIN, top)}px`;
  }

  #listen(): void {
    const { signal } = this.#listening;
    const list = this.#list;
    list.addEventListener("pointermove", ({ target }) => {
      this.#highlight(this.#items.indexOf(target as HTMLElement));
    });
    list.addEventListener("pointerleave", () => this.#highlight(-1));
    list.addEventListener("click", ({ target }) => {
      if (this.#items.includes(target as HTMLElement)) this.close(this.#rows.indexOf(target as HTMLElement));
    });
    for (const type of ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "contextmenu"]) {
      this.#host.addEventListener(type, (event) => {
        // Neither does the page take it for a click beside its own things, nor does its focus move.
        event.stopPropagation();
        event.preventDefault();
      });
    }
    const leave = ({ target }: Event) => {
      if (target !== this.#host) this.close();
    };
    for (const type of ["pointerdown", "wheel", "resize"]) {
      addEventListener(type, leave, { capture: true, signal });
    }
    // Only the window's own blur, not that of its elements.
    addEventListener("blur", ({ target }) => target === window && this.close(), { signal });
  }
}

let open: Menu | undefined;

/** Resolves with the index of the chosen entry, or null. */
export function openMenu(content: MenuContent): Promise<number | null> {
  open?.close();
  open = new Menu(content);
  return open.chosen;
}

/** Whether a menu is open, which then takes all keys. */
export function pressInMenu(input: KeyInput): boolean {
  const menu = open;
  menu?.press(input);
  return menu !== undefined;
}

export function closeMenu(): void {
  open?.close();
}

/** Converts window coordinates, which include the frame and title bar, to page coordinates. */
export function toPage(x: number, y: number, zoom: number): { readonly x: number; readonly y: number } {
  const side = (outerWidth - innerWidth * zoom) / 2;
  return { x: (x - side) / zoom, y: (y - (outerHeight - innerHeight * zoom)) / zoom };
}
