/*
 * Shows a system notification for a moment and reports whether it appeared before the claim ran
 * out. show first checks permission, time, user and workspace, then creates the notification and
 * waits for whichever comes first: a confirmed show event, a failure or the timer. A click brings
 * the window forward and sends it the moment's target.
 */
import { randomUUID } from "node:crypto";
import { createTranslator } from "@corvane/localization/translator.ts";
import type { MomentNotification, MomentNotificationPort } from "../../main/todayHome/moments/core.ts";
import { DESKTOP_NOTIFICATION_OPEN_CHANNEL } from "../../shared/ipc/channels.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { readDesktopNotificationPermission } from "../notifications/permission.ts";
import { focusDesktopWindow } from "../window/desktopWindow.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";

/** Says that there is a moment, and never what it says: others may see the screen. */
export function createMomentNotifications(host: DesktopHost): MomentNotificationPort {
  const { service: identity } = host.use(desktopAuth);

  const permission = async () => {
    const { shell, mainWindow } = host;
    const { applicationId } = host.identity;
    return (
      (await readDesktopNotificationPermission(shell, applicationId, mainWindow, false)).state === "granted"
    );
  };

  async function show({
    workspaceSlug,
    messageId,
    postId,
    claimUntil,
    isCurrent,
  }: MomentNotification): Promise<boolean> {
    const { notifications } = host.shell;
    const isInTime = () => Date.now() < claimUntil;
    // The time is checked after the wait for the permission, so a slow answer there can't lead to
    // an overdue notice.
    if (!notifications.supported || !(await permission()) || !isInTime() || !(await isCurrent()))
      return false;
    const state = await identity.status();
    if (!state.authenticated) return false;
    const workspace = state.workspaces.find(({ id }) => id === state.currentWorkspaceId);
    // Without a current workspace the slug is undefined and matches nothing, so workspace is
    // defined from here on.
    if (workspace?.slug !== workspaceSlug) return false;

    const t = createTranslator(state.locale);
    const notification = notifications.create({
      id: messageId,
      groupId: "corvane-moments",
      title: t("todayMoments.notificationTitle"),
      body: t("todayMoments.notificationBody"),
    });
    const target = {
      type: "TODAY_MOMENT",
      id: postId,
      nonce: randomUUID(),
      actorId: state.actorId,
      workspaceId: workspace.id,
    };
    notification.on("click", () => {
      // The notice can outlive the sign-in it was made for, so the user is checked again at the
      // click.
      void isCurrent().then((current) => {
        if (!current) return;
        focusDesktopWindow(host);
        sendToLiveWindow(host.mainWindow, DESKTOP_NOTIFICATION_OPEN_CHANNEL, { workspaceSlug, target });
      });
    });

    const { promise, resolve } = Promise.withResolvers<boolean>();
    const withdraw = () => {
      notification.close();
      resolve(false);
    };
    // The claim may have run out while the status was read; the delay is then 0 instead of
    // negative.
    const timer = setTimeout(withdraw, Math.max(0, claimUntil - Date.now()));
    notification.on("show", () => {
      // The event alone isn't enough: a changed user, a passed deadline or a failing check closes
      // the notice and gives false. If the timer was first, a later resolve changes nothing.
      isCurrent().then((current) => (current && isInTime() ? resolve(true) : withdraw()), withdraw);
    });
    notification.on("failed", () => resolve(false));
    try {
      notification.show();
      return await promise;
    } finally {
      clearTimeout(timer);
    }
  }

  // Whatever throws on the way becomes false, so the caller sees a notice that wasn't shown and
  // not an error.
  return { permission, show: (notification) => show(notification).catch(() => false) };
}
