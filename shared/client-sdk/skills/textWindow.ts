import type { SkillTextWindow } from "./records.ts";

/** The window of at most `maxChars` from `offset`, which must lie within the text. */
export function skillTextWindow(text: string, offset: number, maxChars: number): SkillTextWindow {
  const content = text.slice(offset, offset + maxChars);
  const end = offset + content.length;
  const hasMore = end < text.length;
  const window = { content, offset, returnedChars: content.length, totalChars: text.length, hasMore };
  return hasMore ? { ...window, nextOffset: end } : window;
}

/** Whether a window that another party cut is the requested one. Callers check `nextOffset` themselves. */
export function isRequestedWindow(window: SkillTextWindow, offset: number, maxChars: number): boolean {
  const end = offset + window.returnedChars;
  return (
    window.offset === offset &&
    window.returnedChars === window.content.length &&
    window.returnedChars <= maxChars &&
    end <= window.totalChars &&
    window.hasMore === end < window.totalChars
  );
}
