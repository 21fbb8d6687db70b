import { setTimeout as delay } from "node:timers/promises";
import type { StartStep } from "../lifecycle/host.ts";
import { updateLifecycle } from "../updates/lifecycle.ts";
import { requestInvocation } from "./requests.ts";
import { windowAdopted } from "./windowSetup.ts";

export const readiness: StartStep = {
  name: "readiness",
  run: ({ shell }) => shell.application.whenReady(),
};

/** From here on page requests are handled. */
export const handOver: StartStep = {
  name: "hand-over to the window",
  async run(host) {
    await host.use(windowAdopted);
    host.shell.requests.handle(host.use(requestInvocation));
    if (host.mainWindow?.visible) void host.use(updateLifecycle).record("main-window-visible");
  },
};

/** The window's page gets this long for itself. */
const LINKS_DELAY_MS = 3000;

/** Web pages and mails can then open the application; nobody waits for it. */
export const registerLinks: StartStep = {
  name: "links",
  run(host) {
    void delay(LINKS_DELAY_MS, undefined, { ref: false })
      .then(() => host.searchPath)
      .then(() => host.shell.application.registerUrlScheme(host.identity.urlScheme))
      // Where the system does not allow it, links open nothing.
      .catch(() => undefined);
  },
};
