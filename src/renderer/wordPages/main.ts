/*
 * Turns a Word file into finished pages in the document, or fails if something of it would be
 * missing. `drawWord` has `docx-preview` draw twice: the text without headers and footers, and
 * then a set of model pages with these and the notes. Both stand in a hidden-from-print working
 * area, `flow`, while marks, boxes, looks, note numbers and tabs are settled, as these need a
 * layout to measure. Then the `Pager` gets the blocks one by one and builds the pages in `into`.
 * Page numbers come last, since totals are known only then.
 */
import { formatNumber } from "@corvane/client-sdk/documents/numbering.ts";
import { parseAsync, renderDocument, type Options } from "docx-preview";
import { fillBoxes } from "./anchors.ts";
import { findMarks } from "./marks.ts";
import { Pager, type Section } from "./pager.ts";
import { INCOMPLETE } from "./part.ts";
import { prepareFile } from "./prepareFile.ts";
import { setTabs } from "./tabs.ts";

/** Draws a Word file page by page, in a page that has nothing else and will be printed. */

/** What `docx-preview` reads of a file, as far as it is changed or used here. */
interface Drawn {
  type: string;
  children?: Drawn[];
  className?: string;
  styleName?: string;
  keepNext?: boolean;
  /**
   * Becomes the class `repeated`, by which rows are copied to the top of the next page when a
   * table is cut.
   */
  isHeader?: boolean;
  id?: string;
  /**
   * Stands on the paragraph that ends a section. The last section has its own at the body.
   */
  sectionProps?: SectionLook;
}

interface Reference {
  readonly id: string;
  readonly type: string;
}

interface SectionLook {
  readonly titlePage?: boolean;
  readonly pageNumber?: { readonly start?: number | null; readonly format?: string | null };
  readonly headerRefs?: readonly Reference[];
  readonly footerRefs?: readonly Reference[];
}

interface WordFile {
  readonly documentPart: { readonly body: Drawn & { props: SectionLook } };
  readonly stylesPart?: {
    readonly styles: readonly {
      readonly id: string;
      readonly paragraphProps?: { readonly keepNext?: boolean };
    }[];
  };
  readonly settingsPart?: {
    readonly settings?: { readonly evenAndOddHeaders?: boolean; readonly defaultTabStop?: string | null };
  };
  readonly footnotesPart?: { readonly notes: Drawn[] };
  readonly endnotesPart?: { readonly notes: Drawn[] };
}

const OPTIONS: Partial<Options> = {
  inWrapper: false,
  useBase64URL: true,
  breakPages: false,
  ignoreLastRenderedPageBreak: true,
  renderFootnotes: false,
  renderEndnotes: false,
  // They are pages of their own.
  renderAltChunks: false,
};
/**
 * Half an inch, for files that don't say how far apart their tabs stand.
 */
const TAB_PIXELS = 48;
const PIXELS_PER_POINT = 96 / 72;
/**
 * The order matters: `drawModels` draws the pages in it, and `drawWord` takes them apart by it.
 */
const VARIANTS = ["first", "even", "default"] as const;

const STYLE = `@page { margin: 0 }
body { margin: 0 }
.docx { hyphens: manual; font: 10pt "Times New Roman", serif }
.docx p { line-height: var(--line, 1.2) }
.docx td { padding: 0 5.4pt }
.docx .box { display: inline-block; box-sizing: border-box; padding: 3.6pt 7.2pt; text-indent: 0 }
section.docx { isolation: isolate }
section.docx { break-after: page; overflow: visible }
section.docx:last-child { break-after: auto }
section.docx > footer { display: flex; flex-direction: column; justify-content: flex-end }
section.docx > ol { z-index: 1; margin: 0; padding: 4pt 0 0; list-style: none }
section.docx > ol::before { content: ""; display: block; width: 5cm; border-top: 0.5pt solid; margin-bottom: 3pt }
.docx :is(header, footer) .on-one-line span { white-space: pre }
.docx [data-mark^="tab "] { display: inline-block; text-indent: 0; vertical-align: -0.1em }
.docx p { list-style: none !important }
.docx p::before { content: none !important }
.docx .goes-on { margin-top: 0 !important; text-indent: 0 !important }
.docx .note-number { vertical-align: super; font-size: 0.65em; line-height: 0 }`;

