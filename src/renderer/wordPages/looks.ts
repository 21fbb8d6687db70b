/*
 * Writes into the XML what paragraphs inherit from styles and lists, before `docx-preview` draws
 * it. The constructor indexes both parts of the file by their ids. `apply` then goes through the
 * paragraphs in order, collecting the properties of each from the nearest to the farthest and
 * writing its distances and list number as its own. Last, its tabs become marks that carry their
 * stops as JSON.
 */
import { listMarkers } from "@corvane/client-sdk/documents/numbering.ts";
import { markOf } from "./marks.ts";
import type { Part } from "./part.ts";
import { withSigns } from "./simplify.ts";
import type { TabStop } from "./tabs.ts";

const TWIPS_PER_PIXEL = 15;
/**
 * Ends the search where styles are based on each other in a circle.
 */
const MAX_DEPTH = 10;

/** What paragraphs have from their styles and lists, as far as `docx-preview` leaves it out or mistakes it. */
export class Looks {
  /**
   * The default style for paragraphs stands here a second time under "", where those without a
   * style find it.
   */
  readonly #styles = new Map<string, Element>();
  readonly #lists = new Map<string, Element>();
  readonly #kinds = new Map<string, Element>();
  /**
   * Gets just a list and a level, so the count lies in the calls before. It has to be asked once
   * for each item, in the order of the text.
   */
  readonly #markerOf: ReturnType<typeof listMarkers>;

  constructor(styles: Part | undefined, numbering: Part | undefined) {
    for (const style of styles?.all("style") ?? []) {
      const isDefault = styles?.attribute(style, "type") === "paragraph" && styles.isOn(style, "default");
      this.#styles.set(styles?.attribute(style, "styleId") ?? "", style);
      if (isDefault) this.#styles.set("", style);
    }
    for (const list of numbering?.all("num") ?? [])
      this.#lists.set(numbering?.attribute(list, "numId") ?? "", list);
    for (const kind of numbering?.all("abstractNum") ?? [])
      this.#kinds.set(numbering?.attribute(kind, "abstractNumId") ?? "", kind);
    this.#markerOf = listMarkers(numbering ? new XMLSerializer().serializeToString(numbering.document) : "");
  }

  /** Gives the paragraphs their numbers, tab stops and distances. */
  apply(part: Part): void {
    for (const paragraph of part.all("p")) {
      this.#keepClose(part, paragraph);
      const looks = this.#looksOf(part, paragraph);
      // Comes before the search for tabs, as a number may bring a tab of its own that needs stops
      // too.
      const level = this.#number(part, paragraph, looks);
      // The definitions of tab stops are called `tab` as well. Those that are typed stand in a
      // run.
      const tabs = part.all("tab", paragraph).filter(({ parentElement }) => parentElement?.localName === "r");
      if (tabs.length === 0) continue;
      const [own, ...inherited] = looks;
      // The list's level comes between the paragraph and its styles: it overrides them and is
      // overridden by the paragraph.
      const stops = this.#stopsOf(part, [own, part.child(level, "pPr"), ...inherited]);
      const mark = markOf(`tab ${JSON.stringify(stops)}`);
      for (const tab of tabs) tab.replaceWith(part.create("t", mark));
    }
  }

  #styleOf = (part: Part, paragraph: Element | null) =>
    paragraph?.localName === "p" ? part.attribute(part.child(paragraph, "pPr", "pStyle"), "val") : undefined;

