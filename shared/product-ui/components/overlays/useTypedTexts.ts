import { useCallback, useState } from "react";
import { useConfirmDiscard } from "../../shell/tabs/useLeaveGuard.ts";
import { useTabCloseGuard } from "../../shell/tabs/documentTab.ts";

type TextField = HTMLInputElement | HTMLTextAreaElement;

const isLong = (field: unknown) => field instanceof HTMLTextAreaElement;
/** Who searches has nothing to lose. */
const isText = (field: unknown): field is TextField =>
  isLong(field) ||
  (field instanceof HTMLInputElement &&
    !["search", "checkbox", "radio", "range", "file"].includes(field.type));

/** Asks before what has been typed into an overlay goes with its page. While it is `safe` nobody is asked. */
export function useTypedTexts(safe: boolean, onClose: () => void) {
  const confirmDiscard = useConfirmDiscard();
  /** What each field held before it was first changed. */
  const [texts] = useState(() => new Map<TextField, string>());
  const [isTyped, setTyped] = useState(false);
  const holds = useCallback(
    (counts: (field: TextField) => boolean) =>
      [...texts].some(
        ([field, before]) =>
          field.isConnected && counts(field) && field.value.trim() !== "" && field.value !== before,
      ),
    [texts],
  );
  useTabCloseGuard(isTyped, () => (safe || !holds(isText) ? undefined : confirmDiscard()));
  /** A `ref` for the element around the fields. */
  const follow = useCallback(
    (element: HTMLElement | null) => {
      const listening = new AbortController();
      const { signal } = listening;
      element?.addEventListener(
        "beforeinput",
        ({ target }) => isText(target) && !texts.has(target) && void texts.set(target, target.value),
        { signal },
      );
      element?.addEventListener("input", () => setTyped(holds(isText)), { signal });
      return () => listening.abort();
    },
    [texts, holds],
  );
  /** A name is soon typed again, a longer text isn't. */
  async function close(): Promise<void> {
    if (safe || !holds(isLong) || (await confirmDiscard())) onClose();
  }
  return { follow, close };
}
