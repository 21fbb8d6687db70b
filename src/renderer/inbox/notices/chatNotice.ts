import type { NotificationChannel, NotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { showActionToast } from "@corvane/product-ui/components/feedback/toasts.tsx";
import { requestProductWorkMessageOpen } from "@corvane/product-ui/workMessages/openRequest.ts";
import { fitNotificationText, type DesktopSystemNotification } from "../../../shared/notifications/types.ts";
import { isBeingRead, showNotice, type NoticeContext } from "./context.ts";

const WAITING_MS = 30_000;

/** No more toasts are seen at once, and each one makes the page lay out all of them. */
const MAX_MESSAGE_TOASTS = 3;
/** What comes faster than anybody reads only shows in the chats and their counts. */
const FLOOD_MS = 1500;
const messageToasts: { readonly id: string | number; readonly at: number }[] = [];

const isFlooded = (): boolean =>
  messageToasts.length === MAX_MESSAGE_TOASTS && Date.now() - (messageToasts[0]?.at ?? 0) < FLOOD_MS;

/** For where the messages themselves are shown, which the toasts would cover. */
export function dismissMessageToasts(): void {
  for (const { id } of messageToasts.splice(0)) productToast.dismiss(id);
}

interface ChatNotice extends Pick<
  DesktopSystemNotification,
  "notificationId" | "categoryLabel" | "title" | "body"
> {
  readonly kind: "WORK_MESSAGE" | "EXECUTION";
  /** What has happened, in a few words. */
  readonly heading: string;
  readonly channel: "GROUP" | "DIRECT";
  readonly roomId: string;
}

interface ChatNoticePreferences {
  readonly channels: readonly NotificationChannel[];
  readonly nativeNotifications: boolean;
}

/** Tells of something in a chat, in the window and outside as the member wants it. A click opens the chat. */
export async function showChatNotice(
  context: NoticeContext,
  { heading, channel, roomId, ...notice }: ChatNotice,
  { channels, nativeNotifications }: ChatNoticePreferences,
): Promise<void> {
  const target = { type: channel === "DIRECT" ? "DIRECT_CHAT" : "GROUP_CHAT", id: roomId } as const;
  if (isBeingRead(context, target)) return;
  const { t } = context.current();
  const [title, body] = [fitNotificationText(notice.title, 120), fitNotificationText(notice.body, 1000)];
  const isMessage = notice.kind === "WORK_MESSAGE";
  if (channels.includes("IN_APP") && !(isMessage && isFlooded())) {
    const id = showActionToast(
      heading,
      body ? t("workMessage.toast.preview", { title, body }) : title,
      { label: t("workMessage.view"), onClick: () => requestProductWorkMessageOpen({ channel, roomId }) },
      // An agent that waits for the member does nothing until they have seen this.
      { className: "work-message-toast", ...(notice.kind === "EXECUTION" && { duration: WAITING_MS }) },
    );
    if (isMessage) messageToasts.push({ id, at: Date.now() });
    if (messageToasts.length > MAX_MESSAGE_TOASTS) productToast.dismiss(messageToasts.shift()?.id);
  }
  if (!nativeNotifications || !channels.includes("DESKTOP")) return;
  if ((await context.bridge.shell.notificationPermission()).state !== "granted") return;
  await showNotice(context, {
    ...notice,
    // Outside the window it has no heading, and a message needs none.
    body: notice.kind === "EXECUTION" ? `${heading}\n${body}` : body,
    target,
  });
}

/** Each of the categories that a notice belongs to is enough for it to be shown. */
export async function loadChatNoticePreferences(
  { bridge, workspaceId }: NoticeContext,
  ...categories: readonly NotificationKind[]
): Promise<ChatNoticePreferences> {
  const [{ enabledChannels }, { nativeNotifications }] = await Promise.all([
    bridge.inbox.getPreferences(workspaceId),
    bridge.productSettings.getPersonalPreferences(workspaceId),
  ]);
  return { channels: categories.flatMap((category) => enabledChannels[category]), nativeNotifications };
}
