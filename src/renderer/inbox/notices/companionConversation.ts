/*
 * Follows the workbench changes of one member and announces completions, state news and permission
 * requests, but only for the conversation that readShown reports. Changes are processed one after
 * another, because each state is compared with the one before it. The chat window and the main
 * window both use this watcher. A web lock held by the chat window decides between them: while it
 * is held, the main window reports no conversation and so stays silent.
 */
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { literalLine } from "@corvane/client-sdk/text/literalText.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { WorkbenchChangeNotification } from "../../../shared/workbench/notifications.ts";
import { ignore, isNoticeEnabled, showNotice, type NoticeContext } from "./context.ts";
import {
  openQuestion,
  shouldNotifyWorkbenchCompletion,
  workbenchCompletionKey,
  workbenchStateNews,
} from "./workbench.ts";

interface ShownConversation {
  readonly sessionId?: string | undefined;
  readonly history: readonly StructuredHistoryEntry[];
}

/**
 * Announces in the companion's name how its work ends in the conversation that a page shows, and what it waits for there.
 * The companion has one on the home page and others in its chat window.
 */
export function watchCompanionConversation(
  context: NoticeContext,
  readShown: () => Promise<ShownConversation>,
): void {
  const { bridge, workspaceId, actorId, signal, current } = context;
  const { digitalCompanion, workbench } = bridge;
  // The last known state of each session, including those that aren't shown, so that a
  // conversation opened later is compared with its real predecessor.
  const states = new Map<string, WorkbenchSessionState>();
  const announced = new Set<string>();
  const inTurn = createSerialQueue();

  // The notice id is random, so nothing further on can recognise a repeat. The callers prevent
  // them, through the remembered states and request ids.
  async function notify(sessionId: string, text: string, more?: string): Promise<void> {
    if (signal.aborted || !(await isNoticeEnabled(context, "EXECUTION"))) return;
    await showNotice(context, {
      notificationId: crypto.randomUUID(),
      kind: "EXECUTION",
      categoryLabel: current().t("settings.notifications.executionCategory"),
      title: (await digitalCompanion.load(workspaceId)).name,
      body: more ? `${text}\n${more}` : text,
      target: { type: "TODAY_COMPANION", id: sessionId },
    });
  }

  async function process({ sessionId, areas, sessionState }: WorkbenchChangeNotification): Promise<void> {
    const previous = states.get(sessionId);
    // Stored before any return or await below. Otherwise a change that announces nothing would
    // leave an outdated state for the next comparison.
    if (sessionState) states.set(sessionId, sessionState);
    const news = sessionState && workbenchStateNews(previous, sessionState);
    const isDone = sessionState !== undefined && shouldNotifyWorkbenchCompletion(previous, sessionState);
    const asksForPermission = areas.includes("permissions");
    if (!news && !isDone && !asksForPermission) return;
    // Asked anew for each relevant change, as the member may have moved to another conversation.
    // Without a session id nothing matches, and the change is dropped.
    const shown = await readShown();
    if (shown.sessionId !== sessionId) return;
    const { t } = current();
    if (isDone) await notify(sessionId, t(workbenchCompletionKey(sessionState)));
    if (news) {
      const question = news === "CLARIFICATION" ? await openQuestion(shown.history) : undefined;
      await notify(sessionId, t(`workbenchNotification.${news}`), question);
    }
    for (const { requestId, toolCall, card } of asksForPermission
      ? await workbench.permissions(sessionId)
      : []) {
      // The list is fetched whole on each permission change, so a request still open may come up
      // again. Ids are marked only for the shown conversation; one passed over earlier can still
      // be announced.
      if (announced.has(requestId)) continue;
      announced.add(requestId);
      const step = literalLine(card?.question ?? toolCall.title);
      await notify(sessionId, t("desktop.workbench.permission.title"), step);
    }
  }

  const unsubscribe = workbench.onChanged((change) => {
    if (change.workspaceId !== workspaceId || change.ownerScope?.actorId !== actorId) return;
    // Queued in the order of arrival, which the comparison of states relies on.
    if (change.areas.includes("session") || change.areas.includes("permissions"))
      void inTurn(() => process(change)).catch(ignore);
  });
  signal.addEventListener("abort", unsubscribe);
}

const CHAT_LOCK = "companion-chat";

/** For the chat window, which tells of its conversation itself while it is open: only there is known what its user sees. */
export function watchOpenChat(context: NoticeContext): void {
  const { bridge, workspaceId, signal } = context;
  // Settles on abort. A web lock is held until the promise of its callback settles, so this one
  // lasts as long as the watcher, and the browser releases it if the window goes away.
  const closed = new Promise((resolve) => signal.addEventListener("abort", resolve));
  navigator.locks.request(CHAT_LOCK, () => closed).catch(ignore);
  watchCompanionConversation(context, () => bridge.digitalCompanion.conversation(workspaceId));
}

/** For the main window: who closes the chat while the companion works still waits for it. */
export const watchClosedChat = (context: NoticeContext): void =>
  watchCompanionConversation(context, async () => {
    // Queried for each change rather than once, since the chat may open or close at any time.
    const { held = [] } = await navigator.locks.query();
    const isOpen = held.some(({ name }) => name === CHAT_LOCK);
    return isOpen ? { history: [] } : context.bridge.digitalCompanion.conversation(context.workspaceId);
  });
