/*
 * Carries what stands beside the text through `docx-preview` and puts it in its place afterwards.
 * Before the drawing, `markAnchors` and `markFrames` change the XML: a mark with the position as
 * JSON stays where the thing was anchored, and the text of boxes and frames moves into labelled
 * tables at the end. After the drawing, `fillBoxes` makes an element behind each mark that has a
 * box and fetches its text from the table with the same id. `placeAnchors` then reads the same
 * marks and expects the thing to place as the next sibling of its mark, so boxes have to be filled
 * first.
 */
import { markOf } from "./marks.ts";
import { INCOMPLETE, type Part } from "./part.ts";

/**
 * Pictures, text boxes and lines that stand beside a text rather than in it, such as a letter's logo and address.
 * `docx-preview` knows pictures within a line, so all become these or tables, with a mark that says where they belong.
 */

const EMU_PER_PIXEL = 9525;
/**
 * Other shapes make `markAnchors` fail, as they would be drawn wrongly or not at all.
 */
const SHAPES = ["rect", "line", "straightConnector1"];

interface Place {
  /** The part of the page from which the offset counts, or on whose side it stands. */
  readonly from: string;
  /**
   * In pixels from the start of the range that `from` names. It counts when `align` asks for
   * neither the centre nor the far side.
   */
  readonly offset: number;
  readonly align: string;
}

interface Anchor {
  readonly x: Place;
  readonly y: Place;
  /** Nothing for a frame that is as wide as its text. */
  readonly width: number;
  /**
   * For a box this is the least height, as its text may need more.
   */
  readonly height: number;
  /** How the text goes round it, or "inline". */
  readonly wrap: string;
  readonly isBehind: boolean;
  /** Of a text box or line. */
  readonly box?: {
    /**
     * Stands in the anchor's mark and in the label of the table with the text, and so brings the
     * two together again.
     */
    readonly id: string;
    /**
     * A whole CSS border, or empty for none.
     */
    readonly border: string;
    readonly fill: string;
    readonly isLine: boolean;
    /** Whether its text begins at its edge. */
    readonly isFrame?: boolean;
  };
}

/**
 * Looks at any depth and compares names without their prefix, while `child` looks at direct
 * children only. The difference matters where shapes contain elements of the same name further
 * down.
 */
const find = (within: Element | undefined, ...names: readonly string[]): Element | undefined =>
  within && Array.from(within.getElementsByTagName("*")).find(({ localName }) => names.includes(localName));

const child = (element: Element | undefined, name: string) =>
  Array.from(element?.children ?? []).find(({ localName }) => localName === name);

/**
 * What is missing or no number becomes 0. An extent of 1905000 gives 200 pixels.
 */
const pixels = (value: string | null | undefined) => (Number(value) || 0) / EMU_PER_PIXEL;

const placeOf = (element: Element | undefined): Place => ({
  from: element?.getAttribute("relativeFrom") ?? "column",
  offset: pixels(child(element, "posOffset")?.textContent),
  align: child(element, "align")?.textContent ?? "",
});

/**
 * Empty for no fill and for colours given in another way, such as by a theme's name. `lastClr`
 * goes first, because a system colour has a name in `val`, which would make no valid colour after
 * the "#".
 */
function colorOf(look: Element | undefined): string {
  if (!look || child(look, "noFill")) return "";
  const color = find(child(look, "solidFill"), "srgbClr", "sysClr");
  const value = color?.getAttribute("lastClr") ?? color?.getAttribute("val");
  return value ? `#${value}` : "";
}

