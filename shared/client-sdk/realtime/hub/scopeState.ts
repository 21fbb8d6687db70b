/*
 * Merges two inputs, the connection's state and the server's verdict on one scope, into the single
 * state passed to `report`. Both are kept in closure variables, and a rejection outranks the
 * connection until an acknowledgement clears it.
 */
import type { RealtimeConnectionState } from "../realtimeMessage.ts";

export interface RealtimeScopeStateObserver {
  connection(state: RealtimeConnectionState): void;
  acknowledge(): void;
  reject(state: RealtimeConnectionState): void;
}

/** A scope is live only when the connection is and the server has acknowledged the scope. */
export function createRealtimeScopeStateObserver(
  report: (state: RealtimeConnectionState) => void,
): RealtimeScopeStateObserver {
  let current: RealtimeConnectionState = { kind: "idle", transport: "none", attempt: 0 };
  let acknowledged = false;
  let rejection: RealtimeConnectionState | undefined;

  function update(): void {
    const isLive = current.kind === "online" || current.kind === "fallback";
    report(rejection ?? (isLive && !acknowledged ? { ...current, kind: "authenticating" } : current));
  }

  return {
    connection(state) {
      current = state;
      // The newer state is stored even while rejected, so a later acknowledgement reports that
      // one.
      if (!rejection) update();
    },
    acknowledge() {
      acknowledged = true;
      rejection = undefined;
      update();
    },
    reject(state) {
      rejection = state;
      update();
    },
  };
}
