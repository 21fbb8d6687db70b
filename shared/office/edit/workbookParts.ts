import { relationshipsOf, type ReadPart, type Relationship } from "../text/parts.ts";

export const WORKSHEET = /^xl\/worksheets\/[^/]+\.xml$/;

/** A file's parts as they are changed one after the other. */
export class WorkbookParts {
  readonly names: readonly string[];
  readonly changed = new Map<string, string>();
  readonly #stored = new Map<string, string>();
  readonly #read: ReadPart;

  constructor(read: ReadPart, names: readonly string[]) {
    this.#read = read;
    this.names = names;
  }

  /** What may be read at once is limited, so nothing is read twice. */
  readonly read: ReadPart = (name) => {
    const known = this.changed.get(name) ?? this.#stored.get(name);
    if (known !== undefined) return known;
    const xml = this.#read(name);
    this.#stored.set(name, xml);
    return xml;
  };

  /** As the file came, of a part that was read. */
  original(name: string): string {
    return this.#stored.get(name) ?? "";
  }

  change(name: string, change: (xml: string) => string): void {
    const xml = this.read(name);
    const changed = change(xml);
    if (changed !== xml) this.changed.set(name, changed);
  }

  changeEach(pattern: RegExp, change: (xml: string, name: string) => string): void {
    for (const name of this.names) if (pattern.test(name)) this.change(name, (xml) => change(xml, name));
  }

  related(name: string): Relationship[] {
    return relationshipsOf(this.read, name);
  }
}
