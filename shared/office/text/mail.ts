import { decodeText } from "@corvane/client-sdk/text/encoding.ts";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { htmlToText } from "./html.ts";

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
  const parts: MimePart[] = [];
  if (depth < MAX_DEPTH && type === "message/rfc822") parts.push(readMime(body, depth + 1));
  else if (depth < MAX_DEPTH && type.startsWith("multipart/") && boundary) {
    const separator = new RegExp(
      `^--${escapePattern(boundary[1] ?? boundary[2] ?? "")}(?:--)?[ \\t]*(?:\\r?\\n|$(?![^]))`,
      "m",
    );
    for (const part of body.split(separator).slice(1))
      if (part.trim() !== "") parts.push(readMime(part, depth + 1));
  }
  const encoding = /^content-transfer-encoding:\s*([\w-]+)/im.exec(headers)?.[1]?.toLowerCase();
  const content = () =>
    Buffer.from(
      encoding === "quoted-printable" ? quotedBytes(body) : body,
      encoding === "base64" ? "base64" : "latin1",
    );
  return { headers, type, content, parts };
}

/** Of Japanese mails, every byte is ASCII. */
const decode = (bytes: Uint8Array, declared?: string): string =>
  declared && /^iso-2022-jp$/i.test(declared)
    ? new TextDecoder(declared).decode(bytes)
    : decodeText(bytes, { declared });

const ENCODED_WORD = /=\?([\w-]+)(?:\*[\w-]*)?\?([bq])\?([^?\s]*)\?=/gi;
/** Blanks between two of them belong to neither. */
const BETWEEN_WORDS = /(\?=)\s+(?==\?[\w*-]+\?[bq]\?)/gi;

/** The names of attached files. */
const ENCODED_NAME = /\*=([\w-]+)'[\w-]*'([^\s;]+)/g;

const decodedWords = (field: string): string =>
  field
    .replace(
      ENCODED_NAME,
      (_name, declared: string, text: string) =>
        `=${decode(Buffer.from(quotedBytes(text.replaceAll("%", "=")), "latin1"), declared)}`,
    )
    .replace(BETWEEN_WORDS, "$1")
    .replace(ENCODED_WORD, (_word, declared: string, encoding: string, text: string) =>
      decode(
        /b/i.test(encoding)
          ? Buffer.from(text, "base64")
          : Buffer.from(quotedBytes(text.replaceAll("_", " ")), "latin1"),
        declared,
      ),
    );

const readableHeaders = (headers: string): string =>
  decodeText(Buffer.from(headers, "latin1"))
    .split(/\r?\n(?![ \t])/)
    .map((field) => decodedWords(field.replace(/\r?\n/g, "")))
    .join("\n");

const MARKUP = /<style[^]*?<\/style>|<[^>]*>|\s+/gi;

/** About how much there is to read. */
const lengthOf = ({ type, content, parts }: MimePart): number =>
  type.startsWith("text/")
    ? Buffer.from(content()).toString("latin1").replace(MARKUP, "").length
    : parts.reduce((sum, part) => sum + lengthOf(part), 0);

/** All say the same, unless the first only says that the others can't be shown. */
function fullest(parts: readonly MimePart[]): MimePart[] {
  const lengths = parts.map(lengthOf);
  const index = lengths.findIndex((length) => length * 2 >= Math.max(...lengths));
  return parts.slice(index, index + 1);
}

function textOf(part: MimePart): string {
  const { type, headers, content } = part;
  const parts = type === "multipart/alternative" ? fullest(part.parts) : part.parts;
  const inner = parts.map(textOf);
  // Without its parts, a damaged mail is read as it is.
  if (inner.length === 0 && /^(?:text|multipart)\//.test(type)) {
    const text = decode(content(), charsetOf(headers));
    inner.push(type === "text/html" ? htmlToText(text) : text.replaceAll("\r\n", "\n"));
  }
  return [readableHeaders(headers), ...inner].join("\n\n");
}

const ENCODED =
  /^content-transfer-encoding:\s*(?:base64|quoted-printable)|^content-type:\s*text\/html|=\?[\w*-]+\?[bq]\?/im;

/** What its reader sees, with all headers. Nothing for a mail that any program reads as the text that it is. */
export function readMail(bytes: Uint8Array): string | undefined {
  const source = Buffer.from(bytes).toString("latin1");
  return ENCODED.test(source) || source.includes("\u001B$") ? textOf(readMime(source)) : undefined;
}