/** Whatever form a text has that nobody has thought of, it isn't left out without a word. */
function requireText(text: string, pages: readonly HTMLElement[]): void {
  // Looks for the characters one after the other, each behind the one before, so numbers or signs
  // added in between do no harm, but a lost or moved one is noticed. "ab c" is found in "a1bxc",
  // though not in "acb". Spaces don't count, as drawing may change them.
  const drawn = pages.map(({ textContent }) => textContent).join("");
  let at = 0;
  for (const character of text.replace(/\s+/g, "")) {
    at = drawn.indexOf(character, at) + 1;
    if (at === 0) throw new Error(INCOMPLETE);
  }
}

/** A table's style names its parts, which Word only sometimes names in the table, too. */
function nameParts(table: Drawn): void {
  const look = new Set(table.className?.split(" "));
  const name = (parts: readonly Drawn[] = [], kind: "row" | "col") => {
    const first = look.has(`first-${kind}`) ? 1 : 0;
    const last = look.has(`last-${kind}`) ? parts.length - 1 : parts.length;
    for (const [at, part] of parts.entries()) {
      const isEdge = at < first || at >= last;
      // Odd and even begin after the first row if that has a look of its own: four rows with
      // `first-row` become first, odd, even and odd.
      const place = isEdge ? (at < first ? "first" : "last") : (at - first) % 2 === 0 ? "odd" : "even";
      part.className = `${part.className ?? ""} ${place}-${kind}`;
    }
  };
  name(table.children, "row");
  for (const row of table.children ?? []) name(row.children, "col");
}

function nameLooks({ documentPart, stylesPart }: WordFile): void {
  // The styles whose paragraphs stay with the next one.
  const keeping = new Set(
    stylesPart?.styles.flatMap(({ id, paragraphProps }) => (paragraphProps?.keepNext ? id : [])),
  );
  const visit = (element: Drawn) => {
    // The paragraph's own setting goes before that of its style, even when it is off.
    const isKept = element.keepNext ?? keeping.has(element.styleName ?? "");
    const names = [element.className, isKept && "stays-with-next", element.isHeader && "repeated"];
    element.className = names.filter(Boolean).join(" ");
    if (element.type === "table") nameParts(element);
    element.children?.forEach(visit);
  };
  // Has to run before the drawing, which takes over the class names.
  visit(documentPart.body);
}

const pagesAmong = (nodes: readonly Node[]) =>
  nodes.filter((node): node is HTMLElement => node instanceof HTMLElement && node.tagName === "SECTION");

/** A page for each kind of header and footer, and one with all notes. */
async function drawModels(file: WordFile, sections: readonly SectionLook[]) {
  const { body } = file.documentPart;
  const notes = [...(file.footnotesPart?.notes ?? []), ...(file.endnotesPart?.notes ?? [])];
  // The body is borrowed for the models and gets these two back after the drawing.
  const { children, props } = body;
  const chosen = (references: readonly Reference[] = [], variant: string) =>
    references
      .filter(({ type }) => (type ?? "default") === variant)
      .map(({ id }) => ({ id, type: "default" }));
  body.children = [
    ...sections.flatMap((section) =>
      VARIANTS.map((variant) => ({
        type: "paragraph",
        children: [],
        sectionProps: {
          ...section,
          titlePage: false,
          headerRefs: chosen(section.headerRefs, variant),
          footerRefs: chosen(section.footerRefs, variant),
        },
      })),
    ),
    ...notes,
  ];
  const nodes = await renderDocument(file, OPTIONS);
  Object.assign(body, { children, props });
  // The drawn nodes also include styles, which are left out here.
  return { pages: pagesAmong(nodes), notes };
}

/** How high a font's lines are, which Word multiplies and a browser doesn't. */
function lineRatio(font: string): number {
  const sample = document.createElement("div");
  sample.style.cssText = "position: absolute; font-size: 100px; line-height: normal";
  sample.style.fontFamily = font;
  sample.textContent = "x";
  document.body.append(sample);
  const height = sample.getBoundingClientRect().height / 100;
  sample.remove();
  return height;
}

const SERIF = /times|cambria|georgia|garamond|roman|serif|song|ming|宋|明朝|바탕/i;

