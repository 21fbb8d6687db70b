/*
 * Draws one item of the inbox list: its status, title, latest activity and a line of chips, with a
 * checkbox and a menu that appear on hover. The row keeps no data of its own except whether it was
 * visited, which decides if `RowMenu` is mounted. Ticking goes to `onToggle`, and the menu's
 * choices go to the functions in `actions`. `PendingChip` adds the reason why the item waits,
 * where there is one to tell.
 */
import type { WorkInboxItem } from "@corvane/client-sdk/inbox/workInbox.ts";
import Archive from "lucide-react/icons/archive";
import CircleCheck from "lucide-react/icons/circle-check";
import Copy from "lucide-react/icons/copy";
import ExternalLink from "lucide-react/icons/external-link";
import MailOpen from "lucide-react/icons/mail-open";
import PanelRight from "lucide-react/icons/panel-right";
import Paperclip from "lucide-react/icons/paperclip";
import Trash2 from "lucide-react/icons/trash-2";
import { memo, useState } from "react";
import { cn } from "../components/cn.ts";
import { Checkbox } from "../components/forms/Checkbox.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../components/overlays/useConfirm.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { WorkAssignees, WorkItemActionChip, workChipClass } from "../workItems/fields/chips.tsx";
import { WorkPriorityIcon, WorkStatusIcon } from "../workItems/fields/glyphs.tsx";
import { workPriorityLabel, workStatusLabel } from "../workItems/fields/labels.ts";
import { AttentionChips, DueCell } from "../workItems/lists/cells.tsx";
import { workItemDetailPath } from "../workItems/lists/context.ts";
import { WorkItemFrame, WorkItemLink } from "../workItems/lists/WorkListArea.tsx";
import type { InboxActions } from "./actions.ts";
import { useActivityText } from "./activityText.ts";

/** In pixels. */
export const INBOX_ROW_HEIGHT = 86;

/** Why the item waits for the user, unless its run says so already. */
function PendingChip({ item }: { readonly item: WorkInboxItem }) {
  const { needsResponse, executionState, reasons, outcome } = item;
  const t = useTranslate();
  // A run whose state starts with "AWAITING_" already tells what it waits for, so a chip here
  // would say it twice.
  if (!needsResponse || executionState?.startsWith("AWAITING_")) return null;
  // The first match wins: an item that waits for both an approval and a clarification shows the
  // approval.
  if (reasons.includes("approval"))
    return <WorkItemActionChip tone="approval">{t("workItems.attention.approval")}</WorkItemActionChip>;
  if (reasons.includes("clarification"))
    return <WorkItemActionChip tone="input">{t("workItems.attention.input")}</WorkItemActionChip>;
  // Reached when neither reason above applies. The outcome "UNFINISHED" gives "unfinished", any
  // other outcome "review", and no outcome "mentioned". The word serves both as the chip's tone
  // and as the end of the translation key, as in `myWork.reason.review`, so a new one needs a text
  // as well.
  const reason = outcome === "UNFINISHED" ? "unfinished" : outcome ? "review" : "mentioned";
  return <WorkItemActionChip tone={reason}>{t(`myWork.reason.${reason}`)}</WorkItemActionChip>;
}

/**
 * Its entries fall into three groups: opening the item, handling its notifications and changing
 * the item itself. The last group is left out when `actions` has no `onWorkItemAction`.
 */
function RowMenu({ item, actions }: Pick<InboxRowProps, "item" | "actions">) {
  const { onNotificationAction, onWorkItemAction } = actions;
  // Marking as read and archiving apply to all of the item's notifications at once, which is why
  // the whole list of ids is passed. With an empty list, archiving is disabled.
  const { id, identifier, title, notificationIds } = item;
  const t = useTranslate();
  const confirmDeletion = useConfirmDeletion();
  // Asks first, naming the item by identifier and title, and does nothing if the user declines.
  // The other menu entries act without a question.
  async function remove(): Promise<void> {
    const confirmed = await confirmDeletion(t("myWork.actions.deleteTitle", { identifier, title }));
    if (confirmed) onWorkItemAction?.(item, "delete");
  }
  return (
    <ActionMenu name={title} className="size-6">
      <DropdownMenuItem icon={PanelRight} onSelect={() => actions.onOpenDrawer(id)}>
        {t("myWork.actions.drawer")}
      </DropdownMenuItem>
      <DropdownMenuItem icon={ExternalLink} onSelect={() => actions.onOpenNewTab(workItemDetailPath(id))}>
        {t("workItems.list.openInTab")}
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem
        icon={MailOpen}
        disabled={!item.unread}
        onSelect={() => onNotificationAction({ intent: "mark-read", notificationIds })}
      >
        {t("myWork.actions.markRead")}
      </DropdownMenuItem>
      <DropdownMenuItem
        icon={Archive}
        disabled={notificationIds.length === 0}
        onSelect={() => onNotificationAction({ intent: "archive", notificationIds })}
      >
        {t("myWork.actions.archive")}
      </DropdownMenuItem>
      {onWorkItemAction && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem
            icon={CircleCheck}
            disabled={item.status === "DONE"}
            onSelect={() => onWorkItemAction(item, "markDone")}
          >
            {t("myWork.actions.markDone")}
          </DropdownMenuItem>
          <DropdownMenuItem icon={Copy} onSelect={() => onWorkItemAction(item, "duplicate")}>
            {t("myWork.actions.duplicate")}
          </DropdownMenuItem>
          <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void remove()}>
            {t("common.delete")}
          </DropdownMenuItem>
        </>
      )}
    </ActionMenu>
  );
}

