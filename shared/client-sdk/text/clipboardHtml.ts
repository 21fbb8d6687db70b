/** What spreadsheets take for another value when it is pasted: identity cards, codes, "3-5" days and notes like "(1)". */
const OTHERS = /^(?:[+-]?\d{16,}|\+\d+|0\d+|\d{1,2}[-/]\d{1,2}|\d+[eE][+-]?\d+|\(\d+\))$/;
/** They show these as 1.2E+12. */
const LONG = /^-?\d{12,15}$/;

/** As Excel reads the format, and as LibreOffice does. */
const formatted = (excel: string, format: string) =>
  ` style='mso-number-format:"${excel}"' sdnum="1033;0;${format}"`;

const withExactCells = (html: string) =>
  html.replace(/<td([^>]*)>([^<]*)(?=<\/td>)/g, (cell, attributes: string, text: string) => {
    const value = text.trim();
    if (OTHERS.test(value)) return `<td${attributes}${formatted("\\@", "@")}>${text}`;
    return LONG.test(value) ? `<td${attributes}${formatted("0", "0")}>${text}` : cell;
  });

/** Office programs may leave boxes out, and with them what is done. */
const withTicks = (html: string) =>
  html.replace(/<input\b[^>]*\btype="checkbox"[^>]*>/g, (box) => (box.includes(' checked=""') ? "☑" : "☐"));

/** HTML as other programs take it from the clipboard: texts in cells stay as they are written, and ticks are there. */
export const clipboardHtml = (html: string): string => withTicks(withExactCells(html));
