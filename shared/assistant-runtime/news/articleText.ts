/*
 * Scans a page's HTML from tag to tag and gathers the text between paragraph tags, decoded and
 * with its white space collapsed. The scan ends at the page's end, at an unclosed construct or
 * once enough text is collected.
 */
import { decodePage } from "@corvane/client-sdk/text/decodePage.ts";
import { decodeHTML } from "entities";

/** Elements whose text is none of the article's. */
const SKIPPED = ["script", "style", "noscript", "template", "svg", "nav", "footer", "aside", "form"];
const MAX_TEXT = 6000;
const MIN_PARAGRAPH = 40;

/**
 * The paragraphs of an article, without building the page. It looks at each character once, whatever the page holds:
 * it runs where nothing may take long.
 */
export function readArticleText(page: Uint8Array, contentType?: string): string {
  const html = decodePage(page, contentType) ?? new TextDecoder().decode(page);
  const lower = html.toLowerCase();
  const paragraphs: string[] = [];
  let length = 0;
  let paragraph: string | undefined;
  let at = 0;
  // Also called when no paragraph is open: the text is then empty, falls below the minimum and
  // adds nothing.
  const finish = () => {
    const text = decodeHTML(paragraph ?? "")
      .replace(/\s+/g, " ")
      .trim();
    if (text.length >= MIN_PARAGRAPH) {
      paragraphs.push(text);
      length += text.length;
    }
    paragraph = undefined;
  };
  while (at < html.length && length < MAX_TEXT) {
    const open = html.indexOf("<", at);
    if (open === -1) break;
    if (paragraph !== undefined) paragraph += html.slice(at, open);
    if (lower.startsWith("<!--", open)) {
      const end = html.indexOf("-->", open);
      if (end === -1) break;
      at = end + 3;
      continue;
    }
    const close = html.indexOf(">", open);
    if (close === -1) break;
    at = close + 1;
    // The name keeps its bracket, so that opening and closing tags differ: `<P class="a">` gives
    // `<p`, and `</p>` gives `</p`.
    const name = /^<\/?[a-z][a-z\d]*/.exec(lower.slice(open, open + 20))?.[0] ?? "";
    if (name === "<p") {
      finish();
      paragraph = "";
    } else if (name === "</p" || /^<\/?(?:div|article|section|h\d|ul|li|table)$/.test(name)) {
      finish();
    } else if (SKIPPED.includes(name.slice(1))) {
      // Jumps to the closing tag, which the next round reads as an ordinary one.
      const end = lower.indexOf(`</${name.slice(1)}`, at);
      if (end === -1) break;
      at = end;
    } else if (name === "<br") {
      if (paragraph !== undefined) paragraph += " ";
    }
  }
  finish();
  // The cut can split a surrogate pair; toWellFormed replaces the half that is left.
  return paragraphs.join("\n").slice(0, MAX_TEXT).toWellFormed();
}