/** What Word means by its line heights, and what stands in for fonts that aren't installed. */
const asInWord = (css: string) =>
  css
    .replace(/line-height: (\d*\.?\d+)(?=;|$)/g, "line-height: calc(var(--line, 1.2) * $1)")
    .replace(/line-height: calc\(100% \+ ([\d.]+pt)\)/g, "line-height: max(calc(var(--line, 1.2) * 1em), $1)")
    .replace(/font-family: ([^;]+)/g, (whole, fonts: string) =>
      /sans-serif|serif$/.test(fonts)
        ? whole
        : `${whole}, ${SERIF.test(fonts) ? "'Times New Roman', serif" : "Carlito, Arial, sans-serif"}`,
    );

function correctLooks(root: ParentNode): void {
  // The styles are corrected before the fonts are read below, so the fonts are those the text is
  // really drawn in.
  for (const sheet of root.querySelectorAll("style")) sheet.textContent = asInWord(sheet.textContent);
  for (const element of root.querySelectorAll("[style]"))
    element.setAttribute("style", asInWord(element.getAttribute("style") ?? ""));
  // Read before any is changed, or each would be styled anew.
  const fonts = Array.from(root.querySelectorAll("p"), (paragraph) => {
    const { fontFamily } = getComputedStyle(paragraph.querySelector("span") ?? paragraph);
    return [paragraph, fontFamily] as const;
  });
  // Many paragraphs share a font, so each is measured once.
  const ratios = new Map(
    Array.from(new Set(fonts.map(([, font]) => font)), (font) => [font, lineRatio(font)]),
  );
  for (const [paragraph, font] of fonts)
    paragraph.style.setProperty("--line", ratios.get(font)?.toFixed(3) ?? "1.2");
}

function numberNotes(root: ParentNode): void {
  for (const kind of ["footnote", "endnote"])
    for (const [at, reference] of root.querySelectorAll(`[data-mark^="${kind} "]`).entries()) {
      reference.textContent = String(at + 1);
      const look = getComputedStyle(reference.parentElement ?? reference).verticalAlign;
      // References that are raised already would otherwise be raised twice.
      if (look !== "super" && !reference.closest("sup")) reference.classList.add("note-number");
    }
}

function finishPages(pages: readonly HTMLElement[]): void {
  for (const page of pages) {
    // A rounded pixel would put the footer onto a sheet of its own.
    const isWhole =
      page.getBoundingClientRect().height < Number.parseFloat(getComputedStyle(page).minHeight) + 2;
    // A page that is really higher than its sheet keeps its height, so nothing of it is cut off.
    if (isWhole) Object.assign(page.style, { height: page.style.minHeight, overflow: "hidden" });
    for (const place of page.querySelectorAll<HTMLElement>("[data-mark]")) {
      const { mark } = place.dataset;
      if (mark === "PAGE")
        place.textContent = formatNumber(Number(page.dataset["number"]), page.dataset["format"] ?? "decimal");
      if (mark === "NUMPAGES") place.textContent = String(pages.length);
      // Counts the pages with the same section index, which came from the model pages.
      if (mark === "SECTIONPAGES")
        place.textContent = String(
          pages.filter(({ dataset }) => dataset["section"] === page.dataset["section"]).length,
        );
    }
  }
}

