/*
 * Highlights found words through the browser's CSS highlights, which leave the elements untouched.
 * The hook collects ranges from the text nodes and does so again whenever nodes are added or
 * removed.
 */
import { highlightSegments } from "@corvane/client-sdk/knowledge/highlight.ts";
import { useEffect, type RefObject } from "react";

/** Its look is in the theme. */
const HIGHLIGHT = "cvn-found";

function rangesOf(root: Element, words: string): Range[] {
  const ranges: Range[] = [];
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    // Each text node is searched by itself, with offsets adding up over its segments: "red " and a
    // matched "apple" give the range 4 to 9. A word split across two elements is not found.
    let end = 0;
    for (const { text, matched } of highlightSegments(node.nodeValue ?? "", words)) {
      const start = end;
      end += text.length;
      if (!matched) continue;
      const range = document.createRange();
      range.setStart(node, start);
      range.setEnd(node, end);
      ranges.push(range);
    }
  }
  return ranges;
}

/** Marks words in what an element shows, however it was made, and in what is added to it. */
export function useFoundWords(root: RefObject<Element | null>, words: string): void {
  useEffect(() => {
    const element = root.current;
    const highlights = globalThis.CSS?.highlights;
    if (!element || !highlights || words === "") return;
    // Other tabs may mark their own words.
    const shared = highlights.get(HIGHLIGHT) ?? new Highlight();
    highlights.set(HIGHLIGHT, shared);
    let marked: Range[] = [];
    // Deletes only this hook's own ranges, since the highlight is shared.
    const clear = () => marked.forEach((range) => shared.delete(range));
    const mark = () => {
      clear();
      marked = rangesOf(element, words);
      marked.forEach((range) => shared.add(range));
    };
    mark();
    const observer = new MutationObserver(mark);
    observer.observe(element, { childList: true, subtree: true });
    return () => {
      observer.disconnect();
      clear();
    };
  }, [root, words]);
}
