import { LOCAL_MCP_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DesktopOrchestrationService } from "../../main/orchestrations/service.ts";
import type { DesktopRealtimeHubService } from "../../main/realtime/hubService.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { currentOwner } from "../identity/currentOwner.ts";
import type { IdentityFollower } from "../requests/identityFollowers.ts";

const FAILURE_CODE = "ORCHESTRATION_LOCAL_MCP_EVENTS_UNAVAILABLE";
const RETRY_MS = 15_000;

interface Ports {
  readonly hub: Lazy<Pick<DesktopRealtimeHubService, "observeWorkspace">>;
  readonly orchestrations: Lazy<Pick<DesktopOrchestrationService, "serveLocalMcpCalls">>;
  readonly calm: () => Promise<void>;
}

/**
 * Makes the tool calls of all the user's runs in the open workspace. There is no polling: the control plane is asked
 * after each connection, and when an event tells of a call.
 */
export function serveToolCalls({ hub, orchestrations, calm }: Ports): IdentityFollower {
  let owner: WorkbenchOwnerScope | undefined;
  let stop = () => {};

  async function serve(served: WorkbenchOwnerScope): Promise<void> {
    if (owner !== served) return;
    try {
      await (await orchestrations.load()).serveLocalMcpCalls(served.workspaceId);
    } catch (failure) {
      // A refusal stays one, as from a control plane that doesn't list them.
      const isRefused = failure instanceof ControlPlaneFailure && (failure.status ?? 500) < 500;
      if (isRefused || owner !== served) return;
      recordDesktopError(FAILURE_CODE, failure);
      // No event would tell of a call that is waiting already.
      setTimeout(() => void serve(served), RETRY_MS).unref();
    }
  }

  return {
    failureCode: FAILURE_CODE,
    async reconcile(state) {
      const next = currentOwner(state);
      if (next && sameWorkbenchOwner(next, owner)) return;
      stop();
      stop = () => {};
      owner = next;
      if (!next) return;
      await calm();
      if (owner !== next) return;
      let isOnline = false;
      const end = await (
        await hub.load()
      ).observeWorkspace(next.workspaceId, (message) => {
        const wasOnline = isOnline;
        if (message.kind === "state")
          isOnline = message.state.kind === "online" || message.state.kind === "fallback";
        const isCall = message.kind === "event" && message.event.aggregateType === LOCAL_MCP_AGGREGATE;
        if (isCall || message.kind === "gap" || (isOnline && !wasOnline)) void serve(next);
      });
      if (owner === next) stop = end;
      else end();
    },
  };
}
