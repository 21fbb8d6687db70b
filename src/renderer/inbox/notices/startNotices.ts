/*
 * Starts the notice watchers of one workspace and feeds them from a single realtime subscription.
 * An event first sends out the window events for Today, then passes through the handlers for
 * tasks, chats and room runs, and at last may mark the unread list as stale. The chat and room
 * handlers share one room loader, so events that come together for a room share a read. After a
 * gap or a reconnect, events may have been missed, so Today is told to catch up. The context's
 * signal ends the subscription.
 */
import {
  payloadString,
  shouldRefreshMyWorkFromRealtime,
  workbenchNotificationChanged,
} from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import {
  todayCompanionRefreshEvents,
  todayCompanionResumeEvents,
} from "@corvane/client-sdk/todayHome/signals.ts";
import { isRealtimeLive, subscribeDesktopWorkspace } from "../../realtime/subscriptions.ts";
import { NOTIFICATION_ARRIVED_EVENT } from "../windowEvents.ts";
import { createChatNotices } from "./chatMessages.ts";
import { watchCompanion } from "./companion.ts";
import { watchClosedChat, watchCompanionConversation } from "./companionConversation.ts";
import type { NoticeContext } from "./context.ts";
import type { GroupChatView } from "../workMessages.ts";
import { createRoomRunNotices } from "./roomRuns.ts";
import { createTaskCompletionNotices } from "./taskCompletions.ts";
import { watchUnread, type UnreadListener } from "./unread.ts";
import { watchWorkbench } from "./workbench.ts";

const isExternalTodoUpdate = (event: EventEnvelopeV1, workspaceId: string) =>
  event.aggregateType === "external_todo" &&
  event.eventType === "EXTERNAL_TODO_UPDATED" &&
  payloadString(event, "workspaceId") === workspaceId;

/** As little as tells who wrote what where, and whether the member wants to hear of it. */
function roomLoader({ bridge, workspaceId, current }: NoticeContext) {
  // Holds a room's load only until its request goes out, so two calls for one room in the same
  // turn share a promise.
  const loads = new Map<string, Promise<GroupChatView>>();
  async function load(roomId: string): Promise<GroupChatView> {
    // Messages that came together are read together.
    await Promise.resolve();
    // Removed before the request, not after it: a message that arrives while the room is being
    // read may be missing from that answer, so it has to start a load of its own.
    loads.delete(roomId);
    const { locale } = current();
    const view = await bridge.groupChats.load(
      workspaceId,
      locale,
      roomId,
      undefined,
      undefined,
      "GROUP",
      false,
      true,
    );
    const rooms = view.rooms.map(({ id, kind, title, readSequence, preference: { muted } }) => ({
      id,
      kind,
      title,
      readSequence,
      muted,
    }));
    return { messages: view.messages, rooms };
  }
  return (roomId: string): Promise<GroupChatView> => {
    // `load` pauses at its first `await`, so the entry is set before `load` deletes it. Without
    // that pause the delete would come first, and the room would be stuck with its first answer.
    const shared = loads.get(roomId) ?? load(roomId);
    loads.set(roomId, shared);
    return shared;
  };
}

const announceToday = (names: readonly string[]) => names.forEach((name) => dispatchEvent(new Event(name)));

/** Runs every notice loop of a workspace, on one subscription, until the context's signal aborts. */
export function startNotices(context: NoticeContext, listener: UnreadListener): void {
  const { workspaceId, actorId, signal, current } = context;
  const unread = watchUnread(context, listener);
  const loadRoom = roomLoader(context);
  const handlers = [
    createTaskCompletionNotices(context),
    createChatNotices(context, loadRoom),
    createRoomRunNotices(context, loadRoom),
  ];
  watchWorkbench(context);
  watchCompanion(context);
  watchCompanionConversation(context, () => context.bridge.digitalCompanion.conversationPage(workspaceId));
  watchClosedChat(context);
  // Starts as false so that the first live state counts as a change and refreshes Today too.
  let isOnline = false;
  const unsubscribe = subscribeDesktopWorkspace({
    workspaceId,
    onEvent(event) {
      announceToday(todayCompanionRefreshEvents(event, workspaceId, actorId));
      for (const handle of handlers) handle(event);
      // One event leads to at most one invalidation here; only a changed notification also tells
      // the window that something arrived.
      if (workbenchNotificationChanged(event, workspaceId, actorId)) {
        const detail = { workspaceSlug: current().workspaceSlug };
        dispatchEvent(new CustomEvent(NOTIFICATION_ARRIVED_EVENT, { detail }));
        unread.invalidate();
      } else if (
        shouldRefreshMyWorkFromRealtime(event, workspaceId) ||
        isExternalTodoUpdate(event, workspaceId)
      ) {
        unread.invalidate();
      }
    },
    onGap() {
      unread.resume();
      announceToday(todayCompanionResumeEvents);
    },
    onState(state) {
      const wasOnline = isOnline;
      isOnline = isRealtimeLive(state);
      if (isOnline && !wasOnline) announceToday(todayCompanionResumeEvents);
      unread.connection(isOnline);
    },
  });
  signal.addEventListener("abort", unsubscribe);
}
