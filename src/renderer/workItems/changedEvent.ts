/*
 * Passes word of a created work item around one window as a custom DOM event. The notifier
 * dispatches it on the window; the subscriber checks the untyped detail again and hands its
 * listener a fresh object. Without a window, both do nothing.
 */
import { isRecord, isString } from "@corvane/client-sdk/validation/values.ts";
import { onWindowEvent, type Subscribe } from "@corvane/product-ui/data/signal.ts";

const EVENT_NAME = "corvane:desktop-work-items-changed";

export interface DesktopWorkItemsChanged {
  readonly workspaceSlug: string;
  readonly createdWorkItemId: string;
  readonly parentId?: string | undefined;
}

/** Announces a new work item to every list in this window. */
export function notifyDesktopWorkItemsChanged(detail: DesktopWorkItemsChanged): void {
  if (typeof window !== "undefined") dispatchEvent(new CustomEvent(EVENT_NAME, { detail }));
}

export const subscribeDesktopWorkItemsChanged: Subscribe<DesktopWorkItemsChanged> = (listener) => {
  if (typeof window === "undefined") return () => {};
  return onWindowEvent(EVENT_NAME)((event) => {
    const { detail } = event as CustomEvent<unknown>;
    if (!isRecord(detail)) return;
    const { workspaceSlug, createdWorkItemId, parentId } = detail;
    // A malformed detail is dropped silently, while a parentId that is no string is merely left
    // out.
    if (!isString(workspaceSlug) || !isString(createdWorkItemId)) return;
    listener({ workspaceSlug, createdWorkItemId, ...(isString(parentId) && { parentId }) });
  });
};
