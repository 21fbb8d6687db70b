import { useRef, useState, type FocusEvent, type KeyboardEvent, type RefObject } from "react";

/** What the up and down keys lead through. */
export const SENTENCE = { "data-sentence": "", tabIndex: -1 } as const;

const sentencesIn = (root: Element) => [...root.querySelectorAll<HTMLElement>("[data-sentence]")];

/**
 * Makes a long text one stop for Tab: the focus goes to the sentence that is being played, else back to where it was.
 * From there, Tab also reaches what belongs to the same block.
 */
export function useSentenceKeys(playing: RefObject<HTMLElement | null>, isAtEnd: boolean) {
  const last = useRef<HTMLElement>(null);
  /** The block that has the focus, and nothing where the focus is elsewhere. */
  const [blockId, setBlockId] = useState<string>();
  return {
    blockId,
    /** For the region around the text. */
    handlers: {
      tabIndex: blockId === undefined ? 0 : -1,
      onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
        if (target !== currentTarget) {
          if (target.matches("[data-sentence]")) last.current = target;
          return setBlockId(target.closest<HTMLElement>("[data-block]")?.dataset["block"] ?? "");
        }
        // A click beside the text is for scrolling.
        if (!target.matches(":focus-visible")) return;
        const before = [playing.current, last.current].find((sentence) => sentence?.isConnected);
        (before ?? sentencesIn(currentTarget).at(isAtEnd ? -1 : 0))?.focus();
      },
      onBlur({ relatedTarget, currentTarget }: FocusEvent<HTMLElement>) {
        if (!currentTarget.contains(relatedTarget)) setBlockId(undefined);
      },
      onKeyDown(event: KeyboardEvent<HTMLElement>) {
        const { key, target, currentTarget } = event;
        if (!/^Arrow(?:Up|Down)$/.test(key) || event.ctrlKey || event.metaKey || event.altKey) return;
        if (target === currentTarget) return;
        const isAt = (position: number) => (sentence: Element) =>
          ((target as Element).compareDocumentPosition(sentence) & position) !== 0;
        const sentences = sentencesIn(currentTarget);
        const next =
          key === "ArrowDown"
            ? sentences.find(isAt(Node.DOCUMENT_POSITION_FOLLOWING))
            : sentences.findLast(isAt(Node.DOCUMENT_POSITION_PRECEDING));
        if (!next) return;
        event.preventDefault();
        next.focus();
      },
    },
  };
}
