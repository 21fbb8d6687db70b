/*
 * Closes the last window of a fake shell, once without and once with a tray provided, and checks
 * whether the application has ended. No quit lifecycle is installed here, so nothing holds the
 * quit back and `ended` can be read at once.
 */
import { expect, test } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY } from "../../main/shell/applicationIdentity.ts";
import { fakeShell } from "../testing/fakeShell.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { endWithLastWindow } from "./lastWindow.ts";
import { desktopTray } from "../window/tray.ts";

test.each([
  ["ends", false],
  ["goes on while a tray icon leads back to it", true],
])("with its last window the application %s", (_outcome, hasTray) => {
  const shell = fakeShell();
  const host = new DesktopHost({
    shell,
    identity: DEVELOPMENT_DESKTOP_IDENTITY,
    environment: {},
    platform: "darwin",
  });
  if (hasTray) host.provide(desktopTray, () => undefined);
  endWithLastWindow(host);
  shell.application.emit("window-all-closed");
  expect(shell.application.ended).toBe(!hasTray);
});
