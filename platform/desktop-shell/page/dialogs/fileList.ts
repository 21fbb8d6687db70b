/*
 * Shows a folder's entries as a list box that draws only the rows near the visible part. A
 * container as high as all the rows together gives scrolling its range, and scrolling, resizing or
 * new entries schedule a redraw. Keys and clicks change the selection, which is reported to the
 * owner and kept by name, since positions shift as entries arrive. Dates and sizes are requested
 * when a row is first drawn. After changing the entries, the owner has to call refresh().
 */
import { shortcutKey } from "@corvane/localization/keyboard.ts";
import type { Details } from "../../os/dialogs/contract.ts";
import { element, icon } from "./elements.ts";
import type { Entries, Entry } from "./entries.ts";
import { invoke } from "./host.ts";

/**
 * Drawing, scrolling and finding the row under the pointer all calculate with this, so a row has
 * to be exactly this many pixels high.
 */
const ROW_HEIGHT = 32;
/** Rows beyond the edges, so that scrolling shows no gaps. */
const MARGIN_ROWS = 8;
const TYPING_PAUSE_MS = 1000;

export interface FileListOptions {
  readonly locale: string;
  readonly label: string;
  readonly entries: Entries;
  readonly several: boolean;
  readonly selectable: (entry: Entry) => boolean;
  /** The selection has changed. */
  readonly selected: (entries: readonly Entry[]) => void;
  /** A double click, or Enter. */
  readonly opened: (entry: Entry) => void;
}

/** The rows of a folder. Only those in sight exist, however many there are. */
export class FileList {
  readonly root: HTMLElement;
  readonly #rows = element("div", { className: "rows" });
  readonly #options: FileListOptions;
  /**
   * A name that is missing has not been asked about yet. Null means that it has, but no details
   * have come.
   */
  readonly #details = new Map<string, Details | null>();
  readonly #size: Intl.NumberFormat;
  readonly #date: Intl.DateTimeFormat;
  #selection = new Set<string>();
  #cursor = -1;
  /** Where a selection of several begins. */
  #anchor = 0;
  #typed = "";
  #typedAt = 0;
  #drawing = 0;

