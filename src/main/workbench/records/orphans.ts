import {
  isWorkbenchFollowupMessage,
  WORKBENCH_FOLLOWUP_PREFIX,
  WORKBENCH_FOLLOWUP_REPLY_PREFIX,
  WORKBENCH_FOLLOWUP_START_PREFIX,
} from "@corvane/client-sdk/workbench/messageIds.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { AgentMessageEntry, StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import {
  TRANSIENT_WORKBENCH_SESSION_STATES,
  type StoredWorkbenchSession,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { requesterLocale, resolveRequesterContext } from "../engine/resolvers.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import { appendSession, CANCELLED_MESSAGE, INTERRUPTED } from "./history.ts";
import type { LiveSession, SessionHead } from "./liveSession.ts";

const isUnattended = (engine: WorkbenchEngine, { id, remoteRecord }: SessionHead) =>
  !remoteRecord && !engine.active.has(id) && !engine.opening.has(id);

const isOrphaned = (engine: WorkbenchEngine, head: SessionHead) =>
  TRANSIENT_WORKBENCH_SESSION_STATES.has(head.state) && isUnattended(engine, head);

/** The reply ids of the follow-ups that were neither answered, started as a turn, nor stopped. */
function missingReplyIds(history: readonly StructuredHistoryEntry[]): string[] {
  const open = new Map<string, string>();
  for (const entry of history) {
    if (entry.kind === "user-stopped") open.clear();
    else if (entry.kind === "user-message" && isWorkbenchFollowupMessage(entry)) {
      const key = entry.messageId?.slice(WORKBENCH_FOLLOWUP_PREFIX.length) ?? "";
      open.set(WORKBENCH_FOLLOWUP_REPLY_PREFIX + key, WORKBENCH_FOLLOWUP_START_PREFIX + entry.sequence);
    } else if (entry.kind === "agent-message") {
      for (const [replyId, startId] of open) {
        if (entry.messageId === replyId || entry.messageId === startId) open.delete(replyId);
      }
    }
  }
  return [...open.keys()];
}

function hasAbandonedFollowups(engine: WorkbenchEngine, session: StoredWorkbenchSession): boolean {
  const isPending = engine.followupAborts.has(session.id) || engine.queuedSubmissionTasks.has(session.id);
  return !isPending && isUnattended(engine, session) && missingReplyIds(session.history).length > 0;
}

/** A follow-up is never replayed after a restart; the user is told that it was not answered. */
async function failAbandonedFollowups(engine: WorkbenchEngine, head: SessionHead): Promise<LiveSession> {
  const context = await resolveRequesterContext(engine, head.workspaceId, "room").catch(() => undefined);
  const text = createTranslator(requesterLocale(context))("todayHome.followup.failed");
  return engine.records.mutate(head, (session) => {
    if (!hasAbandonedFollowups(engine, session.snapshot())) return undefined;
    const at = engine.now();
    const entries = missingReplyIds(session.history).map((messageId, index): AgentMessageEntry => ({
      sequence: session.nextSequence + index,
      at,
      kind: "agent-message",
      messageId,
      messagePhase: "final_answer",
      text,
    }));
    return { fields: { updatedAt: at }, entries };
  });
}

const endOrphan = (engine: WorkbenchEngine, head: SessionHead, isStopped: boolean) =>
  engine.records.mutate(head, (session) => {
    if (!isOrphaned(engine, session.head)) return undefined;
    const end =
      isStopped || session.head.state === "stopping"
        ? ({ state: "cancelled", message: CANCELLED_MESSAGE } as const)
        : ({ ...INTERRUPTED, kind: "error" } as const);
    return appendSession(session, end, engine.now());
  });

/** Repairs a record whose runtime session is gone, so that it does not show a running task forever. */
export async function reconcileOrphanedSession(
  engine: WorkbenchEngine,
  record: StoredWorkbenchSession,
  isStopped = false,
): Promise<StoredWorkbenchSession> {
  let session = record;
  if (engine.records.isGone(record.id)) return record;
  if (hasAbandonedFollowups(engine, session))
    session = (await failAbandonedFollowups(engine, session)).snapshot();
  return isOrphaned(engine, session) ? (await endOrphan(engine, session, isStopped)).snapshot() : session;
}

/**
 * Ends a session that has just lost its runtime session or its opening, since pages read only after a
 * change. Never rejects.
 */
export async function settleOrphan(engine: WorkbenchEngine, sessionId: string): Promise<void> {
  await engine.records.settled(sessionId);
  const head = engine.records.cached(sessionId)?.head;
  if (head && isOrphaned(engine, head))
    await endOrphan(engine, head, !engine.quitting).catch(() => undefined);
}
