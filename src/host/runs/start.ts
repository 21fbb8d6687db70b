import { lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const runs: StartStep = {
  name: "runs",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    host.services.runs = lazy(async () => {
      const { DesktopRunsService } = await import("../../main/runs/service.ts");
      return new DesktopRunsService(client, service);
    });
  },
};
