import { attributesOf, XmlScanner } from "@corvane/client-sdk/documents/xml.ts";
import type { ReadPart } from "../text/parts.ts";

const WORDS = /(<w:(?:t|delText)(?:\s[^>]*)?>)[^<]+/g;

/**
 * Takes out the notes, and empties the comments, that stood at words which are gone. No page shows them any more, but
 * agents and other programs that read the file would.
 */
export function dropLooseNotes(read: ReadPart, parts: Map<string, string>): void {
  for (const kind of ["footnote", "endnote", "comment"]) {
    const marks = new XmlScanner(`${kind}Reference`);
    const idsIn = (xml: string) => Array.from(marks.all(xml), (mark) => attributesOf(mark).get("w:id"));
    const ids = new Set(
      Array.from(parts, ([name, xml]) => {
        const left = idsIn(xml);
        return idsIn(read(name)).filter((id) => !left.includes(id));
      }).flat(),
    );
    const name = `word/${kind}s.xml`;
    if (ids.size === 0) continue;
    const notes = (parts.get(name) ?? read(name)).replace(
      new RegExp(`(<w:${kind}\\s[^>]*>)[^]*?</w:${kind}>`, "g"),
      (note, start: string) => {
        if (!ids.has(attributesOf({ attributes: start }).get("w:id"))) return note;
        // By their order alone, some programs would show it in place of the next one.
        return kind === "comment" ? note.replace(WORDS, "$1") : "";
      },
    );
    if (notes) parts.set(name, notes);
  }
}
