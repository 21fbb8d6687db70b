/** Keeps the task list and the open permission requests current. */
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { LocalWorkbenchSession } from "../types.ts";
import { sendNextStagedMessages } from "./sending.ts";
import { reuseUnchanged, selectedSession, type Screen } from "./screen.ts";
import { isActive, isHeldElsewhere, sessionTitle } from "./sessions.ts";
import { select } from "./tasks.ts";
import { handleUiCommands } from "./uiCommands.ts";

/** Every streamed chunk announces a change of its session; the list follows at this pace. */
const LIST_INTERVAL_MS = 300;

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

function announceTakeover(screen: Screen, session: LocalWorkbenchSession): void {
  // A staged message must not take the conversation back by itself.
  if (screen.draft(session.id).autoSteering) screen.changeDraft(session.id, { autoSteering: false });
  const key = isActive(session) ? "cloudSandbox.takenOverWhileRunning" : "cloudSandbox.takenOver";
  productToast.info(screen.t(key, { title: sessionTitle(session) }));
}

export async function refreshSessions(screen: Screen): Promise<void> {
  const version = (screen.listVersion += 1);
  try {
    const listed = await screen.actions.list();
    if (version !== screen.listVersion) return;
    const known = new Map(screen.state.sessions?.map((session) => [session.id, session]));
    const sessions = listed.map((session) => reuseUnchanged(known.get(session.id), session));
    const shown = screen.state.sessions;
    // The cloud poll comes here every few seconds, mostly with nothing new to render.
    const isUnchanged =
      shown?.length === sessions.length && sessions.every((session, index) => session === shown[index]);
    screen.store.set({ sessions: isUnchanged ? shown : sessions, listError: undefined });
    if (screen.state.selectedId !== undefined && !selectedSession(screen.state))
      select(screen, undefined, screen.defaultSettings());
    for (const session of sessions) {
      const before = known.get(session.id);
      if (before && !isHeldElsewhere(before) && isHeldElsewhere(session)) announceTakeover(screen, before);
      if (isActive(session) && !known.has(session.id))
        refreshPermissions(screen, session.id).catch(() => undefined);
    }
    sendNextStagedMessages(screen);
  } catch (listError) {
    if (version === screen.listVersion) screen.store.set({ listError });
  }
}

/** Follows the host's changes until the returned function is called. */
export function followSessions(screen: Screen): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let phase: "idle" | "reading" | "stale" | "stopped" = "idle";
  async function read() {
    phase = "reading";
    const version = screen.listVersion + 1;
    await refreshSessions(screen);
    // A write overtook the read, whose result was dropped.
    if (version !== screen.listVersion) request();
    timer = setTimeout(() => {
      if (phase === "stale") void read();
      else if (phase === "reading") phase = "idle";
    }, LIST_INTERVAL_MS);
  }
  function request() {
    if (phase === "idle") void read();
    else if (phase === "reading") phase = "stale";
  }

  const unsubscribe = screen.actions.subscribe?.(({ sessionId, areas }) => {
    if (areas.includes("session")) request();
    if (areas.includes("permissions")) refreshPermissions(screen, sessionId).catch(() => undefined);
    // A command that expires meanwhile needs no response.
    if (areas.includes("ui")) handleUiCommands(screen, sessionId).catch(() => undefined);
  });
  request();
  return () => {
    phase = "stopped";
    clearTimeout(timer);
    unsubscribe?.();
  };
}
