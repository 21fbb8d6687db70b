import { escapeHtml } from "../text/html.ts";
import { raisedDigits } from "../text/raisedDigits.ts";
import { SYMBOL_CODES, symbolSign } from "./symbolFonts.ts";
import { attributesOf, decodeXmlEntities, XmlScanner, type XmlTag } from "./xml.ts";

/** What people read in the XML of office files. */

/** What describes a run, up to its text. What describes a paragraph's end says nothing about the run behind it. */
const UP_TO_TEXT = String.raw`["'][^<>]{0,200}>(?:\s*<(?!\/?(?:\w+:)?(?:p|r|pPr)[\s/>])[^<>]{0,200}>){1,16}`;
/** Digits that are set higher. */
const RAISED_RUN = new RegExp(
  `((?:\\bval=["']superscript|\\bbaseline=["'][1-9]\\d*)${UP_TO_TEXT})([\\s\\d,+−–-]+)(?=<)`,
  "g",
);
/** A sign from a symbol font, as "±", "µ" and arrows mostly are. */
const SYMBOL = /<((?:\w+:)?)sym(\s[^<>]{0,200}\bchar=[^<>]{0,200})\/>/g;
/** Other programs store it within the text, and presentations as a letter that has its place in the font. */
const SYMBOL_RUN = new RegExp(
  `(\\b(?:ascii|typeface)=["'](Symbol|Wingdings(?: 2)?)${UP_TO_TEXT})([^<>]+)(?=<)`,
  "g",
);
const ARROW_RUN = new RegExp(`(\\bsym typeface=["']Wingdings${UP_TO_TEXT}\\s*)([\x80-\xFF])(?=\\s*<)`, "g");

/** The boxes and lists of older forms, whose state is no text. */
const FORM_FIELD =
  /<(\w+:)(checkBox|ddList)>((?:\s*<(?!\/?\w+:(?:checkBox|ddList)>)[^<>]{0,500}>){0,60})\s*<\/\1\2>/g;
const formTags = new XmlScanner("checked|default|listEntry|result");

function fieldText(kind: string, content: string): string {
  const values = Array.from(formTags.all(content), (tag) => {
    const [value] = attributesOf(tag).values();
    return [tag.name, value] as const;
  });
  const valueOf = (wanted: string) => values.find(([name]) => name === wanted);
  const [, state = "1"] = valueOf(kind === "checkBox" ? "checked" : "result") ??
    valueOf("default") ?? ["", "0"];
  if (kind === "checkBox") return /^(?:0|false)$/.test(state) ? "☐" : "☑";
  return values.filter(([name]) => name === "listEntry")[Number(state)]?.[1] ?? "";
}

/** What equations say by the places of their parts: "a(b+c)/2", which would be "ab+c2". */
const MATH_SIGNS = new Map([
  ["<d>", "("],
  ["</d>", ")"],
  ["<num>", "("],
  ["</num>", ")/"],
  ["<den>", "("],
  ["</den>", ")"],
  ["<sup>", "^("],
  ["</sup>", ")"],
  ["<sub>", "_("],
  ["</sub>", ")"],
  ["<deg/>", "√("],
  ["</deg>", "√("],
  ["</rad>", ")"],
]);
const MATH_TAG = /<(\/?)m:(d|num|den|sup|sub|deg|rad)\s*(\/?)>/g;
/** The sign of a sum, product or integral, which is one of its properties. */
const MATH_OPERATOR = /<m:naryPr>(?:\s*<m:chr m:val="([^"<>]+)"\s*\/>)?/g;

const withMathSigns = (xml: string) =>
  xml
    .replace(MATH_OPERATOR, (properties, sign = "∫") => `<m:t>${sign}</m:t>${properties}`)
    .replace(MATH_TAG, (tag: string, end: string, name: string, empty: string) => {
      const sign = MATH_SIGNS.get(`<${end}${name}${empty}>`);
      return sign ? `${tag}<m:t>${sign}</m:t>` : tag;
    });

export const withFieldTexts = (xml: string): string =>
  /:(?:checkBox|ddList)>/.test(xml)
    ? xml.replace(
        FORM_FIELD,
        (_field, prefix: string, kind: string, content: string) =>
          `<${prefix}t>${escapeHtml(fieldText(kind, content))}</${prefix}t>`,
      )
    : xml;

/** Texts are read without their looks, so what these make of characters is written as such. */
export function withLookAsText(xml: string): string {
  let text = withFieldTexts(xml.includes("<m:") ? withMathSigns(xml) : xml);
  if (/superscript|baseline=/.test(text))
    text = text.replace(RAISED_RUN, (_run, start: string, digits: string) => start + raisedDigits(digits));
  const signAt = (font: string, code: number) => escapeHtml(symbolSign(font, code) ?? "");
  if (/[:<]sym\s/.test(text)) {
    text = text.replace(SYMBOL, (_symbol, prefix: string, attributes: string) => {
      const named = attributesOf({ attributes });
      const valueOf = (name: string) => named.get(`${prefix}${name}`) ?? "";
      return `<${prefix}t>${signAt(valueOf("font"), Number.parseInt(valueOf("char"), 16))}</${prefix}t>`;
    });
    text = text.replace(
      ARROW_RUN,
      (_run, start: string, sign: string) =>
        start + (signAt("Wingdings", SYMBOL_CODES + sign.charCodeAt(0)) || sign),
    );
  }
  if (/[\uF021-\uF0FF]/.test(text))
    text = text.replace(
      SYMBOL_RUN,
      (_run, start: string, font: string, signs: string) =>
        start + signs.replace(/[\uF021-\uF0FF]/g, (sign) => signAt(font, sign.charCodeAt(0)) || sign),
    );
  return text;
}

const notRead = new XmlScanner("tabs|Fallback|moveFrom|rt");

/** Without tab stops, which are no tabs, and without what repeats a text that stands beside it. */
export function withoutRepeatedText(xml: string): string {
  if (!/[<:](?:tabs|Fallback|moveFrom|rt)[\s>]/.test(xml)) return xml;
  let [text, from] = ["", 0];
  let left: XmlTag | undefined;
  for (let tag = notRead.nextTag(xml, 0); tag; tag = notRead.nextTag(xml, tag.end)) {
    if (tag.kind === "start") left ??= tag;
    if (tag.kind !== "end" || tag.name !== left?.name) continue;
    text += xml.slice(from, left.start);
    [from, left] = [tag.end, undefined];
  }
  return text + xml.slice(from);
}

const textParts = new XmlScanner("t|tab|ptab|br|cr|noBreakHyphen");
const SIGNS = new Map([
  ["tab", "\t"],
  ["ptab", "\t"],
  ["noBreakHyphen", "-"],
]);

/** The text, tabs and breaks of an Office Open XML fragment. The caller escapes it for its own format. */
export function officeXmlText(xml: string): string {
  let text = "";
  for (const { name, content } of textParts.all(withLookAsText(withoutRepeatedText(xml)))) {
    text += name === "t" ? decodeXmlEntities(content) : (SIGNS.get(name) ?? "\n");
  }
  return text.replace(/(?<![ \t])[ \t]+\n/g, "\n").replace(/\n{3,}/g, "\n\n");
}
