/*
 * Finds the XML and relations that a new slide starts from. findSample takes the slides in their
 * shown order, ranks them by distance from the wanted place and keeps those where roomsOf finds
 * the needed title and text. A slide with a simple structure is preferred; otherwise emptySlide
 * builds one from a layout. Parts are only read here, and the caller gets the result as strings.
 */
import { attributesOf } from "@corvane/client-sdk/documents/xml.ts";
import { cellText } from "./structure.ts";
import type { WorkbookParts } from "./workbookParts.ts";

export const MAIN = "ppt/presentation.xml";
export const RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
export const SHAPE = /<p:sp(?:\s[^<>]*)?>[^]*?<\/p:sp>/g;

export const placeOf = (shape: string) => {
  const [place] = /<p:ph\b[^<>]*>/.exec(shape) ?? [];
  // Undefined means no placeholder at all, while a placeholder without a type counts as "obj", the
  // format's default. Callers rely on that difference to tell text boxes from placeholders.
  return place && (attributesOf({ attributes: place }).get("type") ?? "obj");
};

/** The shapes of a slide for its title and its text. */
export function roomsOf(xml: string) {
  const shapes = (xml.match(SHAPE) ?? []).filter((shape) => shape.includes("<p:txBody>"));
  const written = shapes.filter(
    (shape) =>
      /^(?:(?:ctrT|t)itle|subTitle|body|obj)$/.test(placeOf(shape) ?? "") ||
      (!placeOf(shape) && cellText(shape) !== ""),
  );
  // The pattern also matches "subTitle", hence the second condition. Without a title placeholder,
  // the first written shape serves as title.
  const title =
    written.find((shape) => /title$/i.test(placeOf(shape) ?? "") && placeOf(shape) !== "subTitle") ??
    written[0];
  const others = written.filter((shape) => shape !== title);
  const longest = others.toSorted((one, other) => cellText(other).length - cellText(one).length)[0];
  // A placeholder wins over a longer text box. This stays undefined when the title is the only
  // written shape.
  return { written, title, text: others.find((shape) => placeOf(shape)) ?? longest };
}

/** In the order in which they are shown. */
export function slidesOf(parts: WorkbookParts) {
  const [list = ""] = /<p:sldIdLst>[^]*?<\/p:sldIdLst>/.exec(parts.read(MAIN)) ?? [];
  const related = parts.related(MAIN);
  return Array.from(list.matchAll(/<p:sldId\s[^<>]*\/?>/g), ([element]) => {
    const attributes = attributesOf({ attributes: element });
    // An entry whose relation isn't found stays in the list with an empty part, so that later
    // slides keep their positions.
    const part = related.find(({ id }) => id === attributes.get("r:id"))?.target ?? "";
    return { id: attributes.get("id") ?? "", part };
  });
}

const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const OWN_TEXT = /^(?:(?:ctrT|t)itle|subTitle|body|obj)$/;

const textPlaces = (xml: string) =>
  (xml.match(SHAPE) ?? []).filter((shape) => OWN_TEXT.test(placeOf(shape) ?? ""));
const layoutType = (xml: string) => /<p:sldLayout\s[^<>]*\stype="(\w+)"/.exec(xml)?.[1];
/** With a title and one text, as most slides have them. */
const isPlain = (xml: string, layout: string) =>
  textPlaces(xml).length === 2 && !/^(?:title|secHead)$/.test(layoutType(layout) ?? "");

interface Sample {
  readonly xml: string;
  readonly relations: string;
}

/**
 * Turns "ppt/slides/slide3.xml" into "ppt/slides/_rels/slide3.xml.rels".
 */
const relationsOf = (part: string) => part.replace(/([^/]+)$/, "_rels/$1.rels");

/** An empty slide as the presentation's own layouts have it. */
function emptySlide(parts: WorkbookParts, wanted: "title" | "obj"): Sample | undefined {
  const layouts = parts.names.filter((name) => /^ppt\/slideLayouts\/[^/]+\.xml$/.test(name));
  const name =
    layouts.find((each) => layoutType(parts.read(each)) === wanted) ??
    layouts.find((each) => isPlain(parts.read(each), parts.read(each)));
  if (name === undefined) return undefined;
  const layout = parts.read(name);
  // The copied shapes may use any prefix that the layout declares, so the new root element has to
  // declare them too.
  const spaces = (/<p:sldLayout\s[^<>]*>/.exec(layout)?.[0].match(/ xmlns:\w+="[^"]*"/g) ?? []).join("");
  // With an empty spPr, a shape takes its position and size from the layout. The layout's prompt
  // text gives way to one empty paragraph.
  const shapes = textPlaces(layout).map((shape) =>
    shape
      .replace(/<p:spPr>[^]*?<\/p:spPr>/, "<p:spPr/>")
      .replace(/<p:txBody>[^]*<\/p:txBody>/, "<p:txBody><a:bodyPr/><a:lstStyle/><a:p/></p:txBody>"),
  );
  return {
    xml: `${XML}<p:sld${spaces}><p:cSld><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${shapes.join("")}</p:spTree></p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>`,
    relations: `${XML}<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${RELATIONS}/slideLayout" Target="/${name}"/></Relationships>`,
  };
}

/** What a slide at this place is to look like. */
export function findSample(parts: WorkbookParts, place: number, hasText: boolean): Sample | undefined {
  const known = slidesOf(parts).map(({ part }) => part);
  // The first one is most often a cover.
  const distance = (at: number) =>
    at === 0 ? Infinity : Math.abs(at - place + 2) + (at < place - 1 ? 0 : 0.5);
  // For place 4, index 2 scores 0, index 1 scores 1 and index 3 scores 1.5, so the slide just
  // before the new one comes first. Index 0 comes last.
  const alike = Array.from(known.keys())
    .toSorted((one, other) => distance(one) - distance(other))
    .flatMap((at) => known[at] ?? [])
    .filter((part) => {
      const { title, text } = roomsOf(parts.read(part));
      return title && (text || !hasText);
    });
  const layoutOf = (part: string) =>
    parts.read(parts.related(part).find(({ type }) => type === "slideLayout")?.target ?? "");
  const part =
    alike.find((each) => isPlain(parts.read(each), layoutOf(each))) ??
    // Of text boxes alone, whose looks no layout has.
    alike.find((each) => textPlaces(parts.read(each)).length === 0);
  // A presentation without slides gets a title slide first.
  const made = part === undefined ? emptySlide(parts, known.length === 0 ? "title" : "obj") : undefined;
  // The nearest slide, though not plain, is used only when no layout was suitable either.
  const source = part ?? alike[0] ?? "";
  if (made || !source) return made;
  // Both are taken together, as the r:id values in the XML refer to this relations part.
  return { xml: parts.read(source), relations: parts.read(relationsOf(source)) };
}
