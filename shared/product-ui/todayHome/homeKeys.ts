import { shortcutKey } from "@corvane/localization/keyboard.ts";
import type { KeyboardEvent } from "react";
import { isComposing } from "../components/forms/composition.ts";

const EDITABLE = "input, textarea, select, [contenteditable=true], [role=textbox]";
const OWN_KEYS = "[role=dialog], [role=menu], [role=listbox], [data-slot=popover-content]";

interface HomeKeys {
  /** Opens the section whose tab is at this place. */
  readonly onSection: (index: number) => void;
  readonly onCompose: () => void;
  /** Leaves what lies over the page; false when nothing does. */
  readonly onBack: () => boolean;
}

function moveFocus(root: HTMLElement, step: 1 | -1): void {
  const items = [...root.querySelectorAll<HTMLElement>("[data-home-item]")].filter(
    (item) => item.getClientRects().length > 0,
  );
  const current = items.indexOf(document.activeElement as HTMLElement);
  const next = current < 0 ? (step > 0 ? 0 : items.length - 1) : current + step;
  items[Math.min(Math.max(0, next), items.length - 1)]?.focus();
}

/** J and K move through rows and cards, "/" begins a message, 1 to 9 open the sections, Escape goes back. */
export function handleHomeKey(
  event: KeyboardEvent<HTMLElement>,
  { onSection, onCompose, onBack }: HomeKeys,
): void {
  const { target, currentTarget: root } = event;
  const key = shortcutKey(event);
  if (event.defaultPrevented || isComposing(event) || !(target instanceof Element)) return;
  // Menus and dialogs are elsewhere in the document, but their events come here too.
  if (!root.contains(target) || target.closest(OWN_KEYS)) return;
  if (key === "Escape") {
    if (onBack()) event.preventDefault();
    return;
  }
  if (event.ctrlKey || event.metaKey || event.altKey || target.closest(EDITABLE)) return;
  if (key === "j" || key === "k") moveFocus(root, key === "j" ? 1 : -1);
  else if (key === "/") onCompose();
  else if (/^[1-9]$/.test(key)) onSection(Number(key) - 1);
  else return;
  event.preventDefault();
}
