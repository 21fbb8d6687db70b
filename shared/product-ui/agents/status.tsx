/*
 * Boils a worker's record down to short cues for lists and detail screens. A timestamp becomes a
 * day count or a date, and the worker's states become at most one badge. The badge checks run in
 * order and the first match wins, so an archived worker with running executions shows as disabled,
 * not busy.
 */
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import type { Formatter, Translate } from "@corvane/localization";
import { Badge } from "../components/feedback/Badge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

const DAY_MS = 86_400_000;

export function lastActiveText(
  timestamp: string,
  t: Translate,
  format: Pick<Formatter, "date">,
  now = Date.now(),
): string {
  const time = Date.parse(timestamp);
  if (Number.isNaN(time)) return t("agents.time.noActivity");
  // Counts full 24-hour spans, not calendar days: 47 hours gives 1, 48 hours gives 2, and from 30
  // on the date is shown. A timestamp ahead of now is held at 0 and reads as today.
  const count = Math.max(0, Math.floor((now - time) / DAY_MS));
  if (count < 2) return t(count === 0 ? "agents.time.today" : "agents.time.oneDayAgo");
  return count < 30 ? t("agents.time.daysAgo", { count }) : format.date(time);
}

/** Nothing for a worker that is simply available. */
export function WorkerStatus({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  if (worker.lifecycle === "ARCHIVED") return <Badge>{t("digitalEmployees.filter.disabled")}</Badge>;
  if (worker.activeExecutions > 0)
    return (
      <Badge dot tone="accent">
        {t("digitalEmployees.status.busy")}
      </Badge>
    );
  if (worker.modelResolutionState === "MODEL_RESELECTION_REQUIRED")
    return <Badge tone="warning">{t("agents.model.unavailable")}</Badge>;
  return (
    worker.onlineState === "OFFLINE" && (
      <Badge dot tone="accent">
        {t("agents.status.offline")}
      </Badge>
    )
  );
}
