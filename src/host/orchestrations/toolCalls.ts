/*
 * Follows the signed-in user's workspaces and has the waiting tool calls of each one served.
 * `reconcile` compares the owners in the new state with the `served` map, stops those that are
 * gone and begins those that are new. `begin` waits for calm, subscribes to the workspace and
 * calls `serve` when a message suggests that calls may be waiting. The entry in `served` also acts
 * as a token: work that finishes after its entry was removed or replaced sees this and stops.
 */
import { LOCAL_MCP_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { workbenchOwnerKey, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopOrchestrationService } from "../../main/orchestrations/service.ts";
import type { DesktopRealtimeHubService } from "../../main/realtime/hubService.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import type { IdentityFollower } from "../requests/identityFollowers.ts";

const FAILURE_CODE = "ORCHESTRATION_LOCAL_MCP_EVENTS_UNAVAILABLE";
const RETRY_MS = 15_000;

interface Ports {
  readonly hub: Lazy<Pick<DesktopRealtimeHubService, "observeWorkspace">>;
  readonly orchestrations: Lazy<Pick<DesktopOrchestrationService, "serveLocalMcpCalls">>;
  readonly calm: () => Promise<void>;
}

/**
 * Signed out means no owners, so `reconcile` then stops everything that was served.
 */
const ownersIn = (state: DesktopAuthState): WorkbenchOwnerScope[] =>
  state.authenticated
    ? state.workspaces.map(({ id, tenantId }) => ({ tenantId, workspaceId: id, actorId: state.actorId }))
    : [];

/**
 * Makes the tool calls of all the user's runs, whichever workspace the window shows. There is no polling: the control
 * plane is asked after each connection, and when an event tells of a call.
 */
export function serveToolCalls({ hub, orchestrations, calm }: Ports): IdentityFollower {
  const served = new Map<string, { stop: () => void }>();

  async function begin(key: string, workspaceId: string): Promise<void> {
    const entry = { stop: () => {} };
    // Set before the first `await`, so an overlapping `reconcile` already finds the key and
    // doesn't subscribe twice.
    served.set(key, entry);
    // Compares the entry and not just the key: if an owner leaves and returns during a wait, the
    // older `begin` finds a different entry and gives up.
    const isServed = () => served.get(key) === entry;

    async function serve(): Promise<void> {
      if (!isServed()) return;
      try {
        await (await orchestrations.load()).serveLocalMcpCalls(workspaceId);
      } catch (failure) {
        // A refusal stays one, as from a control plane that doesn't list them.
        const isRefused = failure instanceof ControlPlaneFailure && (failure.status ?? 500) < 500;
        // A status of 403 ends here without a retry. A failure without a status counts as 500, so
        // it is recorded and tried again after 15 seconds, by a timer that doesn't keep the
        // process running.
        if (isRefused || !isServed()) return;
        recordDesktopError(FAILURE_CODE, failure);
        // No event would tell of a call that is waiting already.
        setTimeout(() => void serve(), RETRY_MS).unref();
      }
    }

    await calm();
    if (!isServed()) return;
    let isOnline = false;
    const stop = await (
      await hub.load()
    ).observeWorkspace(workspaceId, (message) => {
      const wasOnline = isOnline;
      if (message.kind === "state")
        isOnline = message.state.kind === "online" || message.state.kind === "fallback";
      const isCall = message.kind === "event" && message.event.aggregateType === LOCAL_MCP_AGGREGATE;
      // After a gap, the event of a call may have been missed, so it asks again. Going from
      // `online` to `fallback` doesn't count as a new connection; coming from any other state
      // does.
      if (isCall || message.kind === "gap" || (isOnline && !wasOnline)) void serve();
    });
    // If the owner left while the subscription was being made, `reconcile` could only run the
    // empty `stop`, so the real one is run here.
    if (isServed()) entry.stop = stop;
    else stop();
  }

  return {
    failureCode: FAILURE_CODE,
    async reconcile(state) {
      const owners = new Map(ownersIn(state).map((owner) => [workbenchOwnerKey(owner), owner.workspaceId]));
      for (const [key, { stop }] of served) {
        if (owners.has(key)) continue;
        // Removed before stopping, so that a retry still pending for this entry ends at its
        // `isServed` check.
        served.delete(key);
        stop();
      }
      const added = [...owners].filter(([key]) => !served.has(key));
      await Promise.all(added.map(([key, workspaceId]) => begin(key, workspaceId)));
    },
  };
}
