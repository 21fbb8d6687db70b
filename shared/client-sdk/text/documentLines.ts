interface PagePart {
  text: string;
  readonly isTable: boolean;
}

/** The lines of a PDF's page, of which those with gaps are a table's rows. */
export function pageParts(page: string): readonly PagePart[] {
  const parts: PagePart[] = [];
  for (const line of page.split("\n")) {
    const [last, isTable] = [parts.at(-1), /\S {2,}\S/.test(line)];
    if (last && (last.isTable === isTable || line === "")) last.text += `\n${line}`;
    else parts.push({ text: line, isTable });
  }
  return parts;
}

const ITEM = String.raw` *(?:-|\d+[.)]) `;
const ITEM_GAPS = new RegExp(`(^${ITEM}.*\n)\n(?=${ITEM})`, "gm");

/** The text of Word files and web pages has an empty line behind each paragraph, also within a list. */
export const joinItems = (text: string): string => text.replace(ITEM_GAPS, "$1");
