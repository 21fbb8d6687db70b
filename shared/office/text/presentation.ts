import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import { diagramBlocks, readBlocks } from "./blocks.ts";
import { openParts, relationshipsOf } from "./parts.ts";

const MAIN = "ppt/presentation.xml";

const slideIds = new XmlScanner("sldId");
const slideRoot = new XmlScanner("sld");
const shapes = new XmlScanner("sp");
const placeholder = new XmlScanner("ph");

export interface Slide {
  /** Paragraphs and tables, the title mostly first. */
  readonly blocks: readonly string[];
  readonly notes: readonly string[];
  readonly isHidden: boolean;
}

/** The slides of a ".pptx" file in the order in which they are shown. */
export function readSlides(bytes: Uint8Array): Slide[] {
  const read = openParts(bytes);
  const parts = new Map(relationshipsOf(read, MAIN).map(({ id, target }) => [id, target]));
  return Array.from(slideIds.all(read(MAIN)), (element) => {
    const part = parts.get(attributesOf(element).get("r:id") ?? "") ?? "";
    const xml = read(part);
    const related = relationshipsOf(read, part);
    const notes = related.find(({ type }) => type === "notesSlide");
    const noteShapes = Array.from(shapes.all(notes ? read(notes.target) : ""), ({ content }) => content);
    const isNote = (shape: string) => attributesOf(placeholder.first(shape)).get("type") === "body";
    return {
      blocks: [...readBlocks(xml), ...diagramBlocks(read, related)],
      notes: noteShapes.filter(isNote).flatMap((shape) => readBlocks(shape)),
      isHidden: attributesOf(slideRoot.first(xml)).get("show") === "0",
    };
  });
}
