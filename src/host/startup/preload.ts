import { setImmediate as nextTurn } from "node:timers/promises";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";

async function preloadForSession(host: DesktopHost): Promise<void> {
  // Fails when nobody is signed in.
  await host.use(desktopAuth).service.localSessionIdentity();
  for (const load of host.preloads) {
    // The browser's requests go first.
    await nextTurn();
    if (host.quitRequested) return;
    await load();
  }
}

/** The host is idle while the browser starts, so it loads then what a signed-in page is sure to request. */
export const preload: StartStep = {
  name: "preload",
  run(host) {
    // Nothing waits for it, and the first real use reports a failure.
    preloadForSession(host).catch(() => undefined);
  },
};
