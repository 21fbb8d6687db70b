/*
 * Derives a run's state badge, duration and title from its record.
 */
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { Badge } from "../components/feedback/Badge.tsx";
import { ExecutionStateBadge } from "../executions/ExecutionStateBadge.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

export function RunStateBadge({ run }: { readonly run: ExecutionRecord }) {
  const t = useTranslate();
  const { state, waitsForModel, awaySince, omissions, pauseRequested, finishedAt } = run;
  // A requested pause shows as pausing until the state is PAUSED or the run has finished.
  return pauseRequested && state !== "PAUSED" && !finishedAt ? (
    <Badge dot>{t("runs.pausing")}</Badge>
  ) : (
    <ExecutionStateBadge {...{ state, waitsForModel, awaySince, omissions }} />
  );
}

/** In milliseconds, once it has both started and finished. */
export const runDuration = ({ startedAt, finishedAt }: ExecutionRecord): number | undefined =>
  startedAt && finishedAt ? Date.parse(finishedAt) - Date.parse(startedAt) : undefined;

/**
 * Skips leading # signs and blanks and takes the rest of that line: \"## Fix login\" gives \"Fix
 * login\". A brief with nothing else gives \"\".
 */
export const runTitle = ({ taskBrief }: ExecutionRecord): string => /[^#\s].*/.exec(taskBrief)?.[0] ?? "";
