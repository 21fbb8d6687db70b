/*
 * Sets up the governance service, which the host's services and the production error log share
 * through one lazy value. It also listens to realtime messages and ends running turns when their
 * workspace is frozen. The step comes after `realtime`, whose interceptors it adds to.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { productionErrorLog } from "../diagnostics/errorReports.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { hostRealtime, realtime } from "../realtime/start.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";

/** Models refuse to answer in a frozen workspace, but an agent may be running a long command. */
function endTurnsWithFreeze(host: DesktopHost): void {
  host.use(hostRealtime).interceptors.push((message) => {
    if (message.kind === "event" && message.event.eventType === "WORKSPACE_FROZEN") {
      // Looked up when the message arrives, since the runtime may come or change after the start.
      // Without one there are no turns to end.
      const runtime = host.use(workbenchRuntime).current;
      for (const engine of runtime ? [runtime.workbench, runtime.messageWorkbench] : [])
        engine.ruleOutTurns(message.workspaceId, "The workspace was frozen. (MODEL_CALL_FROZEN)");
    }
    // The answer is the same for every message, also for a freeze that was acted on.
    return false;
  });
}

export const governance: StartStep = {
  name: "governance",
  after: [realtime],
  run(host) {
    const { client, service: identity } = host.use(desktopAuth);
    // The module is imported inside the loader, so the start itself does not wait for it.
    const service = lazy(async () => {
      const { createDesktopGovernanceService } = await import("../../main/governance/service.ts");
      return createDesktopGovernanceService(client, identity);
    });
    host.services.governance = service;
    endTurnsWithFreeze(host);
    host.provide(productionErrorLog, async (...report) =>
      (await service.load()).reportProductionError(...report),
    );
  },
};
