/*
 * Sets up the squads service but leaves building it to a lazy callback. The sign-in client and
 * service are taken as the step runs, so `desktopAuth` must have been provided before.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { agentsService } from "../agents/start.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";

export const squads: StartStep = {
  name: "squads",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    // A workbench that has not been loaded runs nothing.
    const activeSquadIds = async (workspaceId: string) =>
      host.use(workbenchRuntime).current?.workbench.activeReferencedSquadIds(workspaceId) ?? [];
    host.services.squads = lazy(async () => {
      // The module and the agents service load side by side, as neither needs the other.
      const [{ DesktopSquadsService }, agents] = await Promise.all([
        import("../../main/squads/service.ts"),
        host.use(agentsService).load(),
      ]);
      return new DesktopSquadsService(client, service, agents, activeSquadIds);
    });
  },
};
