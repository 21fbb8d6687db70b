/** Keeps the task list and what its agents ask for current. */
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { untilIdle } from "../../data/whenIdle.ts";
import { RECENT_SESSIONS } from "../../transcript/types.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import { refreshPermissions } from "./agentRequests.ts";
import { addClosedScreen, endClosedScreen } from "./closedScreens.ts";
import { isGoing } from "./drafts.ts";
import { sendNextStagedMessages, takeBackQueuedMessages, takeBackUnsent } from "./sending.ts";
import { reuseUnchanged, selectedSession, type Screen } from "./screen.ts";
import { isActive, isHeldElsewhere, sessionTitle } from "./sessions.ts";
import { select } from "./tasks.ts";
import { handleUiCommands } from "./uiCommands.ts";

/** Every streamed chunk announces a change of its session; the list follows at this pace. */
const LIST_INTERVAL_MS = 300;

function announceTakeover(screen: Screen, session: LocalWorkbenchSession): void {
  // A staged message must not take the conversation back by itself.
  if (screen.draft(session.id).autoSteering) screen.changeDraft(session.id, { autoSteering: false });
  // Between two messages it is the cloud that answers the assistant's phone.
  if (screen.props.assistantConversation && !isActive(session)) return;
  const key = isActive(session) ? "cloudSandbox.takenOverWhileRunning" : "cloudSandbox.takenOver";
  productToast.info(screen.t(key, { title: sessionTitle(session) }));
}

/** Ids of sessions, or `RECENT_SESSIONS`. */
type Changed = ReadonlySet<string>;

/** The clocks of devices differ, and their changes arrive late. */
const RECENT_MS = 60 * 60_000;
/** As many as the host gives at once. */
const PAGE_SIZE = 100;

interface SessionRead {
  readonly found: readonly LocalWorkbenchSession[];
  /** Which of the listed sessions are gone unless they were found. */
  readonly isReadAgain: (session: LocalWorkbenchSession) => boolean;
  /** Whether that was all there is. */
  readonly isWhole: boolean;
}

/** The whole list may be long: its newest page shows at once, and of later changes only these are read. */
async function readSessions({ actions, state }: Screen, changed: Changed | undefined): Promise<SessionRead> {
  const { sessions } = state;
  if (!actions.listPage && (!changed || !sessions))
    return { found: await actions.list(), isReadAgain: () => true, isWhole: true };
  const first = changed && sessions ? undefined : actions.listPage?.(1, PAGE_SIZE);
  const since =
    sessions && changed?.has(RECENT_SESSIONS)
      ? Math.max(0, (sessions[0]?.updatedAt ?? 0) - RECENT_MS)
      : undefined;
  const reads = [...(changed ?? [])].map(async (id) => {
    if (id !== RECENT_SESSIONS) return actions.list(id);
    return since === undefined ? [] : actions.list(undefined, since);
  });
  const newest = await first;
  return {
    found: [newest?.items ?? [], ...(await Promise.all(reads))].flat(),
    isWhole: newest !== undefined && newest.total <= newest.items.length,
    isReadAgain: (session) =>
      changed?.has(session.id) === true ||
      (since !== undefined && (session.updatedAt >= since || isHeldElsewhere(session))),
  };
}

type SessionChanges = Omit<SessionRead, "isWhole">;

/** Tells it in one pass: the list may hold thousands, and the cloud is asked every few seconds. */
function bringsNothingNew(
  { state: { sessions = [] }, actions: { isListed = () => true } }: Screen,
  { found, isReadAgain }: SessionChanges,
): boolean {
  const read = new Map(found.filter(({ id }) => isListed(id)).map((session) => [session.id, session]));
  let before = Infinity;
  for (const session of sessions) {
    const { id, updatedAt } = session;
    if (updatedAt > before || !isListed(id)) return false;
    before = updatedAt;
    const again = read.get(id);
    if (again ? reuseUnchanged(session, again) !== session : isReadAgain(session)) return false;
    read.delete(id);
  }
  return read.size === 0;
}

/** Lays what was read over the list, except where something newer has come meanwhile. */
function mergeSessions(
  screen: Screen,
  startedAt: number,
  changes: SessionChanges,
): readonly LocalWorkbenchSession[] {
  const { changedAt, actions } = screen;
  const { sessions = [] } = screen.state;
  const { isListed = () => true } = actions;
  const { found, isReadAgain } = changes;
  if (bringsNothingNew(screen, changes)) return sessions;
  const known = new Map(sessions.map((session) => [session.id, session]));
  const isOvertaken = (id: string) => (changedAt.get(id) ?? 0) > startedAt;
  const merged = new Map(
    sessions
      .filter((session) => isListed(session.id) && (isOvertaken(session.id) || !isReadAgain(session)))
      .map((session) => [session.id, session]),
  );
  for (const session of found) {
    const before = known.get(session.id);
    const isStale = isOvertaken(session.id) && !(before && before.updatedAt < session.updatedAt);
    if (isStale || !isListed(session.id)) continue;
    merged.set(session.id, reuseUnchanged(before, session));
  }
  return [...merged.values()].sort((one, other) => other.updatedAt - one.updatedAt);
}

