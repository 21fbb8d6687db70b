/*
 * Keeps one ChatTimeline per room filled and current. Reads go through the load callback, which
 * turns the view from the api into a ChatPage and passes it through withoutDeleted. Room events,
 * gaps and outbox deliveries mostly decide when the timeline reads again and how far up. The
 * hasNewParticipants ref carries a note from the event handler to the next read, which then asks
 * for the participants too.
 */
import type { GroupChatWorkspaceView } from "@corvane/client-sdk/groupChats/views.ts";
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { isCount } from "@corvane/client-sdk/validation/values.ts";
import { useEffect, useMemo, useRef } from "react";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { useLocale } from "../../i18n/useTranslate.ts";
import { ChatTimeline, type ChatPage } from "../timeline/chatTimeline.ts";
import { withoutDeleted } from "../drawer/listPreferences.ts";
import { useRoomsScreen } from "./screen.ts";

export type RoomTimeline = ChatTimeline<GroupChatWorkspaceView>;

/**
 * With readSequence 40 and unreadCount 3, unread becomes firstSequence 41 and count 3. A count of
 * zero or no active room leaves it undefined, and the timeline then opens at its end.
 */
export function roomPage(view: GroupChatWorkspaceView): ChatPage<GroupChatWorkspaceView> {
  const { activeRoom, messages, nextBeforeSequence, latestSequence } = view;
  return {
    view,
    messages,
    hasMoreBefore: nextBeforeSequence !== undefined,
    latestSequence: Math.max(activeRoom?.latestSequence ?? 0, latestSequence),
    unread: activeRoom?.unreadCount
      ? { firstSequence: activeRoom.readSequence + 1, count: activeRoom.unreadCount }
      : undefined,
  };
}

/** Changes of messages that may stand further up than the end of what is shown. */
const TOUCHES_OLDER =
  /^GROUPCHAT_(?:MESSAGE_RECALLED|MESSAGE_PROGRESS_UPDATED|ORCHESTRATION_PROGRESS_UPDATED)$/;

/** Changes of who is in the room, how they are called and what they have read. */
const TOUCHES_PARTICIPANTS = /^GROUPCHAT_(?:READ|PARTICIPANTS|PREFERENCE)_UPDATED$/;

function followEvent(timeline: RoomTimeline, event: EventEnvelopeV1): void {
  const deleted = event.payload?.["sequences"];
  // Deleted messages go at once, without waiting for the refresh below.
  if (event.eventType === "GROUPCHAT_MESSAGES_DELETED" && Array.isArray(deleted))
    timeline.remove(deleted.filter(isCount));
  const messageId = payloadString(event, "messageId");
  const { messages } = timeline.getSnapshot();
  // The last fifty messages don't count as older: of 120 shown, the first 70 are searched. Changes
  // nearer the end are left to the ordinary refresh.
  const isOlder = messages.slice(0, -50).some(({ id }) => id === messageId);
  void timeline.refresh(isOlder && TOUCHES_OLDER.test(event.eventType));
}

/** The messages of a room, kept current while it is on screen. */
export function useRoomTimeline(roomId: string, beforeSequence?: number): RoomTimeline {
  const { api, outbox, draftPrefix, followRoom, viewer } = useRoomsScreen();
  const locale = useLocale();
  const hasNewParticipants = useRef(false);
  const load = useStableCallback(async (before?: number) => {
    // Taken and cleared before the await, so that an event arriving during this read marks the
    // next one.
    const readsParticipants = hasNewParticipants.current;
    hasNewParticipants.current = false;
    const view = await api.load(locale, roomId, before, undefined, "GROUP", readsParticipants, true);
    return withoutDeleted(roomPage(view), draftPrefix, { channel: "GROUP", id: roomId });
  });
  // Another room gets a timeline of its own, so that a late response can't show the wrong one.
  // oxlint-disable-next-line react/exhaustive-deps
  const timeline = useMemo(() => new ChatTimeline(load), [roomId, load]);
  useEffect(() => void timeline.enter(beforeSequence), [timeline, beforeSequence]);
  useEffect(
    () =>
      followRoom(roomId, {
        onEvent(event) {
          const { eventType, payload } = event;
          // Leaves before the refresh, so the viewer's own reading doesn't load the room again.
          if (eventType === "GROUPCHAT_READ_UPDATED" && payload?.["readerId"] === viewer.id) return;
          if (TOUCHES_PARTICIPANTS.test(eventType) || payload?.["invitation"] === true)
            hasNewParticipants.current = true;
          followEvent(timeline, event);
        },
        onGap: () => void timeline.refresh(true),
      }),
    [followRoom, roomId, timeline, viewer.id],
  );
  useEffect(
    () =>
      outbox.receive(async ({ conversationId, message }) => {
        // A message that directly follows the last one is appended without a read.
        if (conversationId === roomId) await (message ? timeline.add(message) : timeline.refresh());
      }),
    [outbox, roomId, timeline],
  );
  return timeline;
}
