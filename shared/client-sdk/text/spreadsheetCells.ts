/** What spreadsheets take for another value when it is pasted: identity cards, codes, "3-5" days and notes like "(1)". */
const OTHERS = /^(?:[+-]?\d{16,}|\+\d+|0\d+|\d{1,2}[-/]\d{1,2}|\d+[eE][+-]?\d+|\(\d+\))$/;
/** They show these as 1.2E+12. */
const LONG = /^-?\d{12,15}$/;

/** As Excel reads the format, and as LibreOffice does. */
const formatted = (excel: string, format: string) =>
  ` style='mso-number-format:"${excel}"' sdnum="1033;0;${format}"`;

/** HTML for the clipboard whose tables keep such texts as they are written. */
export const withExactCells = (html: string): string =>
  html.replace(/<td([^>]*)>([^<]*)(?=<\/td>)/g, (cell, attributes: string, text: string) => {
    const value = text.trim();
    if (OTHERS.test(value)) return `<td${attributes}${formatted("\\@", "@")}>${text}`;
    return LONG.test(value) ? `<td${attributes}${formatted("0", "0")}>${text}` : cell;
  });
