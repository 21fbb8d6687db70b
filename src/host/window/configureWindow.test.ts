import { expect, test, vi } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY } from "../../main/shell/applicationIdentity.ts";
import { applicationEndpoints } from "../configuration/configuration.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { cancellable, fakeShell, fakeWindow } from "../testing/fakeShell.ts";
import { configureWindow } from "./configureWindow.ts";
import { unsavedPage } from "./unsavedPage.ts";

/** The main window on Windows, and whether closing it is called off. */
function openOnWindows(tray: object | undefined) {
  const shell = fakeShell({ platform: "win32" });
  Object.assign(shell.application, { clearBadge: () => undefined });
  Object.assign(shell, { tray, menus: { setApplicationMenu: () => undefined } });
  const host = new DesktopHost({
    shell,
    identity: DEVELOPMENT_DESKTOP_IDENTITY,
    environment: {},
    platform: "win32",
  });
  host.provide(applicationEndpoints, { apiUrl: "http://127.0.0.1:8080", appUrl: "http://127.0.0.1:3000" });
  const window = fakeWindow();
  Object.assign(window.page, { consumeKeys: () => undefined, setNavigationPolicy: () => undefined });
  configureWindow(host, window);
  const staysOpen = () => {
    const event = cancellable();
    window.emit("close", event);
    return event.prevented;
  };
  return { host, staysOpen, window };
}

test("closing the window on Windows hides it, until the user's session ends", () => {
  const { staysOpen, window } = openOnWindows({ create: () => () => undefined });
  expect(staysOpen()).toBe(true);
  expect(window.visible).toBe(false);
  window.emit("session-end");
  expect(staysOpen()).toBe(false);
});

test("a window that no tray icon leads back to closes", () => {
  const { staysOpen, window } = openOnWindows(undefined);
  expect(staysOpen()).toBe(false);
  expect(window.visible).toBe(true);
});

test("a window with unsaved texts has its page ask, and closes after a yes", () => {
  const { host, staysOpen, window } = openOnWindows(undefined);
  const close = vi.fn<() => void>(() => expect(staysOpen()).toBe(false));
  Object.assign(window, { close });
  const page = host.use(unsavedPage);
  page.report(true);
  expect(staysOpen()).toBe(true);
  expect(window.sent).toEqual([["shell:command", "window.leave"]]);
  page.answer(false);
  expect(close).not.toHaveBeenCalled();
  expect(staysOpen()).toBe(true);
  page.answer(true);
  expect(close).toHaveBeenCalledOnce();
  // Had it stayed open, what was typed since would count.
  expect(staysOpen()).toBe(true);
});
