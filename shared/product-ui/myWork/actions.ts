/*
 * Defines the commands that the inbox sends to its owner, split into those that name their
 * notifications and those that cover a whole group.
 */
import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";

export type NotificationCommand =
  | {
      readonly intent: "mark-read" | "archive" | "archive-selected";
      readonly notificationIds: readonly string[];
      /** Without the success toast. */
      readonly silent?: boolean;
    }
  | { readonly intent: "mark-all-read" | "archive-read" | "archive-completed" };

export type WorkItemCommand = "duplicate" | "markDone" | "delete";

export interface InboxActions {
  readonly onNotificationAction: (command: NotificationCommand) => void;
  /** Absent for those who may only read. */
  readonly onWorkItemAction: ((item: WorkInboxItem, command: WorkItemCommand) => void) | undefined;
  /**
   * Opens the drawer on an item, or closes it when given undefined.
   */
  readonly onOpenDrawer: (workItemId: string | undefined) => void;
  readonly onOpenNewTab: (href: string) => void;
}
