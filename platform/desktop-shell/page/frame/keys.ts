import { shortcutKey } from "@corvane/localization/keyboard.ts";
import type { InputRules } from "../../os/input/contract.ts";
import { combinationName } from "../../os/input/keys.ts";
import type { KeyInput } from "../../interface.ts";
import { pressInMenu } from "./menu.ts";
import { afterPage, notifyHost } from "./events.ts";

let consumed = new Set<string>();
let accelerators = new Set<string>();
let held = false;

export function useRules(rules: InputRules): void {
  consumed = new Set(rules.consumed);
  accelerators = new Set(rules.accelerators);
  held = rules.held;
}

/** Whether the page shows a menu that belongs to this embedded frame, which has the focus and so the keys. */
let menuOpen = false;

export function lendKeys(toMenu: boolean): void {
  menuOpen = toMenu;
}

export function watchKeys(): void {
  addEventListener("pointerdown", () => menuOpen && notifyHost({ menuLeft: true }), { capture: true });
  addEventListener("keydown", (event) => press(event, "keyDown"), { capture: true });
  addEventListener("blur", () => watchWheel(false));
  addEventListener("keyup", (event) => press(event, "keyUp"), { capture: true });
}

function press(event: KeyboardEvent, type: KeyInput["type"]): void {
  if (!event.isTrusted) return;
  // A command of the menu comes as a key without a name, and is for the browser alone.
  if (event.key === "") return event.stopImmediatePropagation();
  const { ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift } = event;
  const key = shortcutKey(event);
  const input: KeyInput = { type, key, control, meta, alt, shift };
  const name = combinationName(input);
  if (key === "Control") watchWheel(type === "keyDown");
  const taken = !held && consumed.has(name);
  if (taken) notifyHost({ consumed: input });
  else if (menuOpen) notifyHost({ menuKey: input });
  if (taken || menuOpen || held || pressInMenu(input)) {
    event.preventDefault();
    event.stopImmediatePropagation();
  } else if (type === "keyDown") {
    afterPage(event, () => {
      const chosen = accelerators.has(name);
      if (chosen) notifyHost({ accelerator: name });
      if (chosen || isBrowserCommand(event)) event.preventDefault();
    });
  }
}

/** With Control the wheel would have the browser zoom by its own measure. */
function keepZoom(event: WheelEvent): void {
  if (event.ctrlKey) event.preventDefault();
}

/** A non-passive wheel listener delays all scrolling, so it is attached only while Control is down. */
function watchWheel(controlPressed: boolean): void {
  if (controlPressed) addEventListener("wheel", keepZoom, { passive: false });
  else removeEventListener("wheel", keepZoom);
}

const macos = navigator.platform.startsWith("Mac");

/** Text editing shortcuts, and on macOS the system's application shortcuts. */
const textCommands = /^(?:[abcivxyzu]|insert|delete|backspace|enter|home|end|arrow.+)$/;
const shiftedTextCommands = /^(?:[vz]|backspace|enter|home|end|arrow.+)$/;
const systemCommands = /^[hmq]$/;

/** Whether the browser would open a window, a page or a panel of its own, or leave the page. */
function isBrowserCommand(event: KeyboardEvent): boolean {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const name = shortcutKey(event).toLowerCase();
  // With Control, or on macOS alone, Alt writes the further characters of a key.
  if (altKey) return !ctrlKey && !macos && /^(?:[a-z]|home|arrowleft|arrowright)$/.test(name);
  // F11 stays: it only fills the screen with the page.
  if (/^(?:f(?!11$)\d+|browser.+)$/.test(name)) return true;
  // With Shift it shows the browser's processes.
  if (name === "escape") return shiftKey;
  if (macos) return metaKey && !textCommands.test(name) && !systemCommands.test(name);
  return ctrlKey && !(shiftKey ? shiftedTextCommands : textCommands).test(name);
}
