import type { InboxNotification } from "@corvane/client-sdk/inbox/types.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import { createSignal } from "../data/signal.ts";

/** For a screen that shows another target without changing its route. */
export const notificationTargetChanged = createSignal();

/** Screens mark what they show with `data-notification-*` attributes. Hidden tabs stay mounted. */
export function isNotificationTargetVisible(
  { targetType, targetId, context }: Pick<InboxNotification, "targetType" | "targetId" | "context">,
  workspaceId: string,
): boolean {
  const shown = (attribute: string) =>
    [...document.querySelectorAll(`[${attribute}]`)].filter(
      (element) =>
        isSameId(element.getAttribute(attribute) ?? undefined, targetId ?? "") &&
        element.checkVisibility({ visibilityProperty: true }) &&
        // Something else covers it.
        !element.closest("[inert]"),
    );
  if (targetType === "KNOWLEDGE_DOCUMENT") {
    return shown("data-notification-knowledge-document").some(
      (element) => element.getAttribute("data-notification-workspace-id") === context?.["workspaceId"],
    );
  }
  // What the companion does on the home page is a conversation, too.
  if (targetType === "WORKBENCH_SESSION" || targetType === "TODAY_COMPANION")
    return shown("data-notification-session").length > 0;
  if (targetType === "GROUP_CHAT" || targetType === "DIRECT_CHAT")
    return shown("data-notification-chat").length > 0;
  return (
    targetType === "WORK_ITEM" &&
    shown("data-notification-work-item").some(
      (element) =>
        element.getAttribute("data-notification-workspace") === workspaceId &&
        !element.closest('[data-notification-preview="true"]'),
    )
  );
}

/** Calls back whenever the window becomes both visible and focused. */
export function subscribeAttentionRegained(view: Window, page: Document, callback: () => void): () => void {
  const hasAttention = () => page.visibilityState === "visible" && page.hasFocus();
  let hadAttention = hasAttention();
  const update = () => {
    const regained = !hadAttention && hasAttention();
    hadAttention = hasAttention();
    if (regained) callback();
  };
  const lose = () => void (hadAttention = false);
  view.addEventListener("focus", update);
  view.addEventListener("blur", lose);
  page.addEventListener("visibilitychange", update);
  return () => {
    view.removeEventListener("focus", update);
    view.removeEventListener("blur", lose);
    page.removeEventListener("visibilitychange", update);
  };
}