  constructor(options: FileListOptions) {
    this.#options = options;
    this.#size = new Intl.NumberFormat(options.locale, { maximumFractionDigits: 1 });
    this.#date = new Intl.DateTimeFormat(options.locale, { dateStyle: "medium", timeStyle: "short" });
    this.root = element("div", { className: "list", role: "listbox", tabIndex: 0 }, this.#rows);
    this.root.ariaLabel = options.label;
    this.root.ariaMultiSelectable = String(options.several);
    this.root.addEventListener("scroll", () => this.#drawSoon());
    this.root.addEventListener("keydown", (event) => this.#press(event));
    this.root.addEventListener("pointerdown", (event) => this.#point(event));
    this.root.addEventListener("dblclick", (event) => {
      const entry = this.#options.entries.shown[this.#indexAt(event)];
      if (entry) this.#options.opened(entry);
    });
    new ResizeObserver(() => this.#drawSoon()).observe(this.root);
  }

  /** Another folder's entries follow. */
  clear(): void {
    // Emptied before refresh(), which then finds no selected name and reports no change. The owner
    // has to reset its own copy.
    this.#selection.clear();
    this.#details.clear();
    this.#cursor = -1;
    this.root.scrollTop = 0;
    this.refresh();
  }

  /** Other entries are shown than before. */
  refresh(): void {
    const { shown } = this.#options.entries;
    const [first] = this.#selection;
    // Positions may have shifted, so the cursor is found again by the first selected name. If that
    // entry is no longer shown, the whole selection is dropped and the owner is told.
    this.#cursor = first === undefined ? -1 : shown.findIndex(({ name }) => name === first);
    this.#anchor = Math.max(0, this.#cursor);
    if (this.#cursor < 0 && first !== undefined) this.#change([]);
    this.#rows.style.height = `${shown.length * ROW_HEIGHT}px`;
    this.#drawSoon();
  }

  /** Selects the entry of that name, if it is there. */
  select(name: string): void {
    const index = this.#options.entries.shown.findIndex((entry) => entry.name === name);
    if (index >= 0) this.#go(index);
  }

  #change(entries: readonly Entry[]): void {
    this.#selection = new Set(entries.map(({ name }) => name));
    this.#options.selected(entries);
    this.#drawSoon();
  }

  /**
   * Moves the cursor and selects from the anchor to it. The index is clamped, so callers may pass
   * Infinity. Unless a range is being extended, the anchor comes along. Entries that can't be
   * selected are filtered out, so the cursor may rest on one with nothing selected.
   */
  #go(index: number, extend = false): void {
    const { entries, several, selectable } = this.#options;
    const { shown } = entries;
    if (shown.length === 0) return;
    this.#cursor = Math.max(0, Math.min(index, shown.length - 1));
    if (!extend || !several) this.#anchor = this.#cursor;
    // With the anchor at 5 and the cursor at 2 this gives 2 and 5, and the slice takes rows 2 to 5
    // inclusive.
    const [from, to] = [this.#anchor, this.#cursor].toSorted((one, other) => one - other);
    this.#change(shown.slice(from, (to ?? 0) + 1).filter(selectable));
    // Scrolls just far enough. For row 20 in an unscrolled list 320 pixels high, the new position
    // is 640 + 32 - 320 = 352, with the row at the lower edge.
    const top = this.#cursor * ROW_HEIGHT;
    const { scrollTop, clientHeight } = this.root;
    if (top < scrollTop) this.root.scrollTop = top;
    else if (top + ROW_HEIGHT > scrollTop + clientHeight)
      this.root.scrollTop = top + ROW_HEIGHT - clientHeight;
  }

  #indexAt(event: MouseEvent): number {
    const { top } = this.#rows.getBoundingClientRect();
    // The container moves as the list scrolls, so its top already accounts for the scroll
    // position.
    return Math.floor((event.clientY - top) / ROW_HEIGHT);
  }

  #point(event: PointerEvent): void {
    const index = this.#indexAt(event);
    const { shown } = this.#options.entries;
    const entry = shown[index];
    if (!entry) this.#change([]);
    else if (this.#options.several && (event.ctrlKey || event.metaKey)) {
      const selection = new Set(this.#selection);
      if (!selection.delete(entry.name)) selection.add(entry.name);
      this.#cursor = this.#anchor = index;
      // Filtering what is shown keeps the selection in list order, whatever the order of the
      // clicks.
      this.#change(shown.filter((each) => selection.has(each.name) && this.#options.selectable(each)));
    } else this.#go(index, event.shiftKey);
  }

  #press(event: KeyboardEvent): void {
    const { entries, several, selectable, opened } = this.#options;
    const page = Math.max(1, Math.floor(this.root.clientHeight / ROW_HEIGHT) - 1);
    // Without a current row the cursor is -1: ArrowDown then reaches row 0 by itself, while
    // ArrowUp needs Infinity to get to the last row.
    const steps: Readonly<Record<string, number>> = {
      ArrowDown: 1,
      ArrowUp: this.#cursor < 0 ? Infinity : -1,
      PageDown: page,
      PageUp: -page,
      Home: -Infinity,
      End: Infinity,
    };
    const step = steps[event.key];
    const current = entries.shown[this.#cursor];
    const command = event.ctrlKey || event.metaKey;
    if (step !== undefined && !event.altKey) this.#go(this.#cursor + step, event.shiftKey);
    else if (event.key === "Enter" && current && this.#selection.size < 2) opened(current);
    else if (shortcutKey(event) === "a" && command && several) this.#change(entries.shown.filter(selectable));
    else if (event.key.length === 1 && !command && !event.altKey) this.#find(event.key);
    else return;
    event.preventDefault();
    // The form around the list listens for keys too and mustn't act on one that was used here.
    event.stopPropagation();
  }

  #find(character: string): void {
    const now = Date.now();
    const goesOn = now - this.#typedAt < TYPING_PAUSE_MS;
    // The same letter again goes to the next name that begins with it.
    const next = goesOn && this.#typed === character;
    this.#typed = goesOn && !next ? this.#typed + character : character;
    this.#typedAt = now;
    // "r" and then "e" within a second looks for "re" from the current row on, which may match
    // again. "r" twice looks for "r" from the row after it.
    const from = next ? this.#cursor + 1 : Math.max(0, this.#cursor);
    const found = this.#options.entries.find(this.#typed, from);
    if (found >= 0) this.#go(found);
  }

  #drawSoon(): void {
    cancelAnimationFrame(this.#drawing);
    this.#drawing = requestAnimationFrame(() => this.#draw());
  }

  #draw(): void {
    const { shown } = this.#options.entries;
    const { scrollTop, clientHeight } = this.root;
    // Scrolled to 640 with a height of 320, rows 20 to 29 are in sight and rows 12 to 37 are
    // drawn.
    const first = Math.max(0, Math.floor(scrollTop / ROW_HEIGHT) - MARGIN_ROWS);
    const last = Math.ceil((scrollTop + clientHeight) / ROW_HEIGHT) + MARGIN_ROWS;
    const visible = shown.slice(first, last);
    this.#rows.replaceChildren(...visible.map((entry, index) => this.#row(entry, first + index)));
    this.root.setAttribute("aria-activedescendant", `row-${this.#cursor}`);
    const unknown = visible.map(({ name }) => name).filter((name) => !this.#details.has(name));
    if (unknown.length > 0) void this.#learn(unknown);
  }

  #row(entry: Entry, index: number): HTMLElement {
    const { name, folder } = entry;
    const details = this.#details.get(name);
    const modified = details ? this.#date.format(details.modified) : "";
    const size = details && !folder ? this.#sizeText(details.size) : "";
    const row = element(
      "div",
      { className: "row", role: "option", id: `row-${index}`, title: name },
      icon(folder ? "folder" : "file"),
      element("span", { className: "name" }, name),
      element("span", { className: "modified" }, modified),
      element("span", { className: "size" }, size),
    );
    row.style.top = `${index * ROW_HEIGHT}px`;
    row.ariaSelected = String(this.#selection.has(name));
    row.ariaDisabled = String(!this.#options.selectable(entry));
    row.ariaSetSize = String(this.#options.entries.shown.length);
    row.ariaPosInSet = String(index + 1);
    return row;
  }

  async #learn(names: readonly string[]): Promise<void> {
    // Requested once, whether or not it succeeds.
    for (const name of names) this.#details.set(name, null);
    // A failure becomes an empty result: the names stay null, their columns blank, and drawing
    // them again sends no second request.
    const results = await invoke("details", names).catch(() => []);
    results.forEach((details, index) => this.#details.set(names[index] ?? "", details));
    if (results.some((details) => details !== null)) this.#drawSoon();
  }

  #sizeText(bytes: number): string {
    const units = ["B", "KB", "MB", "GB", "TB"];
    // For 1,500,000 bytes the logarithm is about 6.18, a third of it rounds down to 2, and the
    // unit is MB with a value of 1.5. Below 1000 the logarithm is avoided, as that of 0 is
    // -Infinity.
    const step = bytes < 1000 ? 0 : Math.min(units.length - 1, Math.floor(Math.log10(bytes) / 3));
    return `${this.#size.format(bytes / 1000 ** step)} ${units[step]}`;
  }
}
