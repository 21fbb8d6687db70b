/*
 * Checks that Mac signs replace modifier names, while other platforms get the keys unchanged.
 */
import { expect, test } from "vitest";
import { shortcutName } from "./shortcutName.ts";

test.each([
  ["Ctrl+Shift+Z", "⇧⌘Z"],
  ["Alt+N", "⌥N"],
  ["Ctrl+Enter", "⌘Enter"],
])("%s is %s on a Mac", (keys, expected) => {
  expect([shortcutName(keys, true), shortcutName(keys, false)]).toEqual([expected, keys]);
});
