/** What agents ask of the user and of the screen. */
import type { Screen } from "./screen.ts";
import { handleUiCommands } from "./uiCommands.ts";

const permissionReads = new WeakMap<Screen, Map<string, object>>();

export async function refreshPermissions(screen: Screen, sessionId: string): Promise<void> {
  const reads = permissionReads.get(screen) ?? new Map<string, object>();
  const read = {};
  permissionReads.set(screen, reads.set(sessionId, read));
  const requests = await screen.actions.permissions?.(sessionId);
  if (reads.get(sessionId) !== read) return;
  reads.delete(sessionId);
  screen.store.set({ permissions: { ...screen.state.permissions, [sessionId]: requests } });
}

/** For a conversation that has only just begun: where others pass by, what announced them may have counted as theirs. */
export function catchUpWithRequests(screen: Screen, sessionId: string): void {
  refreshPermissions(screen, sessionId).catch(() => undefined);
  handleUiCommands(screen, sessionId).catch(() => undefined);
}
