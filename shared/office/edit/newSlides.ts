/*
 * Turns the "## Slide" sections of a passage into slides. takeNewSlides parts the sections that
 * belong to the old passage from the new ones. fillSlide writes a section into the empty places of
 * the slide with that number, and addSlides instead copies a sample slide, puts the lines into it
 * and enters it in the presentation. Both use fill, which gives the lines the look of the
 * paragraphs that stood there. addSlides reads the list of slides again for each new one, because
 * the one before has changed it.
 */
import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import { passageLines, type PassageLine } from "./lines.ts";
import { repeatLast } from "./newSheet.ts";
import { UnsupportedEdit, type Passage } from "./passage.ts";
import { findSample, MAIN, placeOf, RELATIONS, roomsOf, SHAPE, slidesOf } from "./slideSamples.ts";
import { cellText, paragraphLike } from "./structure.ts";
import type { WorkbookParts } from "./workbookParts.ts";

interface NewSlide {
  /** Which one it becomes, from 1. */
  readonly number: number;
  /**
   * The first line becomes the title, and the others the text.
   */
  readonly lines: readonly PassageLine[];
}

/**
 * split relies on the number being the only group here, as sectionsOf expects numbers and contents
 * by turns.
 */
export const SLIDE = /^[^\S\n]*## Slide (\d+)(?: \(hidden\))?[^\S\n]*$/m;
const NOTES = /^(?:Speaker's )?notes:/i;

/** What stands below each line of a slide, and what stands before the first. */
function sectionsOf(passage: string) {
  const [before = "", ...others] = passage.split(SLIDE);
  // Entries at odd places are contents, which their number has taken already: the empty array
  // drops them.
  const sections = others.flatMap((number, at) =>
    at % 2 === 0 ? { number, content: others[at + 1] ?? "" } : [],
  );
  return { before, sections };
}

/** Takes the slides out of a passage that the old one doesn't name. */
export function takeNewSlides({ old, new: text }: Passage) {
  const { sections: known } = sectionsOf(old);
  const { before, sections } = sectionsOf(text);
  const [only, ...more] = known;
  // If the old passage has slide 2 with text A, and the new one has slide 2 with B and slide 3
  // with A, then A has only moved. It is kept as slide 2, and B is added as a new slide 2. This is
  // tried only where the old passage names a single slide.
  const unchanged = sections.filter(({ content }) => content.trim() === only?.content.trim());
  // Behind a new one, the same slide has another number.
  const moved =
    more.length === 0 && unchanged.every(({ number }) => number !== only?.number) ? unchanged[0] : undefined;
  const kept = [before];
  const added: NewSlide[] = [];
  for (const section of sections) {
    const { number, content } = section;
    // An old passage without a heading is a piece of some slide's text. The first section then
    // replaces that piece and loses its heading, unless other text stands before it.
    const isFirst = !only && kept.join("").trim() === "" && old.trim() !== "" && added.length === 0;
    if (section === moved) kept.push(`## Slide ${only?.number}${content}`);
    else if (!moved && known.some((each) => each.number === number))
      kept.push(`## Slide ${number}${content}`);
    else if (isFirst) kept.push(content);
    else added.push({ number: Number(number), lines: passageLines(content) });
  }
  return { rest: kept.join(""), added };
}

const SLIDE_TYPE = "application/vnd.openxmlformats-officedocument.presentationml.slide+xml";
const PAGE_TEXT = /^(?:dt|ftr|sldNum)$/;
/** Pictures, charts and tables are what that slide is about, and so is how its parts appear. */
const OWN =
  /<(p:(?:pic|graphicFrame|cxnSp|timing|custDataLst)|mc:AlternateContent)\b(?:[^<>]*\/>|[^<>]*>[^]*?<\/\1>)/g;
/**
 * This one is greedy and reaches from the first paragraph to the last, to replace them together.
 * PARAGRAPH below finds them one by one.
 */
const PARAGRAPHS = /<a:p(?:\/>|[\s>][^]*<\/a:p>)/;
const PARAGRAPH = /<a:p(?:\/>|(?:\s[^<>]*)?>[^]*?<\/a:p>)/g;

function withLevel(paragraph: string, depth: number): string {
  // A level that the copied paragraph has already is left alone. Levels count from 0 and end at 8,
  // so a depth of 12 becomes 8.
  if (depth === 0 || /<a:pPr\b[^<>]*\slvl="/.test(paragraph)) return paragraph;
  return /<a:pPr\b/.test(paragraph)
    ? paragraph.replace("<a:pPr", `<a:pPr lvl="${Math.min(8, depth)}"`)
    : paragraph.replace(/<a:p(\s[^<>]*)?>/, `$&<a:pPr lvl="${Math.min(8, depth)}"/>`);
}

/**
 * The sign is taken off the text in fill, since the paragraph's own bullet shows it.
 */
const BULLET = /^[-•*] +/;

/** Where the template's text has no signs before its lines, a list brings its own. */
const asItem = (paragraph: string, depth: number): string =>
  paragraph.includes("<a:buNone/>")
    ? paragraph
        .replace("<a:buNone/>", '<a:buFont typeface="Arial"/><a:buChar char="•"/>')
        .replace(/<a:pPr\b[^<>]*/, (start) =>
          start
            .replace(/ (?:marL|indent)="[^"]*"/g, "")
            .replace("<a:pPr", `<a:pPr marL="${342_900 * (depth + 1)}" indent="-342900"`),
        )
    : paragraph;

function fill(shape: string, lines: readonly PassageLine[]): string {
  // The first paragraph with a text is the model for the new lines, else the first one at all. An
  // empty tag is opened into a pair, so that something can stand between.
  const all = shape.match(PARAGRAPH) ?? [];
  const like = (all.find((each) => cellText(each) !== "") ?? all[0] ?? "<a:p/>").replace(
    /^<a:p\/>$/,
    "<a:p></a:p>",
  );
  const paragraphs = lines.map(({ text, depth }) => {
    const paragraph = paragraphLike(like, text.replace(BULLET, "").replace(/^#{1,6} +/, ""));
    return withLevel(BULLET.test(text) ? asItem(paragraph, depth) : paragraph, depth);
  });
  // A function gives the replacement, so that a "$" in the text isn't read as a pattern. Without
  // lines one empty paragraph remains, as a text body must have at least one.
  return shape.replace(PARAGRAPHS, () => paragraphs.join("") || "<a:p/>");
}

/** Writes into the places that a slide of a template has for its title and its text. */
export function fillSlide(parts: WorkbookParts, { number, lines }: NewSlide): boolean {
  const name = slidesOf(parts)[number - 1]?.part ?? "";
  const { title, text } = roomsOf(parts.read(name));
  // False means that nothing was changed: the slide has no title place, or there are more lines
  // than the title takes and no place for them.
  if (!title || (lines.length > 1 && !text)) return false;
  // Texts that are there already would be lost, so places that hold something are refused before
  // anything is written.
  if (cellText(title) || (text && cellText(text)))
    throw new UnsupportedEdit(
      `Slide ${number} has texts already: put those that change into the old passage.`,
    );
  parts.change(name, (xml) => xml.replace(SHAPE, (shape) => filledShape(shape, { title, text }, lines)));
  return true;
}

/** A slide's drawings are what that slide is about. Those of all slides are in its layout. */
const withOnly = (xml: string, shapes: readonly string[]): string =>
  xml.replace(
    /(<p:spTree>[^]*?<p:grpSpPr(?:\/>|[\s>][^]*?<\/p:grpSpPr>))[^]*(?=<\/p:spTree>)/,
    (_, start: string) => start + shapes.join(""),
  );

/**
 * Each holds the whole XML of a shape. filledShape finds the shape again by comparing these
 * strings, so they must come from the same XML that is being filled.
 */
interface Rooms {
  readonly title?: string | undefined;
  readonly text?: string | undefined;
}

const filledShape = (shape: string, { title, text }: Rooms, lines: readonly PassageLine[]): string =>
  shape === title ? fill(shape, lines.slice(0, 1)) : shape === text ? fill(shape, lines.slice(1)) : shape;

/** Adds slides that look like those beside them. */
export function addSlides(parts: WorkbookParts, slides: readonly NewSlide[]): string[] {
  return slides.map(({ number, lines: given }) => {
    // Lines from the notes' heading on are dropped, and the remark at the end says so.
    const notes = given.findIndex(({ text }) => NOTES.test(text));
    const lines = notes < 0 ? given : given.slice(0, notes);
    if (lines.some(({ cells }) => cells))
      throw new UnsupportedEdit("New slides have a title and lines of text, and no tables.");
    const known = slidesOf(parts);
    // Numbers outside the presentation are moved to its ends: with 5 slides, 9 becomes 6, and 0
    // becomes 1.
    const place = Math.min(Math.max(number, 1), known.length + 1);
    const sample = findSample(parts, place, lines.length > 1);
    if (!sample)
      throw new UnsupportedEdit("Nothing here has a title and a text that a new slide could look like.");
    const { xml, relations: own } = sample;
    const rooms = roomsOf(xml);
    const isOther = (shape: string) => shape !== rooms.title && shape !== rooms.text;
    // Where the title stands in a placeholder, the shapes kept are the title, the text, and the
    // date, footer and slide number. Otherwise the slide's look is drawn on the slide itself, so
    // its shapes stay, apart from the other ones in rooms.written. OWN then takes out pictures,
    // tables, charts and timing either way.
    const slide = (
      placeOf(rooms.title ?? "")
        ? withOnly(
            xml,
            (xml.match(SHAPE) ?? [])
              .filter((shape) => !isOther(shape) || PAGE_TEXT.test(placeOf(shape) ?? ""))
              .map((shape) => filledShape(shape, rooms, lines)),
          )
        : xml.replace(SHAPE, (shape) =>
            rooms.written.includes(shape) && isOther(shape) ? "" : filledShape(shape, rooms, lines),
          )
    ).replace(OWN, "");

    const numbers = [...parts.names, ...parts.changed.keys()].flatMap(
      (name) => /\/slide(\d+)\.xml$/.exec(name)?.[1] ?? [],
    );
    const file = `slide${Math.max(0, ...numbers.map(Number)) + 1}.xml`;
    const [part, id] = [`ppt/slides/${file}`, `${file.replace(".xml", "")}Added`];
    parts.changed.set(part, slide);
    // The layout is kept, and so is whatever the slide's XML still mentions by its id. Relations
    // of removed pictures go, and so does the one to the sample's notes, which the slide's XML
    // doesn't name. This must follow the removal of OWN.
    parts.changed.set(
      `ppt/slides/_rels/${file}.rels`,
      own.replace(/<Relationship\s[^<>]*\/>/g, (relation) => {
        const given = attributesOf({ attributes: relation });
        const isUsed = given.get("Type")?.endsWith("/slideLayout") || slide.includes(`"${given.get("Id")}"`);
        return isUsed ? relation : "";
      }),
    );
    // A template may have no slides yet, but always has a master.
    const isFirst = known.length === 0;
    // With no slide to copy an entry from, the master's entry is copied and given a slide's type
    // instead.
    const entries = isFirst ? "slideMaster" : "slide";
    parts.change("ppt/_rels/presentation.xml.rels", (relations) =>
      repeatLast(relations, new RegExp(`<Relationship\\s[^<>]*/${entries}"[^<>]*/>`, "g"), {
        Id: id,
        ...(isFirst && { Type: `${RELATIONS}/slide` }),
        Target: `/${part}`,
      }),
    );
    parts.change("[Content_Types].xml", (types) =>
      repeatLast(types, new RegExp(`<Override\\s[^<>]*\\.${entries}\\+xml"[^<>]*/>`, "g"), {
        PartName: `/${part}`,
        ...(isFirst && { ContentType: SLIDE_TYPE }),
      }),
    );
    // Slide ids start at 256 in this format, so 255 stands for "none yet". After 256 and 258 comes
    // 259.
    const slideId = Math.max(255, ...known.map(({ id: own }) => Number(own))) + 1;
    // For place 3 this is the second slide, and the new one goes behind it. For place 1 nothing
    // stands before, so it is the first slide, and the new one goes in front of it.
    const before = (known[place - 2] ?? known[0])?.id;
    // Fills an empty list, or makes one just before the slide size, where the format's order wants
    // it.
    if (isFirst)
      parts.change(MAIN, (presentation) =>
        presentation.replace(
          /<p:sldIdLst(?:\/>|><\/p:sldIdLst>)|(?=<p:sldSz\s)/,
          `<p:sldIdLst><p:sldId id="${slideId}" r:id="${id}"/></p:sldIdLst>`,
        ),
      );
    // For a first slide `before` is undefined, no entry matches, and the list made above stays as
    // it is.
    parts.change(MAIN, (presentation) =>
      // Its sections list them, too.
      presentation.replace(
        /<(p|p14):sldId\s[^<>]*\bid="(\d+)"[^<>]*\/>/g,
        (element, prefix: string, own: string) => {
          if (own !== before) return element;
          // An entry in a section has the slide's id alone, without a relationship.
          const added = `<${prefix}:sldId id="${slideId}"${prefix === "p" ? ` r:id="${id}"` : ""}/>`;
          return place === 1 ? added + element : element + added;
        },
      ),
    );
    const remark = `Slide ${place} is new, and looks like the others: see it with view_pages.`;
    return notes < 0 ? remark : `${remark} Its speaker's notes are left out.`;
  });
}
