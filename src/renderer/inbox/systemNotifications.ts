import type { InboxNotification, NotificationPreferences } from "@corvane/client-sdk/inbox/types.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";

/** Distinguishes new items from those present when the window opened. One for each account and workspace. */
export class InboxSystemNotificationState {
  readonly #seenIds = new Set<string>();
  readonly #seenEvents = new Set<string>();
  #initialized = false;
  #baseline: number;

  constructor(startedAt: number) {
    this.#baseline = startedAt;
  }

  /** The items to announce. Nothing of the first snapshot is, and nothing twice. */
  observe(items: readonly InboxNotification[]): InboxNotification[] {
    const newer = items.filter(({ occurredAt }) => Date.parse(occurredAt) > this.#baseline);
    if (!this.#initialized) {
      this.#initialized = true;
      this.#baseline = Math.max(this.#baseline, ...newer.map(({ occurredAt }) => Date.parse(occurredAt)));
      return [];
    }
    return newer.filter(({ id, sourceEventId, read, archived }) => {
      if (this.#seenIds.has(id) || this.#seenEvents.has(sourceEventId)) return false;
      this.#seenIds.add(id);
      this.#seenEvents.add(sourceEventId);
      return !read && !archived;
    });
  }
}

const isKnowledgeInvitation = ({ kind, targetType }: InboxNotification) =>
  kind === "INVITATION" && targetType === "KNOWLEDGE_DOCUMENT";

/** Of these, notices of their own tell where the window is. */
const TOLD_OTHERWISE = ["WORKBENCH_SESSION", "TASK_COMPLETION", "CHAT"] as const;

export function shouldShowInboxSystemNotification(
  item: InboxNotification,
  { enabledChannels }: Pick<NotificationPreferences, "enabledChannels">,
  foreground: boolean,
  toldOtherwise: readonly string[] = TOLD_OTHERWISE,
): boolean {
  const { kind, targetType, context } = item;
  const desktopEligible = context?.["desktopEligible"];
  if (isOneOf(context?.["type"], toldOtherwise) && desktopEligible === false) return false;
  const qualifies = ["MENTION", "EXECUTION", "SUBSCRIPTION", "INTEGRATION"].includes(kind);
  if (!qualifies && !isKnowledgeInvitation(item)) return false;
  // Its user has ordered it: the switch of its kind is about followed tasks.
  if (kind === "SUBSCRIPTION" && targetType === "TODAY_REMINDER") return desktopEligible === true;
  const channels = enabledChannels[kind];
  if (!channels.includes("IN_APP") && !channels.includes("DESKTOP")) return false;
  if (foreground && kind !== "INTEGRATION") return false;
  return kind !== "SUBSCRIPTION" || (channels.includes("DESKTOP") && desktopEligible === true);
}

/**
 * Work that is handed to the user comes beside these: whoever hands it over waits, and outside the window no count is
 * seen.
 */
export const isToldOutside = (
  item: InboxNotification,
  preferences: Pick<NotificationPreferences, "enabledChannels">,
  foreground: boolean,
  toldOtherwise?: readonly string[],
): boolean =>
  item.kind === "ASSIGNMENT"
    ? !foreground && preferences.enabledChannels.ASSIGNMENT.includes("DESKTOP")
    : shouldShowInboxSystemNotification(item, preferences, foreground, toldOtherwise);

export function inboxNotificationCategoryKey({ kind, targetType }: InboxNotification) {
  if (kind === "ASSIGNMENT") return "inbox.kind.assignment";
  if (targetType === "KNOWLEDGE_DOCUMENT") return "knowledgeCenter.personalSharedWithMe";
  if (targetType === "TODAY_REMINDER") return "todayHome.remindersTab";
  if (kind === "SUBSCRIPTION") return "inbox.kind.subscription";
  if (kind === "MENTION") return "settings.notifications.mentionCategory";
  if (kind === "INTEGRATION") return "settings.notifications.unifiedTodoCategory";
  return "settings.notifications.executionCategory";
}

/** What a click opens. The host accepts a document as the target of an invitation only. */
export function inboxNotificationTarget(item: InboxNotification) {
  const { id, kind, targetType, targetId } = item;
  if (targetId && isKnowledgeInvitation(item)) return { type: "KNOWLEDGE_DOCUMENT", id: targetId } as const;
  if (targetId && kind === "INTEGRATION" && targetType === "EXTERNAL_TODO") {
    return { type: "EXTERNAL_TODO", id: targetId } as const;
  }
  return { type: "INBOX_ITEM", id } as const;
}
