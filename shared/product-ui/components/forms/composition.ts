import type { KeyboardEvent as ReactKeyboardEvent } from "react";

/** Whether a key press belongs to an input method: its Enter picks a candidate, its Escape drops one. */
export function isComposing(event: KeyboardEvent | ReactKeyboardEvent): boolean {
  const native = "nativeEvent" in event ? event.nativeEvent : event;
  // Some input methods end the composition first and mark the key only by this code.
  return native.isComposing || native.keyCode === 229;
}

/** For an overlay's `onEscapeKeyDown`. */
export function keepOpenWhileComposing(event: KeyboardEvent): void {
  if (isComposing(event)) event.preventDefault();
}
