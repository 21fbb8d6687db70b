/*
 * Adds cell formats to the XML of a workbook's style sheet without altering the ones it already
 * has. Lists such as fonts, fills and cell formats are parsed when first needed, and new elements
 * go at their end, so numbers that cells already hold stay valid. A change starts from an existing
 * cell format, replaces the font, fill, border, number format or alignment that was asked for, and
 * gives back the index of the resulting format. The new elements exist only in memory until
 * `toString` splices them into the original text, so that has to come after the last change.
 */
import { isDateFormat, isTimeFormat } from "@corvane/client-sdk/documents/spreadsheet/formulas/formats.ts";
import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { escapeHtml } from "@corvane/client-sdk/text/html.ts";
import { getFormatFromId } from "numfmt";

type Values = Readonly<Record<string, unknown>>;

/** A cell's `s`, as xlsx-js-style has it. What it doesn't name stays as it was. */
export interface CellLook {
  readonly font?: Values;
  readonly fill?: Values;
  readonly border?: Readonly<Record<string, Values | undefined>>;
  readonly alignment?: Values;
}

/**
 * Both the parts that are read from a base font and the order in which they are written.
 */
const FONT_PARTS = [
  "b",
  "i",
  "strike",
  "outline",
  "shadow",
  "u",
  "vertAlign",
  "sz",
  "color",
  "name",
  "family",
  "charset",
  "scheme",
];
const SIDES = ["left", "right", "top", "bottom", "diagonal"];
const ALIGNMENT = ["horizontal", "vertical", "wrapText", "textRotation", "indent"];

/** Formats that have a number of their own everywhere. */
const BUILT_IN: Readonly<Record<string, string>> = { General: "0", "m/d/yy": "14" };
/**
 * The lowest number that a new format gets, even if the workbook's own formats have lower ones.
 */
const FIRST_OWN_FORMAT = 164;

