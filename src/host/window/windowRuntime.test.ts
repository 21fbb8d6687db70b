/*
 * Tests where windows appear and what they take over from earlier ones. First, placeWithin is
 * tried on its own; then the runtime is wired to a fake shell to follow the main window through
 * closing and reopening, and last the remembered theme must reach a new window's query. State
 * passes between windows through a temporary user data folder.
 */
import { expect, test, vi } from "vitest";
import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { fakeShell } from "../testing/fakeShell.ts";
import { rememberTheme } from "./lastTheme.ts";
import { placeWithin } from "./windowPlace.ts";
import { openMainWindow, wireShellRuntime } from "./windowRuntime.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";

/**
 * Lies left of the origin, so its right edge is at 0 and valid positions are negative.
 */
const screen = { x: -1920, y: 0, width: 1920, height: 1080 };

// The first window shows 600 of its 1200 pixels, more than the 120 required, and stays. The second
// starts at 300, beyond the edge at 0, and moves to 0 - 1200 = -1200. The last is cut to 1920
// wide, which leaves -1920 as its only x.
test.each([
  ["half beside the screen, but to be reached", [-600, 100, 1200, 800], [-600, 100, 1200, 800]],
  ["on a screen that is gone", [300, 100, 1200, 800], [-1200, 100, 1200, 800]],
  ["with its upper edge above the screen", [-1800, -30, 1200, 800], [-1800, 0, 1200, 800]],
  ["larger than the screen", [-1900, 20, 2500, 900], [-1920, 20, 1920, 900]],
])("a window %s", (_, before, after) => {
  const rectangle = ([x = 0, y = 0, width = 0, height = 0]: number[]) => ({ x, y, width, height });
  expect(placeWithin(screen, rectangle(before))).toEqual(rectangle(after));
});

const pages = {
  rendererHtml: "index.html",
  preloadScript: "bridge.js",
  pageScript: "page.js",
  applicationName: "Corvane",
};

/**
 * The arrays returned keep filling as the runtime works, so a test can look at them again after
 * each step.
 */
async function run(userData: string) {
  const shell = fakeShell({ userData });
  const configured: ShellWindow[] = [];
  const reopened: ShellWindow[] = [];
  const runtime = await wireShellRuntime(shell, {
    ...pages,
    firstWindow: openMainWindow(shell, pages),
    configureWindow: (window) => void configured.push(window),
    onReopenWindow: (window) => void reopened.push(window),
  });
  return { configured, reopened, runtime, windows: shell.opened };
}

test("the main window comes back once, configured and where it was", async () => {
  const userData = await temporaryFolder();
  const { configured, reopened, runtime, windows } = await run(userData);
  const [first] = windows;
  first!.setBounds({ x: 50, y: 60, width: 900, height: 700 });
  first!.emit("bounds", first!.bounds);
  // Comes after the bounds were reported, since the place to return to is that of the window
  // before it was maximised.
  first!.maximize();
  first!.page.setZoomLevel(3.5);
  await runtime.reopenWindow();
  expect(reopened).toEqual([first]);

  first!.destroy();
  // The place must be kept before the next window opens, as that one is expected to take it over.
  await runtime.savePlace();
  // Two requests at once must share one new window, hence two in all and not three.
  await Promise.all([runtime.showWindow(), runtime.reopenWindow()]);
  expect(configured).toEqual(windows);
  expect(windows).toHaveLength(2);
  // The new window isn't reported as reopened until its page has loaded.
  expect(reopened).toHaveLength(1);
  windows[1]!.page.emit("loaded");
  expect(reopened).toEqual(windows);
  expect(windows[1]).toMatchObject({
    maximized: true,
    bounds: { x: 50, y: 60, width: 900, height: 700 },
    page: { zoomLevel: 3.5 },
  });
  expect(await runtime.activateWindow()).toBe(true);
});

test("a new window begins in the colours that the last account chose", async () => {
  const userData = await temporaryFolder();
  const shell = fakeShell({ userData });
  const create = vi.spyOn(shell, "createWindow");
  const follower = rememberTheme(userData);
  const queryAfter = async (state: DesktopAuthState) => {
    // Awaited, so that the theme is stored before the window that should use it opens.
    await follower.reconcile(state, false);
    await openMainWindow(shell, pages);
    return create.mock.lastCall?.[0].query;
  };
  expect(await queryAfter({ ...testSignedInState([]), appearance: "dark" })).toEqual({ theme: "dark" });
  // After signing out, no theme is left to pass on.
  expect(await queryAfter({ authenticated: false })).toEqual({});
});
