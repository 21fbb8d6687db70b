const ESCAPES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** For text content and quoted attribute values. */
export const escapeHtml = (text: string): string =>
  /[&<>"']/.test(text) ? text.replace(/[&<>"']/g, (sign) => ESCAPES[sign] ?? sign) : text;

const NAMED = new Map<string, string>([
  ["nbsp", "\u00a0"],
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["apos", "'"],
]);
const REFERENCE = /&(?:amp;)*(nbsp|amp|lt|gt|quot|apos|#\d+|#x[\da-f]+);/gi;

/** Also decodes references whose ampersand was escaped again, as in text that has passed several systems. */
export const decodeHtmlEntities = (text: string): string =>
  text.replace(REFERENCE, (_reference, name: string) => {
    const named = NAMED.get(name.toLowerCase());
    if (named !== undefined) return named;
    const code = Number(name.replace("#", "0"));
    const isCharacter = code > 0 && code <= 0x10_ff_ff && (code < 0xd8_00 || code > 0xdf_ff);
    return isCharacter ? String.fromCodePoint(code) : "\ufffd";
  });
