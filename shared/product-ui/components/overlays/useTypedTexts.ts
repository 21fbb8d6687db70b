import { useCallback, useState } from "react";
import { useConfirmDiscard } from "../../shell/tabs/useLeaveGuard.ts";
import { useTabCloseGuard } from "../../shell/tabs/documentTab.ts";

const CHOICE = "[role=switch], [role=checkbox], [role=radiogroup], [role=combobox], input[type=range]";

const isText = (field: Element): field is HTMLInputElement | HTMLTextAreaElement =>
  field instanceof HTMLTextAreaElement ||
  (field instanceof HTMLInputElement && !["checkbox", "radio", "range", "file"].includes(field.type));

/** What is typed or chosen in a field. */
function contentOf(field: Element): string {
  if (isText(field) || field instanceof HTMLInputElement) return field.value;
  const role = field.getAttribute("role");
  if (role === "combobox") return field.textContent;
  const chosen = role === "radiogroup" ? field.querySelector("[aria-checked=true]") : field;
  return `${chosen?.getAttribute("aria-checked")} ${chosen?.getAttribute("value")}`;
}

/** A text that was emptied is no loss. */
const isHeld = ([field, before]: readonly [Element, string]) => {
  const content = contentOf(field);
  return field.isConnected && content !== before && !(isText(field) && content.trim() === "");
};

/** As in the form of a database or an account. */
const MUCH_TYPED = 3;

interface TypedTexts {
  /** Whether what is typed and chosen there is to be saved. */
  readonly isForm: boolean;
  readonly isSaving: boolean;
  readonly onClose: () => void;
}

/** Asks before what has been typed or chosen in an overlay goes with its page, or its saving takes too long for that. */
export function useTypedTexts({ isForm, isSaving, onClose }: TypedTexts) {
  const confirmDiscard = useConfirmDiscard();
  /** What each field held before it was first changed. */
  const [fields] = useState(() => new Map<Element, string>());
  const [isEdited, setEdited] = useState(false);
  const isAnyHeld = useCallback(() => [...fields].some(isHeld), [fields]);
  useTabCloseGuard(isForm && isEdited, (isSlow) =>
    (isSaving && !isSlow) || !isAnyHeld() ? undefined : confirmDiscard(),
  );
  const update = useCallback(() => setEdited(isAnyHeld()), [isAnyHeld]);
  const follow = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return undefined;
      const listening = new AbortController();
      const { signal } = listening;
      // A choice shows only after its event, and may be made in a list elsewhere.
      const choices = new MutationObserver(update);
      const watch = (field: Element) =>
        isText(field) ||
        choices.observe(field, {
          subtree: true,
          childList: true,
          characterData: true,
          attributeFilter: ["aria-checked"],
        });
      // It is shown again.
      for (const field of fields.keys()) watch(field);
      function note({ target, type }: Event): void {
        if (!(target instanceof Element)) return;
        const field = type === "beforeinput" ? target : target.closest(CHOICE);
        // Who searches has nothing to lose.
        if (!field || fields.has(field) || (field instanceof HTMLInputElement && field.type === "search"))
          return;
        fields.set(field, contentOf(field));
        watch(field);
      }
      for (const type of ["beforeinput", "pointerdown", "keydown", "click"])
        element.addEventListener(type, note, { signal, capture: true });
      return () => {
        listening.abort();
        choices.disconnect();
      };
    },
    [fields, update],
  );
  /** A name is soon typed again, and a choice made; a longer text isn't, nor are several. */
  async function close(): Promise<void> {
    const texts = [...fields].filter((each) => isText(each[0]) && isHeld(each));
    const isMuch =
      texts.length >= MUCH_TYPED || texts.some(([field]) => field instanceof HTMLTextAreaElement);
    if (!isForm || isSaving || !isMuch || (await confirmDiscard())) onClose();
  }
  /**
   * For the element around the fields. A listener of its own for `input` would draw the form before React has read what
   * was typed, which could then go.
   */
  const area = { ref: follow, onInput: update };
  return { area, close };
}
