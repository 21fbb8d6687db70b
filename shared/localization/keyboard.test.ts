/*
 * Passes a key's value and place through `shortcutKey`: a single character outside ASCII and Latin
 * yields the letter or digit of its place, if that has one; anything else stays.
 */
import { expect, test } from "vitest";
import { shortcutKey } from "./keyboard.ts";

test.each([
  ["Korean", "ㅊ", "KeyC", "c"],
  ["Cyrillic", "Ц", "KeyW", "w"],
  ["Arabic", "٢", "Digit2", "2"],
  ["a French keyboard, whose letters stand elsewhere", "a", "KeyQ", "a"],
  ["a French digit row", "é", "Digit2", "é"],
  ["a key with a name", "Enter", "Enter", "Enter"],
  ["another script's mark at a place without a letter", "ㆍ", "Backquote", "ㆍ"],
])("the shortcut of a key press: %s", (_, key, code, expected) => {
  expect(shortcutKey({ key, code })).toBe(expected);
});
