/** Where a tab leads, from the text's left edge. */
export interface TabStop {
  /**
   * In CSS pixels, as findStop compares it with measured positions; -1 is the ON_THE_LINE marker
   * and no distance.
   */
  readonly at: number;
  readonly align: string;
  readonly leader: string;
}

/** In place of a distance: the line's middle or end, whatever the paragraph's own stops are. */
export const ON_THE_LINE = -1;

/**
 * A leader that is not a key here, the empty string included, draws no line.
 */
const LEADERS = new Map([
  ["dot", "dotted"],
  ["middleDot", "dotted"],
  ["hyphen", "dashed"],
  ["underscore", "solid"],
  ["heavy", "solid"],
]);

/** What follows a tab on its line. */
function followingWidth(paragraph: Element, tab: Element, next: Element | undefined, align: string): number {
  // The stretch ends at the next tab or, behind the last one, at the paragraph's end.
  const range = document.createRange();
  range.setStartAfter(tab);
  if (next) range.setEndBefore(next);
  else range.setEnd(paragraph, paragraph.childNodes.length);
  // The text may wrap, so only boxes that overlap the tab's own line are measured, with one pixel
  // of tolerance.
  const line = tab.getBoundingClientRect().bottom;
  const texts = Array.from(range.getClientRects()).filter(
    ({ top, bottom }) => top < line && bottom >= line - 1,
  );
  if (texts.length === 0) return 0;
  const width = Math.max(...texts.map(({ right }) => right)) - Math.min(...texts.map(({ left }) => left));
  if (align === "center") return width / 2;
  if (align !== "decimal") return width;
  const text = range.toString();
  // The part before the last separator, by its share of characters: "1,234.50" at 80 pixels gives
  // 80 * 5 / 8 = 50. Without a separator the whole width counts.
  const whole = /^.*(?=[.,]\d*\D*$)/s.exec(text)?.[0] ?? text;
  return (width * whole.length) / text.length;
}

function findStop(
  at: number,
  stops: readonly TabStop[],
  indent: number,
  width: number,
  every: number,
): TabStop {
  const [first] = stops;
  if (first?.at === ON_THE_LINE)
    return { ...first, at: first.align === "center" ? width / 2 : first.align === "right" ? width : 0 };
  // The extra pixel keeps a tab that already sits on a stop from choosing it again. The first
  // match wins, so stops must come in ascending order.
  const own = stops.find((stop) => stop.at > at + 1);
  if (indent > at + 1 && !(own && own.at < indent)) return { at: indent, align: "left", leader: "" };
  // With stops every 48 pixels, a tab at 100 goes to (floor(101 / 48) + 1) * 48 = 144.
  return own ?? { at: (Math.floor((at + 1) / every) + 1) * every, align: "left", leader: "" };
}

/** Gives each tab its width. The first ones of all paragraphs come first, as each moves those behind it. */
export function setTabs(root: ParentNode, every: number): void {
  const paragraphs = Map.groupBy(root.querySelectorAll<HTMLElement>('[data-mark^="tab "]'), (tab) =>
    tab.closest("p"),
  );
  // The leading 0 gives zero rounds when there are no tabs.
  const most = Math.max(0, ...Array.from(paragraphs.values(), ({ length }) => length));
  for (let index = 0; index < most; index += 1) {
    // A round measures all its tabs before it sets a width, so writes don't force a new layout
    // between reads.
    const widths = Array.from(paragraphs, ([paragraph, tabs]) => {
      const tab = tabs[index];
      if (!tab || !paragraph) return undefined;
      const { marginLeft, marginRight, textIndent } = getComputedStyle(paragraph);
      const [before, after, first] = [marginLeft, marginRight, textIndent].map(Number.parseFloat) as [
        number,
        number,
        number,
      ];
      const box = paragraph.getBoundingClientRect();
      const at = tab.getBoundingClientRect().left - box.left + before;
      const stops = JSON.parse(tab.dataset["mark"]?.slice("tab ".length) ?? "[]") as TabStop[];
      // A negative first-line indent makes the left margin a stop of its own.
      const stop = findStop(at, stops, first < 0 ? before : 0, before + box.width + after, every);
      const needed = stop.align === "left" ? 0 : followingWidth(paragraph, tab, tabs[index + 1], stop.align);
      const isUnderlined = tab.parentElement?.closest('[style*="underline"]');
      return { tab, width: stop.at - at - needed, line: isUnderlined ? "solid" : LEADERS.get(stop.leader) };
    });
    for (const { tab, width, line } of widths.filter((each) => each !== undefined)) {
      // Centred text 80 wide, at stop 300 with the tab at 100, leaves 300 - 100 - 40 = 160. Text
      // too wide for its stop leaves 0.
      tab.style.width = `${Math.max(0, width)}px`;
      if (line) tab.style.borderBottom = `0.5pt ${line}`;
    }
  }
}
