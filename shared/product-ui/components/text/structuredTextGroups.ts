export interface StructuredTextGroup {
  readonly title?: string;
  readonly items: readonly string[];
}

/** A bullet, or a number with a mark after it. */
const LIST_MARKER = /^(?:[-*+–]\s+|[•·‣◦]\s*|\d{1,3}(?:[.)]\s+|[、．）]\s*))/;

const linesOf = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

/** Splits plain text at its blank lines into lists, each with the line above it as its title. */
export function structuredTextGroups(text: string): readonly StructuredTextGroup[] {
  return text
    .trim()
    .replaceAll("\r\n", "\n")
    .split(/\n{2,}/)
    .flatMap((block) => {
      const lines = linesOf(block);
      const title = lines.length > 1 && !LIST_MARKER.test(lines[0] ?? "") ? lines.shift() : undefined;
      const items: string[] = [];
      for (const line of lines) {
        if (LIST_MARKER.test(line)) items.push(line.replace(LIST_MARKER, ""));
        else items.push([items.pop(), line].filter(Boolean).join(" "));
      }
      return items.length > 0 ? [{ ...(title !== undefined && { title }), items }] : [];
    });
}
