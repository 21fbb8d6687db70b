/*
 * Renders the small read-only pieces that describe a project, from its status and progress to its
 * sharing and owner. They work straight from the values handed in and load nothing themselves.
 * Where a value is absent or unknown, they fall back to something plain.
 */
import {
  PROJECT_STATUSES,
  type DesktopProject,
  type ProjectListItem,
} from "@corvane/client-sdk/projects/records.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import ChevronRight from "lucide-react/icons/chevron-right";
import type { ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { Badge, type BadgeTone } from "../components/feedback/Badge.tsx";
import { ProgressBar } from "../components/feedback/ProgressBar.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { WorkStatusIcon } from "../workItems/fields/glyphs.tsx";

/**
 * Keys are in upper case. A status without an entry, such as ARCHIVED, gets the neutral tone.
 */
const TONES = new Map<string, BadgeTone>([
  ["PLANNED", "accent"],
  ["ACTIVE", "warning"],
  ["COMPLETED", "success"],
]);

export function ProjectStatusBadge({ status }: { readonly status: string }) {
  const t = useTranslate();
  // Evens out the case for both lookups, so "active" gets the tone and the label of ACTIVE. A
  // status outside PROJECT_STATUSES is shown just as it came.
  const key = status.toUpperCase();
  return (
    <Badge
      dot
      tone={TONES.get(key) ?? "neutral"}
      className={cn(key === "ARCHIVED" && "*:first:rounded-none")}
    >
      {isOneOf(key, PROJECT_STATUSES) ? t(`projects.status.${key}`) : status}
    </Badge>
  );
}

export function ProjectProgressCell({
  project: { workItemCount: total, completedWorkItemCount: completed },
}: {
  readonly project: Pick<ProjectListItem, "workItemCount" | "completedWorkItemCount">;
}) {
  const t = useTranslate();
  // An item may come without its counts; the dash says that the progress is unknown, not that
  // nothing is done.
  if (total === undefined || completed === undefined) return "—";
  return (
    <span className="flex items-center gap-2 text-sm tabular-nums">
      <WorkStatusIcon status={total > 0 && completed >= total ? "DONE" : "TODO"} />
      <span className="min-w-8">
        {completed}/{total}
      </span>
      <ProgressBar
        aria-label={t("projects.progress")}
        tone="success"
        value={completed / total}
        className="grow"
      />
    </span>
  );
}

/**
 * For a TENANT project the targets are left out of the text even if it has some. Otherwise two
 * targets give the summary with a count of 2, and none gives the plain private wording.
 */
export function projectSharingSummary({ visibility, sharingTargets }: DesktopProject, t: Translate): string {
  if (visibility === "TENANT") return t("projects.sharing.TENANT");
  const count = sharingTargets.length;
  return count > 0 ? t("projects.sharing.summary", { count }) : t("projects.sharing.PRIVATE");
}

/**
 * Gives a list of one actor or none, where an empty id counts as no owner.
 */
export const projectOwners = ({ assigneeId, assigneeName }: DesktopProject) =>
  assigneeId ? [{ type: "MEMBER", id: assigneeId, displayName: assigneeName }] : [];

interface InspectorSectionProps {
  readonly label: string;
  readonly defaultOpen?: boolean;
  readonly children: ReactNode;
}

/**
 * The browser keeps the open state of a details element. React writes `open` again only when
 * defaultOpen changes, so a section that the user has toggled stays that way across renders.
 */
export const ProjectInspectorSection = ({ label, defaultOpen = false, children }: InspectorSectionProps) => (
  <details open={defaultOpen} className="group/section border-line px-4 py-2 not-first:border-t">
    <summary className="flex h-8 cursor-pointer items-center gap-1.5 rounded-sm text-sm font-medium">
      {label}
      <ChevronRight
        aria-hidden="true"
        className="size-3.5 text-muted transition-transform group-open/section:rotate-90"
      />
    </summary>
    <div className="pb-2 text-sm">{children}</div>
  </details>
);
