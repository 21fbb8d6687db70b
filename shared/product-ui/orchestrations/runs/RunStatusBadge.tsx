/*
 * Shows a run's status as a coloured badge, where a rejection or an omission takes the place of
 * the plain status.
 */
import type { OrchestrationRunSummary } from "@corvane/client-sdk/orchestrations/runRecords.ts";
import { Badge } from "../../components/feedback/Badge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { runStatusText, runStatusTone } from "./texts.ts";

interface RunStatusBadgeProps {
  readonly run: Pick<OrchestrationRunSummary, "status" | "isRejected" | "omissions">;
}

export function RunStatusBadge({ run: { status, isRejected, omissions = [] } }: RunStatusBadgeProps) {
  const t = useTranslate();
  // Goes first, so a rejected run says so whatever its status is.
  if (isRejected)
    return (
      <Badge dot tone="warning">
        {t("orchestration.timeline.rejected")}
      </Badge>
    );
  // Completed, but with something left out: a warning instead of plain success.
  if (status === "COMPLETED" && omissions.length > 0)
    return (
      <Badge dot tone="warning">
        {t("omission.completed")}
      </Badge>
    );
  // Two tones are renamed for the badge: running becomes accent, and a cancelled run is neutral.
  const tone = runStatusTone(status);
  return (
    <Badge dot tone={tone === "running" ? "accent" : status === "CANCELLED" ? "neutral" : tone}>
      {runStatusText(status, t)}
    </Badge>
  );
}
