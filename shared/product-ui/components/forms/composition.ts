import { isInputMethodKey } from "@corvane/localization/keyboard.ts";
import type { KeyboardEvent as ReactKeyboardEvent } from "react";

/** Whether a key press belongs to an input method. */
export const isComposing = (event: KeyboardEvent | ReactKeyboardEvent): boolean =>
  isInputMethodKey("nativeEvent" in event ? event.nativeEvent : event);

/** For an overlay's `onEscapeKeyDown`. */
export function keepOpenWhileComposing(event: KeyboardEvent): void {
  if (isComposing(event)) event.preventDefault();
}
