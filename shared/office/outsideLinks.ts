/** What names a place outside a document, in each kind of text that office programs open whatever the file is called. */
import { setImmediate } from "node:timers/promises";
import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import { Tokenizer } from "htmlparser2";

const SLICE_LENGTH = 1024 * 1024;
export const NOWHERE = "http://127.0.0.1:1/";

const OUTSIDE =
  /^(?!(?:vnd\.sun\.star\.(?:Package|GraphicObject|EmbeddedObject)|wordml):|data:image\/(?!svg))(?:[a-z][\w+.-]*:|[/\\])|(?:^|[/\\])\.\.(?:[/\\]|$)/i;

export const leadsOutside = (address: string): boolean =>
  OUTSIDE.test(
    address
      .replace(/%([0-7][\da-f])/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
      .replace(/[\0-\x20]+/g, ""), // oxlint-disable-line no-control-regex
  );

/** Works through a text in slices that begin where `next` says, so that a large one holds up nobody else. */
async function bySlices(text: string, next: string, work: (slice: string) => string): Promise<string> {
  let result = "";
  for (let start = 0; start < text.length;) {
    const found = text.indexOf(next, start + SLICE_LENGTH);
    const end = found < 0 ? text.length : found;
    result += work(text.slice(start, end));
    start = end;
    if (found >= 0) await setImmediate();
  }
  return result;
}

/** No value holds a "<", so that nothing in a comment can hide the next element. */
const TAG = /<(?:[\w.-]+:)?([\w.-]+)(?=\s)(?:"[^"<]*"|'[^'<]*'|[^<>"'])*>/g;
const ADDRESS = /(?<=\s)((?:[\w.-]+:)?(?:href|src)|Target)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;
/** Office programs write a shape's hyperlink like a picture's address. */
const FOLLOWED_BY_READERS =
  /^(?:a|event-listener|area-\w+|shape|rect|roundrect|oval|line|polyline|arc|curve|group)$/;

function leadNowhere(tag: string, name: string): string {
  if (!/href|src|TargetMode/.test(tag)) return tag;
  const attributes = attributesOf({ attributes: tag });
  if (name === "Relationship") {
    const isLoaded =
      attributes.get("TargetMode") === "External" && !attributes.get("Type")?.endsWith("/hyperlink");
    return isLoaded ? tag.replace(ADDRESS, `$1="${NOWHERE}"`) : tag;
  }
  if (FOLLOWED_BY_READERS.test(name)) return tag;
  return tag.replace(ADDRESS, (whole, attribute: string) =>
    leadsOutside(attributes.get(attribute) ?? "") ? `${attribute}="${NOWHERE}"` : whole,
  );
}

/** In a formula of an OpenDocument spreadsheet, the file that a cell is in. */
const OTHER_WORKBOOK =
  /(?<=')(?:[a-z][\w+.-]*:|[\\/])[^'"<>]*(?='#)|(?<=&apos;)(?:[a-z][\w+.-]*:|[\\/])(?:[^'"<>&]|&(?!apos;))*(?=&apos;#)/gi;

/** Of Office Open XML and OpenDocument files, also of those in one piece, and of vector pictures. */
export const harmlessXml = (xml: string): Promise<string> =>
  bySlices(xml, "<", (slice) => {
    const linked = /href|src|TargetMode/.test(slice) ? slice.replace(TAG, leadNowhere) : slice;
    return linked.includes(":formula=") ? linked.replace(OTHER_WORKBOOK, NOWHERE) : linked;
  });

const SHOWN_ATTRIBUTES = /^(?:alt|title|value|label|placeholder|summary|name|xmlns.*)$/i;
const LOADS = /url\s*\(|@import/i;

function harmlessStyles(css: string): string {
  const rest = css
    .replace(/<!--|-->|</g, "")
    .replace(/@import[^;]*;?/gi, "")
    .replace(/url\s*\([^)]*\)?/gi, "none");
  // Escapes can spell the same.
  const plain = rest.replace(/\\(?:([\da-f]{1,6})\s?|(.))/gi, (_, code?: string, sign = "") =>
    code ? String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10ffff)) : sign,
  );
  return LOADS.test(plain) ? "" : rest;
}

const quote = (value: string) =>
  `"${value.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll('"', "&quot;")}"`;

/** How every page begins that `harmlessPage` has written. */
export const PAGE_START = "<!DOCTYPE html>";

