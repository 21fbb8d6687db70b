/*
 * Checks desktopShortcutAction with key events built from short strings: first which action a key
 * has on macOS and elsewhere, then how zooming steps and stops at its limits.
 */
import { expect, test } from "vitest";
import { desktopShortcutAction } from "./shortcuts.ts";

/** "control+alt+r" as the key event that the shell reports. */
function press(keys: string, type: "keyDown" | "keyUp" = "keyDown") {
  // "control+shift++" splits into "control", "shift" and two empty strings. The last name is then
  // empty, which the fallback below turns back into "+".
  const names = keys.split("+");
  const held = (name: string) => names.slice(0, -1).includes(name);
  const [control, meta, alt, shift] = [held("control"), held("meta"), held("alt"), held("shift")];
  return { type, key: names.at(-1) || "+", control, meta, alt, shift };
}

test.each([
  ["F5", "none", "block"],
  ["control+F5", "none", "reload"],
  ["meta+r", "reload", "none"],
  ["meta+shift+R", "reload", "none"],
  ["meta+alt+r", "none", "none"],
  ["control+r", "none", "block"],
  ["F12", "none", "none"],
  ["control+F12", "none", "toggle-devtools"],
  ["meta+F12", "toggle-devtools", "none"],
  ["meta+w", "close-tab", "none"],
  ["control+w", "none", "close-tab"],
  ["control+shift+W", "none", "none"],
  ["control+c", "none", "none"],
])("%s does %s on macOS and %s elsewhere", (keys, macos, elsewhere) => {
  // The zoom level of 0 plays no part, as no key in this table zooms.
  expect(desktopShortcutAction(press(keys), 0, "darwin").kind).toBe(macos);
  expect(desktopShortcutAction(press(keys), 0, "win32").kind).toBe(elsewhere);
  expect(desktopShortcutAction(press(keys, "keyUp"), 0, "win32").kind).toBe("none");
});

// Starting at 7, above the range, one step in gives 4.5: the limit applies to the result, whatever
// the start.
test.each([
  ["control+shift++", 1, 1.5],
  ["control+=", 4.5, 4.5],
  ["control+=", 7, 4.5],
  ["control+-", -2.8, -3],
  ["control+0", 3, 0],
])("%s zooms from %d to %d", (keys, from, level) => {
  expect(desktopShortcutAction(press(keys), from, "linux")).toEqual({ kind: "zoom", level });
});
