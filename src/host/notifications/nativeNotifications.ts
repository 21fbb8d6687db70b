/*
 * Puts desktop notifications on screen and passes their clicks to the main window's page. The
 * start step builds one delivery for to-dos and invitations and provides it to the host;
 * `showSystemNotification` offers it a notification first and shows a refused one plainly. Both
 * ways send the open request over the same channel, but only the delivery also keeps it for
 * `consumeNotificationOpen` to collect.
 */
import type { NotificationContent, ShellNotification } from "../../../platform/desktop-shell/index.ts";
import { DESKTOP_NOTIFICATION_OPEN_CHANNEL } from "../../shared/ipc/channels.ts";
import type { DesktopSystemNotification } from "../../shared/notifications/types.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { focusDesktopWindow, showDesktopWindow } from "../window/desktopWindow.ts";
import { serviceToken, type DesktopHost, type StartStep } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { UnifiedTodoNotificationDelivery } from "./delivery.ts";

const todoNotifications = serviceToken<UnifiedTodoNotificationDelivery>("IPC_CAPABILITY_UNAVAILABLE");

function createNotification(
  { shell }: DesktopHost,
  { body, categoryLabel, kind, notificationId, title }: DesktopSystemNotification,
  toastXml?: string,
): ShellNotification {
  // The kind `INTEGRATION` gives the group `corvane-integration`, the same id that the Windows
  // toast puts in its header.
  const content: NotificationContent = {
    id: notificationId,
    groupId: `corvane-${kind.toLowerCase()}`,
    groupTitle: categoryLabel,
    title,
    subtitle: categoryLabel,
    body,
  };
  return shell.notifications.create(toastXml === undefined ? content : { ...content, toastXml });
}

export const nativeNotifications: StartStep = {
  name: "native notifications",
  run(host) {
    const { application, notifications } = host.shell;
    application.clearBadge();
    const delivery = new UnifiedTodoNotificationDelivery({
      platform: application.platform,
      handleActivation: (listener) => notifications.handleActivation(listener),
      create: (notification, toastXml) => createNotification(host, notification, toastXml),
      open(request) {
        // The delivery has already stored the request when this runs, so a page that misses the
        // message can still collect it.
        showDesktopWindow(host);
        sendToLiveWindow(host.mainWindow, DESKTOP_NOTIFICATION_OPEN_CHANNEL, request);
      },
      failed() {
        const code = "DESKTOP_NOTIFICATION_FAILED";
        recordDesktopError(code, new Error(code));
      },
    });
    host.provide(todoNotifications, delivery);
  },
};

export const consumeNotificationOpen = (host: DesktopHost) =>
  host.find(todoNotifications)?.consumeOpenRequest() ?? null;

export function showSystemNotification(host: DesktopHost, notification: DesktopSystemNotification): void {
  // `show` does more than test: true means the delivery has already displayed the notification.
  // Without a provided delivery the result is undefined and the plain path below is taken.
  if (!host.shell.notifications.supported || host.find(todoNotifications)?.show(notification)) return;
  const { target, workspaceSlug } = notification;
  const shown = createNotification(host, notification);
  shown.on("click", () => {
    focusDesktopWindow(host);
    sendToLiveWindow(host.mainWindow, DESKTOP_NOTIFICATION_OPEN_CHANNEL, { workspaceSlug, target });
  });
  shown.show();
}
