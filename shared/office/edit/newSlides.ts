import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import { passageLines, type PassageLine } from "./lines.ts";
import { repeatLast } from "./newSheet.ts";
import { UnsupportedEdit, type Passage } from "./passage.ts";
import { cellText, paragraphLike } from "./structure.ts";
import type { WorkbookParts } from "./workbookParts.ts";

interface NewSlide {
  /** Which one it becomes, from 1. */
  readonly number: number;
  readonly lines: readonly PassageLine[];
}

const SLIDE = /^[^\S\n]*## Slide (\d+)(?: \(hidden\))?[^\S\n]*$/m;
const NOTES = /^(?:Speaker's )?notes:/i;

/** Takes the slides out of a passage that the old one doesn't name. */
export function takeNewSlides({ old, new: text }: Passage) {
  const known = new Set(old.split(SLIDE).filter((_, at) => at % 2 === 1));
  const [first = "", ...others] = text.split(SLIDE);
  const kept = [first];
  const added: NewSlide[] = [];
  for (let at = 0; at < others.length; at += 2) {
    const [number = "", content = ""] = others.slice(at, at + 2);
    const isSame = known.size === 0 && kept.join("").trim() === "" && old.trim() !== "" && added.length === 0;
    if (known.has(number)) kept.push(`## Slide ${number}${content}`);
    else if (isSame) kept.push(content);
    else added.push({ number: Number(number), lines: passageLines(content) });
  }
  return { rest: kept.join(""), added };
}

const MAIN = "ppt/presentation.xml";
const SHAPE = /<p:sp(?:\s[^<>]*)?>[^]*?<\/p:sp>/g;
/** Pictures, charts and tables are what that slide is about, and so is how its parts appear. */
const OWN =
  /<(p:(?:pic|graphicFrame|cxnSp|timing|custDataLst)|mc:AlternateContent)\b(?:[^<>]*\/>|[^<>]*>[^]*?<\/\1>)/g;
const PARAGRAPHS = /<a:p(?:\/>|[\s>][^]*<\/a:p>)/;
const PARAGRAPH = /<a:p(?:\/>|(?:\s[^<>]*)?>[^]*?<\/a:p>)/g;

const placeOf = (shape: string) => {
  const [place] = /<p:ph\b[^<>]*>/.exec(shape) ?? [];
  return place && (attributesOf({ attributes: place }).get("type") ?? "obj");
};

/** The shapes of a slide for its title and its text. */
function roomsOf(xml: string) {
  const shapes = (xml.match(SHAPE) ?? []).filter((shape) => shape.includes("<p:txBody>"));
  const written = shapes.filter(
    (shape) =>
      /^(?:(?:ctrT|t)itle|subTitle|body|obj)$/.test(placeOf(shape) ?? "") ||
      (!placeOf(shape) && cellText(shape) !== ""),
  );
  const title =
    written.find((shape) => /title$/i.test(placeOf(shape) ?? "") && placeOf(shape) !== "subTitle") ??
    written[0];
  const others = written.filter((shape) => shape !== title);
  const longest = others.toSorted((one, other) => cellText(other).length - cellText(one).length)[0];
  return { written, title, text: others.find((shape) => placeOf(shape)) ?? longest };
}

function withLevel(paragraph: string, depth: number): string {
  if (depth === 0 || /<a:pPr\b[^<>]*\slvl="/.test(paragraph)) return paragraph;
  return /<a:pPr\b/.test(paragraph)
    ? paragraph.replace("<a:pPr", `<a:pPr lvl="${Math.min(8, depth)}"`)
    : paragraph.replace(/<a:p(\s[^<>]*)?>/, `$&<a:pPr lvl="${Math.min(8, depth)}"/>`);
}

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
  const all = shape.match(PARAGRAPH) ?? [];
  const like = (all.find((each) => cellText(each) !== "") ?? all[0] ?? "<a:p/>").replace(
    /^<a:p\/>$/,
    "<a:p></a:p>",
  );
  const paragraphs = lines.map(({ text, depth }) => {
    const paragraph = paragraphLike(like, text.replace(BULLET, "").replace(/^#{1,6} +/, ""));
    return withLevel(BULLET.test(text) ? asItem(paragraph, depth) : paragraph, depth);
  });
  return shape.replace(PARAGRAPHS, () => paragraphs.join("") || "<a:p/>");
}

/** Writes into the places that a slide of a template has for its title and its text. */
export function fillSlide(parts: WorkbookParts, { number, lines }: NewSlide): boolean {
  const name = slidesOf(parts)[number - 1]?.part ?? "";
  const { title, text } = roomsOf(parts.read(name));
  if (!title || (lines.length > 1 && !text)) return false;
  parts.change(name, (xml) => xml.replace(SHAPE, (shape) => filledShape(shape, { title, text }, lines)));
  return true;
}

/** In the order in which they are shown. */
function slidesOf(parts: WorkbookParts) {
  const [list = ""] = /<p:sldIdLst>[^]*?<\/p:sldIdLst>/.exec(parts.read(MAIN)) ?? [];
  const related = parts.related(MAIN);
  return Array.from(list.matchAll(/<p:sldId\s[^<>]*\/?>/g), ([element]) => {
    const attributes = attributesOf({ attributes: element });
    const part = related.find(({ id }) => id === attributes.get("r:id"))?.target ?? "";
    return { id: attributes.get("id") ?? "", part };
  });
}

interface Rooms {
  readonly title?: string | undefined;
  readonly text?: string | undefined;
}

const filledShape = (shape: string, { title, text }: Rooms, lines: readonly PassageLine[]): string =>
  shape === title ? fill(shape, lines.slice(0, 1)) : shape === text ? fill(shape, lines.slice(1)) : shape;

/** Adds slides that look like those beside them. */
export function addSlides(parts: WorkbookParts, slides: readonly NewSlide[]): string[] {
  return slides.map(({ number, lines: given }) => {
    const notes = given.findIndex(({ text }) => NOTES.test(text));
    const lines = notes < 0 ? given : given.slice(0, notes);
    if (lines.some(({ cells }) => cells))
      throw new UnsupportedEdit("New slides have a title and lines of text, and no tables.");
    const known = slidesOf(parts);
    const place = Math.min(Math.max(number, 1), known.length + 1);
    // The first one is most often a cover.
    const distance = (at: number) =>
      at === 0 ? Infinity : Math.abs(at - place + 2) + (at < place - 1 ? 0 : 0.5);
    const like = Array.from(known.keys())
      .toSorted((one, other) => distance(one) - distance(other))
      .find((at) => {
        const { title, text } = roomsOf(parts.read(known[at]?.part ?? ""));
        return title && (text || lines.length < 2);
      });
    const source = known[like ?? -1]?.part;
    if (like === undefined || source === undefined)
      throw new UnsupportedEdit("No slide here has a title and a text that a new one could look like.");
    const xml = parts.read(source);
    const rooms = roomsOf(xml);
    const filled = xml.replace(SHAPE, (shape) =>
      rooms.written.includes(shape) && shape !== rooms.title && shape !== rooms.text
        ? ""
        : filledShape(shape, rooms, lines),
    );
    const slide = filled.replace(OWN, "");

    const numbers = [...parts.names, ...parts.changed.keys()].flatMap(
      (name) => /\/slide(\d+)\.xml$/.exec(name)?.[1] ?? [],
    );
    const file = `slide${Math.max(0, ...numbers.map(Number)) + 1}.xml`;
    const [part, id] = [`ppt/slides/${file}`, `${file.replace(".xml", "")}Added`];
    parts.changed.set(part, slide);
    parts.changed.set(
      `ppt/slides/_rels/${file}.rels`,
      parts
        .read(source.replace(/([^/]+)$/, "_rels/$1.rels"))
        .replace(/<Relationship\s[^<>]*\/>/g, (relation) => {
          const own = attributesOf({ attributes: relation });
          const isUsed = own.get("Type")?.endsWith("/slideLayout") || slide.includes(`"${own.get("Id")}"`);
          return isUsed ? relation : "";
        }),
    );
    parts.change("ppt/_rels/presentation.xml.rels", (relations) =>
      repeatLast(relations, /<Relationship\s[^<>]*\/slide"[^<>]*\/>/g, { Id: id, Target: `/${part}` }),
    );
    parts.change("[Content_Types].xml", (types) =>
      repeatLast(types, /<Override\s[^<>]*\.slide\+xml"[^<>]*\/>/g, { PartName: `/${part}` }),
    );
    const slideId = Math.max(255, ...known.map(({ id: own }) => Number(own))) + 1;
    const before = (known[place - 2] ?? known[0])?.id;
    parts.change(MAIN, (presentation) =>
      // Its sections list them, too.
      presentation.replace(
        /<(p|p14):sldId\s[^<>]*\bid="(\d+)"[^<>]*\/>/g,
        (element, prefix: string, own: string) => {
          if (own !== before) return element;
          const added = `<${prefix}:sldId id="${slideId}"${prefix === "p" ? ` r:id="${id}"` : ""}/>`;
          return place === 1 ? added + element : element + added;
        },
      ),
    );
    const remark = `Slide ${place} is new, and looks like the others: see it with view_pages.`;
    return notes < 0 ? remark : `${remark} Its speaker's notes are left out.`;
  });
}
