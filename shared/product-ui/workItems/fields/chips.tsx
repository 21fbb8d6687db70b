/*
 * Small read-only parts that show a work item's labels, pending action, due date and assignees.
 * The due date chip follows a clock so that it can turn overdue while the page stays open.
 * Assignee names go through one hook, which looks up the current name and marks people who have
 * left and archived agents. The assignee display uses that hook for its tooltip, its text and its
 * avatars alike.
 */
import type { WorkItemAssignee, WorkItemLabel } from "@corvane/client-sdk/workItems/records.ts";
import CalendarDays from "lucide-react/icons/calendar-days";
import CircleUser from "lucide-react/icons/circle-user";
import type { ReactNode } from "react";
import { ActorAvatar } from "../../actors/ActorAvatar.tsx";
import { cn } from "../../components/cn.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { useNow } from "../../components/text/useNow.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { WorkLabelDot } from "./glyphs.tsx";

/**
 * Limits the avatars only; the names in the tooltip and the text still cover all assignees.
 */
const MAX_AVATARS = 3;
const DUE_CLOCK_MS = 60_000;

/**
 * Shared so that label and due date chips keep the same height and outline. The width limit is why
 * label names are truncated.
 */
export const workChipClass =
  "inline-flex h-5 max-w-36 shrink-0 items-center gap-1.25 rounded-full border border-edge/30 px-2 text-xs text-muted";

export const WorkLabelChip = ({ label }: { readonly label: Pick<WorkItemLabel, "name" | "color"> }) => (
  <span className={workChipClass}>
    <WorkLabelDot color={label.color} />
    <span className="truncate">{label.name}</span>
  </span>
);

/** What a row is waiting for. */
export const WorkItemActionChip = ({
  tone,
  children,
}: {
  /**
   * Only "approval" has a look of its own, and every other value gets the accent. The raw value
   * stays readable in data-action.
   */
  readonly tone: string;
  readonly children: ReactNode;
}) => (
  <Badge data-slot="work-item-action" data-action={tone} tone={tone === "approval" ? "success" : "accent"}>
    {children}
  </Badge>
);

interface DueDateChipProps {
  readonly dueDate: string | undefined;
  /** Finished work is never overdue. */
  readonly closed?: boolean;
}

export function WorkItemDueDateChip({ dueDate, closed = false }: DueDateChipProps) {
  const t = useTranslate();
  const format = useFormat();
  // This hook has to run before the return below, since React needs the same hooks in the same
  // order on each render. The flag is false without a due date or for closed work, where the time
  // can't change the result.
  const now = new Date(useNow(DUE_CLOCK_MS, Boolean(dueDate) && !closed));
  if (!dueDate) return null;
  const due = new Date(dueDate);
  // An unreadable date compares as false, so it is never marked overdue. If formatting it gives an
  // empty text, the chip shows the raw value.
  const overdue = !closed && due < now;
  return (
    <span
      title={t(overdue ? "workItems.field.overdue" : "workItems.field.dueDate")}
      data-overdue={overdue || undefined}
      className={cn(workChipClass, overdue && "border-danger-ink/30 text-danger-ink")}
    >
      <CalendarDays aria-hidden="true" className="size-3 shrink-0" />
      {format.date(due, { month: "short", day: "numeric" }) || dueDate}
    </span>
  );
}

/** Returns a function that gives an assignee's current name, and says so if they have left or are archived. */
export function useAssigneeNames(): (assignee: WorkItemAssignee) => string {
  const t = useTranslate();
  const nameOf = useMemberNames();
  return ({ id, type, displayName, memberStatus }) => {
    // Comes first, so an archived assignee is marked as such whatever its type. Without a stored
    // name, the general word for an agent fills in.
    if (memberStatus === "ARCHIVED")
      return t("work.task.archivedAgent", { name: displayName ?? t("workItems.assignee.agent") });
    // Only a removed member continues past this line. Everyone else gets the looked-up name, with
    // the stored one passed along.
    if (type !== "MEMBER" || memberStatus !== "REMOVED") return nameOf(id, displayName);
    // A removed member is named from the stored name alone, or just called a former member if
    // there is none.
    return displayName
      ? t("work.collaboration.formerMember", { name: displayName })
      : t("permissions.formerMember");
  };
}

interface WorkAssigneesProps {
  /**
   * Undefined is treated like an empty list and reads as unassigned.
   */
  readonly assignees: readonly WorkItemAssignee[] | undefined;
  /** By assignee id. */
  readonly avatarUrls?: Readonly<Record<string, string>> | undefined;
  /**
   * Hides the names visually when false; they stay in the markup for screen readers, as the
   * avatars alone may not name everyone.
   */
  readonly showNames?: boolean;
}

export function WorkAssignees({ assignees = [], avatarUrls, showNames = false }: WorkAssigneesProps) {
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useAssigneeNames();
  // The display type, when set, replaces the type for the avatar only. The name is worked out from
  // the assignee as it came, so the member check still sees its real type.
  const actors = assignees.map((assignee) => ({
    id: assignee.id,
    type: assignee.displayType ?? assignee.type,
    name: nameOf(assignee),
    avatarUrl: avatarUrls?.[assignee.id],
  }));
  const names = format.list(actors.map(({ name }) => name)) || t("workItems.field.unassigned");
  return (
    <span title={names} className="relative inline-flex min-w-0 items-center gap-2 align-middle">
      <span className="flex shrink-0 items-center -space-x-1">
        {actors.length === 0 && (
          <CircleUser aria-hidden="true" strokeWidth={1.25} className="size-5 text-edge" />
        )}
        {actors.slice(0, MAX_AVATARS).map((actor) => (
          <ActorAvatar key={actor.id} actor={actor} className="ring-1 ring-surface" />
        ))}
      </span>
      <span className={cn(showNames ? "truncate" : "sr-only", actors.length === 0 && "text-muted")}>
        {names}
      </span>
    </span>
  );
}
