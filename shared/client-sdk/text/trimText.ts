/**
 * What a text is stored and sent without: empty lines around it, and blanks behind it. The first line of several keeps
 * its indent, or code and a table whose first cell is empty would no longer line up.
 */
export function trimText(text: string): string {
  const shown = text.trimEnd().replace(/^(?:[^\S\n]*\n)+/, "");
  const linesUp = /\n|\S\t/.test(shown);
  return linesUp ? shown : shown.trimStart();
}
