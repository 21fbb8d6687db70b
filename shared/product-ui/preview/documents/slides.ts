/*
 * Reads a presentation into plain slides of paragraphs and picture data URLs. For each slide, its
 * relationships part maps the ids used by picture elements to paths in the package, and the bytes
 * at such a path decide whether the picture is shown. Results are shared between the slides of one
 * call.
 */
import { paragraphTexts } from "@corvane/client-sdk/documents/officeMarkdown.ts";
import {
  numberedParts,
  openOfficePackage,
  readPartBytes,
  readPartXml,
  resolvePartPath,
  type OfficeParts,
} from "@corvane/client-sdk/documents/officePackage.ts";
import { attributesOf, XmlScanner, type XmlElement } from "@corvane/client-sdk/documents/xml.ts";

const MAX_SLIDES = 500;
const MAX_PARAGRAPHS = 200;
/**
 * Counted per slide before unsuitable pictures are dropped, so a slide can show fewer even if more
 * follow.
 */
const MAX_PICTURES = 12;
/**
 * Keyed by the first two bytes in decimal, joined by a comma as `subarray(0, 2).join()` does.
 */
const PICTURE_TYPES: Readonly<Record<string, string>> = {
  "137,80": "image/png",
  "255,216": "image/jpeg",
  "71,73": "image/gif",
};

const pictures = new XmlScanner("pic");
const blips = new XmlScanner("blip");
const relationships = new XmlScanner("Relationship");

export interface Slide {
  readonly paragraphs: readonly string[];
  /** Data URLs. */
  readonly pictures: readonly string[];
}

/**
 * Accepts `embed` with or without a namespace prefix. Without such an attribute the id is empty.
 */
const pictureId = ({ content }: XmlElement) =>
  [...attributesOf(blips.first(content))].find(([name]) => /(?:^|:)embed$/.test(name))?.[1] ?? "";

/** Only for formats that can't hold a script. */
export async function slidePictureDataUrl(
  picture: XmlElement,
  targets: ReadonlyMap<string, string>,
  parts: OfficeParts,
): Promise<string | undefined> {
  const part = parts.get(targets.get(pictureId(picture)) ?? "");
  const bytes = part && (await readPartBytes(part));
  // A missing part gives an empty key, which has no type, so the result is undefined as for
  // unlisted bytes.
  const mediaType = PICTURE_TYPES[bytes?.subarray(0, 2).join() ?? ""];
  return mediaType && `data:${mediaType};base64,${bytes?.toBase64()}`;
}

/** The text and the pictures of a presentation, without its layout. */
export async function readSlides(bytes: Uint8Array): Promise<Slide[]> {
  const parts = openOfficePackage(bytes);
  const dataUrls = new Map<string, string | undefined>();
  const slides = [];
  for (const name of numberedParts(parts, "ppt/slides/slide").slice(0, MAX_SLIDES)) {
    const xml = (await readPartXml(parts, name)) ?? "";
    // For `ppt/slides/slide1.xml` this is `ppt/slides/_rels/slide1.xml.rels`.
    const related = (await readPartXml(parts, `${name.replace("slides/", "slides/_rels/")}.rels`)) ?? "";
    const targets = new Map(
      relationships
        .all(related)
        .map(attributesOf)
        .map((each) => [each.get("Id") ?? "", resolvePartPath("ppt/slides", each.get("Target") ?? "")]),
    );
    const urls = [];
    for (const picture of pictures.all(xml).take(MAX_PICTURES)) {
      // A picture that many slides show is held once.
      const key = targets.get(pictureId(picture)) ?? "";
      // Asks `has`, not `get`, since undefined is a result too: a picture that can't be shown
      // isn't read again for the next slide.
      if (!dataUrls.has(key)) dataUrls.set(key, await slidePictureDataUrl(picture, targets, parts));
      urls.push(dataUrls.get(key));
    }
    slides.push({
      paragraphs: paragraphTexts(xml).slice(0, MAX_PARAGRAPHS),
      pictures: urls.filter((url) => url !== undefined),
    });
  }
  return slides;
}
