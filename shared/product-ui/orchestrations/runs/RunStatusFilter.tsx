/*
 * Lets somebody pick one run status, or all of them, from a list that follows the SDK's statuses.
 */
import { ORCHESTRATION_RUN_STATUSES } from "@corvane/client-sdk/orchestrations/records.ts";
import { Select } from "../../components/forms/Select.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { runStatusText } from "./texts.ts";

/**
 * ALL is added here for the filter alone. The type below is derived from this list, so a new
 * status in the SDK reaches both.
 */
const STATUSES = ["ALL", ...ORCHESTRATION_RUN_STATUSES] as const;
export type RunStatusChoice = (typeof STATUSES)[number];

interface RunStatusFilterProps {
  readonly value: RunStatusChoice;
  readonly onValueChange: (status: RunStatusChoice) => void;
}

export function RunStatusFilter(picker: RunStatusFilterProps) {
  const t = useTranslate();
  return (
    <Select
      {...picker}
      className="w-36"
      aria-label={t("common.status")}
      choices={STATUSES.map((value) => ({
        value,
        label: value === "ALL" ? t("orchestration.run.anyStatus") : runStatusText(value, t),
      }))}
    />
  );
}