  /** Its own properties, and those of its styles, the nearest first. */
  #looksOf(part: Part, paragraph: Element): (Element | undefined)[] {
    const found = [part.child(paragraph, "pPr")];
    let style = this.#styles.get(this.#styleOf(part, paragraph) ?? "");
    for (let depth = 0; style && depth < MAX_DEPTH; depth += 1) {
      found.push(part.child(style, "pPr"));
      const base = part.attribute(part.child(style, "basedOn"), "val");
      style = base ? this.#styles.get(base) : undefined;
    }
    return found;
  }

  /** Between paragraphs of one style, some have no distance. */
  #keepClose(part: Part, paragraph: Element): void {
    // The nearest setting counts even if it is off, so a paragraph can undo that of its style.
    const setting = this.#looksOf(part, paragraph)
      .map((look) => part.child(look, "contextualSpacing"))
      .find(Boolean);
    if (!setting || !part.isOn(setting, "val", true)) return;
    const style = this.#styleOf(part, paragraph);
    const sides = [
      ["before", paragraph.previousElementSibling],
      ["after", paragraph.nextElementSibling],
    ] as const;
    // Each paragraph changes its own side only: the one above loses the distance after it, the one
    // below that before it.
    for (const [side, neighbour] of sides)
      if (this.#styleOf(part, neighbour) === style) part.set(part.property(paragraph, "spacing"), side, "0");
  }

  #levelOf(part: Part, list: string, level: string): Element | undefined {
    const own = this.#lists.get(list);
    const find = (within: Element | undefined, name: string) =>
      Array.from(within?.children ?? []).find(
        (each) => each.localName === name && part.attribute(each, "ilvl") === level,
      );
    const kind = this.#kinds.get(part.attribute(part.child(own, "abstractNumId"), "val"));
    // A list may replace single levels of the kind it is based on. The others come from the kind.
    return part.child(find(own, "lvlOverride"), "lvl") ?? find(kind, "lvl");
  }

  /** Writes a list's number or bullet, as that of a file doesn't begin anew on each page. Gives its level. */
  #number(part: Part, paragraph: Element, looks: readonly (Element | undefined)[]): Element | undefined {
    // Both values are looked up separately, so a paragraph can give just its depth and have the
    // list from its style. Without any depth it is the first level, "0".
    const [list, depth = "0"] = ["numId", "ilvl"].map((name) =>
      looks.map((look) => part.attribute(part.child(look, "numPr", name), "val")).find(Boolean),
    );
    if (!list) return undefined;
    const marker = this.#markerOf(list, Number(depth));
    const level = this.#levelOf(part, list, depth);
    if (!marker) return level;
    const bullet = part.attribute(part.child(level, "lvlText"), "val");
    const own = part.child(level, "rPr");
    // For a "-" the level's own sign is taken, together with its font, as the same character can
    // look different in another one.
    const text =
      marker === "-" ? withSigns(bullet, part.attribute(part.child(own, "rFonts"), "ascii")) : marker;
    // The number looks like the paragraph's end, without its underline, and the level's own
    // properties follow.
    const ofEnd = Array.from(part.child(paragraph, "pPr", "rPr")?.children ?? []);
    const look = [...ofEnd.filter(({ localName }) => localName !== "u"), ...(own?.children ?? [])];
    // What comes behind the number: a space, nothing, or else a tab, also when the level doesn't
    // say.
    const behind = part.attribute(part.child(level, "suff"), "val");
    const number = part.create(
      "r",
      part.create("rPr", ...look.map((each) => each.cloneNode(true))),
      part.create("t", behind === "space" ? `${text} ` : text),
      ...(/^(?:space|nothing)$/.test(behind) ? [] : [part.create("tab")]),
    );
    const first = part.child(paragraph, "pPr");
    // The paragraph's properties have to stay first, so the number goes behind them.
    if (first) first.after(number);
    else paragraph.prepend(number);
    return level;
  }

  #stopsOf(part: Part, looks: readonly (Element | undefined)[]): TabStop[] {
    const stops = new Map<number, TabStop>();
    // Begins with the farthest, so that nearer looks can replace or clear its stops. If a style
    // has one at 1440, that is 96 pixels, a `clear` at 1440 in the paragraph deletes it. A `bar`
    // draws a line and stops no text.
    for (const look of looks.toReversed())
      for (const tab of part.child(look, "tabs")?.children ?? []) {
        const at = Number(part.attribute(tab, "pos")) / TWIPS_PER_PIXEL;
        const align = part.attribute(tab, "val");
        if (align === "clear") stops.delete(at);
        else if (align !== "bar") stops.set(at, { at, align, leader: part.attribute(tab, "leader") });
      }
    return [...stops.values()].toSorted((one, other) => one.at - other.at);
  }
}
