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
