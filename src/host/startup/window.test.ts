/*
 * Checks that a quit during start-up ends the start even though the window's promise never
 * settles.
 */
import { expect, test } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY } from "../../main/shell/applicationIdentity.ts";
import { fakeShell } from "../testing/fakeShell.ts";
import { desktopRuntime } from "../window/desktopWindow.ts";
import { handOver } from "./handOver.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { requestInvocation } from "./requests.ts";
import { startDesktop } from "./startDesktop.ts";
import { openWindow } from "./window.ts";
import { adoptWindow } from "./windowSetup.ts";

test("a quit waits for no window that never opens", async () => {
  // Replaces only the window's creation, with a promise that neither resolves nor rejects.
  const shell = { ...fakeShell(), createWindow: () => new Promise<never>(() => undefined) };
  const host = new DesktopHost({
    shell,
    identity: DEVELOPMENT_DESKTOP_IDENTITY,
    environment: {},
    platform: "darwin",
  });
  host.provide(requestInvocation, async () => undefined);
  const started = startDesktop(host, [openWindow, adoptWindow, handOver]);
  host.quitRequested = true;
  // Runs what openWindow pushed, which rejects its race; without that, the await below would hang
  // until the test times out.
  for (const step of host.quit.atOnce) step();
  await started;
  expect(host.find(desktopRuntime)).toBeUndefined();
});
