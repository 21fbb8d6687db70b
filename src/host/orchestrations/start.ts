import { lazy } from "../../shared/async/lazy.ts";
import { connectorsService } from "../connectors/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const orchestrations: StartStep = {
  name: "orchestrations",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    host.services.orchestrations = lazy(async () => {
      const { createDesktopOrchestrationService } = await import("../../main/orchestrations/service.ts");
      return createDesktopOrchestrationService(client, service, async (workspaceId, serverId, paging) => {
        const connectors = await host.use(connectorsService).load();
        return connectors.discoverMcpTools(workspaceId, serverId, undefined, paging);
      });
    });
  },
};
