/** Cuts what stands on a page where the page ends. */

/** Where the room ends, and where a thing stands in it: in columns, what comes later may stand higher. */
export interface Room {
  /**
   * In the measure of `placeOf`, not of the window: rectangles have to go through `placeOf` before
   * they are compared with it.
   */
  readonly end: number;
  readonly placeOf: (rect: DOMRect) => Line;
}

function bottomOf(element: Element, { placeOf }: Room): number {
  // An element that goes over several columns has a rectangle in each, and the last one tells
  // where it ends. One that isn't shown has none, and counts as fitting.
  const last = Array.from(element.getClientRects()).at(-1);
  return last ? placeOf(last).bottom : 0;
}
/** Fewer lines never stand alone on a page. */
const MIN_LINES = 2;
/** A higher row goes on on the next page. */
const MAX_ROW_HEIGHT = 300;

export interface Line {
  top: number;
  bottom: number;
}

function linesOf(paragraph: Element, { placeOf }: Room): Line[] {
  const range = document.createRange();
  range.selectNodeContents(paragraph);
  const lines: Line[] = [];
  const places = Array.from(range.getClientRects()).flatMap((rect) => (rect.height > 0 ? placeOf(rect) : []));
  // Rectangles that begin above the middle of the line before belong to it, such as smaller or
  // raised text. After a line from 0 to 20, one that begins at 4 joins it, and one at 20 starts
  // the next.
  for (const { top, bottom } of places.toSorted((a, b) => a.top - b.top)) {
    const last = lines.at(-1);
    if (last && top < (last.top + last.bottom) / 2) last.bottom = Math.max(last.bottom, bottom);
    else lines.push({ top, bottom });
  }
  return lines;
}

/** The place of the first character that stands below `top`. */
function findLine(
  paragraph: Element,
  top: number,
  { placeOf }: Room,
): readonly [node: Text, offset: number] | undefined {
  const texts = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  while (texts.nextNode()) {
    const node = texts.currentNode as Text;
    range.selectNodeContents(node);
    const last = Array.from(range.getClientRects()).findLast(({ height }) => height > 0);
    // The text ends above the place looked for, so the search goes on in the next node.
    if (!last || placeOf(last).bottom <= top) continue;
    let [low, high] = [0, node.length];
    // Halves the range until `low` is the first offset whose remaining text begins at or below
    // `top`. That works because the rest's beginning moves only downwards as the offset grows.
    while (low < high) {
      const middle = (low + high) >> 1;
      range.setStart(node, middle);
      range.setEnd(node, node.length);
      const first = Array.from(range.getClientRects()).find(({ height }) => height > 0);
      const place = first && placeOf(first);
      if (place && (place.top + place.bottom) / 2 >= top) high = middle;
      else low = middle + 1;
    }
    if (low < node.length) return [node, low];
  }
  return undefined;
}

/** Splits a paragraph before this place. */
export function cutAt(paragraph: Element, node: Node, offset?: number): Element {
  const range = document.createRange();
  if (offset === undefined) range.setStartAfter(node);
  else range.setStart(node, offset);
  range.setEnd(paragraph, paragraph.childNodes.length);
  const rest = paragraph.cloneNode(false) as Element;
  // Elements around the text that the cut goes through, such as a span, are there on both sides
  // afterwards, so both keep their look.
  rest.append(range.extractContents());
  rest.classList.add("goes-on");
  return rest;
}

function cutLines(paragraph: HTMLElement, room: Room): Element {
  const lines = linesOf(paragraph, room);
  const fitting = lines.filter(({ bottom }) => bottom <= room.end + 1).length;
  // Of five lines with room for four, three stay, so that two go on. Of three with room for two,
  // one would stay, which is too few, and the whole paragraph moves.
  const kept = Math.min(fitting, lines.length - MIN_LINES);
  const next = lines[kept];
  const place = kept >= MIN_LINES && next ? findLine(paragraph, next.top, room) : undefined;
  // The same element as a result tells the caller that nothing could stay.
  if (!place) return paragraph;
  const rest = cutAt(paragraph, ...place);
  // The line before the cut is now the paragraph's last and would otherwise no longer be
  // stretched.
  if (getComputedStyle(paragraph).textAlign === "justify") paragraph.style.textAlignLast = "justify";
  return rest;
}

/** A merged cell has an empty one in each further row, which begins it anew on the next page. */
function mergeCells(table: Element): void {
  const owners = new Map<number, HTMLTableCellElement>();
  for (const row of table.children) {
    // The first row after the repeated ones begins anew, or its cells would be merged into the
    // table's head.
    if (row.previousElementSibling?.classList.contains("repeated") && !row.classList.contains("repeated"))
      owners.clear();
    let column = 0;
    for (const cell of row.children) {
      if (!(cell instanceof HTMLTableCellElement)) continue;
      const owner = owners.get(column);
      // A hidden cell lengthens the one above it. Without one above, as at the top of the next
      // page, it is shown itself.
      if (cell.style.display === "none" && owner) owner.rowSpan += 1;
      else {
        cell.style.removeProperty("display");
        cell.rowSpan = 1;
        owners.set(column, cell);
      }
      column += cell.colSpan;
    }
  }
}

function cutRow(row: Element, room: Room): Element {
  if (row.getBoundingClientRect().height < MAX_ROW_HEIGHT) return row;
  const rest = row.cloneNode(false) as Element;
  const cells = Array.from(row.children);
  // A cell of which nothing can stay leaves its empty self in the old row, and its content moves
  // into a copy. Both rows so keep their number of cells.
  const pieces = cells.map((cell) => {
    const piece = cutBelow(cell, room);
    if (piece !== cell) return piece;
    const whole = cell.cloneNode(false) as Element;
    whole.append(...cell.childNodes);
    return whole;
  });
  rest.append(...pieces);
  return rest;
}

/** Takes away what has no room, and returns it: the whole element if nothing of it has. */
export function cutBelow(element: Element, room: Room): Element {
  if (element instanceof HTMLParagraphElement) return cutLines(element, room);
  if (element instanceof HTMLTableRowElement) return cutRow(element, room);
  const children = Array.from(element.children).filter((child) => child.tagName !== "COLGROUP");
  const head = children.filter((child) => child.classList.contains("repeated"));
  const at = children.findIndex((child) => bottomOf(child, room) > room.end + 1);
  const child = children[at];
  const rest = element.cloneNode(false) as Element;
  if (!child) return rest;
  const piece = cutBelow(child, room);
  // Only the repeated rows, or nothing, would stay before this child, so the whole element moves.
  if (piece === child && at <= head.length) return element;
  const columns = element.querySelector(":scope > colgroup");
  if (columns) rest.append(columns.cloneNode(true));
  rest.append(...head.map((row) => row.cloneNode(true)), piece, ...children.slice(at + 1));
  if (element instanceof HTMLTableElement) for (const table of [element, rest]) mergeCells(table);
  return rest;
}
