/*
 * Runs the surfaces step on a fake shell and follows the windows it opens to their end: by a
 * failed load, a dead process, a quitting application or the closing of the main window. A helper
 * opens each one and plays the page's first event.
 */
import { expect, test } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY } from "../../main/shell/applicationIdentity.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { fakeShell, fakeWindow } from "../testing/fakeShell.ts";
import { closeHiddenSurfaces, surfaces, surfaceWindows } from "./surfaceWindow.ts";

async function start() {
  const shell = fakeShell();
  const identity = DEVELOPMENT_DESKTOP_IDENTITY;
  const host = new DesktopHost({ shell, identity, environment: {}, platform: "linux" });
  await surfaces.run(host);
  const open = async (how: "loaded" | "load-failed") => {
    const opening = host
      .use(surfaceWindows)
      .open({ surface: "notes", title: "Notes", width: 400, height: 300 });
    // SurfaceWindows.open attaches its listeners only after the window has been created. An event
    // emitted before that would go unheard and leave the opening pending.
    await Promise.resolve();
    const window = shell.opened.at(-1)!;
    if (how === "loaded") window.page.emit("loaded");
    else
      window.page.emit("load-failed", {
        code: -105,
        description: "",
        url: "",
        mainFrame: true,
        outermostFrameUrl: undefined,
      });
    // A failed opening also yields its window, so that the tests can see whether it was destroyed.
    return opening.then(
      () => window,
      () => window,
    );
  };
  return { host, open };
}

test("a window closes when its page can't be loaded or dies, and with the application", async () => {
  const { host, open } = await start();
  expect((await open("load-failed")).destroyed).toBe(true);
  const [dying, last] = [await open("loaded"), await open("loaded")];
  dying.page.emit("process-gone", { reason: "crashed", exitCode: 1 });
  expect([dying.destroyed, last.destroyed]).toEqual([true, false]);

  // The step registered this follower. Its push reaches the window that is left, not the destroyed
  // one.
  await host.identityFollowers[0]?.reconcile({ authenticated: false }, false);
  expect(last.sent).toEqual([["identity:state-changed", { authenticated: false }]]);

  // Once quitting is requested, open rejects before it waits, so the "loaded" event that follows
  // can't rescue the window.
  host.quitRequested = true;
  expect((await open("loaded")).destroyed).toBe(true);
  for (const step of host.quit.cleanup) await step();
  expect(last.destroyed).toBe(true);
});

test("a hidden window doesn't outlive the main one, which alone leads to it", async () => {
  const { host, open } = await start();
  const [hidden, visible] = [await open("loaded"), await open("loaded")];
  hidden.hide();
  const mainWindow = fakeWindow();
  // The host has no tray here, so nothing else would lead to the hidden window and it goes with
  // the main one.
  closeHiddenSurfaces(host, mainWindow);
  mainWindow.destroy();
  expect([hidden.destroyed, visible.destroyed]).toEqual([true, false]);
});
