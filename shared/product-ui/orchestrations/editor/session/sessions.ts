/*
 * Shares one editing session among the pages that show an orchestration to the same actor and
 * workspace, and keeps it going after the last page closes until its edits are sent or blocked. A
 * settled session is paused and held only weakly, so a later opening takes it up again or builds a
 * new one from storage. Stored drafts without a page go the same way: they are opened and closed
 * at once, which leaves the sending to the closing step.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import type { OrchestrationsApi } from "../../context.ts";
import { classifyFailure } from "./failures.ts";
import { openSessions, restingSessions, type OpenSession } from "./openSessions.ts";
import { GraphSession, type GraphSessionPorts, type LatestDefinition } from "./session.ts";
import { openEditsStorage, type EditsStorage, type SessionOwner } from "./storedEdits.ts";

const RETRY_MS = 15_000;

function sessionPorts(api: OrchestrationsApi, orchestrationId: string, locale: Locale): GraphSessionPorts {
  return {
    send: ({ expectedVersion, commandId, commands, atomicHistory, ...proposal }) =>
      api.applyBatch(
        orchestrationId,
        expectedVersion,
        commandId,
        [...commands],
        locale,
        atomicHistory,
        proposal.assistantProposalId,
        proposal.assistantProposalRevision,
      ),
    async loadLatest() {
      const { definition, summary } = await api.loadProductDetail(orchestrationId, locale, undefined, true);
      return { definition, changedBy: summary.updatedBy };
    },
  };
}

/** Until everything has been sent, or can't be. */
async function closeWhenSettled(key: string, opened: OpenSession): Promise<void> {
  const session = await opened.session;
  const { store, queue } = session;
  // This check also acts: it takes a settled session out of the open ones. A reopened or replaced
  // session ends the watch untouched. Blocked counts as settled, but idle with pending changes
  // doesn't.
  const isOver = () => {
    if (opened.users > 0 || openSessions.get(key) !== opened) return true;
    const { status } = store.get();
    if (status !== "blocked" && (status !== "idle" || queue.hasPendingChanges)) return false;
    queue.pause();
    openSessions.delete(key);
    for (const [old, resting] of restingSessions) if (!resting.deref()) restingSessions.delete(old);
    restingSessions.set(key, new WeakRef(session));
    return true;
  };
  await queue.flush();
  // Checked before subscribing, because the store may not change again after the flush.
  if (isOver()) return;
  const stop = store.subscribe(() => {
    if (isOver()) stop();
  });
}

interface SessionSource {
  readonly api: OrchestrationsApi;
  readonly locale: Locale;
  /** What has been loaded already. */
  readonly latest?: LatestDefinition;
  readonly storage?: EditsStorage;
}

/** All pages that show an orchestration share its session. Close it once for each opening. */
export function openGraphSession(owner: SessionOwner, { api, locale, latest, storage }: SessionSource) {
  // JSON keeps the ids apart: plain joining would give "ab" and "c" the same key as "a" and "bc".
  const key = JSON.stringify([owner.actorId, owner.workspaceId, owner.orchestrationId]);
  const create = async () => {
    const ports = sessionPorts(api, owner.orchestrationId, locale);
    const { definition } = latest ?? (await ports.loadLatest());
    return new GraphSession(definition, {
      ...ports,
      storage: storage ?? (await openEditsStorage(api, owner)),
    });
  };
  const resting = restingSessions.get(key)?.deref();
  const known = openSessions.get(key) ?? (resting && { session: Promise.resolve(resting), users: 0 });
  const opened = known ?? { session: create(), users: 0 };
  // Registered before the definition has loaded, so that a second opening meanwhile shares the
  // same promise.
  openSessions.set(key, opened);
  opened.users += 1;
  void opened.session.then(
    (session) => {
      // A new session was already built from this definition. A known one takes it as its own
      // change, so no colleague's change is announced.
      if (known && latest) session.receive(latest, true);
      session.queue.resume();
    },
    () => {
      // Later openings must load anew instead of sharing the failure; the comparison spares an
      // entry that has taken this one's place.
      if (openSessions.get(key) === opened) openSessions.delete(key);
    },
  );
  return {
    session: opened.session,
    close: () => {
      opened.users -= 1;
      void closeWhenSettled(key, opened).catch(() => undefined);
    },
  };
}

/** Sends what an earlier page, or an earlier start, couldn't. Call the result to stop. */
export function sendUnsentEdits(
  account: Omit<SessionOwner, "orchestrationId">,
  source: Pick<SessionSource, "api" | "locale">,
): () => void {
  let isOver = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const { api } = source;

  /** Whether it has to be tried again. */
  async function send(orchestrationId: string): Promise<boolean> {
    const owner = { ...account, orchestrationId };
    const storage = await openEditsStorage(api, owner);
    if (isOver || !storage.stored?.draft) return false;
    const { session, close } = openGraphSession(owner, { ...source, storage });
    try {
      await session;
      // With no users left, the session is flushed and stays open until settled, so only a failed
      // opening needs another round.
      close();
      return false;
    } catch (failure) {
      return classifyFailure(failure) === "unreachable";
    }
  }

  async function sendAll(): Promise<void> {
    const ids = await api.listUnsentEdits().catch(() => []);
    const results = await Promise.all(ids.map(send));
    if (results.includes(true) && !isOver) timer = setTimeout(() => void sendAll(), RETRY_MS);
  }

  void sendAll();
  return () => {
    // Clearing the timer doesn't reach a round that is under way; the flag keeps that from setting
    // a new one.
    isOver = true;
    clearTimeout(timer);
  };
}
