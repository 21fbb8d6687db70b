/** Keeps the task list and the open permission requests current. */
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { ANY_SESSION, RECENT_SESSIONS } from "../../transcript/types.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import { sendNextStagedMessages, takeBackQueuedMessages } from "./sending.ts";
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
  // Between two messages it is the cloud that answers the assistant's phone.
  if (screen.props.assistantConversation && !isActive(session)) return;
  const key = isActive(session) ? "cloudSandbox.takenOverWhileRunning" : "cloudSandbox.takenOver";
  productToast.info(screen.t(key, { title: sessionTitle(session) }));
}

type Changed = ReadonlySet<string>;

/** The clocks of devices differ, and their changes arrive late. */
const RECENT_MS = 60 * 60_000;

/** The whole list is long, so during a turn only the sessions that have changed are read. */
async function readSessions(
  { actions, state: { sessions } }: Screen,
  changed: Changed | undefined,
): Promise<readonly LocalWorkbenchSession[]> {
  if (!changed || changed.has(ANY_SESSION) || !sessions) return actions.list();
  const since = changed.has(RECENT_SESSIONS)
    ? Math.max(0, (sessions[0]?.updatedAt ?? 0) - RECENT_MS)
    : undefined;
  const isReadAgain = (session: LocalWorkbenchSession) =>
    changed.has(session.id) ||
    (since !== undefined && (session.updatedAt >= since || isHeldElsewhere(session)));
  const read = await Promise.all(
    [...changed].map((id) => (id === RECENT_SESSIONS ? actions.list(undefined, since) : actions.list(id))),
  );
  const current = new Map(
    [...sessions.filter((session) => !isReadAgain(session)), ...read.flat()].map((session) => [
      session.id,
      session,
    ]),
  );
  return [...current.values()].sort((one, other) => other.updatedAt - one.updatedAt);
}

/** Reads the `changed` sessions, or all of them. */
export async function refreshSessions(screen: Screen, changed?: Changed): Promise<void> {
  const version = (screen.listVersion += 1);
  try {
    const listed = await readSessions(screen, changed);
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
      if (session.queuedMessages?.length && !isActive(session) && !isHeldElsewhere(session))
        takeBackQueuedMessages(screen, session.id).catch(() => undefined);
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
  let isReading = false;
  let isStopped = false;
  let changed = new Set<string>();
  async function read() {
    isReading = true;
    const version = screen.listVersion + 1;
    const reading = changed;
    changed = new Set();
    await refreshSessions(screen, reading);
    // A write overtook the read, whose result was dropped.
    if (version !== screen.listVersion) changed = new Set([...reading, ...changed]);
    if (!isStopped)
      timer = setTimeout(() => {
        isReading = false;
        if (changed.size > 0) void read();
      }, LIST_INTERVAL_MS);
  }
  function request(sessionId: string) {
    changed.add(sessionId);
    if (!isReading) void read();
  }

  const unsubscribe = screen.actions.subscribe?.(({ sessionId, areas }) => {
    if (areas.includes("session")) request(sessionId);
    if (areas.includes("permissions")) refreshPermissions(screen, sessionId).catch(() => undefined);
    // A command that expires meanwhile needs no response.
    if (areas.includes("ui")) handleUiCommands(screen, sessionId).catch(() => undefined);
  });
  request(ANY_SESSION);
  return () => {
    isStopped = true;
    clearTimeout(timer);
    unsubscribe?.();
  };
}
