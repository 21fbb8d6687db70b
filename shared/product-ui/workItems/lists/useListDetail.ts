import { useEffect, useRef, type KeyboardEvent } from "react";
import { isComposing } from "../../components/forms/composition.ts";

const DETAIL = "article, [role=article]";
const rowLink = (id: string) => `:is([data-work-row], tr) a[data-work-item="${CSS.escape(id)}"]`;

/**
 * The way from a row into what it opens beside the list, and back to the row with Escape. `onBack` shows the list
 * again where there is no room for both.
 */
export function useListDetail(shownId: string | undefined, onBack: () => void) {
  const detail = useRef<HTMLElement>(null);
  /** Finds what gets the focus once it is there. */
  const next = useRef<() => HTMLElement | null | undefined>(undefined);

  function arrive(): boolean {
    const target = next.current?.();
    if (!target || target.getClientRects().length === 0) return false;
    next.current = undefined;
    target.focus();
    return true;
  }
  useEffect(() => void arrive());

  return {
    /** Waits until the item is shown. */
    enter(id: string): void {
      next.current = () =>
        detail.current?.dataset["shown"] === id
          ? (detail.current.querySelector<HTMLElement>(DETAIL) ?? detail.current)
          : undefined;
      arrive();
    },
    /** For the element around the detail. */
    props: {
      ref: detail,
      tabIndex: -1,
      "data-shown": shownId,
      onKeyDown(event: KeyboardEvent<HTMLElement>): void {
        const { key, target, currentTarget } = event;
        // What lies above the page passes its keys on, too.
        const isOwn =
          currentTarget.contains(target as Node) && !event.defaultPrevented && !isComposing(event);
        if (key !== "Escape" || !isOwn || shownId === undefined) return;
        event.preventDefault();
        const page = currentTarget.closest('[data-slot="page"]');
        next.current = () => page?.querySelector<HTMLElement>(rowLink(shownId));
        if (!arrive()) onBack();
      },
    },
  };
}
