/*
 * Two date inputs for a range, and the conversion of that range into a request. Dates written as
 * year, month and day sort as text in calendar order, so a plain comparison finds a reversed
 * range: "2026-06-01" to "2026-05-04" gives an empty request.
 */
import { runFilterRequest } from "@corvane/client-sdk/orchestrations/governance/runFilter.ts";
import { Input } from "../../components/forms/Input.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** Calendar dates such as "2026-05-04", or empty. */
export interface DateRangeValue {
  readonly from: string;
  /** The last day that counts. */
  readonly to: string;
}

/** A range that ends before it begins asks for nothing in particular. */
export const dateRangeRequest = ({ from, to }: DateRangeValue) =>
  from && to && from > to ? {} : runFilterRequest({ from, to });

export function DateRange({
  value: { from, to },
  onChange,
}: {
  readonly value: DateRangeValue;
  /**
   * Receives only the end that was edited, so the owner must merge it into the range it holds.
   */
  readonly onChange: (change: Partial<DateRangeValue>) => void;
}) {
  const t = useTranslate();
  return (
    <div className="flex items-center gap-1.5 text-muted">
      <Input
        type="date"
        className="w-36"
        aria-label={t("orchestration.filter.from")}
        max={to || undefined}
        value={from}
        onValueChange={(next) => onChange({ from: next })}
      />
      –
      <Input
        type="date"
        className="w-36"
        aria-label={t("orchestration.filter.to")}
        min={from || undefined}
        value={to}
        onValueChange={(next) => onChange({ to: next })}
      />
    </div>
  );
}
