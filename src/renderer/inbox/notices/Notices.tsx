/*
 * Runs the notices of the window: it feeds the badges, shows due reminders as toasts and marks as
 * read what the user has in view. For the shown workspace, startNotices delivers counts, items and
 * reminders into this component's state; the others get separate watchers. Watchers live until
 * their abort signal fires, and read language and route through callbacks, so that neither
 * restarts them.
 */
import { notificationSessionId } from "@corvane/client-sdk/inbox/notificationRoutes.ts";
import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { workbenchSessionIdFromRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useStableCallback } from "@corvane/product-ui/data/useStableCallback.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { StandingToast } from "@corvane/product-ui/components/feedback/StandingToast.tsx";
import { DueReminder } from "@corvane/product-ui/todayHome/reminders/DueReminder.tsx";
import {
  isNotificationTargetVisible,
  notificationTargetChanged,
  subscribeAttentionRegained,
} from "@corvane/product-ui/inbox/attention.ts";
import { memo, use, useEffect, useEffectEvent, useState } from "react";
import { useAccount, useBridge, useWorkspace } from "../../data/pageContext.ts";
import { onWorkspaceEvents } from "../../realtime/invalidation.ts";
import { useShell, useShellState } from "../../shell/context.ts";
import { SetUnreadCompletions } from "../TaskCompletionProvider.tsx";
import { announceUnreadCount } from "../windowEvents.ts";
import { ignore, type NoticeContext } from "./context.ts";
import { watchChatsElsewhere, watchInboxElsewhere } from "./elsewhere.ts";
import { watchRemindersElsewhere } from "./reminders.ts";
import { startNotices } from "./startNotices.ts";
import { watchWorkbench } from "./workbench.ts";
import { workItemIdOfRoute } from "./taskCompletions.ts";
import { isReminder } from "./unread.ts";

/** Long enough for a page to render, and for a tab that is only passed through not to count. */
const SEEN_AFTER_MS = 600;

