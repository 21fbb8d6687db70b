import { payloadString } from "../realtime/events.ts";
import type { EventEnvelopeV1, RealtimeConnectionState } from "../realtime/realtimeMessage.ts";

export interface OrchestrationScope {
  readonly type: "orchestration_run" | "orchestration_run_collection" | "orchestration_definition";
  /** The run's or orchestration's id, or the workspace's. */
  readonly id: string;
}

/**
 * `recovered`: events may have been missed. For the collection, `sessionId` keeps the runs of one
 * workbench session, and null those of any session. Returns the function that ends the subscription.
 */
export type OrchestrationEventSubscriber = (
  scope: OrchestrationScope,
  changed: (recovered: boolean, sessionId?: string) => void,
  unavailable?: () => void,
  sessionId?: string | null,
) => () => void;

interface ScopeCallbacks {
  readonly onEvent: (event: EventEnvelopeV1) => void;
  readonly onGap: () => void;
  readonly onState: (state: RealtimeConnectionState) => void;
}

export const createOrchestrationEventSubscriber =
  (
    open: (scope: OrchestrationScope, callbacks: ScopeCallbacks) => () => void,
  ): OrchestrationEventSubscriber =>
  (scope, changed, unavailable, sessionId) =>
    open(scope, {
      onEvent(event) {
        if (event.aggregateType !== scope.type || event.aggregateId !== scope.id) return;
        const origin = payloadString(event, "workbenchSessionId");
        if (sessionId === undefined || (sessionId === null ? origin !== undefined : origin === sessionId))
          changed(false, origin);
      },
      onGap: () => changed(true),
      onState: ({ kind }) => kind === "degraded" && unavailable?.(),
    });