async function drawWord(base64: string): Promise<void> {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  const prepared = prepareFile(bytes);
  const file = (await parseAsync(prepared.file, OPTIONS)) as WordFile;
  // Changes what was read, and so has to come before the first drawing.
  nameLooks(file);
  const { body } = file.documentPart;
  const sections = [...(body.children ?? []).flatMap(({ sectionProps }) => sectionProps ?? []), body.props];
  // Headers and footers are left out here, so that the text check sees the body alone and the
  // models supply them.
  const drawn = await renderDocument(file, { ...OPTIONS, renderHeaders: false, renderFooters: false });
  requireText(prepared.text, pagesAmong(drawn));
  // Comes after the text is drawn, as it replaces the body's content for a while.
  const { pages: models, notes } = await drawModels(file, sections);
  const own = document.createElement("style");
  own.textContent = STYLE;
  // The first holds what is being prepared, the second gets the finished pages.
  const [flow, into] = [document.createElement("div"), document.createElement("div")];
  flow.append(...drawn, ...models);
  // What a file says itself comes later.
  document.head.append(own, ...drawn.filter((node) => node instanceof HTMLStyleElement));
  document.body.append(flow, into);
  // The order counts: boxes are found by their marks, and the text put into them has to be there
  // when the looks are corrected.
  findMarks(flow);
  fillBoxes(flow);
  correctLooks(document);
  numberNotes(flow);
  // Widths and heights measured with a font that is still loading would be wrong afterwards.
  await document.fonts.ready;
  const images = Array.from(document.images, (image) => image.decode());
  // One picture that can't be shown fails the whole file, rather than leaving a gap.
  if ((await Promise.allSettled(images)).some(({ status }) => status === "rejected"))
    throw new Error(INCOMPLETE);

  for (const tab of flow.querySelectorAll(':is(header, footer) [data-mark^="tab "]'))
    tab.closest("p")?.classList.add("on-one-line");
  // Given in points: 36 become 48 pixels. A missing or unreadable value, or 0, leads to the
  // default.
  const tabSize = Number.parseFloat(file.settingsPart?.settings?.defaultTabStop ?? "") * PIXELS_PER_POINT;
  setTabs(flow, tabSize || TAB_PIXELS);
  const noteElements = Array.from(models.at(-1)?.querySelectorAll("article > li") ?? []);
  const footnotes = file.footnotesPart?.notes.length ?? 0;
  // The notes were drawn with the footnotes first, so the position tells the kind. The key, such
  // as "footnote 2", is the same text as the mark of the reference.
  const byMark = new Map(
    noteElements.map(
      (note, at) => [`${at < footnotes ? "footnote" : "endnote"} ${notes[at]?.id}`, note] as const,
    ),
  );
  for (const [mark, note] of byMark) {
    const number = document.createElement("span");
    number.className = "note-number";
    number.textContent = flow.querySelector(`article [data-mark="${mark}"]`)?.textContent ?? "";
    (note.querySelector("p") ?? note).prepend(number, " ");
  }
  const hasEven = file.settingsPart?.settings?.evenAndOddHeaders;
  const looks = sections.map((section, at): Section => {
    // The slice begins at this section's three pages; for the second section that is at index 3.
    const [first, even, other] = models.slice(at * VARIANTS.length);
    for (const page of [first, even, other]) {
      page?.setAttribute("data-section", String(at));
      page?.setAttribute("data-format", section.pageNumber?.format ?? "decimal");
      page?.style.setProperty("page", `section-${at}`);
    }
    // Each section prints on sheets of its own size, through a named page that its models refer
    // to.
    const { width = "", minHeight = "" } = other?.style ?? {};
    if (width && minHeight) own.append(`@page section-${at} { size: ${width} ${minHeight}; margin: 0 }\n`);
    return {
      first: section.titlePage ? first : undefined,
      even: hasEven ? even : undefined,
      other: other ?? document.createElement("section"),
      startNumber: section.pageNumber?.start ?? undefined,
    };
  });

  const pager = new Pager(into, byMark);
  // The models stand in `flow` too, but their articles are not text of the file.
  const articles = Array.from(flow.querySelectorAll("section"))
    .filter((page) => !models.includes(page))
    .flatMap((page) => Array.from(page.querySelectorAll(":scope > article")));
  // They live on in `looks`, where the pager gets them from.
  for (const model of models) model.remove();
  // What is yet to come needs no layout.
  flow.remove();
  // `at` is the section the next article belongs to, which moves on when an article's last block
  // carries a section's mark.
  let [at, isOnNewPage] = [0, true];
  for (const article of articles) {
    const blocks = Array.from(article.children) as HTMLElement[];
    const look = looks[at];
    if (look) pager.startSection(look, article, isOnNewPage);
    for (const block of blocks) pager.add(block);
    const end = blocks.at(-1)?.querySelector<HTMLElement>('[data-mark^="section"]');
    if (end) at += 1;
    // A mark of just "section" lets the next section go on on the same page. Any other, or none,
    // begins a new one.
    isOnNewPage = end?.dataset["mark"] !== "section";
  }
  // Endnotes follow the whole text, and only those whose reference stands on a page. They are
  // chosen before the first is added, as adding changes the pages.
  const endnotes = Array.from(byMark).flatMap(([mark, note]) =>
    mark.startsWith("endnote") && pager.pages.some((page) => page.querySelector(`[data-mark="${mark}"]`))
      ? (note as HTMLElement)
      : [],
  );
  for (const note of endnotes) pager.add(note);
  pager.end();
  // Needs the full list of pages for the totals, so it comes after `end`.
  finishPages(pager.pages);
}

// Makes the function callable from outside the module. Its promise is fulfilled once the pages are
// finished, and rejected if the file can't be drawn whole.
Object.assign(globalThis, { drawWord });
