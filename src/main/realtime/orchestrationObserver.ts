import type { DesktopRealtimeMessage } from "@corvane/client-sdk/realtime/realtimeMessage.ts";

export type OrchestrationChanged = (ended?: boolean) => void;

/** Reduces a run's messages to "look again", for the host's own work on that run. */
export function orchestrationObserver(changed: OrchestrationChanged) {
  let lastKey: string | undefined;
  return (message: DesktopRealtimeMessage): void => {
    if (message.kind !== "state") return changed();
    const { kind, transport, connectionId, attempt } = message.state;
    const key = JSON.stringify([kind, transport, connectionId, attempt]);
    if (key === lastKey) return;
    lastKey = key;
    if (kind === "online") changed();
    else if (kind === "degraded") console.warn("ORCHESTRATION_LOCAL_MCP_EVENTS_UNAVAILABLE");
  };
}
