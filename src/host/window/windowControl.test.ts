/*
 * Checks how the main window widens for the home page, and that its controls do nothing once the
 * window is gone.
 */
import { expect, test } from "vitest";
import { fakeWindow } from "../testing/fakeShell.ts";
import { createWindowControl, expandTodayHomeWindow } from "./windowControl.ts";

// In the first row, 960 wide at 1500 would end at 2460, so x moves back to 1920 - 960 = 960. In
// the last, the screen ends at 0 and x becomes -960.
test.each([
  [
    { x: 1500, width: 800 },
    { x: 0, width: 1920 },
    { x: 960, width: 960 },
  ],
  [
    { x: 10, width: 800 },
    { x: 0, width: 1920 },
    { x: 10, width: 960 },
  ],
  [
    { x: 10, width: 1000 },
    { x: 0, width: 1920 },
    { x: 10, width: 1000 },
  ],
  [
    { x: 10, width: 800 },
    { x: 0, width: 900 },
    { x: 0, width: 900 },
  ],
  [
    { x: -700, width: 800 },
    { x: -1920, width: 1920 },
    { x: -960, width: 960 },
  ],
])("a window at %j on a screen of %j widens to %j", (from, screen, to) => {
  const window = fakeWindow({ y: 20, height: 600, ...from });
  expandTodayHomeWindow(window, { y: 0, height: 1080, ...screen });
  expect(window.bounds).toEqual({ y: 20, height: 600, ...to });
});

test("pages drive the main window, and nothing when it is gone", () => {
  const window = fakeWindow();
  const control = createWindowControl({ mainWindow: window });
  control.toggleMaximizeWindow();
  expect(control.windowState()).toEqual({ maximized: true });
  control.toggleMaximizeWindow();
  expect(control.windowState()).toEqual({ maximized: false });
  control.minimizeWindow();
  expect(window.minimized).toBe(true);

  // Destroyed while maximised: a toggle that still got through would turn this off, and
  // windowState must say false in spite of it.
  control.toggleMaximizeWindow();
  window.destroy();
  control.toggleMaximizeWindow();
  expect(window.maximized).toBe(true);
  expect(control.windowState()).toEqual({ maximized: false });
});
