import { expect, test, vi } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY } from "../../main/shell/applicationIdentity.ts";
import { fakeShell } from "../testing/fakeShell.ts";
import { desktopRuntime } from "./desktopWindow.ts";
import { DesktopHost } from "./host.ts";
import { endWithLastWindow } from "./lastWindow.ts";
import { desktopTray } from "./tray.ts";

function start(showWindow = () => Promise.resolve()) {
  const shell = fakeShell();
  const host = new DesktopHost({
    shell,
    identity: DEVELOPMENT_DESKTOP_IDENTITY,
    environment: {},
    platform: "darwin",
  });
  let shown = 0;
  host.provide(desktopRuntime, {
    showWindow: () => {
      shown += 1;
      return showWindow();
    },
    reopenWindow: () => Promise.resolve(),
    activateWindow: () => Promise.resolve(true),
    savePlace: () => Promise.resolve(),
  });
  endWithLastWindow(host);
  const { application } = shell;
  const loseBrowser = () => {
    application.emit("child-process-gone", { type: "Browser", reason: "killed", exitCode: 9 });
    application.emit("window-all-closed");
  };
  return { application, host, loseBrowser, shown: () => shown };
}

test("the last window ends the application, unless a tray icon leads back to it", () => {
  const { application, host } = start();
  host.provide(desktopTray, () => undefined);
  application.emit("window-all-closed");
  expect(application.ended).toBe(false);
  const other = start().application;
  other.emit("window-all-closed");
  expect(other.ended).toBe(true);
});

test("a window that lost its browser comes back, but not for ever", async () => {
  const { application, loseBrowser, shown } = start();
  loseBrowser();
  expect([shown(), application.ended]).toEqual([1, false]);
  loseBrowser();
  expect([shown(), application.ended]).toEqual([1, true]);

  const hopeless = start(() => Promise.reject(new Error("NO_BROWSER")));
  hopeless.loseBrowser();
  await vi.waitFor(() => expect(hopeless.application.ended).toBe(true));
});
