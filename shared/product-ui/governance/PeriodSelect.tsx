/*
 * Defines the periods by which the audit log can be narrowed, and the select that offers them in
 * the order of their keys.
 */
import { governanceAuditRecentFrom } from "@corvane/client-sdk/governance/queries.ts";
import { Select } from "../components/forms/Select.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";

const DAY_MS = 24 * 60 * 60_000;

/** Where each period begins, seen from now. */
export const PERIODS = {
  // A function, so that now is read when a search runs and not when the module loads.
  day: () => new Date(Date.now() - DAY_MS).toISOString(),
  week: () => new Date(Date.now() - 7 * DAY_MS).toISOString(),
  month: governanceAuditRecentFrom,
  // No beginning, so nothing is cut off.
  all: () => undefined,
} as const;
export type Period = keyof typeof PERIODS;

export function PeriodSelect(control: {
  readonly value: Period;
  readonly onValueChange: (period: Period) => void;
}) {
  const t = useTranslate();
  return (
    <Select
      aria-label={t("audit.period")}
      choices={(Object.keys(PERIODS) as Period[]).map((value) => ({
        value,
        label: t(`audit.period.${value}`),
      }))}
      {...control}
    />
  );
}
