/*
 * Tells the user when a workbench session ends, waits for an answer or asks for a permission. A
 * baseline of recent sessions is read first, and changes that come in are queued behind it and
 * handled one at a time. A change is compared with the remembered state and request IDs of its
 * session, so that only what is new leads to a notice. Changes that arrive before the baseline is
 * complete need their own rule, because the baseline may already contain them.
 */
import { literalLine } from "@corvane/client-sdk/text/literalText.ts";
import { workbenchClarificationRounds } from "@corvane/client-sdk/workbench/clarifications.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { SESSION_NEWS } from "@corvane/client-sdk/workbench/sessionNews.ts";
import type {
  StoredWorkbenchSession,
  WorkbenchSessionState,
} from "@corvane/client-sdk/workbench/sessions.ts";
import { workbenchSessionDisplayTitle } from "@corvane/client-sdk/workbench/titles.ts";
import {
  automationRunOf,
  isLocalAutomationConversation,
} from "../../../shared/automations/localConversations.ts";
import type { WorkbenchChangeNotification } from "../../../shared/workbench/notifications.ts";
import { ignore, isNoticeEnabled, loadNotificationTexts, showNotice, type NoticeContext } from "./context.ts";

const COMPLETED_STATES: ReadonlySet<WorkbenchSessionState> = new Set(["completed", "completed_degraded"]);
const MAX_TITLE_LENGTH = 120;
const RECENT_SESSIONS = 100;

/**
 * An unknown previous state gives no notice, since the end may be old. `running` to `completed`
 * counts, `completed` to `completed_degraded` doesn't, and undefined to `completed` counts only
 * during the start.
 */
export const shouldNotifyWorkbenchCompletion = (
  previous: WorkbenchSessionState | undefined,
  current: WorkbenchSessionState,
  observedDuringInitialization = false,
): boolean =>
  COMPLETED_STATES.has(current) &&
  (observedDuringInitialization || (previous !== undefined && !COMPLETED_STATES.has(previous)));

/**
 * Comparing with false matters: without a known set the lookup gives undefined, and nothing counts
 * as new. With `a` known and `a` and `b` current, only `b` is returned.
 */
export const newWorkbenchPermissionRequests = <Request extends { readonly requestId: string }>(
  previousIds: ReadonlySet<string> | undefined,
  current: readonly Request[],
  observedDuringInitialization = false,
): Request[] =>
  current.filter(({ requestId }) => observedDuringInitialization || previousIds?.has(requestId) === false);

export function workbenchNotificationSessionTitle(session: StoredWorkbenchSession): string {
  // Splits by code point, so that the cut can't halve a surrogate pair. A title of 121 keeps its
  // first 119 and gets the ellipsis, which makes 120.
  const title = Array.from(workbenchSessionDisplayTitle(session));
  return title.length > MAX_TITLE_LENGTH
    ? `${title.slice(0, MAX_TITLE_LENGTH - 1).join("")}…`
    : title.join("");
}

const hasEnded = (state: WorkbenchSessionState) =>
  COMPLETED_STATES.has(state) || state === "cancelled" || state === "failed";

export const workbenchCompletionKey = (state: WorkbenchSessionState) =>
  `desktop.workbench.state.${state === "completed" ? "completed" : "completedDegraded"}` as const;

/** What its member hears of a state that a conversation has just come to, beside its end. */
export function workbenchStateNews(
  previous: WorkbenchSessionState | undefined,
  current: WorkbenchSessionState,
  observedDuringInitialization = false,
): "CLARIFICATION" | "FAILED" | "STOPPED" | undefined {
  const news = SESSION_NEWS[current];
  const isNew = observedDuringInitialization || (previous !== undefined && previous !== current);
  // Completed ends are left to `shouldNotifyWorkbenchCompletion`; otherwise they would be told
  // twice.
  return isNew && news !== "COMPLETED" && news !== "DEGRADED" ? news : undefined;
}