/** Calls `onSeen` once the user has had `news` and the active route before their eyes. */
function useSeen(news: readonly unknown[] | undefined, onSeen: () => void): void {
  const { activeRoute } = useShellState();
  // An effect event sees the latest onSeen without being a dependency, so a new callback does not
  // restart the wait.
  const check = useEffectEvent(
    () => document.visibilityState === "visible" && document.hasFocus() && onSeen(),
  );
  useEffect(() => {
    if (!news?.length) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Each change starts the wait again. If one tab opens at 0 ms and another at 400 ms, the first
    // timer is dropped and the check runs at 1000 ms.
    function checkLater() {
      clearTimeout(timer);
      timer = setTimeout(() => check(), SEEN_AFTER_MS);
    }
    checkLater();
    // A changed target waits like a new page, while regained attention is checked at once, as the
    // page has been rendered already.
    const stops = [
      notificationTargetChanged.subscribe(checkLater),
      subscribeAttentionRegained(window, document, () => check()),
    ];
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [news, activeRoute]);
}

function useUnreadCompletions(): void {
  const { workItems } = useBridge();
  const { id } = useWorkspace();
  const shownId = workItemIdOfRoute(useShellState().activeRoute);
  const publish = use(SetUnreadCompletions);
  const { data, refetch } = useQuery({
    key: ["taskCompletions"],
    // In lower case for the comparison with shownId, which must be in lower case too.
    load: async () =>
      (await workItems.listTaskCompletionAttention(id)).map(({ workItemId }) => workItemId.toLowerCase()),
    invalidateOn: [onWorkspaceEvents(id, ["task_completion_notification"])],
  });
  // While nothing has loaded, data is undefined and this publishes an empty set.
  useEffect(() => publish(new Set(data)), [data, publish]);
  useSeen(data, () => {
    // Only the completion of the open work item is marked. The refetch then takes it out of the
    // unread ids, which are published again.
    if (shownId && data?.includes(shownId))
      workItems.markTaskCompletionAttentionViewed(id, shownId).then(refetch, ignore);
  });
}

interface ReminderToastProps {
  readonly reminder: InboxNotification;
  readonly onDismiss: (reminder: InboxNotification) => void;
}

/** Not drawn again with every page that opens. */
const ReminderToast = memo(({ reminder, onDismiss }: ReminderToastProps) => (
  <StandingToast name={`reminder:${reminder.id}`}>
    <DueReminder reminder={reminder} onDismiss={() => onDismiss(reminder)} />
  </StandingToast>
));

/**
 * Keeps the workspace with the reminder, because dismissing it must mark it as read there and not
 * in the workspace that is shown.
 */
interface ReminderElsewhere {
  readonly workspaceId: string;
  readonly reminder: InboxNotification;
}

/** What was begun in other workspaces goes on there, and may need its user. Reminders come at their time. */
function useOtherWorkspaces(
  onReminders: (workspaceId: string, reminders: readonly InboxNotification[]) => void,
): void {
  const t = useTranslate();
  const locale = useLocale();
  const bridge = useBridge();
  const { actorId, workspaces } = useAccount();
  const { id: shownWorkspaceId } = useWorkspace();
  const others = workspaces.filter(({ id }) => id !== shownWorkspaceId);
  // No route of another workspace is open in this window, hence no active route.
  const current = useEffectEvent((workspaceSlug: string) => ({
    t,
    locale,
    workspaceSlug,
    activeRoute: undefined,
  }));
  const report = useEffectEvent(onReminders);
  // One signal is shared by the watchers of all other workspaces, so a single abort ends them
  // together.
  const watch = useEffectEvent((signal: AbortSignal) => {
    for (const { id: workspaceId, name, slug } of others) {
      const context: NoticeContext = {
        bridge,
        actorId,
        workspaceId,
        elsewhere: { shownWorkspaceId, name },
        startedAt: Date.now(),
        signal,
        current: () => current(slug),
      };
      watchWorkbench(context);
      watchInboxElsewhere(context);
      watchChatsElsewhere(context);
      watchRemindersElsewhere(context, (reminders) => report(workspaceId, reminders));
    }
  });
  // The filtered array is new on each render and would restart the watchers every time. The joined
  // ids, such as "a b", compare by value and change only with the workspaces themselves.
  const known = others.map(({ id }) => id).join(" ");
  useEffect(() => {
    const controller = new AbortController();
    watch(controller.signal);
    return () => controller.abort();
  }, [bridge, actorId, shownWorkspaceId, known]);
}

/** System notices and unread counts. What the user is looking at counts as read. */
export function Notices() {
  const t = useTranslate();
  const locale = useLocale();
  const bridge = useBridge();
  const { actorId } = useAccount();
  const { id: workspaceId, slug: workspaceSlug } = useWorkspace();
  const { activeRoute } = useShellState();
  const { setBadge } = useShell();
  // Undefined until the first items arrive, and useSeen does nothing until then.
  const [unread, setUnread] = useState<readonly InboxNotification[]>();
  const [reminders, setReminders] = useState<readonly InboxNotification[]>([]);
  const [remindersElsewhere, setRemindersElsewhere] = useState<readonly ReminderElsewhere[]>([]);

  const current = useEffectEvent(() => ({ t, locale, workspaceSlug, activeRoute }));
  const showCount = useEffectEvent((count: number, inMyWork?: number) => {
    // A count that comes without inMyWork leaves the inbox badge as it was.
    if (inMyWork !== undefined) setBadge("inbox", inMyWork);
    setBadge("notifications", count);
  });
  useEffect(() => {
    const controller = new AbortController();
    const { signal } = controller;
    // The callbacks are wrapped in arrow functions, so the effect events run only when called and
    // then use the values of the latest render.
    startNotices(
      { bridge, actorId, workspaceId, startedAt: Date.now(), signal, current: () => current() },
      { onCount: (...counts) => showCount(...counts), onItems: setUnread, onReminders: setReminders },
    );
    // Stops the watchers of the workspace that is left and clears its count from the app's badge;
    // the next workspace reports its own.
    return () => {
      controller.abort();
      bridge.shell.setUnreadBadge(0).catch(ignore);
    };
  }, [bridge, actorId, workspaceId]);

  useSeen(unread, () => {
    const sessionId = workbenchSessionIdFromRoute(activeRoute ?? "/");
    // Without the test for undefined, a route with no session would match each notification for
    // which notificationSessionId gives undefined as well.
    const isShown = (item: InboxNotification) =>
      (sessionId !== undefined && notificationSessionId(item) === sessionId) ||
      isNotificationTargetVisible(item, workspaceId);
    const ids = unread?.filter(isShown).map(({ id }) => id) ?? [];
    // With nothing in view, no request is sent.
    if (ids.length > 0)
      announceUnreadCount(workspaceId, bridge.inbox.markRead(workspaceId, ids)).catch(ignore);
  });
  useUnreadCompletions();
  // New reminders go in front of the known ones.
  useOtherWorkspaces((id, due) =>
    setRemindersElsewhere((known) => [...due.map((reminder) => ({ workspaceId: id, reminder })), ...known]),
  );

  const dismiss = useStableCallback((dismissed: InboxNotification) => {
    // The toast goes at once, before the request has been answered.
    setReminders((current) => current.filter(({ id }) => id !== dismissed.id));
    // One that comes every day may have come several times since its member was here last.
    const { targetId, occurredAt } = dismissed;
    // If a daily reminder is dismissed on Wednesday, the unread ones of Monday and Tuesday with
    // the same target are marked too, while one that occurs later stays unread.
    const earlier =
      unread?.filter(
        (item) => isReminder(item) && item.targetId === targetId && item.occurredAt <= occurredAt,
      ) ?? [];
    // The dismissed reminder may be among the unread items itself; the set keeps its id from being
    // sent twice.
    const ids = new Set([dismissed, ...earlier].map(({ id }) => id));
    announceUnreadCount(workspaceId, bridge.inbox.markRead(workspaceId, [...ids])).catch(ignore);
  });
  const dismissElsewhere = useStableCallback((dismissed: InboxNotification) => {
    const isIt = ({ reminder }: ReminderElsewhere) => reminder.id === dismissed.id;
    // Looked up for its workspace id, which the toast does not hand back. A reminder that is no
    // longer listed sends no request.
    const found = remindersElsewhere.find(isIt);
    setRemindersElsewhere((current) => current.filter((each) => !isIt(each)));
    if (found) bridge.inbox.markRead(found.workspaceId, [dismissed.id]).catch(ignore);
  });
  return (
    <>
      {reminders.map((reminder) => (
        <ReminderToast key={reminder.id} reminder={reminder} onDismiss={dismiss} />
      ))}
      {remindersElsewhere.map(
        ({ workspaceId: id, reminder }) =>
          // Of the workspace that is shown, they stand above.
          id !== workspaceId && (
            <ReminderToast key={reminder.id} reminder={reminder} onDismiss={dismissElsewhere} />
          ),
      )}
    </>
  );
}
