/*
 * Compares folder and file pairs by their roots. Passing "win32" makes the cases run alike on
 * every system; "Server" and "server" are the same computer.
 */
import { expect, test } from "vitest";
import { isOnOtherComputer } from "./otherComputers.ts";

test.each([
  ["C:\\work", "\\\\server\\share\\a.md", true],
  ["\\\\server\\share\\work", "\\\\other\\share\\a.md", true],
  ["C:\\work", "\\\\?\\UNC\\server\\share\\a.md", true],
  ["\\\\server\\share\\work", "\\\\Server\\share\\a.md", false],
  ["C:\\work", "D:\\a.md", false],
])("from %s, %s is on another computer: %s", (folder, file, expected) => {
  expect(isOnOtherComputer(folder, file, "win32")).toBe(expected);
});
