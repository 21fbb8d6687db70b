import type { KeyboardEvent } from "react";

const TEXT = "input, textarea, [contenteditable=true]";

/** For previews, which close without a question. Escape in a text, or in what lies above, is meant for that. */
export const leaveWithEscape = (leave: () => void) => (event: KeyboardEvent) => {
  if (event.key !== "Escape" || event.defaultPrevented || (event.target as Element).closest(TEXT)) return;
  event.preventDefault();
  event.stopPropagation();
  leave();
};
