import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";

export interface Entry {
  readonly name: string;
  readonly folder: boolean;
}

export interface Wanted {
  readonly hidden: boolean;
  /** Of files; none for all. */
  readonly extensions: readonly string[];
}

/** A folder's entries as they come in, in the order and the selection that are shown. */
export class Entries {
  shown: readonly Entry[] = [];
  readonly #compare: Intl.Collator["compare"];
  #all: Entry[] = [];
  #wanted: Wanted = { hidden: false, extensions: [] };

  constructor(locale: string) {
    this.#compare = new Intl.Collator(locale, { numeric: true }).compare;
  }

  clear(): void {
    this.#all = [];
    this.shown = [];
  }

  /** Accepts names in the shell's format: folder names end with a slash. */
  add(names: readonly string[]): void {
    const order = (one: Entry, other: Entry) =>
      Number(other.folder) - Number(one.folder) || this.#compare(one.name, other.name);
    const added = names.map((name) =>
      name.endsWith("/") ? { name: name.slice(0, -1), folder: true } : { name, folder: false },
    );
    // Two sorted runs are put together in one pass.
    this.#all = [...this.#all, ...added.toSorted(order)].sort(order);
    this.show(this.#wanted);
  }

  show(wanted: Wanted): void {
    this.#wanted = wanted;
    const endings = wanted.extensions
      .filter((extension) => extension !== "*")
      .map((extension) => `.${extension.toLowerCase()}`);
    const all = endings.length === 0 || endings.length < wanted.extensions.length;
    this.shown = this.#all.filter(({ name, folder }) => {
      if (!wanted.hidden && name.startsWith(".")) return false;
      if (folder || all) return true;
      const lower = name.toLowerCase();
      return endings.some((ending) => lower.endsWith(ending));
    });
  }

  /**
   * The first entry from the index on, wrapping around, that starts with the text; otherwise a similar one.
   */
  find(text: string, from: number): number {
    const query = text.toLowerCase();
    const places = [
      (name: string) => name.toLowerCase().startsWith(query),
      (name: string) => nameMatchesQuery(name, text),
    ];
    for (const isLike of places) {
      // macOS keeps many names with their accents and Hangul taken apart.
      const matches = ({ name }: Entry) => isLike(name.normalize());
      const after = this.shown.findIndex((entry, index) => index >= from && matches(entry));
      const found = after >= 0 ? after : this.shown.findIndex(matches);
      if (found >= 0) return found;
    }
    return -1;
  }
}
