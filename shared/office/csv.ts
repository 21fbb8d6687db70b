/** Enough lines to see what parts the cells. */
const [SEEN_LENGTH, SEEN_LINES] = [10_000, 50];

/**
 * What parts most lines into equally many cells. Titles, names and numbers hold commas, too, while semicolons and tabs
 * stand in each line for nothing else.
 */
export function separatorOf(text: string): string {
  const lines = text
    .slice(0, SEEN_LENGTH)
    .replace(/(^|[,;\t\n])"(?:[^"]|"")*"/g, "$1")
    .split(/\r\n?|\n/)
    .slice(0, SEEN_LINES);
  const agreeing = (separator: string) => {
    const counts = lines.map((line) => line.split(separator).length).filter((count) => count > 1);
    return Math.max(0, ...counts.map((count) => counts.filter((other) => other === count).length));
  };
  return ["\t", ";", ","].reduce((best, other) => (agreeing(other) > agreeing(best) ? other : best));
}

/** The rows of a text whose cells are parted by commas, semicolons or tabs. */
export function parseCsv(text: string, separator = separatorOf(text)): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  const cell = new RegExp(`(?:"((?:[^"]|"")*)"|([^${separator}\\r\\n]*))(${separator}|\\r\\n?|\\n|$)`, "g");
  for (const [whole, quoted, plain = "", end] of text.matchAll(cell)) {
    if (!whole && !row.length) break;
    row.push(quoted?.replaceAll('""', '"') ?? plain);
    if (end === separator) continue;
    rows.push(row);
    row = [];
  }
  return rows;
}
