import type { DesktopHost } from "../lifecycle/host.ts";
import { workbenchRuntime } from "./tokens.ts";

/** In a workspace that was deleted or has removed its user, nobody can follow or stop a turn any more. */
export function endTurnsWithMembership(host: Pick<DesktopHost, "use" | "identityFollowers">): void {
  let actorId: string | undefined;
  let workspaceIds: readonly string[] = [];
  host.identityFollowers.push({
    failureCode: "WORKBENCH_TURNS_END_FAILED",
    reconcile(state) {
      const next = state.authenticated ? state.workspaces.map(({ id }) => id) : [];
      const lost = state.authenticated && state.actorId === actorId ? workspaceIds : [];
      actorId = state.authenticated ? state.actorId : undefined;
      workspaceIds = next;
      const runtime = host.use(workbenchRuntime).current;
      for (const engine of runtime ? [runtime.workbench, runtime.messageWorkbench] : [])
        for (const id of lost)
          if (!next.includes(id)) engine.ruleOutTurns(id, "You are no longer in the workspace.");
    },
  });
}
