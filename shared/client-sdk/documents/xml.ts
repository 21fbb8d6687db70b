/**
 * Scans the XML of office files as text: no tree, no document type, no external entities. Every pattern here
 * takes linear time, also on megabytes of start tags that never end.
 */

export interface XmlTag {
  /** Without its prefix. */
  readonly name: string;
  readonly kind: "start" | "end" | "empty";
  readonly attributes: string;
  readonly start: number;
  readonly end: number;
}

export interface XmlElement extends Pick<XmlTag, "name" | "attributes"> {
  /** Up to the nearest end tag of the same name. */
  readonly content: string;
}

interface ScanRules {
  /** Whether the element may carry a namespace prefix; by default it may. */
  readonly prefixed?: boolean;
  readonly ignoreCase?: boolean;
}

const [LESS_THAN, GREATER_THAN, QUOTE, APOSTROPHE, SLASH] = [60, 62, 34, 39, 47];

/** The index of the tag's ">", or -1. A tag never holds a "<", which bounds the search. */
function findTagEnd(xml: string, from: number): number {
  for (let index = from, quote = 0; index < xml.length; index += 1) {
    const code = xml.charCodeAt(index);
    if (code === LESS_THAN) break;
    if (quote !== 0) quote = code === quote ? 0 : quote;
    else if (code === QUOTE || code === APOSTROPHE) quote = code;
    else if (code === GREATER_THAN) return index;
  }
  return -1;
}

/** Finds the elements of one name, or of several given as "a|b". */
export class XmlScanner {
  readonly #tag: RegExp;
  readonly #endTags = new Map<string, RegExp>();
  readonly #ignoreCase: boolean;

  constructor(names: string, { prefixed = true, ignoreCase = false }: ScanRules = {}) {
    const [prefix, flags] = [prefixed ? "(?:[\\w.-]+:)?" : "", ignoreCase ? "gi" : "g"];
    this.#ignoreCase = ignoreCase;
    this.#tag = new RegExp(`</?${prefix}(${names})(?=[\\s/>])`, flags);
    for (const name of names.split("|")) {
      this.#endTags.set(this.#fold(name), new RegExp(`</${prefix}${name}\\s*>`, flags));
    }
  }

  #fold(name: string): string {
    return this.#ignoreCase ? name.toLowerCase() : name;
  }

  nextTag(xml: string, from: number): XmlTag | undefined {
    this.#tag.lastIndex = from;
    for (let match; (match = this.#tag.exec(xml));) {
      const close = findTagEnd(xml, this.#tag.lastIndex);
      if (close < 0) continue;
      const attributes = xml.slice(this.#tag.lastIndex, close);
      const isEnd = xml.charCodeAt(match.index + 1) === SLASH;
      const kind = isEnd ? "end" : attributes.trimEnd().endsWith("/") ? "empty" : "start";
      return { name: this.#fold(match[1] ?? ""), kind, attributes, start: match.index, end: close + 1 };
    }
    return undefined;
  }

  *all(xml: string): Generator<XmlElement, undefined> {
    /** Names without a further end tag: searching again for each start tag would take quadratic time. */
    let unclosed: Set<string> | undefined;
    for (let from = 0, tag; (tag = this.nextTag(xml, from));) {
      const { name, kind, attributes } = tag;
      from = tag.end;
      if (kind === "empty") yield { name, attributes, content: "" };
      if (kind !== "start" || unclosed?.has(name)) continue;
      const endTag = this.#endTags.get(name) as RegExp;
      endTag.lastIndex = from;
      if (endTag.test(xml)) {
        from = endTag.lastIndex;
        yield { name, attributes, content: xml.slice(tag.end, xml.lastIndexOf("<", from - 1)) };
      } else (unclosed ??= new Set()).add(name);
    }
  }

  first(xml: string): XmlElement | undefined {
    return this.all(xml).next().value;
  }
}

const ENTITIES = new Map<string, string>([
  ["amp", "&"],
  ["apos", "'"],
  ["gt", ">"],
  ["lt", "<"],
  ["quot", '"'],
]);

/** A reference beyond Unicode becomes `invalid`, or else stays as written. */
export function decodeXmlEntities(text: string, invalid?: string): string {
  if (!text.includes("&")) return text;
  return text.replace(
    /&(?:#(x[\da-f]+|\d+)|(amp|apos|gt|lt|quot));/gi,
    (whole, number?: string, name?: string) => {
      if (name) return ENTITIES.get(name.toLowerCase()) ?? whole;
      const codePoint = Number(`0${number}`);
      return codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : (invalid ?? whole);
    },
  );
}

const ATTRIBUTE = /(?<![\w:.-])([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

/** A repeated attribute keeps its last value. */
export function attributesOf(
  element: Pick<XmlElement, "attributes"> | undefined,
): ReadonlyMap<string, string> {
  const values = new Map<string, string>();
  ATTRIBUTE.lastIndex = 0;
  for (let match; element && (match = ATTRIBUTE.exec(element.attributes));) {
    values.set(match[1] ?? "", decodeXmlEntities(match[2] ?? match[3] ?? "", "\uFFFD"));
  }
  return values;
}
