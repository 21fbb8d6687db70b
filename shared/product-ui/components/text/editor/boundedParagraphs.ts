import type { MarkdownConfig } from "@lezer/markdown";

/** The parser reads a paragraph in one piece, in time that can grow with its square. */
const MAX_PARAGRAPH_LENGTH = 8000;
/** A table's cells are short paragraphs. Its rows belong together. */
const MAX_TABLE_LENGTH = 80_000;

/** Keeps any text from stopping the editor: long paragraphs are read in parts, long lines go without colours. */
export const boundedParagraphs: MarkdownConfig = {
  parseBlock: [
    {
      name: "LongLine",
      before: "LinkReference",
      parse(context, line) {
        if (line.text.length <= MAX_PARAGRAPH_LENGTH) return false;
        context.nextLine();
        return true;
      },
      endLeaf(_context, line, { content }) {
        const length = content.length + line.text.length;
        return length > MAX_PARAGRAPH_LENGTH && (length > MAX_TABLE_LENGTH || !/^[^\n]*\|/.test(content));
      },
    },
  ],
  parseInline: [
    {
      name: "LongParagraph",
      before: "Escape",
      parse: ({ end, offset }) => (end - offset > MAX_PARAGRAPH_LENGTH ? end : -1),
    },
  ],
};