/** A script may give anything. */
const wordOf = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? `${value}`.replace(/[<>&"]/g, "") : "";

/**
 * Gives an empty string when there is nothing to write, so the attribute is left out. A zero is
 * kept, since its word "0" isn't empty.
 */
function attribute(name: string, value: unknown): string {
  const word = value === true ? "1" : wordOf(value);
  return word && ` ${name}="${word}"`;
}

/**
 * The date test comes first, so a format that passes both tests counts as a date.
 */
const kindOf = (format: string) => (isDateFormat(format) ? "date" : isTimeFormat(format) ? "time" : "number");

/** Of an element. */
const INSIDE = /^<[^<>]*[^<>/]>(.*)<\/[\w:]+>$/s;

/**
 * The position of an element is the number by which cell formats refer to it, except for number
 * formats, which carry their own. Elements may only be appended.
 */
interface List {
  readonly elements: string[];
  /** So many are the workbook's own. */
  readonly stored: number;
}

/** Adds looks to a workbook's styles, each of them based on one that it has. */
export class CellStyles {
  readonly #xml: string;
  readonly #prefix: string;
  readonly #lists = new Map<string, List>();
  readonly #known = new Map<string, number>();
  /**
   * May be kept for good, since a cell format doesn't change once it is in its list.
   */
  readonly #kinds = new Map<number, string>();

  constructor(xml: string) {
    this.#xml = xml;
    // New elements need the same namespace prefix as the workbook's: `<x:styleSheet` gives "x:",
    // and a plain `<styleSheet` gives none.
    this.#prefix = /<(\w+:)?styleSheet/.exec(xml)?.[1] ?? "";
  }

  #tag(name: string, attributes: string, content = ""): string {
    const tag = `<${this.#prefix}${name}${attributes}`;
    return content ? `${tag}>${content}</${this.#prefix}${name}>` : `${tag}/>`;
  }

  #list(name: string, element: string): List {
    const known = this.#lists.get(name);
    if (known) return known;
    const all = new XmlScanner(element).all(new XmlScanner(name).first(this.#xml)?.content ?? "");
    // A self-closing element may bring its slash along with its attributes. It is cut off because
    // `#tag` closes the element itself.
    const elements = Array.from(all, ({ attributes, content }) =>
      this.#tag(element, attributes.replace(/\s*\/$/, ""), content),
    );
    const list = { elements, stored: elements.length };
    this.#lists.set(name, list);
    return list;
  }

  #add(name: string, element: string, xml: string): number {
    const { elements, stored } = this.#list(name, element);
    // The search starts behind the workbook's own elements, so only added ones are shared. With 3
    // stored, the first new one gets number 3, and the same XML again gets 3 as well.
    const known = elements.indexOf(xml, stored);
    return known < 0 ? elements.push(xml) - 1 : known;
  }

  #formatId(pattern: string): string {
    const builtIn = BUILT_IN[pattern];
    if (builtIn !== undefined) return builtIn;
    const { elements } = this.#list("numFmts", "numFmt");
    const formats = elements.map((xml) => attributesOf({ attributes: xml }));
    const known = formats.find((each) => each.get("formatCode") === pattern)?.get("numFmtId");
    if (known !== undefined) return known;
    // One more than the highest number in use: 164 and 170 lead to 171, while none at all, or only
    // 50, leads to 164.
    const id = Math.max(FIRST_OWN_FORMAT, ...formats.map((each) => Number(each.get("numFmtId")) + 1));
    elements.push(this.#tag("numFmt", ` numFmtId="${id}" formatCode="${escapeHtml(pattern)}"`));
    return String(id);
  }

  #color(name: string, color: unknown): string {
    const { rgb, argb = rgb } = (typeof color === "string" ? { rgb: color } : (color ?? {})) as Values;
    // Only the last six hex digits count, and the colour is made opaque: "80ff0000" becomes
    // "FFFF0000".
    const [hex] = /[\da-f]{6}$/i.exec(wordOf(argb)) ?? [];
    return hex ? this.#tag(name, ` rgb="FF${hex.toUpperCase()}"`) : "";
  }

  #font(base: string, { name, sz, size = sz, color, ...looks }: Values): string {
    const parts = new Map(
      Array.from(new XmlScanner(FONT_PARTS.join("|")).all(base), (part) => [
        part.name,
        this.#tag(part.name, part.attributes.replace(/\s*\/$/, "")),
      ]),
    );
    const marks = { b: looks["bold"], i: looks["italic"], strike: looks["strike"], u: looks["underline"] };
    // Undefined leaves the mark as the base font has it, while false replaces it with nothing and
    // so removes it.
    for (const [mark, isOn] of Object.entries(marks))
      if (isOn !== undefined) parts.set(mark, isOn ? this.#tag(mark, "") : "");
    if (size !== undefined) parts.set("sz", this.#tag("sz", attribute("val", size)));
    if (color !== undefined) parts.set("color", this.#color("color", color));
    // A theme's font would go before it.
    if (name !== undefined) parts.set("name", this.#tag("name", attribute("val", name))).delete("scheme");
    return this.#tag("font", "", FONT_PARTS.map((part) => parts.get(part) ?? "").join(""));
  }

  /**
   * Takes nothing from the old fill, unlike fonts and borders. A solid pattern shows its
   * foreground colour, so a background colour given alone is written as that.
   */
  #fill({ fgColor, bgColor }: Values): string {
    const pattern = this.#tag(
      "patternFill",
      ' patternType="solid"',
      this.#color("fgColor", fgColor ?? bgColor),
    );
    return this.#tag("fill", "", pattern);
  }

  #border(base: string, border: NonNullable<CellLook["border"]>): string {
    const parts = new Map(
      Array.from(new XmlScanner(SIDES.join("|")).all(base), ({ name, attributes, content }) => [
        name,
        this.#tag(name, attributes.replace(/\s*\/$/, ""), content),
      ]),
    );
    const sides = SIDES.map((side) => {
      const given = border[side];
      // A side that isn't given keeps its old line. One that neither has is still written, as an
      // empty element.
      if (!given) return parts.get(side) ?? this.#tag(side, "");
      return this.#tag(side, attribute("style", given["style"]), this.#color("color", given["color"]));
    });
    return this.#tag("border", "", sides.join(""));
  }

  #attributesOf(style: number) {
    // Stops at the end of the opening tag, so that attributes of a nested alignment don't mix with
    // those of the format.
    const [start = ""] = /^<[^<>]*/.exec(this.#list("cellXfs", "xf").elements[style] ?? "") ?? [];
    return attributesOf({ attributes: start });
  }

  /** Whether it shows numbers as such a format does: as days, as times, or as neither. */
  showsAlike(style: number, format: string): boolean {
    return this.#kindOf(style) === kindOf(format);
  }

  #kindOf(style: number): string {
    const known = this.#kinds.get(style);
    if (known !== undefined) return known;
    const id = this.#attributesOf(style).get("numFmtId") ?? "0";
    const own = this.#list("numFmts", "numFmt").elements.map((xml) => attributesOf({ attributes: xml }));
    // The workbook's own definition of a number goes before the built-in one.
    const pattern =
      own.find((each) => each.get("numFmtId") === id)?.get("formatCode") ?? getFormatFromId(Number(id));
    this.#kinds.set(style, kindOf(pattern));
    return kindOf(pattern);
  }

  /** The number of a look that differs from another one in these. */
  change(style: number, format: string | undefined, look: CellLook = {}): number {
    // The same look with its properties in another order misses this key, but `#add` still finds
    // the same XML and returns the same index.
    const key = JSON.stringify([style, format, look]);
    const known = this.#known.get(key);
    if (known !== undefined) return known;
    const own = new Map(this.#attributesOf(style));
    const [, content = ""] = INSIDE.exec(this.#list("cellXfs", "xf").elements[style] ?? "") ?? [];
    // The number counts for the cell only together with its apply flag, so both are set at once.
    const set = (name: string, applied: string, id: string | number) =>
      own.set(name, String(id)).set(`apply${applied}`, "1");
    // Has to read the old number before `set` replaces it. That holds because the new element is
    // built as an argument of `set`.
    const based = (list: string, element: string, name: string) =>
      this.#list(list, element).elements[Number(own.get(name) ?? 0)] ?? "";
    const { font, fill, border, alignment } = look;
    if (format !== undefined) set("numFmtId", "NumberFormat", this.#formatId(format));
    if (font)
      set("fontId", "Font", this.#add("fonts", "font", this.#font(based("fonts", "font", "fontId"), font)));
    if (fill) set("fillId", "Fill", this.#add("fills", "fill", this.#fill(fill)));
    if (border)
      set(
        "borderId",
        "Border",
        this.#add("borders", "border", this.#border(based("borders", "border", "borderId"), border)),
      );
    let inside = content;
    if (alignment) {
      const aligned = new Map(attributesOf(new XmlScanner("alignment").first(content)));
      for (const name of ALIGNMENT) {
        const value = alignment[name];
        // False is written as "0", since `attribute` would leave out an empty word.
        if (value !== undefined) aligned.set(name, value === true ? "1" : wordOf(value) || "0");
      }
      own.set("applyAlignment", "1");
      const words = Array.from(aligned, ([name, value]) => attribute(name, value)).join("");
      // The old alignment is taken out so that there is only one. Whatever else the format
      // contains, such as protection, follows it, as the schema wants.
      inside = this.#tag("alignment", words) + content.replace(/<(?:\w+:)?alignment\b[^<>]*\/>/, "");
    }
    const attributes = Array.from(own, ([name, value]) => ` ${name}="${escapeHtml(value)}"`).join("");
    const index = this.#add("cellXfs", "xf", this.#tag("xf", attributes, inside));
    this.#known.set(key, index);
    return index;
  }

  fillOf(style: number): string {
    return this.#attributesOf(style).get("fillId") ?? "0";
  }

  /** The number of a look that has these of another one. */
  withPartsOf(style: number, other: number, kept: readonly ("border" | "fill")[]): number {
    const [own, given] = [style, other].map((each) => new Map(this.#attributesOf(each))) as [
      Map<string, string>,
      Map<string, string>,
    ];
    // A missing number means 0, so a format without `fillId` and one with `fillId="0"` don't
    // differ.
    const different = kept.filter(
      (part) => (own.get(`${part}Id`) ?? "0") !== (given.get(`${part}Id`) ?? "0"),
    );
    if (different.length === 0) return style;
    for (const part of different)
      own
        .set(`${part}Id`, given.get(`${part}Id`) ?? "0")
        .set(`apply${part === "fill" ? "Fill" : "Border"}`, "1");
    const attributes = Array.from(own, ([name, value]) => ` ${name}="${escapeHtml(value)}"`).join("");
    const [, content = ""] = INSIDE.exec(this.#list("cellXfs", "xf").elements[style] ?? "") ?? [];
    return this.#add("cellXfs", "xf", this.#tag("xf", attributes, content));
  }

  toString(): string {
    let xml = this.#xml;
    for (const [name, { elements, stored }] of this.#lists) {
      // Stored elements aren't written again from their parsed form; their original text stays in
      // place. With 3 stored and 2 added, the count becomes 5.
      const added = elements.slice(stored).join("");
      if (!added) continue;
      const list = new RegExp(`<${this.#prefix}${name}\\b([^<>]*)>([^]*?)</${this.#prefix}${name}>`);
      const count = ` count="${elements.length}"`;
      const whole = (attributes: string, content: string) =>
        this.#tag(name, attributes.replace(/ count="[^"]*"/, "") + count, content + added);
      // The replacements are functions because a format code such as "$#,##0" may contain "$",
      // which has a special meaning in a replacement string.
      xml = list.test(xml)
        ? xml.replace(list, (_, attributes: string, content: string) => whole(attributes, content))
        : xml.replace(/<(?:\w+:)?styleSheet[^<>]*>/, (start) => start + whole("", ""));
    }
    return xml;
  }
}
