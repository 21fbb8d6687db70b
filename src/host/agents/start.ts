/*
 * Registers the agents service at startup without building it. The lazy service is shared by the
 * host's services, the token and the workbench ports, so whichever needs it first triggers the
 * imports and the construction. A follower passes account changes on to the service.
 */
import type { DesktopAgentsService } from "../../main/agents/service.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { hostSupervisor } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { ownerDirectory } from "../ownerData/removal.ts";
import { provideWorkbenchPorts } from "./workbenchPorts.ts";

export const agentsService = serviceToken<Lazy<DesktopAgentsService>>("IPC_CAPABILITY_UNAVAILABLE");

export const agents: StartStep = {
  name: "agents",
  run(host) {
    const { client, service: identity, baseUrl } = host.use(desktopAuth);
    const delegatedRuns = host.memberFolder("workbench/delegated-runs", ownerDirectory);
    // Nothing in here runs until the first load; the modules and the runtime identity are then
    // fetched side by side, and a failure of one fails the load.
    const service = lazy(async () => {
      const [{ createDesktopAgentsService }, { skillBundles }, { createRunJournal }, runtimeIdentity] =
        await Promise.all([
          import("../../main/agents/service.ts"),
          import("../skills/bundles.ts"),
          import("./runJournal.ts"),
          host.use(hostSupervisor).load(),
        ]);
      return createDesktopAgentsService({
        client,
        identity,
        baseUrl,
        runtimeIdentity,
        skillBundles,
        runJournal: createRunJournal(delegatedRuns),
        buildSha: host.environment["CORVANE_DESKTOP_BUILD_SHA"],
        // Imported on the first call, so loading the service doesn't also load the skill runtime.
        prepareAssignedSkillRuntime: async (...skill) =>
          (await import("../skills/assignedSkillRuntime.ts")).prepareAssignedSkillRuntime(...skill),
      });
    });
    host.services.agents = service;
    host.provide(agentsService, service);
    provideWorkbenchPorts(host, service);
    host.identityFollowers.push({
      failureCode: "DESKTOP_AGENT_CACHE_RESET_FAILED",
      // Uses `current` rather than `load()`, so that an account change doesn't build the service
      // just to reset it. Being signed out is passed on as undefined.
      reconcile: (state) => service.current?.followAccount(state.authenticated ? state.actorId : undefined),
    });
  },
};
