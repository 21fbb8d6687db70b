/** Just enough of HTML and XML to get at their text. */

const ENTITIES = new Map<string, string>([
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["apos", "'"],
  ["nbsp", " "],
  ["ndash", "–"],
  ["mdash", "—"],
  ["hellip", "…"],
  ["lsquo", "‘"],
  ["rsquo", "’"],
  ["ldquo", "“"],
  ["rdquo", "”"],
]);

export const decodeEntities = (text: string): string =>
  text.replace(
    /&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|([a-z]{2,6}));/gi,
    (whole, hex?: string, decimal?: string, name?: string) => {
      if (name !== undefined) return ENTITIES.get(name) ?? whole;
      const code = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
      return code <= 0x10_ffff ? String.fromCodePoint(code) : "";
    },
  );

/** The elements of this name, which must not nest. */
export const elementsOf = (xml: string, name: string): { readonly tag: string; readonly content: string }[] =>
  [...xml.matchAll(new RegExp(`<${name}((?:\\s[^<>]*?)?)(?:/>|>(.*?)</${name}>)`, "gs"))].map(
    ([, tag = "", content = ""]) => ({
      tag,
      content,
    }),
  );

export const attributeOf = (tag: string, name: string): string =>
  decodeEntities(new RegExp(`\\s${name}=(["'])(.*?)\\1`).exec(tag)?.[2] ?? "");

const stripTags = (html: string) => html.replace(/<[^<>]*>/g, "");

/** Markdown, as far as headings, emphasis, lists and rows go. */
export const htmlToText = (html: string): string =>
  decodeEntities(
    stripTags(
      html
        .replace(/<!--.*?-->|<(script|style|head|svg|noscript)\b.*?<\/\1\s*>/gis, "")
        .replace(/\s+/g, " ")
        .replace(
          /<h([1-6])\b[^<>]*>(.*?)<\/h\1\s*>/gi,
          (_heading, level: string, title: string) =>
            `\n\n${"#".repeat(Number(level))} ${stripTags(title).trim()}\n\n`,
        )
        .replace(/<\/?(?:b|strong)(?:\s[^<>]*)?>/gi, "**")
        .replace(/<li\b[^<>]*>/gi, "\n- ")
        .replace(/<\/t[dh]\s*>/gi, " | ")
        .replace(/<(?:br|tr)\b[^<>]*>/gi, "\n")
        .replace(/<\/?(?:p|div|section|article|table|ul|ol|blockquote|pre)\b[^<>]*>/gi, "\n\n"),
    ),
  );

/** UTF-16 by its byte-order mark, else UTF-8, else the declared encoding or that of Chinese Windows. */
export function decodeText(bytes: Uint8Array, declared = "gb18030"): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder(declared).decode(bytes);
  }
}

const charsetOf = (text: string) => /charset=["']?([\w-]+)/i.exec(text.slice(0, 4096))?.[1];

export const readHtml = (bytes: Uint8Array): string =>
  htmlToText(decodeText(bytes, charsetOf(Buffer.from(bytes.subarray(0, 4096)).toString("latin1"))));

/** The HTML parts of an MHTML archive. */
export function readWebArchive(bytes: Uint8Array): string {
  const archive = Buffer.from(bytes).toString("latin1");
  const boundary = /boundary="?([^"\r\n;]+)/i.exec(archive)?.[1];
  return (boundary === undefined ? [archive] : archive.split(`--${boundary}`).slice(1))
    .map((part) => {
      const [, headers = "", body = ""] = /^(.*?)\r?\n\r?\n(.*)$/s.exec(part.trimStart()) ?? [];
      if (!/content-type:\s*text\/html/i.test(headers)) return "";
      const unquoted = /encoding:\s*quoted-printable/i.test(headers)
        ? body.replace(/=\r?\n|=([0-9a-f]{2})/gi, (_escape, hex?: string) =>
            hex === undefined ? "" : String.fromCharCode(Number.parseInt(hex, 16)),
          )
        : body;
      const content = Buffer.from(unquoted, /encoding:\s*base64/i.test(headers) ? "base64" : "latin1");
      return htmlToText(decodeText(content, charsetOf(headers) ?? charsetOf(unquoted)));
    })
    .join("\n\n");
}
