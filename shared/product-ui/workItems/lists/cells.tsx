/*
 * Holds the small parts that rows and cards are made of. Most only read the item and show nothing
 * for optional fields that are absent, as in a plain listing. FieldCell also writes: its picker
 * sends a patch through ChangeWorkItemContext, and useChangeOf decides per item whether that is
 * possible. Nothing is changed locally, so a new value appears once the item comes back with it.
 */
import { executionStateLabel, STANDSTILL_KEYS } from "@corvane/client-sdk/executions/status.ts";
import GitBranch from "lucide-react/icons/git-branch";
import MessageSquare from "lucide-react/icons/message-square";
import { use } from "react";
import { Badge } from "../../components/feedback/Badge.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ProductTaskCompletionUnreadBadge } from "../../inbox/ProductTaskCompletionUnreadBadge.tsx";
import {
  WorkAssignees,
  WorkItemActionChip,
  WorkItemDueDateChip,
  WorkLabelChip,
  workChipClass,
} from "../fields/chips.tsx";
import { WorkPriorityPicker, WorkStatusPicker, type FieldVariant } from "../fields/pickers.tsx";
import { ChangeWorkItemContext, type ListedWorkItem } from "./context.ts";

/**
 * With five labels, two chips and "+3" are shown.
 */
const MAX_LABELS = 2;

interface CellProps {
  readonly item: ListedWorkItem;
}

/**
 * Returns undefined if the item does not allow UPDATE or if no provider is above. Callers take
 * that as read-only: FieldCell disables its picker, and WorkItemCard its dragging.
 */
export function useChangeOf(item: ListedWorkItem) {
  const change = use(ChangeWorkItemContext);
  return item.allowedActions.includes("UPDATE") ? change : undefined;
}

/**
 * The raised position puts the picker above the link that covers the frame. A disabled picker lets
 * the pointer through instead, so a click there opens the item. useListKeys finds the button by
 * `data-field` and clicks it on S or P, so the field names and their first letters have to match
 * its FIELDS table.
 */
export function FieldCell({
  item,
  field,
  variant = "icon",
}: CellProps & { readonly field: "status" | "priority"; readonly variant?: FieldVariant }) {
  const change = useChangeOf(item);
  const Picker = field === "status" ? WorkStatusPicker : WorkPriorityPicker;
  return (
    <span className="relative z-1 inline-flex max-w-full shrink-0 align-middle has-disabled:pointer-events-none">
      <Picker
        variant={variant}
        value={item[field]}
        disabled={!change}
        // Reached by its letter, so that Tab goes from item to item.
        buttonProps={{ "data-field": field, tabIndex: -1, "aria-keyshortcuts": field[0] }}
        onValueChange={(value: string) =>
          change?.({ item, patch: field === "status" ? { status: value } : { priority: value } })
        }
      />
    </span>
  );
}

/** What an agent is doing on the item, or waiting for; and a refusal, which is done, too, and would pass for a yes. */
export function AttentionChips({
  item: { id, executionState: state, running, awaitingApproval, humanDecision },
}: {
  readonly item: Pick<
    ListedWorkItem,
    "id" | "executionState" | "running" | "awaitingApproval" | "humanDecision"
  >;
}) {
  const t = useTranslate();
  const isWaiting = state?.startsWith("AWAITING_") ?? false;
  // Every state other than QUEUED and PAUSED counts as running here. Whether the badge appears at
  // all is decided below.
  const activity = state === "QUEUED" ? "queued" : state === "PAUSED" ? "paused" : "running";
  // A state found in this map shows its own label and a tooltip in place of the general activity
  // text. The tone still follows the activity.
  const standstill = STANDSTILL_KEYS.get(state ?? "");
  // An explicit `running` wins, even when false; otherwise any known state that is not waiting
  // counts. So QUEUED alone gives a neutral badge, and AWAITING_APPROVAL alone gives no activity
  // badge but the approval chip. Approval goes before input, so at most one of those two chips
  // appears.
  return (
    <>
      {(running ?? (state !== undefined && !isWaiting)) && (
        <Badge dot tone={activity === "running" ? "warning" : "neutral"} title={standstill && t(standstill)}>
          {standstill ? executionStateLabel(state ?? "", t) : t(`workItems.attention.${activity}`)}
        </Badge>
      )}
      {awaitingApproval || state === "AWAITING_APPROVAL" ? (
        <WorkItemActionChip tone="approval">{t("workItems.attention.approval")}</WorkItemActionChip>
      ) : (
        isWaiting && <WorkItemActionChip tone="input">{t("workItems.attention.input")}</WorkItemActionChip>
      )}
      {humanDecision?.status === "REJECTED" && <Badge tone="danger">{t("work.approval.denied")}</Badge>}
      <ProductTaskCompletionUnreadBadge t={t} workItemId={id} />
    </>
  );
}

/**
 * Only DONE and CANCELLED count as closed; any other status leaves the item open.
 */
export const DueCell = ({ item }: { readonly item: Pick<ListedWorkItem, "dueDate" | "status"> }) => (
  <WorkItemDueDateChip
    dueDate={item.dueDate}
    closed={item.status === "DONE" || item.status === "CANCELLED"}
  />
);

/**
 * The single assignee is used only when the list is absent. An empty list is kept as it is.
 */
export const AssigneeCell = ({ item, showNames }: CellProps & { readonly showNames?: boolean }) => (
  <WorkAssignees
    assignees={item.assignees ?? (item.assignee && [item.assignee])}
    avatarUrls={item.avatarUrls}
    showNames={showNames}
  />
);

export const LabelChips = ({ item: { labels = [] } }: CellProps) => (
  <>
    {labels.slice(0, MAX_LABELS).map((label) => (
      <WorkLabelChip key={label.id} label={label} />
    ))}
    {labels.length > MAX_LABELS && <span className={workChipClass}>+{labels.length - MAX_LABELS}</span>}
  </>
);

export function Counts({ item: { commentCount = 0, childCount = 0 } }: CellProps) {
  const t = useTranslate();
  // A plain function, not a component. Comparing with 0 yields false, which React leaves out,
  // whereas `count &&` would print the 0. The label gives screen readers the meaning of the bare
  // number.
  const counter = (count: number, icon: Icon, label: "workItems.list.children" | "workItems.list.comments") =>
    count > 0 && (
      <span
        role="img"
        aria-label={t(label, { count })}
        className="flex shrink-0 items-center gap-1 text-xs text-muted"
      >
        {decorativeIcon(icon, "size-3")}
        {count}
      </span>
    );
  return (
    <>
      {counter(childCount, GitBranch, "workItems.list.children")}
      {counter(commentCount, MessageSquare, "workItems.list.comments")}
    </>
  );
}
