import { shortcutKey } from "@corvane/localization/keyboard.ts";
import { isComposing } from "../components/forms/composition.ts";

/** The key's name in lower case, where it gives no Latin letter that of its place. Autofill sends key events without one, and an input method keeps its keys. */
export const normalizeProductShortcutKey = (event: KeyboardEvent): string | undefined =>
  typeof event.key === "string" && !isComposing(event) ? shortcutKey(event).toLowerCase() : undefined;

const TAKES_LETTERS =
  'input, textarea, select, [contenteditable]:not([contenteditable="false"]), [role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"], [role="combobox"]';

/** Letters typed there are text or type-ahead, never shortcuts. */
export const isTypingTarget = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(TAKES_LETTERS) !== null;