function showSessions(screen: Screen, sessions: readonly LocalWorkbenchSession[]): void {
  const { sessions: shown, listError, selectedId } = screen.state;
  const isUnchanged = sessions === shown;
  if (!isUnchanged || listError !== undefined) screen.store.set({ sessions, listError: undefined });
  if (selectedId !== undefined && !selectedSession(screen.state))
    select(screen, undefined, screen.defaultSettings());
  if (!isUnchanged) followChanges(screen, shown, sessions);
  sendNextStagedMessages(screen);
  void takeBackUnsent(screen).then(() => sendNextStagedMessages(screen));
}

function followChanges(
  screen: Screen,
  shown: readonly LocalWorkbenchSession[] | undefined,
  sessions: readonly LocalWorkbenchSession[],
): void {
  const known = new Map(shown?.map((session) => [session.id, session]));
  for (const session of sessions) {
    const before = known.get(session.id);
    if (before === session) continue;
    if (before && !isHeldElsewhere(before) && isHeldElsewhere(session) && screen.knowsOtherDevices)
      announceTakeover(screen, before);
    if (session.queuedMessages?.length && !isActive(session) && !isHeldElsewhere(session))
      takeBackQueuedMessages(screen, session.id).catch(() => undefined);
    if (isActive(session) && !before) refreshPermissions(screen, session.id).catch(() => undefined);
  }
}

/** Reads the `changed` sessions, or the list from its beginning. Returns whether they could be read. */
export async function refreshSessions(screen: Screen, changed?: Changed): Promise<boolean> {
  const startedAt = screen.tick();
  try {
    const read = await readSessions(screen, changed);
    const sessions = mergeSessions(screen, startedAt, read);
    for (const id of changed ?? [])
      screen.changedAt.set(id, Math.max(startedAt, screen.changedAt.get(id) ?? 0));
    screen.hasWholeList ||= read.isWhole;
    showSessions(screen, sessions);
    if (changed?.has(RECENT_SESSIONS) || !screen.actions.listPage) screen.knowsOtherDevices = true;
    return true;
  } catch (listError) {
    screen.store.set({ listError });
    return false;
  }
}

/** Adds what the first page has left out, all at once: groups would jump about with each further page. */
async function readOlderSessions(screen: Screen, signal: AbortSignal): Promise<void> {
  const { listPage } = screen.actions;
  if (signal.aborted) return;
  const startedAt = screen.tick();
  const found: LocalWorkbenchSession[] = [];
  let total = 0;
  for (let page = 1; listPage; page += 1) {
    // The tasks that are there already, and whatever is opened meanwhile, are to be seen first.
    await untilIdle();
    const read = await listPage(page, PAGE_SIZE);
    if (signal.aborted) return;
    for (const session of read.items) found.push(session);
    // What was deleted meanwhile has moved others into pages that were read before.
    if (read.total < total) page = Math.max(0, page - 1 - Math.ceil((total - read.total) / PAGE_SIZE));
    total = read.total;
    if (page * PAGE_SIZE >= total) break;
  }
  screen.hasWholeList = true;
  showSessions(screen, mergeSessions(screen, startedAt, { found, isReadAgain: () => false }));
}

/** Follows the host's changes until the returned function is called. A closed screen answers nobody. */
function followSessions(screen: Screen, isClosed = false): () => void {
  const stopped = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isReading = false;
  let isReadingOlder = false;
  let changed = new Set<string>();

  async function readOlder() {
    if (isReadingOlder || screen.hasWholeList || !screen.state.sessions) return;
    isReadingOlder = true;
    // The next change tries again.
    await readOlderSessions(screen, stopped.signal).catch(() => undefined);
    isReadingOlder = false;
  }
  async function read(reading?: Changed) {
    isReading = true;
    await refreshSessions(screen, reading);
    if (stopped.signal.aborted) return;
    void readOlder();
    timer = setTimeout(() => {
      isReading = false;
      if (changed.size > 0) readChanged();
    }, LIST_INTERVAL_MS);
  }
  function readChanged() {
    const reading = changed;
    changed = new Set();
    void read(reading);
  }
  function request(sessionId: string) {
    changed.add(sessionId);
    if (!isReading) readChanged();
  }

  const unsubscribe = screen.actions.subscribe?.(({ sessionId, areas }) => {
    if (areas.includes("session")) request(sessionId);
    if (isClosed) return;
    if (areas.includes("permissions")) refreshPermissions(screen, sessionId).catch(() => undefined);
    // A command that expires meanwhile needs no response.
    if (areas.includes("ui")) handleUiCommands(screen, sessionId).catch(() => undefined);
  });
  void read();
  // Only these reads find the conversations that other devices hold.
  if (screen.actions.listPage) request(RECENT_SESSIONS);
  return () => {
    stopped.abort();
    clearTimeout(timer);
    unsubscribe?.();
  };
}

/**
 * Keeps a screen current while it is open. What waits for its turn there goes out also once it is closed, unless another
 * screen of the same conversations opens and sends it.
 */
export function keepCurrent(screen: Screen): () => void {
  const { memory, store, props } = screen;
  const scope = props.projectMemoryScope;
  endClosedScreen(scope);
  const stop = followSessions(screen);
  return () => {
    stop();
    const waits = () => Object.values(memory.drafts.get()).some(isGoing);
    if (!waits()) return;
    function check() {
      // Without a list, nobody may be signed in any more.
      if (!waits() || store.get().listError !== undefined) endClosedScreen(scope);
    }
    const stops = [followSessions(screen, true), memory.drafts.subscribe(check), store.subscribe(check)];
    addClosedScreen(scope, () => stops.forEach((stopFollowing) => stopFollowing()));
  };
}
