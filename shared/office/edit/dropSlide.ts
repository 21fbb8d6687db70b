import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import { diagramBlocks, readBlocks } from "../text/blocks.ts";
import { foldText } from "./foldText.ts";
import { MAIN, slidesOf } from "./slideSamples.ts";
import type { WorkbookParts } from "./workbookParts.ts";

/** What agents read below a slide's own text. */
const NOTED = /^\s*(?:$|Speaker's notes: |Comment: |Link at )/;

/** Slides are read with their numbers and dates, which whoever writes on may leave out. */
const FIELD = /<a:fld\s[^]*?<\/a:fld>/g;

const folded = (text: string) => foldText(text).text.trim();

/** Whether a passage has all that is read on a slide. Its notes may be left out. */
export function isWholeSlide(parts: WorkbookParts, number: number, passage: string): boolean {
  const part = slidesOf(parts)[number - 1]?.part;
  if (part === undefined) return false;
  const [xml, given] = [parts.read(part), folded(passage)];
  const diagrams = diagramBlocks(parts.read, parts.related(part));
  return [xml, xml.replace(FIELD, "")].some((each) => {
    const all = folded([...readBlocks(each), ...diagrams].join("\n"));
    return given.startsWith(all) && NOTED.test(given.slice(all.length));
  });
}

/** All parts to which the file leads. */
function linkedParts(parts: WorkbookParts): ReadonlySet<string> {
  const found = new Set([""]);
  for (const name of found) for (const { target } of parts.related(name)) found.add(target);
  return found;
}

const without = (element: string, name: string, value: string | undefined) => (xml: string) =>
  xml.replace(new RegExp(`<(?:\\w+:)?${element}\\s[^<>]*/>`, "g"), (found) =>
    attributesOf({ attributes: found }).get(name) === value ? "" : found,
  );

const relationsOf = (part: string) => part.replace(/([^/]+)$/, "_rels/$1.rels");

/** An agenda's link to the slide would keep all of it in the file. */
function dropLinks(parts: WorkbookParts, part: string | undefined): void {
  for (const slide of slidesOf(parts))
    for (const { id, target } of parts.related(slide.part)) {
      if (target !== part) continue;
      parts.change(slide.part, (xml) =>
        xml.replace(/<a:(hlink\w+)(\s[^<>]*?)(?:\/>|>[^]*?<\/a:\1>)/g, (link, _name, attributes: string) =>
          attributesOf({ attributes }).get("r:id") === id ? "" : link,
        ),
      );
      parts.change(relationsOf(slide.part), without("Relationship", "Id", id));
    }
}

/** Takes out a slide with its notes, pictures and charts, as far as no other one has them. */
export function dropSlide(parts: WorkbookParts, number: number): void {
  const { id, part } = slidesOf(parts)[number - 1] ?? {};
  const relation = parts.related(MAIN).find(({ target }) => target === part)?.id;
  const before = linkedParts(parts);
  parts.change(MAIN, without("sldId", "id", id));
  // Of a show that has only some of the slides.
  parts.change(MAIN, without("sld", "r:id", relation));
  parts.change("ppt/_rels/presentation.xml.rels", without("Relationship", "Id", relation));
  dropLinks(parts, part);
  const left = linkedParts(parts);
  for (const name of before) {
    if (left.has(name)) continue;
    for (const gone of [name, relationsOf(name)]) {
      if (parts.names.includes(gone)) parts.changed.set(gone, "");
      parts.change("[Content_Types].xml", without("Override", "PartName", `/${gone}`));
    }
  }
}
