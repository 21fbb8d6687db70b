/*
 * Feeds one listener from three sources of change: bridge pushes, realtime workspace events, and a
 * refresh that runs on a timer and after a realtime gap. A push leaves a per-session version
 * behind, and a realtime event is passed on when it is newer than that version.
 * `remoteSessionVersions` belongs to the caller and is read at refresh time, so the sessions
 * signalled are those it holds at that moment. History deltas take a path of their own, with the
 * same owner check but no version check.
 */
import { cloudWorkbenchSessionInvalidationFromEvent } from "@corvane/client-sdk/workbench/cloudSessionEvents.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import {
  RECENT_SESSIONS,
  type ChangeSignal,
  type HistorySignal,
} from "@corvane/product-ui/transcript/types.ts";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import type { WorkbenchChangeNotification } from "../../../shared/workbench/notifications.ts";
import { subscribeDesktopWorkspace } from "../../realtime/subscriptions.ts";
import { mapHistoryEntry } from "../mapping.ts";

interface Owner {
  readonly workspaceId: string;
  readonly actorId: string;
}

/** Other clients change cloud sessions without any local push. */
const CLOUD_POLL_MS = 5000;

export const isOwnNotification = (
  { workspaceId, ownerScope }: Pick<WorkbenchChangeNotification, "workspaceId" | "ownerScope">,
  owner: Owner,
): boolean => workspaceId === owner.workspaceId && ownerScope?.actorId === owner.actorId;

export function createSubscriptions(
  workbench: DesktopBridgeApi["workbench"],
  owner: Owner,
  remoteSessionVersions: ReadonlyMap<string, number>,
) {
  const { workspaceId, actorId } = owner;

  function subscribe(listener: (signal: ChangeSignal) => void): () => void {
    const localVersions = new Map<string, number>();
    // A gap or a timer tick does not say which session changed, so the recent list and the history
    // of each known remote session are signalled.
    function refreshCloud() {
      listener({ sessionId: RECENT_SESSIONS, areas: ["session"] });
      for (const sessionId of remoteSessionVersions.keys()) listener({ sessionId, areas: ["history"] });
    }
    const stopPushes = workbench.onChanged((change) => {
      if (!isOwnNotification(change, owner)) return;
      const { sessionId, areas, historyRevision, sessionUpdatedAt = 0 } = change;
      // Keeps the highest time seen: after a push at 200, one at 150 or without a time leaves 200,
      // so a realtime event at 200 is dropped and one at 201 passes.
      localVersions.set(sessionId, Math.max(sessionUpdatedAt, localVersions.get(sessionId) ?? 0));
      listener(present({ sessionId, areas, historyRevision }));
    });
    const stopRealtime = subscribeDesktopWorkspace({
      workspaceId,
      onEvent(event) {
        const change = cloudWorkbenchSessionInvalidationFromEvent(event, workspaceId, actorId);
        // An event that is no newer than a local push only echoes it.
        if (change && change.updatedAt > (localVersions.get(change.sessionId) ?? 0))
          for (const signal of [
            { sessionId: RECENT_SESSIONS, areas: ["session"] },
            { sessionId: change.sessionId, areas: ["history"] },
          ])
            listener(signal);
      },
      onGap: refreshCloud,
    });
    // The interval keeps running while the window is hidden but skips the refresh, so the first
    // tick after it is shown again catches up.
    const timer = setInterval(() => document.visibilityState === "visible" && refreshCloud(), CLOUD_POLL_MS);
    return () => {
      stopPushes();
      stopRealtime();
      clearInterval(timer);
    };
  }

  const subscribeHistoryDeltas = (listener: (signal: HistorySignal) => void) =>
    workbench.onHistoryDelta((delta) => {
      if (!isOwnNotification(delta, owner)) return;
      const { sessionId, historyRevision, entry, requiresHistoryRefresh } = delta;
      listener(
        present({ sessionId, historyRevision, entry: mapHistoryEntry(entry), requiresHistoryRefresh }),
      );
    });

  return { subscribe, subscribeHistoryDeltas };
}