/** Fails for what would be missing in the drawn pages. */
export function markAnchors(given: Part): void {
  const { document: part } = given;
  const mark = (value: string) => given.create("t", markOf(value));
  // Gives a fixed array, as the loops below replace and remove elements, which would shift a live
  // collection under them.
  const all = (name: string) =>
    Array.from(part.getElementsByTagName("*")).filter((each) => each.localName === name);
  for (const choices of all("AlternateContent")) {
    const [choice, fallback] = [child(choices, "Choice"), child(choices, "Fallback")];
    // A group of shapes doesn't count as drawable, so its fallback is taken if there is one.
    // Without a fallback the choice stays, and the checks below decide about it.
    const isDrawn = find(choice, "pic", "wsp") && !find(choice, "wgp");
    // What few programs know, such as a signature by hand, has a picture beside it.
    const isChosen = isDrawn || (find(choice, "drawing") && !find(fallback, "pic"));
    choices.replaceWith(...((isChosen ? choice : (fallback ?? choice))?.childNodes ?? []));
  }
  // Has to follow the choices: a fallback often holds a `pict`, and one that was dropped in favour
  // of its choice must not make the whole file fail.
  if (all("pict").length + all("object").length + all("altChunk").length + all("subDoc").length > 0)
    throw new Error(INCOMPLETE);
  for (const [at, drawing] of all("drawing").entries()) {
    const frame = child(drawing, "anchor") ?? child(drawing, "inline");
    const isPicture = find(frame, "graphicData")?.firstElementChild?.localName === "pic";
    const isInline = frame?.localName === "inline";
    // A picture within a line needs no mark, as `docx-preview` draws it where it stands.
    if (!frame || (isPicture && isInline)) continue;
    const shape = find(frame, "wsp");
    const geometry = find(shape, "prstGeom")?.getAttribute("prst") ?? "";
    if (!isPicture && !SHAPES.includes(geometry)) throw new Error(INCOMPLETE);
    const extent = child(frame, "extent");
    const look = child(shape, "spPr");
    const line = child(look, "ln");
    const isLine = geometry !== "rect";
    // Without a line of its own, the shape takes the one its style refers to, where the index 0
    // means none. With neither, it gets a border.
    const hasBorder = line ? !child(line, "noFill") : find(shape, "lnRef")?.getAttribute("idx") !== "0";
    // A thin line still shows: a width of 6350 would be 0.67 pixels and becomes 1, while 19050
    // stays 2.
    const width = Math.max(1, pixels(line?.getAttribute("w")));
    // Counts within one part of the file, so two headers can both have a box `hdr-0`. `fillBoxes`
    // therefore searches the mark's own page first.
    const id = `${part.documentElement.localName}-${at}`;
    const anchor: Anchor = {
      x: placeOf(child(frame, "positionH")),
      y: placeOf(child(frame, "positionV")),
      width: pixels(extent?.getAttribute("cx")),
      height: pixels(extent?.getAttribute("cy")),
      wrap: isInline
        ? "inline"
        : (Array.from(frame.children).find(({ localName }) => localName.startsWith("wrap"))?.localName ??
          "wrapNone"),
      isBehind: frame.getAttribute("behindDoc") === "1",
      ...(!isPicture && {
        box: {
          id,
          border: shape && hasBorder ? `${width}px solid ${colorOf(line) || "black"}` : "",
          fill: colorOf(look),
          isLine,
        },
      }),
    };
    // Goes directly before the drawing, so that the picture drawn from it becomes the mark's next
    // sibling.
    drawing.before(mark(`anchor ${JSON.stringify(anchor)}`));
    if (isPicture) {
      // The picture becomes one within a line, with just its size and graphic. Its position is by
      // now in the mark alone.
      const inline = part.createElementNS(frame.namespaceURI, "wp:inline");
      inline.append(
        ...Array.from(frame.children).filter(({ localName }) => /^(?:extent|graphic)$/.test(localName)),
      );
      frame.replaceWith(inline);
      continue;
    }
    const content = find(shape, "txbxContent");
    drawing.remove();
    // A box without text, such as a line, leaves only its mark, from which `fillBoxes` makes an
    // empty element.
    if (content) putAside(given, id, content.childNodes);
  }
}

/** The text of a box is drawn as a table's at the end, and taken from there. */
function putAside(part: Part, id: string, content: Iterable<Node>): void {
  // The label is the cell's first paragraph, which `fillBoxes` looks for and removes.
  const label = part.create("p", part.create("r", part.create("t", markOf(`content ${id}`))));
  const table = part.create("tbl", part.create("tr", part.create("tc", label, ...content)));
  const root = part.document.documentElement;
  // Headers and footers have no body, so the table goes to the end of their root.
  const holder = part.child(root, "body") ?? root;
  const end = holder.lastElementChild;
  // The properties of the last section have to remain the body's last child.
  if (end?.localName === "sectPr") end.before(table);
  else holder.append(table);
}

const TWIPS_PER_PIXEL = 15;

/** Longer tables go on on the next page, so they stay within the text. */
const MAX_FRAMED_ROWS = 15;

