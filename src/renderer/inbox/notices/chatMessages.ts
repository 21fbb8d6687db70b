/*
 * Turns workspace events into chat notices. Each event takes two paths: one reads the message
 * straight from the event, the other follows a group reference and loads the room first. Both end
 * in showWorkMessageNotification, which drops repeats by message id and, after its waits, messages
 * that a newer one in the same room has overtaken. The sets it keeps live as long as the returned
 * handler, and failures on either path end silently.
 */
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { TextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { Translate } from "@corvane/localization";
import {
  desktopGroupMessageEventReference,
  desktopWorkMessageFromGroupData,
  workMessageNotificationFromEvent,
  type GroupChatView,
  type WorkMessageNotification,
} from "../workMessages.ts";
import { loadChatNoticePreferences, showChatNotice } from "./chatNotice.ts";
import { ignore, isBeingRead, type NoticeContext } from "./context.ts";

const MAX_REMEMBERED_MESSAGES = 512;

/** What a notice says of a message. */
export async function messageLine(t: Translate, body: string, textKind: TextKind): Promise<string> {
  const { workMessageNotificationDisplayBody } =
    await import("@corvane/client-sdk/messages/notificationBody.ts");
  return workMessageNotificationDisplayBody(
    body,
    t("groupChat.attachmentOnlyMessage"),
    t("groupChat.forward.recordTitle"),
    t("workMessage.taskCard.label"),
    t("assistantDrawer.ownerNotice.hiddenSummary"),
    t("groupChat.mention.allMembers"),
    textKind,
  );
}

/** Returns the handler of the workspace's events that announces chat messages, each of them once. */
export function createChatNotices(
  context: NoticeContext,
  loadRoom: (roomId: string) => Promise<GroupChatView>,
): (event: EventEnvelopeV1) => void {
  const { workspaceId, actorId, startedAt, signal, current } = context;
  // Lowercased message ids in the order of their arrival, which is what lets the oldest one be
  // dropped.
  const handled = new Set<string>();
  /** The last message of each chat. */
  const latest = new Map<string, string>();

  async function showWorkMessageNotification(message: WorkMessageNotification): Promise<void> {
    const id = message.messageId.toLowerCase();
    if (handled.has(id)) return;
    // Marked before the first await, so a second event for the same message stops at the check
    // above while this one is still loading.
    handled.add(id);
    // A Set iterates in insertion order, so its first entry is the oldest. The 513th id pushes out
    // the first, which leaves 512.
    const [oldest = ""] = handled;
    if (handled.size > MAX_REMEMBERED_MESSAGES) handled.delete(oldest);
    // Also set before the wait: if three messages of a room come while preferences load, only the
    // third still matches afterwards, and the first two are dropped unless they are mentions.
    latest.set(message.roomId, id);

    const { t } = current();
    const [preferences, body] = await Promise.all([
      loadChatNoticePreferences(context, "WORK_MESSAGE", ...(message.isMention ? ["MENTION" as const] : [])),
      messageLine(t, message.body, message.textKind),
    ]).catch((error: unknown) => {
      // Forgotten again on failure, so that a later event for the same message gets another try.
      handled.delete(id);
      throw error;
    });
    if (signal.aborted) return;
    // After a sleep, those of a whole night come at once.
    if (latest.get(message.roomId) !== id && !message.isMention) return;
    await showChatNotice(
      context,
      {
        kind: "WORK_MESSAGE",
        notificationId: message.eventId,
        categoryLabel: t("settings.notifications.workMessageCategory"),
        heading: t("workMessage.toast.title"),
        title: message.title,
        body,
        channel: message.channel,
        roomId: message.roomId,
      },
      preferences,
    );
  }

  async function handleGroupMessageEvent(event: EventEnvelopeV1): Promise<void> {
    const reference = desktopGroupMessageEventReference(event, workspaceId, startedAt);
    if (!reference || event.payload?.["invitedMemberId"] === actorId) return;
    // Checked before the room is loaded, which spares the request. showChatNotice checks again,
    // since the focus may change meanwhile.
    if (isBeingRead(context, { type: "GROUP_CHAT", id: reference.roomId })) return;
    const room = await loadRoom(reference.roomId);
    const message = desktopWorkMessageFromGroupData(reference, room, actorId, current().locale);
    if (message) await showWorkMessageNotification(message);
  }

  return (event) => {
    const message = workMessageNotificationFromEvent(event, actorId, workspaceId);
    // A time that can't be parsed gives NaN, which is greater than nothing, so such an event isn't
    // announced here.
    if (message && Date.parse(event.occurredAt) > startedAt)
      showWorkMessageNotification(message).catch(ignore);
    handleGroupMessageEvent(event).catch(ignore);
  };
}
