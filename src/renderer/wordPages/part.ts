/** Fails a file of which something would be missing in the drawn pages. */
export const INCOMPLETE = "WORD_PAGES_INCOMPLETE";

/** One part of a Word file, such as its body or a header, as XML. */
export class Part {
  readonly document: Document;
  readonly #space: string | null;

  constructor(document: Document) {
    this.document = document;
    this.#space = document.documentElement.namespaceURI;
  }

  all(name: string, within: Document | Element = this.document): Element[] {
    return Array.from(within.getElementsByTagNameNS(this.#space, name));
  }

  /** The child that lies below the others, one name for each. */
  child(element: Element | undefined, ...names: readonly string[]): Element | undefined {
    let found = element;
    for (const name of names) {
      found = Array.from(found?.children ?? []).find(
        (each) => each.localName === name && each.namespaceURI === this.#space,
      );
    }
    return found;
  }

  attribute(element: Element | undefined, name: string): string {
    return element?.getAttributeNS(this.#space, name) ?? "";
  }

  create(name: string, ...children: readonly (Node | string)[]): Element {
    const element = this.document.createElementNS(this.#space, `w:${name}`);
    element.append(...children);
    return element;
  }

  set(element: Element, name: string, value: string): void {
    element.setAttributeNS(this.#space, `w:${name}`, value);
  }

  isOn(element: Element | undefined, name: string, otherwise = false): boolean {
    const value = this.attribute(element, name);
    return value ? /^(?:1|true|on)$/.test(value) : otherwise;
  }

  /** One of a paragraph's own properties, which is added if it has none. */
  property(paragraph: Element, name: string): Element {
    const look = this.child(paragraph, "pPr") ?? this.create("pPr");
    if (!look.parentElement) paragraph.prepend(look);
    const property = this.child(look, name) ?? this.create(name);
    if (!property.parentElement) look.append(property);
    return property;
  }
}
