/*
 * Renders what a workspace's models have cost in one month, chosen among the months in the data.
 * Everything is handed in ready: picking a month loads nothing, it only selects another entry of
 * `data.months`. From that entry come the total, the note on tokens without a price and one line
 * for each model. An error takes the place of all this, including the choice of month in the
 * header.
 */
import type { BillingModel, BillingWorkspaceData } from "@corvane/client-sdk/usage/billing.ts";
import { timeZoneLabel } from "@corvane/localization/intl.ts";
import type { Locale } from "@corvane/localization";
import Receipt from "lucide-react/icons/receipt";
import { useState } from "react";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { ErrorState } from "../components/feedback/AsyncView.tsx";
import { Select } from "../components/forms/Select.tsx";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";
import { Section } from "../components/layout/Section.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { UsageCostAmounts } from "./UsageCostAmounts.tsx";
import { providerName } from "./UsageTable.tsx";

interface ProductBillingPageProps {
  /**
   * The order of its months matters, as the first one is shown until the user picks another.
   */
  readonly data: BillingWorkspaceData;
  /** Nothing else shows then: sums that are missing must not look like 0. */
  readonly error?: string | undefined;
  /**
   * Needed beside `useFormat`, since the cost amounts and the label of the time zone take a locale
   * directly.
   */
  readonly locale: Locale;
  readonly onBack: () => void;
}

/**
 * The cost stands in a column of fixed width, aligned at the end, because a model billed in
 * several currencies has one amount below the other.
 */
function ModelLine({ line, locale }: { readonly line: BillingModel; readonly locale: Locale }) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <li className="flex min-h-12 items-center gap-4 border-b border-line py-2">
      <span className="min-w-0 grow">
        <span className="block truncate font-medium">{line.model}</span>
        <span className="block truncate text-sm text-muted">{providerName(line.provider, t)}</span>
      </span>
      <span className="shrink-0 text-sm text-muted tabular-nums">
        {t("billing.tokens", { tokens: format.compactNumber(line.tokens) })}
      </span>
      <span className="flex w-44 shrink-0 flex-col items-end tabular-nums">
        <UsageCostAmounts cost={line.cost} locale={locale} t={t} />
      </span>
    </li>
  );
}

/** What the workspace's models have cost in a month. */
export function ProductBillingPage({ data, error, locale, onBack }: ProductBillingPageProps) {
  const t = useTranslate();
  const format = useFormat();
  // Holds the month's own name and not its entry, so the choice still finds its month when new
  // data arrives.
  const [chosen, setChosen] = useState<string>();
  // Falls back to the first month when none is chosen or the chosen one is no longer in the data.
  // It is undefined only for an empty list, which leads to the empty state.
  const month = data.months.find((each) => each.month === chosen) ?? data.months[0];
  // Expects a year and a month such as "2024-05". The added day makes it the full date
  // "2024-05-01", of which only year and month are printed.
  const monthName = (value: string) => format.date(`${value}-01`, { year: "numeric", month: "long" });
  // One of three bodies shows: the error, the empty state or the month. The conditions exclude
  // each other, so a change to one has to be carried over to the others and to the month's select
  // in the header.
  return (
    <Page>
      <PageHeader
        title={t("billing.title")}
        onBack={onBack}
        actions={
          !error &&
          month && (
            <Select
              aria-label={t("billing.month")}
              className="w-auto"
              value={month.month}
              onValueChange={setChosen}
              choices={data.months.map(({ month: value }) => ({ value, label: monthName(value) }))}
            />
          )
        }
      />
      <PageBody narrow>
        {error && <ErrorState message={error} />}
        {!error && !month && <EmptyState icon={Receipt} title={t("billing.empty")} />}
        {!error && month && (
          <>
            <section aria-label={t("billing.total")}>
              <p className="text-sm text-muted">{t("billing.total")}</p>
              <div className="flex flex-col text-2xl font-semibold tabular-nums">
                <UsageCostAmounts cost={month.cost} locale={locale} t={t} />
              </div>
              <p className="mt-1 text-sm text-muted">
                {month.unpricedTokens > 0 &&
                  `${t("usage.metric.unpriced", { tokens: format.compactNumber(month.unpricedTokens) })} · `}
                {t("billing.zone", { zone: timeZoneLabel(locale, data.zone) })}
              </p>
            </section>
            <Section title={t("billing.models")}>
              <ul className="border-t border-line">
                {month.models.map((line, index) => (
                  <ModelLine // Two servers may offer a model of the same name.
                    key={`${index}/${line.model}`}
                    line={line}
                    locale={locale}
                  />
                ))}
              </ul>
            </Section>
          </>
        )}
      </PageBody>
    </Page>
  );
}
