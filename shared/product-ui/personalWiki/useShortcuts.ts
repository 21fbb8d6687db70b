import { shortcutKey } from "@corvane/localization/keyboard.ts";
import { useEffect, useEffectEvent } from "react";
import { isComposing } from "../components/forms/composition.ts";

/** By the keys' names, such as "mod+shift+w"; "mod" is Ctrl, or Cmd on a Mac. */
export type Shortcuts = Readonly<Record<string, (() => void) | undefined>>;

function nameOf(event: KeyboardEvent): string {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const modifiers = [ctrlKey || metaKey ? "mod" : "", altKey ? "alt" : "", shiftKey ? "shift" : ""];
  return [...modifiers, shortcutKey(event).toLowerCase()].filter(Boolean).join("+");
}

/** The page's own keys win over those of the window and of the editor, but not over a dialog's. */
export function useShortcuts(shortcuts: Shortcuts): void {
  const run = useEffectEvent((event: KeyboardEvent) => {
    if (typeof event.key !== "string" || isComposing(event)) return;
    const action = shortcuts[nameOf(event)];
    if (
      !action ||
      (event.target as Element).closest?.('[role="dialog"], [role="alertdialog"], [role="menu"]')
    )
      return;
    event.preventDefault();
    event.stopPropagation();
    action();
  });
  useEffect(() => {
    const listener = (event: KeyboardEvent) => run(event);
    addEventListener("keydown", listener, { capture: true });
    return () => removeEventListener("keydown", listener, { capture: true });
  }, []);
}
