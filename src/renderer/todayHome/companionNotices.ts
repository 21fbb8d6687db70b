import type { TodayCompanionMessage } from "@corvane/client-sdk/todayHome/companionMessages.ts";
import type { NoticePermission } from "@corvane/product-ui/todayHome/settings/port.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { fitNotificationText } from "../../shared/notifications/types.ts";

type Shell = Pick<
  DesktopBridgeApi["shell"],
  "notificationPermission" | "requestNotificationPermission" | "showNotification"
>;

export type CompanionNotice = Pick<TodayCompanionMessage, "id" | "category" | "sourceRef">;

export interface CompanionNoticeOptions {
  readonly workspaceSlug: string;
  readonly categoryLabel: string;
  /** The host shows it, if no other desktop of the member's has. */
  readonly deliverMoment?: (messageId: string) => Promise<unknown>;
  /** Shows what the editions have to announce. */
  readonly deliverEdition?: () => Promise<unknown>;
}

const toPermission = ({ state }: { readonly state: string }): NoticePermission =>
  state === "granted" || state === "denied" || state === "unsupported" ? state : "default";

/**
 * What the companion says of its own accord, as notices of the operating system. The permission is read each
 * time, so that a change in the system's settings counts at once.
 */
export function createDesktopTodayCompanionNotifications(
  shell: Shell,
  { workspaceSlug, categoryLabel, deliverMoment, deliverEdition }: CompanionNoticeOptions,
) {
  const permission = async () => toPermission(await shell.notificationPermission());
  return {
    permission,
    async requestPermission(): Promise<NoticePermission> {
      const status = await shell.notificationPermission();
      const mayAsk = status.canRequest && status.state !== "granted";
      return toPermission(mayAsk ? await shell.requestNotificationPermission() : status);
    },
    async flush(): Promise<void> {
      if ((await permission()) === "granted") await deliverEdition?.();
    },
    async show({ id, category, sourceRef }: CompanionNotice, title: string, body: string): Promise<void> {
      if ((await permission()) !== "granted") return;
      if (category === "moment") await deliverMoment?.(id);
      else if (sourceRef?.["editionSignal"] === "true") await deliverEdition?.();
      else
        await shell.showNotification({
          workspaceSlug,
          notificationId: id,
          kind: "SUBSCRIPTION",
          categoryLabel,
          title: fitNotificationText(title, 120) || categoryLabel,
          body: fitNotificationText(body, 1000),
          target: { type: "TODAY_COMPANION", id },
        });
    },
  };
}
