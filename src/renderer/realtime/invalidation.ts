import { oncePerBurst } from "@corvane/client-sdk/async/oncePerInterval.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { RealtimeScope } from "@corvane/client-sdk/realtime/scopes.ts";
import { onRealtimeRecovered, subscribeDesktopRealtime } from "./subscriptions.ts";

/**
 * Keeps a query current:
 *
 *     useQuery({ key: ["agents", "list"], load, invalidateOn: [onWorkspaceEvents(workspaceId, ["agent"])] });
 *     useQuery({ key: ["workItems", id], load, invalidateOn: [onScopeEvents(workspaceId, { type: "work_item", id })] });
 *
 * The query also reloads whenever events may have been missed.
 */

export const REALTIME_RELOAD_INTERVAL_MS = 120;

/** Aggregate types, or a predicate. */
export type EventFilter = readonly string[] | ((event: EventEnvelopeV1) => boolean);

export const onScopeEvents =
  (
    workspaceId: string,
    scope: RealtimeScope,
    filter: EventFilter = () => true,
    intervalMs = REALTIME_RELOAD_INTERVAL_MS,
  ) =>
  (invalidate: () => void): (() => void) => {
    const { request, cancel } = oncePerBurst(invalidate, intervalMs);
    const unsubscribe = subscribeDesktopRealtime({
      workspaceId,
      scope,
      onEvent(event) {
        if (typeof filter === "function" ? filter(event) : filter.includes(event.aggregateType)) request();
      },
      onGap: request,
      // A workspace scope gets no barrier, and its first load may precede the connection.
      ...(scope.type === "workspace" && { onState: onRealtimeRecovered(request) }),
    });
    return () => {
      cancel();
      unsubscribe();
    };
  };

export const onWorkspaceEvents = (workspaceId: string, filter: EventFilter) =>
  onScopeEvents(workspaceId, { type: "workspace", id: workspaceId }, filter);