interface InboxRowProps {
  readonly item: WorkInboxItem;
  readonly actions: InboxActions;
  /**
   * Held by the parent; the row just displays it.
   */
  readonly checked: boolean;
  /**
   * Gets the item's id and not the new state, so the parent has to flip its own record.
   */
  readonly onToggle: (itemId: string) => void;
}

/**
 * `memo` compares the props by identity. The parent should keep `actions` and `onToggle` the same
 * between renders, or each row renders again whenever the list does.
 */
export const InboxRow = memo(function InboxRow({ item, actions, checked, onToggle }: InboxRowProps) {
  const t = useTranslate();
  const { describeActivity } = useActivityText();
  // Of the attachments, the first one's file name is all that is shown.
  const { unread, latestActivity, attachments } = item;
  /** Its menu is shown, and so made, for whoever points at the row or has reached it. */
  const [isVisited, setVisited] = useState(false);
  // Selecting works on notifications, so an item without them gets no checkbox and keeps showing
  // its status icon. Otherwise the checkbox lies over that icon, transparent until the row is
  // hovered or ticked. It is out of the tab order, so tabbing through the list doesn't stop at it.
  const checkable = item.notificationIds.length > 0;
  // Focus events bubble in React, so reaching the link inside the row counts as a visit too.
  // `isVisited` is never reset, so an open menu isn't unmounted when the pointer leaves. Until the
  // first visit an empty span of the menu's size holds its place, which keeps the assignees from
  // shifting when the menu is made.
  return (
    <WorkItemFrame
      itemId={item.id}
      className="flex gap-2.5 rounded-md py-2 pr-2.5 pl-4 hover:bg-fill/50"
      onPointerEnter={() => setVisited(true)}
      onFocus={() => setVisited(true)}
    >
      {unread && (
        <span
          role="img"
          aria-label={t("myWork.unread")}
          className="absolute top-4 left-1.25 size-1.5 rounded-full bg-accent-ink"
        />
      )}
      <span className="relative mt-0.75 size-4 shrink-0">
        <span role="img" aria-label={workStatusLabel(item.status, t)}>
          <WorkStatusIcon status={item.status} />
        </span>
        {checkable && (
          <span
            className={cn(
              "absolute inset-0 z-1 flex bg-surface group-hover/row:opacity-100",
              !checked && "opacity-0",
            )}
          >
            <Checkbox
              tabIndex={-1}
              aria-label={`${t("common.selectRow")} ${item.title}`}
              checked={checked}
              onCheckedChange={() => onToggle(item.id)}
            />
          </span>
        )}
      </span>
      <div className="grid min-w-0 grow grid-cols-1 gap-0.5">
        <div className="flex items-center gap-2">
          <WorkItemLink item={item} className={cn("grow truncate", unread && "font-semibold")} />
          <RelativeTime narrow value={latestActivity.occurredAt} className="shrink-0 text-xs text-muted" />
        </div>
        <p className="truncate text-sm text-muted">{describeActivity(latestActivity)}</p>
        <div className="flex h-6 items-center gap-1.5">
          <span className="flex h-5 min-w-0 grow flex-wrap items-center gap-1.5 overflow-hidden">
            <span role="img" aria-label={workPriorityLabel(item.priority, t)}>
              <WorkPriorityIcon priority={item.priority} className="size-3.5" />
            </span>
            <span className="text-xs leading-5 text-muted tabular-nums">{item.identifier}</span>
            <PendingChip item={item} />
            <AttentionChips item={item} />
            <DueCell item={item} />
            {attachments[0] && (
              <span className={workChipClass}>
                <Paperclip aria-hidden="true" className="size-3 shrink-0" />
                <span className="truncate">{attachments[0].fileName}</span>
              </span>
            )}
            {item.projectLabel && (
              <span className="max-w-36 truncate text-xs text-muted">{item.projectLabel}</span>
            )}
          </span>
          <span className="relative flex opacity-0 group-focus-within/row:opacity-100 group-hover/row:opacity-100 has-aria-expanded:opacity-100">
            {isVisited ? <RowMenu item={item} actions={actions} /> : <span className="size-6" />}
          </span>
          <span className="flex shrink-0">
            <WorkAssignees assignees={item.assignees} />
          </span>
        </div>
      </div>
    </WorkItemFrame>
  );
});