/** Puts frames, which older letters have for an address and footers for a page's number, and tables beside the text. */
export function markFrames(part: Part): void {
  // Compares the attributes of the first frame with those of the next paragraph's frame.
  // Neighbours that agree in them form one frame, like the lines of an address.
  const isSame = (one: Element, other: Element | undefined) =>
    other && Array.from(one.attributes).every(({ name, value }) => other.getAttribute(name) === value);
  for (const place of part.all("tblpPr")) {
    const table = place.closest("*|tbl");
    // A table placed by the text around it stays in the flow; one placed by the page or its
    // margins is taken out.
    const isInText = !/^(?:page|margin)$/.test(part.attribute(place, "vertAnchor"));
    if (!table || isInText || part.all("tr", table).length > MAX_FRAMED_ROWS) continue;
    place.remove();
    putBeside(part, [table], place, {
      names: ["horzAnchor", "vertAnchor", "tblpX", "tblpY", "tblpXSpec", "tblpYSpec"],
      isAcross: false,
    });
  }
  for (const frame of part.all("framePr")) {
    const first = frame.closest("*|p");
    // A frame in a style has no paragraph, and a dropped capital belongs to its text. Frames that
    // an earlier round took into its group are no longer connected: of three equal address lines,
    // the first takes all three and the other two are skipped here.
    if (!first || part.attribute(frame, "dropCap") || !frame.isConnected) continue;
    const framed = [first];
    for (let next = first.nextElementSibling; next; next = next.nextElementSibling) {
      if (!isSame(frame, part.child(next, "pPr", "framePr"))) break;
      framed.push(next);
    }
    // Inside the box the paragraphs are ordinary ones. `frame` is detached by this too, but its
    // attributes can still be read below.
    for (const paragraph of framed) part.child(paragraph, "pPr", "framePr")?.remove();
    putBeside(part, framed, frame, {
      names: ["hAnchor", "vAnchor", "x", "y", "xAlign", "yAlign"],
      isAcross: part.attribute(frame, "wrap") === "notBeside",
    });
  }
}

interface FrameTerms {
  /** Of the attributes that say where it stands. */
  readonly names: readonly [string, string, string, string, string, string];
  readonly isAcross: boolean;
}

function putBeside(part: Part, framed: readonly Element[], place: Element, terms: FrameTerms): void {
  const [horizontal, vertical, x, y, alignX, alignY] = terms.names.map((name) => part.attribute(place, name));
  const size = (value: string | undefined) => (Number(value) || 0) / TWIPS_PER_PIXEL;
  // Anything but the page or its margin counts as placed by the text: by the column across and by
  // the paragraph downwards.
  const from = (anchor: string | undefined, ofText: string) =>
    /^(?:page|margin)$/.test(anchor ?? "") ? (anchor ?? "") : ofText;
  // `putAside` adds a table for each frame, so the count rises from call to call and no id comes
  // twice within a part: after `frame-2-document` comes `frame-3-document`.
  const id = `frame-${part.all("tbl").length}-${part.document.documentElement.localName}`;
  const anchor: Anchor = {
    x: { from: from(horizontal, "column"), offset: size(x), align: alignX ?? "" },
    y: { from: from(vertical, "paragraph"), offset: size(y), align: alignY ?? "" },
    width: size(part.attribute(place, "w")),
    height: size(part.attribute(place, "h")),
    wrap: terms.isAcross ? "wrapTopAndBottom" : "wrapSquare",
    isBehind: false,
    box: { id, border: "", fill: "", isLine: false, isFrame: true },
  };
  // The mark needs a paragraph that stays in the text. It is the one after the frame, or a new one
  // if a table or nothing follows, and it has to be found before `putAside` moves the framed
  // elements away.
  const last = framed.at(-1);
  const next = last?.nextElementSibling;
  const holder = next?.localName === "p" ? next : part.create("p");
  if (holder !== next) last?.after(holder);
  const run = part.create("r", part.create("t", markOf(`anchor ${JSON.stringify(anchor)}`)));
  // A paragraph's properties have to stay its first child, so the mark goes behind them.
  const look = part.child(holder, "pPr");
  if (look) look.after(run);
  else holder.prepend(run);
  putAside(part, id, framed);
}

const anchorOf = (mark: HTMLElement) =>
  JSON.parse(mark.dataset["mark"]?.slice("anchor ".length) ?? "{}") as Anchor;

/** Puts text boxes and lines where their marks are. */
export function fillBoxes(root: ParentNode): void {
  // Marks without a box belong to pictures, which are already drawn.
  for (const mark of root.querySelectorAll<HTMLElement>('[data-mark^="anchor "]')) {
    const { box, width, height } = anchorOf(mark);
    if (!box) continue;
    const element = document.createElement("div");
    element.className = "box";
    element.style.cssText = `width: ${width ? `${width}px` : "max-content"}; min-height: ${height}px; background: ${box.fill || "none"}`;
    if (box.isFrame) element.style.padding = "0";
    // A line is an empty box with one border: on its left if it is higher than wide, otherwise on
    // top.
    if (box.isLine) element.style[height > width ? "borderLeft" : "borderTop"] = box.border;
    else element.style.border = box.border;
    const page = mark.closest("section") ?? root;
    const label =
      page.querySelector(`[data-mark="content ${box.id}"]`) ??
      root.querySelector(`[data-mark="content ${box.id}"]`);
    const cell = label?.closest("td");
    if (cell) {
      // The label goes first so that it isn't moved along with the text, and the empty table last
      // so that it takes no room on a page.
      label?.closest("p")?.remove();
      element.append(...cell.childNodes);
      cell.closest("table")?.remove();
    }
    mark.after(element);
  }
}

