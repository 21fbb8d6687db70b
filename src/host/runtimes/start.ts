/*
 * Puts the runtimes service on the host behind a `lazy` loader. `run` takes the auth client and
 * service at once, while the service module and the supervisor are loaded inside the loader.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { hostSupervision } from "../hostProgram/start.ts";
import { hostSupervisor } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const runtimes: StartStep = {
  name: "runtimes",
  after: [hostSupervision],
  run(host) {
    const { client, service } = host.use(desktopAuth);
    host.services.runtimes = lazy(async () => {
      const { DesktopRuntimesService } = await import("../../main/runtimes/service.ts");
      return new DesktopRuntimesService(client, service, await host.use(hostSupervisor).load());
    });
  },
};
