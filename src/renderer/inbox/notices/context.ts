import {
  byNotificationKind,
  type InboxNotification,
  type NotificationKind,
} from "@corvane/client-sdk/inbox/types.ts";
import type { Translate } from "@corvane/localization";
import type { Locale } from "@corvane/localization/locales.ts";
import { isNotificationTargetVisible } from "@corvane/product-ui/inbox/attention.ts";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import type { NotificationTarget } from "../../../shared/notifications/notificationOpen.ts";
import { inboxNotificationCategoryKey, inboxNotificationTarget } from "../systemNotifications.ts";
import { fitNotificationText, type DesktopSystemNotification } from "../../../shared/notifications/types.ts";

/** What the notice loops of one account and workspace share. */
export interface NoticeContext {
  readonly bridge: DesktopBridgeApi;
  readonly actorId: string;
  readonly workspaceId: string;
  /** Where the window is, whose settings hold as well, if that is another workspace. */
  readonly elsewhere?: { readonly shownWorkspaceId: string; readonly name: string };
  /** Nothing older is announced. */
  readonly startedAt: number;
  /** Aborted when the window leaves the workspace. */
  readonly signal: AbortSignal;
  /** What may change while the loops run. */
  readonly current: () => {
    readonly t: Translate;
    readonly locale: Locale;
    readonly workspaceSlug: string;
    readonly activeRoute: string | undefined;
  };
}

export const ignore = () => undefined;

/** Undefined while the system shows no notices where the window is: its user or the system itself doesn't want them. */
export async function loadNoticePermission({ bridge, workspaceId, elsewhere }: NoticeContext) {
  const [{ nativeNotifications }, { state }] = await Promise.all([
    bridge.productSettings.getPersonalPreferences(elsewhere?.shownWorkspaceId ?? workspaceId),
    bridge.shell.notificationPermission(),
  ]);
  return nativeNotifications && state !== "denied" && state !== "unsupported" ? state : undefined;
}

/**
 * Re-read for every notice. Undefined while system notifications are switched off or not permitted. What its user has
 * switched off in a workspace stays silent elsewhere, too.
 */
export async function loadNoticePreferences(context: NoticeContext) {
  const { bridge, workspaceId, elsewhere } = context;
  const [preferences, state, own] = await Promise.all([
    bridge.inbox.getPreferences(elsewhere?.shownWorkspaceId ?? workspaceId),
    loadNoticePermission(context),
    elsewhere && bridge.inbox.getNoticeSettings(workspaceId),
  ]);
  if (state === undefined || own?.nativeNotifications === false) return undefined;
  const enabledChannels = own
    ? byNotificationKind((kind) =>
        preferences.enabledChannels[kind].length > 0 ? own.enabledChannels[kind] : [],
      )
    : preferences.enabledChannels;
  return { enabledChannels, isPermitted: state === "granted" };
}

export async function isNoticeEnabled(context: NoticeContext, kind: NotificationKind): Promise<boolean> {
  const channels = (await loadNoticePreferences(context))?.enabledChannels[kind] ?? [];
  return channels.includes("IN_APP") || channels.includes("DESKTOP");
}

/** Brings the Markdown parser along, so it loads with the first notice. */
export const loadNotificationTexts = () => import("@corvane/client-sdk/inbox/notificationText.ts");

/** Whoever has it before them sees there what happens. */
export const isBeingRead = ({ workspaceId }: NoticeContext, { type, id }: NotificationTarget): boolean =>
  document.hasFocus() &&
  isNotificationTargetVisible({ targetType: type, targetId: id, context: { workspaceId } }, workspaceId);

const LATELY_MS = 5 * 60_000;
const toldLately = new Map<string, number>();

/** Whether the system has just told of this task or document. */
export const wasToldLately = (id: string): boolean =>
  Date.now() - (toldLately.get(id) ?? -Infinity) < LATELY_MS;

/** `subjectId` names what it is about, if a click opens something else. */
export async function showNotice(
  context: NoticeContext,
  notice: Omit<DesktopSystemNotification, "workspaceSlug">,
  subjectId = notice.target.id,
): Promise<void> {
  const { bridge, signal, current } = context;
  if (signal.aborted || isBeingRead(context, notice.target)) return;
  await bridge.shell.showNotification({
    ...notice,
    workspaceSlug: current().workspaceSlug,
    // A workspace's name may be longer.
    categoryLabel: fitNotificationText(notice.categoryLabel, 60),
    title: fitNotificationText(notice.title, 120) || notice.categoryLabel,
    body: fitNotificationText(notice.body, 1000),
  });
  for (const id of toldLately.keys()) if (!wasToldLately(id)) toldLately.delete(id);
  toldLately.set(subjectId, Date.now());
}

/** Of something that stands in the inbox. */
export async function showInboxNotice(context: NoticeContext, item: InboxNotification): Promise<void> {
  const { notificationLine } = await loadNotificationTexts();
  const notice = {
    notificationId: item.id,
    kind: item.kind === "ASSIGNMENT" ? "SUBSCRIPTION" : item.kind,
    categoryLabel: context.elsewhere?.name ?? context.current().t(inboxNotificationCategoryKey(item)),
    title: notificationLine(item.title, item),
    body: notificationLine(item.body, item),
    target: inboxNotificationTarget(item),
  } as const;
  await showNotice(context, notice, item.targetId);
}