/** The offset from the page's edge, of a thing with this size. */
function offsetIn(
  place: Place,
  size: number,
  page: number,
  margins: readonly [number, number],
  own: number,
): number {
  // Finds the range that `from` names, then the place in it. On a page 800 wide with margins of
  // 100 and 80, a thing 200 wide that is aligned "right" to "margin" begins at 800 - 80 - 200 =
  // 520, and one in the centre of "page" at 300. For a paragraph the range is a single point, its
  // own start. Unknown names, and "column", count as the space between the margins.
  const [before, after] = margins;
  const [start, end] = /^(?:page)$/.test(place.from)
    ? [0, page]
    : /^(?:leftMargin|topMargin|insideMargin)$/.test(place.from)
      ? [0, before]
      : /^(?:rightMargin|bottomMargin|outsideMargin)$/.test(place.from)
        ? [page - after, page]
        : /^(?:paragraph|line)$/.test(place.from)
          ? [own, own]
          : [before, page - after];
  if (place.align === "center") return (start + end - size) / 2;
  return /^(?:right|bottom|outside)$/.test(place.align) ? end - size : start + place.offset;
}

/** Gives what stands in this part of a page its place there. */
export function placeAnchors(part: Element, page: HTMLElement): void {
  for (const mark of part.querySelectorAll<HTMLElement>('[data-mark^="anchor "]')) {
    const element = mark.nextElementSibling as HTMLElement | null;
    const anchor = anchorOf(mark);
    if (!element || anchor.wrap === "inline") continue;
    const { wrap } = anchor;
    const paragraph = mark.closest("p");
    // A frame without a width is as wide as its text, which can only be measured once it is drawn.
    const { width, height } = anchor.width > 0 ? anchor : element.getBoundingClientRect();
    const sheet = page.getBoundingClientRect();
    const own = (paragraph ?? part).getBoundingClientRect();
    const look = getComputedStyle(page);
    // The page's padding is its margins, and its `min-height` the height of the sheet. The
    // measured height won't do, as the element may have grown beyond that.
    const [left = 0, right = 0, top = 0, bottom = 0, pageHeight = 0] = [
      look.paddingLeft,
      look.paddingRight,
      look.paddingTop,
      look.paddingBottom,
      look.minHeight,
    ].map((length) => Number.parseFloat(length) || 0);
    const x = offsetIn(anchor.x, width, sheet.width, [left, right], own.left - sheet.left);
    const y = offsetIn(anchor.y, height, pageHeight, [top, bottom], own.top - sheet.top);
    const content = document.createRange();
    content.selectNodeContents(element);
    // Above the first paragraph there is no text to go round the thing, so a float would only push
    // the text down. The content is measured, since the element itself may be higher through its
    // `min-height`.
    const isAboveText =
      !paragraph?.previousElementSibling && y + content.getBoundingClientRect().height <= own.top - sheet.top;
    if (wrap === "wrapNone" || isAboveText || part.matches("header, footer")) {
      Object.assign(element.style, {
        position: "absolute",
        left: `${x}px`,
        top: `${y}px`,
        zIndex: anchor.isBehind ? "-1" : "2",
      });
      continue;
    }
    // The free space on both sides between the margins. On a sheet 800 wide with margins of 100, a
    // thing 200 wide at x = 100 has 0 before and 400 after it, so it floats left, with 12 pixels
    // between it and the text.
    const [before, after] = [x - left, sheet.width - right - x - width].map((space) =>
      Math.max(0, space),
    ) as [number, number];
    // Here both margins take up the free space, so no text fits beside the float.
    const isWide = wrap === "wrapTopAndBottom";
    Object.assign(element.style, {
      float: isWide || before <= after ? "left" : "right",
      marginTop: `${Math.max(0, y - (own.top - sheet.top))}px`,
      marginLeft: `${isWide || before <= after ? before : 12}px`,
      marginRight: `${isWide || before > after ? after : 12}px`,
    });
  }
}