/** Whether its agent has said at the end that it couldn't do the work. */
function isBlocked(history: readonly StructuredHistoryEntry[]): boolean {
  // A later message of the user outweighs the agent's: once they have written again, the earlier
  // refusal no longer counts.
  const answer = history.findLast(({ kind }) => kind === "agent-message" || kind === "user-message");
  return answer?.kind === "agent-message" && answer.isBlocked === true;
}

/** The question that waits for its member, as text. */
export async function openQuestion(history: readonly StructuredHistoryEntry[]): Promise<string | undefined> {
  const open = workbenchClarificationRounds(history).findLast(({ answerText }) => answerText === undefined);
  return open?.question && (await loadNotificationTexts()).notificationDisplayText(open.question);
}

/** Announces the user's sessions that end, wait for them or ask for a permission. */
export function watchWorkbench(context: NoticeContext): void {
  const { bridge, workspaceId, actorId, elsewhere, signal, current } = context;
  const { workbench } = bridge;
  // The companion's sessions are left out, and `process` and `notify` take a missing entry to mean
  // the companion.
  const sessions = new Map<string, StoredWorkbenchSession>();
  const states = new Map<string, WorkbenchSessionState>();
  const requestIds = new Map<string, ReadonlySet<string>>();
  /** Sessions that were under way at the start. Any other has no requests from before. */
  let underWay: ReadonlySet<string> | undefined;
  const seenDuringStart = { session: new Set<string>(), permissions: new Set<string>() };
  let started = false;

  function learn(listed: readonly StoredWorkbenchSession[]): void {
    for (const session of listed)
      if (session.experience !== "digital-companion") sessions.set(session.id, session);
  }

  async function readRequests(sessionId: string) {
    const requests = await workbench.permissions(sessionId, workspaceId);
    requestIds.set(sessionId, new Set(requests.map(({ requestId }) => requestId)));
    return requests;
  }

  async function readBaseline(): Promise<void> {
    // Whatever is under way has changed lately, and the whole list can be long.
    learn((await workbench.listPage(workspaceId, 1, RECENT_SESSIONS, undefined, "")).items);
    for (const { id, state } of sessions.values()) states.set(id, state);
    underWay = new Set([...sessions.values()].filter(({ state }) => !hasEnded(state)).map(({ id }) => id));
    // One session whose permissions can't be read must not spoil the others. It stays without a
    // known set, so after the start its next requests are learned, not told.
    await Promise.allSettled([...underWay].map(readRequests));
  }

  async function notify(sessionId: string, text: string, more?: string): Promise<void> {
    if (!(await isNoticeEnabled(context, "EXECUTION"))) return;
    const session = sessions.get(sessionId);
    await showNotice(context, {
      notificationId: crypto.randomUUID(),
      kind: "EXECUTION",
      categoryLabel: elsewhere?.name ?? current().t("settings.notifications.executionCategory"),
      title: session
        ? workbenchNotificationSessionTitle(session)
        : current().t("workbenchNotification.companion"),
      body: more ? `${text}\n${more}` : text,
      target: { type: session ? "WORKBENCH_SESSION" : "TODAY_COMPANION", id: sessionId },
    });
  }

  /** Of what nobody has started by hand, its automation tells. Its user may have gone on with it since. */
  async function isToldByAutomation(history: readonly StructuredHistoryEntry[]): Promise<boolean> {
    const message = history.findLast((entry) => entry.kind === "user-message");
    const [runId] = automationRunOf(message?.messageId)?.split(":") ?? [];
    const run = runId && (await bridge.autopilots.loadRun(workspaceId, runId).catch(ignore));
    return Boolean(run && run.triggerKind !== "MANUAL");
  }

  async function process(change: WorkbenchChangeNotification, duringStart: boolean): Promise<void> {
    const { sessionId, areas } = change;
    if (signal.aborted) return;
    if (!sessions.has(sessionId) || areas.includes("session"))
      learn(await workbench.list(workspaceId, sessionId));
    const session = sessions.get(sessionId);
    // The companion's aren't listed. It speaks for itself only where the window is.
    if (!session && !elsewhere) return;
    const { t } = current();
    // True once per session and area, for a change that came in before the baseline was ready. The
    // baseline may hold that very change, so comparing with it would find nothing new.
    const isFirstDuringStart = (seen: Set<string>) =>
      duringStart && !seen.has(sessionId) && !!seen.add(sessionId);

    if (areas.includes("session")) {
      const state = change.sessionState ?? session?.state;
      if (!state) return;
      // The companion is missing from the baseline. Its first state, unless it is an end, is
      // compared with `running`, so a question that comes first can still be told.
      const isFirstOfCompanion = !session && !hasEnded(state);
      const previous = states.get(sessionId) ?? (isFirstOfCompanion ? "running" : undefined);
      // Stored before the reads below, so that a failing history read doesn't make the same state
      // news again next time.
      states.set(sessionId, state);
      const isFirst = isFirstDuringStart(seenDuringStart.session);
      const isAutomations = isLocalAutomationConversation(sessionId);
      const hasEndedNow = shouldNotifyWorkbenchCompletion(previous, state, isFirst);
      const stateNews = workbenchStateNews(previous, state, isFirst);
      // Read only where it is needed. For other sessions it stays empty, and `isBlocked` then
      // gives false.
      const history =
        stateNews === "CLARIFICATION" || (isAutomations && (stateNews || hasEndedNow))
          ? await workbench.history(sessionId, workspaceId)
          : [];
      const news = stateNews ?? (hasEndedNow && isBlocked(history) ? "FAILED" : undefined);
      if (news) {
        const question = news === "CLARIFICATION" ? await openQuestion(history) : undefined;
        if (!isAutomations || !(await isToldByAutomation(history)))
          await notify(sessionId, t(`workbenchNotification.${news}`), question).catch(ignore);
      }
      // A blocked end already counts as `FAILED`, so it isn't told as completed too.
      if (hasEndedNow && !news) await notify(sessionId, t(workbenchCompletionKey(state))).catch(ignore);
    }
    if (areas.includes("permissions")) {
      // Taken before `readRequests` replaces the set. A session that wasn't under way at the start
      // begins with an empty set, so all its requests are new. If it was under way but couldn't be
      // read, or the baseline failed, the set is unknown.
      const known =
        requestIds.get(sessionId) ?? (underWay?.has(sessionId) === false ? new Set<string>() : undefined);
      const requests = await readRequests(sessionId);
      const first = isFirstDuringStart(seenDuringStart.permissions);
      for (const { toolCall, card } of newWorkbenchPermissionRequests(known, requests, first)) {
        // A step stands as it would be taken: "rm *old*" is no Markdown.
        const step = literalLine(card?.question ?? toolCall.title);
        await notify(sessionId, t("desktop.workbench.permission.title"), step).catch(ignore);
      }
    }
  }

  const unsubscribe = workbench.onChanged((change) => {
    if (change.workspaceId !== workspaceId || change.ownerScope?.actorId !== actorId) return;
    if (!change.areas.includes("session") && !change.areas.includes("permissions")) return;
    // Taken when the change arrives, because `started` is already true by the time the queue gets
    // to `process`.
    const duringStart = !started;
    // Chained so that two changes of one session can't both compare with the same old state. The
    // `catch` keeps one failure from stopping all that follow.
    queue = queue.then(() => process(change, duringStart)).catch(ignore);
  });
  signal.addEventListener("abort", unsubscribe);
  // The baseline heads the queue. `started` becomes true even if it fails, or later changes would
  // still pass as ones from the start.
  let queue: Promise<unknown> = readBaseline()
    .catch(ignore)
    .then(() => (started = true));
}
