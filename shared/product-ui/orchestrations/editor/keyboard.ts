/*
 * Turns key presses on the canvas into calls on one object of actions. A press that was already
 * handled, belongs to an input method's composition or comes from a text field is dropped first.
 * Arrows then go their own way, while other keys are spelled as a chord such as "ctrl+shift+z" and
 * looked up in a table of action names. Chords without an entry are left to the browser.
 */
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import { shortcutKey } from "@corvane/localization/keyboard.ts";
import type { KeyboardEvent } from "react";
import { isComposing } from "../../components/forms/composition.ts";
import { GRID } from "./canvas/geometry.ts";
import type { ArrowKey } from "./canvas/navigation.ts";
import type { NodeActions } from "./nodeActions.ts";

export interface CanvasKeys extends NodeActions {
  readonly add: () => void;
  readonly find: () => void;
  readonly undo: () => void;
  readonly redo: () => void;
  readonly tidy: () => void;
  readonly selectAll: () => void;
  readonly showAll: () => void;
  readonly open: () => void;
  readonly escape: () => void;
  readonly nudge: (x: number, y: number) => void;
  readonly walk: (key: ArrowKey) => void;
  readonly run: () => void;
  readonly runNode: () => void;
  readonly breakpoint: () => void;
}

/** By the key, after "ctrl+" (or Command) and "shift+". */
const shortcuts: Readonly<Record<string, Exclude<keyof CanvasKeys, "nudge" | "walk">>> = {
  a: "add",
  b: "breakpoint",
  "ctrl+a": "selectAll",
  "ctrl+d": "duplicate",
  "ctrl+enter": "run",
  "ctrl+f": "find",
  "ctrl+g": "group",
  "ctrl+shift+g": "ungroup",
  "ctrl+y": "redo",
  "ctrl+z": "undo",
  "ctrl+shift+z": "redo",
  "shift+l": "tidy",
  "shift+digit1": "showAll",
  "shift+enter": "runNode",
  backspace: "remove",
  delete: "remove",
  enter: "open",
  escape: "escape",
};

const arrows: Readonly<Record<ArrowKey, readonly [number, number]>> = {
  ArrowUp: [0, -GRID],
  ArrowDown: [0, GRID],
  ArrowLeft: [-GRID, 0],
  ArrowRight: [GRID, 0],
};

/** Its own keys, copies and pastes are not the canvas's. */
export const isTextField = (target: EventTarget) =>
  target instanceof HTMLElement &&
  target.closest("input, textarea, select, [contenteditable=true], [role=dialog], [role=menu], aside") !==
    null;

/** The canvas's keys; those typed into a field or pressed on a button keep their own meaning. */
export function handleCanvasKey(event: KeyboardEvent, keys: CanvasKeys): void {
  const { key, code, ctrlKey, metaKey, shiftKey, altKey, target } = event;
  if (event.defaultPrevented || isComposing(event) || isTextField(target)) return;
  if (Object.hasOwn(arrows, key)) {
    const arrow = key as ArrowKey;
    // Arrows with Ctrl or Command stay with the browser. Shift makes no difference to them.
    if (ctrlKey || metaKey) return;
    event.preventDefault();
    if (altKey) keys.nudge(...arrows[arrow]);
    else keys.walk(arrow);
    return;
  }
  if (altKey) return;
  const isOnButton = target instanceof HTMLElement && target.closest("button") !== null;
  // Enter and Space press the focused button, so they must not also open or run something. Other
  // keys, such as Delete, still work from there.
  if (isOnButton && (key === "Enter" || key === " ")) return;
  // Shift+1 gives "!" or another sign on many layouts, so this key goes by its place on the
  // keyboard and becomes "shift+digit1".
  const name = (code === "Digit1" ? code : shortcutKey(event)).toLowerCase();
  const chord = `${ctrlKey || metaKey ? "ctrl+" : ""}${shiftKey ? "shift+" : ""}${name}`;
  const action = ownValue(shortcuts, chord);
  if (!action) return;
  // Comes before the check for repeats, so that a held run key is still kept from the browser and
  // from outer handlers.
  event.preventDefault();
  event.stopPropagation();
  // Each run may cost something, and a held key orders one.
  if (event.repeat && (action === "run" || action === "runNode")) return;
  keys[action]();
}
