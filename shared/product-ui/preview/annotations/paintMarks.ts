/*
 * Draws marks into a shown document and returns a function that takes them all off again. Each
 * mark is drawn in one of three ways: as a shadow on spreadsheet cells, as a box over a page or
 * image, or as a highlight on a text range. Elements are made by the `ownerDocument` of the root,
 * so marks in a frame are drawn by the frame's own document. A mark whose place isn't found is
 * left out.
 */
import { parseCellReference } from "@corvane/client-sdk/documents/spreadsheet/references.ts";
import { rangeAround, type Bounds, type Mark } from "./marks.ts";

/** Not from the theme: documents are shown in their own colours, and frames don't know the theme. */
const [MARK_EDGE, MARK_FILL] = ["#e8a013", "#e8a01333"];
/**
 * The style rule and the entry in the highlight registry must use the same name.
 */
const HIGHLIGHT = "cvn-mark";
const WHOLE_AREA: Bounds = { x: 0, y: 0, width: 1, height: 1 };

type Erase = () => void;

function paintBox(area: Element, { x, y, width, height }: Bounds): Erase {
  const box = area.appendChild(area.ownerDocument.createElement("div"));
  // Shares become percentages, so the box follows its area when that is resized: an `x` of 0.25
  // gives `left:25%`. Without `pointer-events:none` the box would catch presses meant for the
  // document.
  box.style.cssText = `position:absolute;pointer-events:none;outline:2px solid ${MARK_EDGE};background:${MARK_FILL};left:${x * 100}%;top:${y * 100}%;width:${width * 100}%;height:${height * 100}%`;
  return () => box.remove();
}

function paintCells(root: Element, sheetName: string, address: string): Erase {
  const { start, end } = rangeAround(address);
  const sheet = [...root.querySelectorAll("section.sheet")].find(
    (each) => each.getAttribute("aria-label") === sheetName,
  );
  // Rows count from 1 and `slice` leaves out its end: for B2:C3 it is `slice(1, 3)`, the second
  // and third row.
  const cells = [...(sheet?.querySelectorAll("tbody > tr") ?? [])]
    .slice(start.row - 1, end.row)
    .flatMap((row) => [...row.querySelectorAll("td")])
    .filter(({ dataset }) => {
      // The column comes from the cell's own reference, as its position in the row is no guide
      // where cells span several columns.
      const column = parseCellReference(dataset["cvnCell"])?.column ?? 0;
      return column >= start.column && column <= end.column;
    });
  for (const cell of cells)
    cell.style.boxShadow = `inset 0 0 0 1px ${MARK_EDGE}, inset 0 0 0 999px ${MARK_FILL}`;
  return () => cells.forEach((cell) => (cell.style.boxShadow = ""));
}

function paintPassages({ ownerDocument }: Element, ranges: readonly Range[]): Erase {
  const view = ownerDocument.defaultView;
  const style = ownerDocument.head.appendChild(ownerDocument.createElement("style"));
  style.textContent = `::highlight(${HIGHLIGHT}){background:${MARK_FILL};text-decoration:underline 2px ${MARK_EDGE}}`;
  view?.CSS.highlights.set(HIGHLIGHT, new view.Highlight(...ranges));
  return () => {
    style.remove();
    view?.CSS.highlights.delete(HIGHLIGHT);
  };
}

/** Shows the marks in the document below `root`, until the returned function is called. */
export function paintMarks(root: Element, marks: readonly Mark[]): Erase {
  const erasers = marks.map(({ target: { page, bounds, sheetName, rangeAddress }, range }) => {
    // Ranges share one highlight and are painted together below.
    if (range) return undefined;
    if (sheetName && rangeAddress) return paintCells(root, sheetName, rangeAddress);
    const area = page
      ? root.querySelector(`[data-page="${page}"]`)
      : bounds && root.querySelector("[data-image]");
    // A page marked without bounds is covered whole.
    return area && paintBox(area, bounds ?? WHOLE_AREA);
  });
  const ranges = marks.flatMap(({ range }) => (range && root.contains(range.startContainer) ? range : []));
  if (ranges.length > 0) erasers.push(paintPassages(root, ranges));
  return () => erasers.forEach((erase) => erase?.());
}
