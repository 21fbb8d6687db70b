/*
 * Keeps the last known state of both conversations, fed by the lists of sessions that pass through
 * onSessions. From these it derives one state for the navigation and the host to open first. A
 * conversation on the screen is left out of both.
 */
import type { AssistantExecutionHost } from "@corvane/client-sdk/assistantChannels/channels.ts";
import { isActive } from "@corvane/product-ui/workbench/state/sessions.ts";
import type {
  AssistantNavigationState,
  LocalWorkbenchSession,
  WorkbenchActions,
} from "@corvane/product-ui/workbench/types.ts";
import { useCallback, useState } from "react";

/**
 * Undefined means that nothing is going on. Permissions are read only for an active session; if
 * that read fails, it counts as running.
 */
async function stateOf(
  session: LocalWorkbenchSession,
  permissions: WorkbenchActions["permissions"],
): Promise<AssistantNavigationState | undefined> {
  if (session.state === "waiting_input") return "waiting_input";
  if (!isActive(session)) return undefined;
  const requests = await permissions?.(session.id).catch(() => undefined);
  return requests?.length ? "approval" : "running";
}

/**
 * What the assistant does while another part of the workbench is open: a message from the phone may wait for
 * something that only this computer can answer.
 */
export function useAssistantNavigation(
  localId: string | undefined,
  cloudId: string | undefined,
  permissions: WorkbenchActions["permissions"],
) {
  const [states, setStates] = useState<Partial<Record<AssistantExecutionHost, AssistantNavigationState>>>({});
  const [isKnown, setIsKnown] = useState(false);
  /** Whose conversation is on the screen, and tells by itself. */
  const [visibleHost, onVisibleHostChange] = useState<AssistantExecutionHost>();
  const onSessions = useCallback(
    async (sessions: readonly LocalWorkbenchSession[], hasCloud: boolean) => {
      const reads = sessions.map(async (session) => {
        const host = session.id === localId ? "LOCAL" : session.id === cloudId ? "CLOUD" : undefined;
        const state = host && (await stateOf(session, permissions));
        // An unchanged state returns the same object, which spares a render. An undefined one is
        // stored too, and so clears what was there.
        if (host) setStates((current) => (current[host] === state ? current : { ...current, [host]: state }));
      });
      await Promise.all(reads);
      // Set after all reads, as "LOCAL" would otherwise be given as the first host while the
      // cloud's state is still on its way.
      if (hasCloud && cloudId !== undefined) setIsKnown(true);
    },
    [localId, cloudId, permissions],
  );
  const hidden = (["LOCAL", "CLOUD"] as const).filter((host) => host !== visibleHost && states[host]);
  // Waiting goes before running: with "running" for LOCAL and "approval" for CLOUD, the state is
  // "approval" and the first host CLOUD.
  const waitingHost = hidden.find((host) => states[host] !== "running");
  // The last "LOCAL" only completes the index. It may read the visible conversation's state, hence
  // the check of hidden below.
  const state = states[waitingHost ?? hidden[0] ?? "LOCAL"];
  return {
    state: hidden.length > 0 ? state : undefined,
    initialHost: waitingHost ?? (isKnown ? ("LOCAL" as const) : undefined),
    onSessions,
    onVisibleHostChange,
  };
}
