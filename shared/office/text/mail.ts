import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { decodeHTML } from "entities";
import { htmlToText } from "./html.ts";
import { isCompound } from "./olderFiles.ts";
import { outlookMail } from "./outlookMail.ts";

/** A mail or web archive, or what is in one. */
export interface MimePart {
  readonly headers: string;
  /** As in "text/html". */
  readonly type: string;
  readonly content: () => Uint8Array;
  readonly parts: readonly MimePart[];
}

export const charsetOf = (text: string) => /charset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1];

const MAX_DEPTH = 20;

const quotedBytes = (text: string): string =>
  text.replace(/=[ \t]*\r?\n|=([0-9a-f]{2})/gi, (_escape, hex?: string) =>
    hex === undefined ? "" : String.fromCharCode(Number.parseInt(hex, 16)),
  );

/** Reads a source of which each character is a byte. */
export function readMime(source: string, depth = 0): MimePart {
  const end = /^\r?\n|\r?\n\r?\n/.exec(source);
  const headers = source.slice(0, end?.index);
  const body = end ? source.slice(end.index + end[0].length) : "";
  const type = (/^content-type:\s*([^\s;]+)/im.exec(headers)?.[1] ?? "text/plain").toLowerCase();
  const boundary = /boundary\s*=\s*(?:"([^"]+)"|([^\s;]+))/i.exec(headers);
  const encoding = /^content-transfer-encoding:\s*([\w-]+)/im.exec(headers)?.[1]?.toLowerCase();
  const content = () =>
    Buffer.from(
      encoding === "quoted-printable" ? quotedBytes(body) : body,
      encoding === "base64" ? "base64" : "latin1",
    );
  const parts: MimePart[] = [];
  if (depth < MAX_DEPTH && type === "message/rfc822")
    parts.push(readMime(content().toString("latin1"), depth + 1));
  else if (depth < MAX_DEPTH && type.startsWith("multipart/") && boundary) {
    const separator = new RegExp(
      `^--${escapePattern(boundary[1] ?? boundary[2] ?? "")}(?:--)?[ \\t]*(?:\\r?\\n|$(?![^]))`,
      "m",
    );
    for (const part of body.split(separator).slice(1))
      if (part.trim() !== "") parts.push(readMime(part, depth + 1));
  }
  return { headers, type, content, parts };
}

/** Of Japanese mails, every byte is ASCII. */
const decode = (bytes: Uint8Array, declared?: string): string =>
  declared && /^iso-2022-jp$/i.test(declared)
    ? new TextDecoder(declared).decode(bytes)
    : decodeText(bytes, { declared });

const ENCODED_WORD = /=\?([\w-]+)(?:\*[\w-]*)?\?([bq])\?([^?\s]*)\?=/gi;
/** Those of a long text, which may part the bytes of a character. */
const ENCODED_WORDS = /=\?([\w-]+)[^?\s]*\?[bq]\?[^?\s]*\?=(?:=\?\1[^?\s]*\?[bq]\?[^?\s]*\?=)*/gi;
/** Blanks between two of them belong to neither. */
const BETWEEN_WORDS = /(\?=)\s+(?==\?[\w*-]+\?[bq]\?)/gi;

/** The names of attached files. */
const ENCODED_NAME = /(?:\*0)?\*=([\w-]+)'[\w-]*'([^\s;]+)/g;
/** Long ones are in several parts. */
const NEXT_PART = /"?;\s*[\w-]+\*[1-9]\d*\*?="?/g;

const wordBytes = ([, , encoding = "", text = ""]: readonly string[]): Buffer =>
  /b/i.test(encoding)
    ? Buffer.from(text, "base64")
    : Buffer.from(quotedBytes(text.replaceAll("_", " ")), "latin1");

const decodedWords = (field: string): string =>
  field
    .replace(NEXT_PART, "")
    .replace(
      ENCODED_NAME,
      (_name, declared: string, text: string) =>
        `=${decode(Buffer.from(quotedBytes(text.replaceAll("%", "=")), "latin1"), declared)}`,
    )
    .replace(BETWEEN_WORDS, "$1")
    .replace(ENCODED_WORDS, (words, declared: string) =>
      decode(Buffer.concat(Array.from(words.matchAll(ENCODED_WORD), wordBytes)), declared),
    );

const readableHeaders = (headers: string): string =>
  decodeText(Buffer.from(headers, "latin1"))
    .split(/\r?\n(?![ \t])/)
    .map((field) => decodedWords(field.replace(/\r?\n/g, "")))
    .join("\n");

const MARKUP = /<style(?:(?!<style)[^])*?<\/style>|<[^<>]*>|\s+/gi;

/** About how much there is to read. */
const lengthOf = ({ type, content, parts }: MimePart): number =>
  type.startsWith("text/")
    ? Buffer.from(content()).toString("latin1").replace(MARKUP, "").length
    : parts.reduce((sum, part) => sum + lengthOf(part), 0);

/** Also an invitation, which is a version of its mail for calendars. */
const isFile = ({ type, headers }: MimePart): boolean =>
  !/^(?:text\/(?!calendar)|multipart\/)/.test(type) || /^content-disposition:\s*attachment/im.test(headers);

const filesOf = (part: MimePart): readonly MimePart[] =>
  isFile(part) ? [part] : part.parts.flatMap(filesOf);

/** All versions of a text say the same, unless the first only says that the others can't be shown. */
function oneVersion(parts: readonly MimePart[]): readonly MimePart[] {
  const lengths = parts.map((part) => (isFile(part) ? 0 : lengthOf(part)));
  const index = lengths.findIndex((length) => length * 2 >= Math.max(...lengths));
  // Some programs put the attachments into one of them.
  return parts.flatMap((part, at) => (at === index ? [part] : filesOf(part)));
}

const readHtml = (html: string): string => htmlToText(html, { baseUrl: "about:blank" });

function textOf(part: MimePart, fromHtml: typeof readHtml): string {
  const { type, headers, content } = part;
  const parts = type === "multipart/alternative" ? oneVersion(part.parts) : part.parts;
  const inner = parts.map((each) => textOf(each, fromHtml));
  // Without its parts, a damaged mail is read as it is.
  if (inner.length === 0 && /^(?:text|multipart)\//.test(type)) {
    const text = decode(content(), charsetOf(headers));
    inner.push(type === "text/html" ? fromHtml(text) : text.replaceAll("\r\n", "\n"));
  }
  return [readableHeaders(headers), ...inner].join("\n\n");
}

/** All letters that its reader sees, and more: what isn't there need not be looked for in its layout, which takes long. */
export const lettersOfMail = (bytes: Uint8Array): string | undefined =>
  readMail(bytes, (html) => decodeHTML(`${html}\n${html.replace(/<[^<>]*>/g, "")}`))?.toLowerCase();

const ENCODED =
  /^content-transfer-encoding:\s*(?:base64|quoted-printable)|^content-type:\s*text\/html|=\?[\w*-]+\?[bq]\?/im;

/** What its reader sees, with all headers. Nothing for a mail that any program reads as the text that it is. */
export function readMail(bytes: Uint8Array, fromHtml = readHtml): string | undefined {
  const source = Buffer.from(bytes).toString("latin1").trimStart();
  if (isCompound(bytes)) return outlookMail(bytes, fromHtml);
  return ENCODED.test(source) || source.includes("\u001B$") ? textOf(readMime(source), fromHtml) : undefined;
}
