import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { showActionToast } from "@corvane/product-ui/components/feedback/toasts.tsx";
import { requestProductWorkMessageOpen } from "@corvane/product-ui/workMessages/openRequest.ts";
import { fitNotificationText } from "../../../shared/notifications/types.ts";
import {
  desktopGroupMessageEventReference,
  desktopWorkMessageFromGroupData,
  workMessageNotificationFromEvent,
  type GroupChatView,
  type WorkMessageNotification,
} from "../workMessages.ts";
import { ignore, showNotice, type NoticeContext } from "./context.ts";

const MAX_REMEMBERED_MESSAGES = 512;

/** Whoever has the chat before them sees the message arrive there. */
const isBeingRead = (roomId: string): boolean =>
  document.hasFocus() &&
  [...document.querySelectorAll<HTMLElement>("[data-open-room]")].some(
    (room) => isSameId(room.dataset["openRoom"], roomId) && room.checkVisibility(),
  );

/** Returns the handler of the workspace's events that announces chat messages, each of them once. */
export function createChatNotices(
  context: NoticeContext,
  loadRoom: (roomId: string) => Promise<GroupChatView>,
): (event: EventEnvelopeV1) => void {
  const { bridge, workspaceId, actorId, startedAt, signal, current } = context;
  const handled = new Set<string>();

  async function showWorkMessageNotification(message: WorkMessageNotification): Promise<void> {
    const { channel, roomId } = message;
    const id = message.messageId.toLowerCase();
    if (handled.has(id)) return;
    handled.add(id);
    const [oldest = ""] = handled;
    if (handled.size > MAX_REMEMBERED_MESSAGES) handled.delete(oldest);

    const [{ enabledChannels }, { nativeNotifications }, { workMessageNotificationDisplayBody }] =
      await Promise.all([
        bridge.inbox.getPreferences(workspaceId),
        bridge.productSettings.getPersonalPreferences(workspaceId),
        import("@corvane/client-sdk/messages/notificationBody.ts"),
      ]).catch((error: unknown) => {
        handled.delete(id);
        throw error;
      });
    if (signal.aborted) return;
    const { t } = current();
    const title = fitNotificationText(message.title, 120);
    const body = workMessageNotificationDisplayBody(
      message.body,
      t("groupChat.attachmentOnlyMessage"),
      t("groupChat.forward.recordTitle"),
      t("workMessage.taskCard.label"),
      t("assistantDrawer.ownerNotice.hiddenSummary"),
      t("groupChat.mention.allMembers"),
    );
    const channels = enabledChannels.WORK_MESSAGE;
    if (channels.includes("IN_APP")) {
      showActionToast(
        t("workMessage.toast.title"),
        t("workMessage.toast.preview", { title, body: fitNotificationText(body, 1000) }),
        { label: t("workMessage.view"), onClick: () => requestProductWorkMessageOpen({ channel, roomId }) },
        { className: "work-message-toast" },
      );
    }
    if (!nativeNotifications || !channels.includes("DESKTOP")) return;
    if ((await bridge.shell.notificationPermission()).state !== "granted") return;
    await showNotice(context, {
      notificationId: message.eventId,
      kind: "WORK_MESSAGE",
      categoryLabel: t("settings.notifications.workMessageCategory"),
      title,
      body,
      target: { type: channel === "DIRECT" ? "DIRECT_CHAT" : "GROUP_CHAT", id: roomId },
    });
  }

  async function handleGroupMessageEvent(event: EventEnvelopeV1): Promise<void> {
    const reference = desktopGroupMessageEventReference(event, workspaceId, startedAt);
    if (!reference || isBeingRead(reference.roomId) || event.payload?.["invitedMemberId"] === actorId) return;
    const room = await loadRoom(reference.roomId);
    const message = desktopWorkMessageFromGroupData(reference, room, actorId, current().locale);
    if (message) await showWorkMessageNotification(message);
  }

  return (event) => {
    const message = workMessageNotificationFromEvent(event, actorId, workspaceId);
    if (message && Date.parse(event.occurredAt) > startedAt)
      showWorkMessageNotification(message).catch(ignore);
    handleGroupMessageEvent(event).catch(ignore);
  };
}
