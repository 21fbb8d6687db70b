/*
 * Turns the bytes of a presentation into one record per slide, with its text, speaker notes,
 * comments, links and hidden flag. The slide list in the main part gives relationship ids, the
 * main part's relationships turn these into part names, and each slide's own relationships lead on
 * to its notes, comments and diagrams. All reads go through one reader, so its limit on expanded
 * bytes counts for the whole file. A part that is missing reads as empty text and so adds nothing.
 */
import {
  attributesOf,
  decodeXmlEntities,
  XmlScanner,
  type XmlElement,
} from "@corvane/client-sdk/documents/xml.ts";
import { diagramBlocks, readBlocks } from "./blocks.ts";
import { addressesOf, linkNote, openParts, relationshipsOf, type ReadPart } from "./parts.ts";

const MAIN = "ppt/presentation.xml";

const slideIds = new XmlScanner("sldId");
const slideRoot = new XmlScanner("sld");
const shapes = new XmlScanner("sp");
const placeholder = new XmlScanner("ph");
const runs = new XmlScanner("r");
const clicked = new XmlScanner("hlinkClick");
const authors = new XmlScanner("cmAuthor|author");
const comments = new XmlScanner("cm");
const replies = new XmlScanner("reply");
/** Of comments from before 2021, which hold no paragraphs. */
const plainText = new XmlScanner("text");

export interface Slide {
  /** Paragraphs and tables, the title mostly first. */
  readonly blocks: readonly string[];
  readonly notes: readonly string[];
  /** Each with its author, and followed by its answers. */
  readonly comments: readonly string[];
  /** What its texts open. */
  readonly links: readonly string[];
  /**
   * True only for show="0" on the slide's root; hidden slides stay in the list.
   */
  readonly isHidden: boolean;
}

function commentReader(read: ReadPart): (xml: string) => string[] {
  // Older and newer files keep their authors in different parts; the one that is absent adds an
  // empty string.
  const parts = ["ppt/commentAuthors.xml", "ppt/authors.xml"].map(read).join("");
  const names = new Map(
    Array.from(authors.all(parts), attributesOf).map((author) => [author.get("id"), author.get("name")]),
  );
  // Without a reply list the search gives -1, so the slice starts at 0 and keeps the whole
  // element.
  const said = (element: XmlElement) => {
    // Answers stand before what they answer.
    const own = element.content.slice(element.content.search(/<\/(?:\w+:)?replyLst>/) + 1);
    const plain = plainText.first(own);
    const text = plain ? decodeXmlEntities(plain.content) : readBlocks(own).join("\n");
    const name = names.get(attributesOf(element).get("authorId"));
    return name ? `${name}: ${text}` : text;
  };
  return (xml) =>
    Array.from(comments.all(xml)).flatMap((comment) => [
      said(comment),
      ...Array.from(replies.all(comment.content), said),
    ]);
}

/** The slides of a ".pptx" file in the order in which they are shown. */
export function readSlides(bytes: Uint8Array): Slide[] {
  const read = openParts(bytes);
  const parts = new Map(relationshipsOf(read, MAIN).map(({ id, target }) => [id, target]));
  const commentsIn = commentReader(read);
  // Its sections list them once more, without their parts.
  const ids = Array.from(
    slideIds.all(read(MAIN)),
    (element) => attributesOf(element).get("r:id") ?? [],
  ).flat();
  return ids.map((id) => {
    const part = parts.get(id) ?? "";
    const xml = read(part);
    const related = relationshipsOf(read, part);
    const notes = related.find(({ type }) => type === "notesSlide");
    const noteShapes = Array.from(shapes.all(notes ? read(notes.target) : ""), ({ content }) => content);
    // Notes pages also carry shapes such as the slide number, which have another placeholder type.
    const isNote = (shape: string) => attributesOf(placeholder.first(shape)).get("type") === "body";
    const addresses = addressesOf(read, part);
    // A run without a link looks up an undefined id, gets no address, and linkNote then returns
    // nothing for it.
    const linkOf = (run: string) => addresses.get(attributesOf(clicked.first(run)).get("r:id"));
    return {
      links: Array.from(addresses.size > 0 ? runs.all(xml) : [], ({ content }) =>
        linkNote(readBlocks(`<a:p><a:r>${content}</a:r></a:p>`).join(" "), linkOf(content)),
      ).flat(),
      blocks: [...readBlocks(xml), ...diagramBlocks(read, related)],
      notes: noteShapes.filter(isNote).flatMap((shape) => readBlocks(shape)),
      comments: related
        .filter(({ type }) => type === "comments")
        .flatMap(({ target }) => commentsIn(read(target))),
      isHidden: attributesOf(slideRoot.first(xml)).get("show") === "0",
    };
  });
}
