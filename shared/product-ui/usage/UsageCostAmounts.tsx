/*
 * Renders a cost as one value per currency, each with a tooltip that gives the amount in more
 * digits and the number of calls without a price.
 */
import type { UsageCost } from "@corvane/client-sdk/usage/report.ts";
import { createFormatter, type Locale, type Translate } from "@corvane/localization";
import { UsageMetricValue } from "./UsageMetricValue.tsx";

const SHOWN_DIGITS = 4;
const MAX_DIGITS = 8;

interface UsageCostAmountsProps {
  readonly cost: UsageCost;
  readonly locale: Locale;
  readonly t: Translate;
}

/** One value for each currency. */
export function UsageCostAmounts({ cost, locale, t }: UsageCostAmountsProps) {
  const format = createFormatter(locale);
  const { amounts, unpricedRecords } = cost;
  const unpriced = unpricedRecords === 0 ? "" : t("usage.report.unpricedCalls", { count: unpricedRecords });
  // Without amounts, 0 is shown only if no call lacks a price; otherwise the cost is unknown, not
  // free.
  if (amounts.length === 0) {
    return (
      <UsageMetricValue
        value={unpriced ? t("usage.report.unknown") : format.number(0)}
        detail={unpriced || t("usage.report.free")}
      />
    );
  }
  return amounts.map(({ value, currency }) => {
    const rounded = Number(value.toFixed(SHOWN_DIGITS));
    // 0.123456 rounds to 0.1235 and is marked as approximate. 1.5 stays exact and reads 1.5000.
    // 0.00001 rounds to 0 and isn't marked, so it keeps up to eight digits and doesn't look like
    // nothing.
    const isApproximate = rounded > 0 && rounded !== value;
    const text = format.number(value, {
      minimumFractionDigits: value === 0 ? 0 : SHOWN_DIGITS,
      maximumFractionDigits: isApproximate ? SHOWN_DIGITS : MAX_DIGITS,
    });
    const amount = `${format.number(value, { maximumFractionDigits: MAX_DIGITS })} ${currency}`;
    return (
      <UsageMetricValue
        key={currency}
        value={isApproximate ? t("usage.report.approximate", { value: text }) : text}
        unit={currency}
        detail={[t("usage.report.exact", { amount }), unpriced].filter(Boolean).map((line) => (
          <span key={line} className="block">
            {line}
          </span>
        ))}
      />
    );
  });
}
