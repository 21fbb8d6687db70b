import { lazy } from "../../shared/async/lazy.ts";
import { productionErrorLog } from "../diagnostics/errorReports.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const governance: StartStep = {
  name: "governance",
  run(host) {
    const { client, service: identity } = host.use(desktopAuth);
    const service = lazy(async () => {
      const { createDesktopGovernanceService } = await import("../../main/governance/service.ts");
      return createDesktopGovernanceService(client, identity);
    });
    host.services.governance = service;
    host.provide(productionErrorLog, async (...report) =>
      (await service.load()).reportProductionError(...report),
    );
  },
};