/** A web page, written anew, so that every program sees the same elements in it. */
export async function harmlessPage(html: string): Promise<string> {
  const parts = [PAGE_START, '<meta http-equiv="content-type" content="text/html; charset=utf-8">'];
  let [element, attribute, value] = ["", "", ""];
  /** The text of the element that begins last, while it is one that isn't shown. */
  let hidden: string | undefined;
  const isLeftOut = () => /^(?:script|style|meta|base)$/i.test(element);
  function endTag() {
    if (!isLeftOut()) parts.push(">");
    hidden = /^(?:script|style)$/i.test(element) ? "" : undefined;
  }
  function endHidden() {
    if (hidden && /^style$/i.test(element)) parts.push(`<style>${harmlessStyles(hidden)}</style>`);
    hidden = undefined;
  }
  const nothing = () => undefined;
  const tokenizer = new Tokenizer(
    { decodeEntities: true },
    {
      onopentagname(start, end) {
        element = html.slice(start, end);
        if (!isLeftOut()) parts.push(`<${element}`);
      },
      onattribname(start, end) {
        [attribute, value] = [html.slice(start, end), ""];
      },
      onattribdata(start, end) {
        value += html.slice(start, end);
      },
      onattribentity(code) {
        value += String.fromCodePoint(code);
      },
      onattribend() {
        if (isLeftOut() || !/^[\w:.-]+$/.test(attribute)) return;
        const isLink = /^(?:a|area)$/i.test(element) && /^href$/i.test(attribute);
        if (/^style$/i.test(attribute)) value = harmlessStyles(value);
        else if (!isLink && !SHOWN_ATTRIBUTES.test(attribute) && leadsOutside(value)) value = NOWHERE;
        parts.push(` ${attribute}=${quote(value)}`);
      },
      onopentagend: endTag,
      onselfclosingtag: endTag,
      onclosetag(start, end) {
        if (hidden === undefined) parts.push(`</${html.slice(start, end)}>`);
        endHidden();
      },
      ontext(start, end) {
        const text = html.slice(start, end);
        if (hidden === undefined) parts.push(text.replaceAll("<", "&lt;"));
        else hidden += text;
      },
      ontextentity: (code) => void parts.push(`&#${code};`),
      oncdata: nothing,
      oncomment: nothing,
      ondeclaration: nothing,
      onprocessinginstruction: nothing,
      onend: endHidden,
    },
  );
  await bySlices(html, "", (slice) => (tokenizer.write(slice), ""));
  tokenizer.end();
  return parts.join("");
}

export const RTF_TOKEN = /\\(?:'([\da-f]{2})|([a-z]+)(-?\d+)? ?|[^a-z'])?|[{}]|[^\\{}]+/gis;
/** A letter that is written as a code is there to hide it. */
const LOADING_FIELD = /\0|^(?!\s*HYPERLINK\b).*(?:INCLUDE|IMPORT|LINK|DDE|DATABASE)/is;
const TOKENS_AT_ONCE = 200_000;

interface Group {
  /** Behind its brace. */
  readonly start: number;
  isInstruction: boolean;
  /** What it tells a field to do, with the groups inside. */
  text?: string;
}

/** Rich text in which no field loads anything. Hyperlinks stay. */
export async function harmlessRichText(rtf: string): Promise<string> {
  const parts: string[] = [];
  const groups: Group[] = [];
  const token = new RegExp(RTF_TOKEN);
  for (let match, count = 1; (match = token.exec(rtf)); count += 1) {
    const [sign, code, word, number] = match;
    const group = groups.at(-1);
    parts.push(sign);
    if (sign === "{")
      groups.push({
        start: parts.length,
        isInstruction: false,
        ...(group?.text !== undefined && { text: "" }),
      });
    else if (sign === "}" && group) {
      groups.pop();
      const outer = groups.at(-1);
      if (outer?.text !== undefined) outer.text += group.text ?? "";
      if (group.isInstruction && LOADING_FIELD.test(group.text ?? ""))
        parts.splice(group.start, parts.length, String.raw`\*\fldinst }`);
    } else if (word === "bin") {
      const end = token.lastIndex + Math.max(0, Number(number ?? 0));
      parts.push(rtf.slice(token.lastIndex, end));
      token.lastIndex = end;
    } else if (word === "fldinst" && group) {
      group.isInstruction = true;
      group.text ??= "";
    } else if (group?.text !== undefined) {
      if (code) group.text += String.fromCharCode(Number.parseInt(code, 16));
      else if (word === "u") group.text += Number(number) < 0x80 && Number(number) > 0 ? "\0" : "?";
      else if (!sign.startsWith("\\")) group.text += sign.replace(/[\r\n]/g, "");
    }
    if (count % TOKENS_AT_ONCE === 0) await setImmediate();
  }
  return parts.join("");
}
