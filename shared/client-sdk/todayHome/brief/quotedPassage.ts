/** Marks of Markdown, which models leave out of what they quote. */
const MARKS = /[\s*_`~|\\]/;
const SIGNS: ReadonlyMap<string, string> = new Map(
  (
    [
      ["“”„«»「」", '"'],
      ["‘’‚", "'"],
      ["–—−", "-"],
    ] as const
  ).flatMap(([signs, plain]) => Array.from(signs, (sign) => [sign, plain] as const)),
);

/** The text without marks, and where each of its characters begins and ends. */
function plainSigns(text: string) {
  let plain = "";
  const places: (readonly [start: number, end: number])[] = [];
  let start = 0;
  for (const sign of text) {
    const end = start + sign.length;
    const read = MARKS.test(sign) ? "" : (SIGNS.get(sign) ?? sign).normalize("NFKC").toLowerCase();
    plain += read;
    for (let count = read.length; count > 0; count -= 1) places.push([start, end]);
    start = end;
  }
  return { plain, places };
}

/** The passage of a source that a model has quoted with other blanks, marks or quotation marks, as it stands there. */
export function quotedPassage(source: string, quote: string): string | undefined {
  if (source.includes(quote)) return quote;
  const wanted = plainSigns(quote).plain;
  const { plain, places } = plainSigns(source);
  const at = wanted === "" ? -1 : plain.indexOf(wanted);
  return at < 0 ? undefined : source.slice(places[at]?.[0], places[at + wanted.length - 1]?.[1]);
}
