/*
 * Turns text into DOM nodes and appends them to a parent, with images in place of the emoji that
 * have an image name. Long text is first cut into chunks of lines, and each chunk then goes
 * through the emoji step if the caller asks for it.
 */
import { emojiImageName, mayContainEmoji } from "@corvane/client-sdk/text/emoji.ts";
import { assetPath } from "../../components/assetPath.ts";

const CHUNK_LINES = 200;
const graphemes = new Intl.Segmenter();

function createEmojiImage(emoji: string, name: string): HTMLImageElement {
  const image = document.createElement("img");
  image.src = assetPath(`twemoji/${name}.svg`);
  image.alt = image.dataset["editorEmoji"] = emoji;
  image.className = "work-message-emoji mx-px inline size-[1.25em] align-[-0.25em]";
  image.draggable = false;
  return image;
}

export function appendTextWithEmoji(target: ParentNode, text: string): void {
  // Offset of the first character not yet appended. In "hi👍!" the emoji has index 2 and length 2,
  // so "hi" goes out first, end becomes 4 and "!" follows after the loop.
  let end = 0;
  for (const { segment, index } of mayContainEmoji(text) ? graphemes.segment(text) : []) {
    const name = emojiImageName(segment);
    if (!name) continue;
    if (index > end) target.append(text.slice(end, index));
    target.append(createEmojiImage(segment, name));
    end = index + segment.length;
  }
  if (end < text.length) target.append(text.slice(end));
}

/** A long text goes into spans, because the browser edits one huge text node slowly. */
export function appendChunkedEditorText(target: ParentNode, text: string, withEmoji = false): void {
  const append = (parent: ParentNode, chunk: string) =>
    withEmoji ? appendTextWithEmoji(parent, chunk) : parent.append(chunk);
  if (text === "") return;
  const lines = text.split("\n");
  if (lines.length <= CHUNK_LINES) return append(target, text);
  for (let start = 0; start < lines.length; start += CHUNK_LINES) {
    const end = start + CHUNK_LINES;
    // Puts back the newline that split removed at the border: 450 lines give chunks of 200, 200
    // and 50, and the first two end in "\n".
    const chunk = lines.slice(start, end).join("\n") + (end < lines.length ? "\n" : "");
    // With exactly 200 newlines the 201st line is empty, which would leave an empty span.
    if (chunk === "") continue;
    const span = document.createElement("span");
    span.dataset["editorText"] = "true";
    append(span, chunk);
    target.append(span);
  }
}
