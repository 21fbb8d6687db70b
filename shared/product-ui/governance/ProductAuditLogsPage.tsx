/*
 * Searches the audit log and shows the result as a paged list with the selected record in detail.
 * Period, filters and paging are state of the page and together make up the key of the search, so
 * changing one of them leads to another request. Controls that change what is searched also go
 * back to page 1. Each answer brings the entries along with facets, which feed the filter choices,
 * and health figures for the header. A second query loads the full record once a row is selected.
 */
import type { GovernanceAuditSearchQuery } from "@corvane/client-sdk/governance/queries.ts";
import {
  AUDIT_CATEGORIES,
  AUDIT_OUTCOMES,
  AUDIT_RISK_LEVELS,
} from "@corvane/client-sdk/governance/vocabulary.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import ListFilter from "lucide-react/icons/list-filter";
import RefreshCw from "lucide-react/icons/refresh-cw";
import ScrollText from "lucide-react/icons/scroll-text";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import { Field } from "../components/forms/Field.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { Select } from "../components/forms/Select.tsx";
import { useMemberChoices } from "../components/identity/useMemberChoices.tsx";
import { Page, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { LogView } from "../components/lists/LogView.tsx";
import { NumberedPagination } from "../components/lists/NumberedPagination.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../components/overlays/Popover.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { GovernanceApi } from "./api.ts";
import { AuditDetail } from "./AuditDetail.tsx";
import { AuditHealth } from "./AuditHealth.tsx";
import { auditSentence, auditSourceLabel, auditTargetLabel } from "./auditPresentation.ts";
import { productAuditPage, type AuditViewHealth } from "./auditView.ts";
import { AlertStateBadge, OutcomeBadge, RiskBadge } from "./badges.tsx";
import { PERIODS, PeriodSelect, type Period } from "./PeriodSelect.tsx";

/**
 * Only where paging starts. The pagination sets the whole object, size included, which is why the
 * resets below spread `paging` and change just the page.
 */
const FIRST_PAGE = { page: 1, pageSize: 20 };
const ALERT_STATES = ["CANDIDATE", "ALERTED", "ACKNOWLEDGED"] as const;

/** Undefined filters nothing. */
type Filters = {
  /**
   * The value types are taken from the search query, so both stay in step. Undefined is allowed
   * explicitly, because `change` unsets a filter by spreading undefined over it. Period and paging
   * are kept apart from these.
   */
  readonly [
    Name in
      | "query"
      | "actorId"
      | "outcome"
      | "riskLevel"
      | "alertState"
      | "category"
      | "targetType"
      | "sourceSystem"
  ]?: GovernanceAuditSearchQuery[Name] | undefined;
};

/** What deserves a look among the records that the filters leave. */
function SummaryBadges({ health }: { readonly health: AuditViewHealth }) {
  const t = useTranslate();
  const { highRiskCount, deniedCount, alertCount } = health;
  // A count of zero shows no badge, so an uneventful result leaves the header plain.
  return (
    <>
      {highRiskCount > 0 && <Badge tone="danger">{t("audit.highRisk", { count: highRiskCount })}</Badge>}
      {deniedCount > 0 && <Badge tone="warning">{t("audit.deniedOrFailed", { count: deniedCount })}</Badge>}
      {alertCount > 0 && <Badge tone="danger">{t("audit.alerts", { count: alertCount })}</Badge>}
    </>
  );
}

export function ProductAuditLogsPage({
  api,
}: {
  /**
   * Asks for just the two calls used here, so a caller needn't provide the whole API.
   */
  readonly api: Pick<GovernanceApi, "searchAudit" | "loadAuditDetail">;
}) {
  const t = useTranslate();
  // A month is the default and doesn't count as a filter. `isFiltered` and `clear` name the same
  // value and have to change with it.
  const [period, setPeriod] = useState<Period>("month");
  const [filters, setFilters] = useState<Filters>({});
  const [paging, setPaging] = useState(FIRST_PAGE);
  // Neither filters nor paging reset this, so the detail query keeps its record even if the list
  // no longer contains it.
  const [selected, setSelected] = useState<string>();
  const { page: number, pageSize: limit } = paging;
  // Relied on to hold only the filters that are set: its number of keys decides below whether
  // anything is filtered.
  const applied = present(filters);
  // The key has the name of the period, not the time at which it begins. That time moves with the
  // clock and would make a new key on every render.
  const log = useQuery({
    key: ["governance", "audit", period, applied, paging],
    keepPrevious: true,
    // The beginning of the period is worked out here, so a refresh moves it along. Page 1 is left
    // out of the request: the start asks for a limit of 20 and no page, page 3 for both. The
    // filters can't overwrite the other fields, as they share no names with them.
    load: async () =>
      productAuditPage(
        await api.searchAudit(
          present({
            occurredFrom: PERIODS[period](),
            ...applied,
            page: number > 1 ? number : undefined,
            limit,
          }) as GovernanceAuditSearchQuery,
        ),
      ),
  });
  const event = useQuery({
    key: ["governance", "audit-event", selected],
    enabled: selected !== undefined,
    // The fallback is there for the type; without a selection the query isn't enabled.
    load: () => api.loadAuditDetail(selected ?? ""),
  });

  // Decides whether the button for clearing is offered, and whether an empty list is explained by
  // the filters or by an empty log.
  const isFiltered = Object.keys(applied).length > 0 || period !== "month";
  // Merges one filter into the others. The page is reset because a narrower result may not reach
  // as far: page 5 at 50 a page becomes page 1, still at 50.
  const change = (next: Filters) => {
    setFilters({ ...filters, ...next });
    setPaging({ ...paging, page: 1 });
  };
  // Restores the period too, which is kept outside the filters. The chosen page size survives.
  const clear = () => {
    setFilters({});
    setPeriod("month");
    setPaging({ ...paging, page: 1 });
  };

  // All undefined until the first answer, so the header then has neither count nor badges nor
  // health.
  const { facets, health, totalCount } = log.data ?? {};
  // The people named by the log come first in the filter. Members follow only when the facets were
  // cut short, and without those already listed, so nobody appears twice.
  const actors = facets?.actors ?? [];
  // Of many people, the log names only some.
  const others = useMemberChoices(facets?.truncated === true).filter(
    ({ value }) => !actors.some(({ id }) => id === value),
  );
  // The choice that lifts a filter. A select works with strings, so its empty value stands for
  // undefined, and the handlers below turn it back.
  const all = (label: string) => ({ value: "", label });
  // The chosen type is added because the facets of the current result may lack it, and the select
  // would then have a value without a choice. With A and B in the facets and C chosen, all three
  // are offered; with A chosen, the set keeps it once. Without a choice, the empty entry is
  // filtered out.
  const targets = [...new Set([...(facets?.targetTypes ?? []), filters.targetType ?? ""])].filter(Boolean);
  // Built like the target types, for the same reason.
  const sources = [...new Set([...(facets?.sources ?? []), filters.sourceSystem ?? ""])].filter(Boolean);
  const { riskLevel, alertState, category, targetType, sourceSystem } = filters;
  // The filters inside the popover, counted on its button so that they are noticed while it is
  // closed. Risk and category make 2; search text, person and outcome have controls of their own
  // in the toolbar and aren't counted.
  const rarer = [riskLevel, alertState, category, targetType, sourceSystem].filter(Boolean);
  // Not every platform raises alerts.
  const hasAlerts = alertState !== undefined || (health?.alertCount ?? 0) > 0;
  // A chosen alert state keeps its field visible even if the result has no alerts, so that it can
  // be taken back. Search text is trimmed, and spaces alone lift the filter. Values from the
  // selects with fixed choices go through `isOneOf`, which narrows the string to the filter's type
  // and turns the choice for all into undefined. In the rows, badges mark exceptions: low risk
  // shows none, and an outcome shows only on a governance change that didn't succeed.
  return (
    <Page>
      <PageHeader
        title={t("settings.auditLog")}
        count={totalCount}
        meta={health && <SummaryBadges health={health} />}
        description={t("audit.description")}
        actions={
          <>
            {health && <AuditHealth health={health} />}
            <IconButton
              icon={RefreshCw}
              label={t("common.refresh")}
              busy={log.isFetching}
              onClick={log.refetch}
            />
          </>
        }
      />
      <Toolbar>
        <SearchField
          maxLength={200}
          placeholder={t("audit.search")}
          value={filters.query ?? ""}
          onValueChange={(query) => change({ query: query.trim() || undefined })}
        />
        <PeriodSelect
          value={period}
          onValueChange={(next) => {
            // The period isn't one of the filters, so `change` doesn't cover it and the page has
            // to be reset here.
            setPeriod(next);
            setPaging({ ...paging, page: 1 });
          }}
        />
        <Combobox
          aria-label={t("audit.person")}
          value={filters.actorId ?? ""}
          choices={[
            all(t("audit.everyone")),
            ...actors.map(({ id, displayName, email }) => ({
              value: id,
              label: displayName ?? email ?? t("audit.someone"),
            })),
            ...others.map(({ value, label }) => ({ value, label })),
          ]}
          onValueChange={(actorId) => change({ actorId: actorId || undefined })}
        />
        <Select
          aria-label={t("audit.outcome")}
          value={filters.outcome ?? ""}
          choices={[
            all(t("audit.outcome.all")),
            ...AUDIT_OUTCOMES.map((value) => ({ value, label: t(`audit.outcome.${value}`) })),
          ]}
          onValueChange={(value) => change({ outcome: isOneOf(value, AUDIT_OUTCOMES) ? value : undefined })}
        />
        <Popover>
          <PopoverTrigger>
            <Button icon={ListFilter} tone="ghost" count={rarer.length}>
              {t("audit.moreFilters")}
            </Button>
          </PopoverTrigger>
          <PopoverContent aria-label={t("audit.moreFilters")} className="pb-0">
            <Field label={t("audit.risk")}>
              <Select
                value={filters.riskLevel ?? ""}
                choices={[
                  all(t("audit.risk.all")),
                  ...AUDIT_RISK_LEVELS.map((value) => ({ value, label: t(`audit.risk.${value}`) })),
                ]}
                onValueChange={(value) =>
                  change({ riskLevel: isOneOf(value, AUDIT_RISK_LEVELS) ? value : undefined })
                }
              />
            </Field>
            {hasAlerts && (
              <Field label={t("audit.alert")}>
                <Select
                  value={alertState ?? ""}
                  choices={[
                    all(t("audit.alert.all")),
                    ...ALERT_STATES.map((value) => ({ value, label: t(`audit.alert.${value}`) })),
                  ]}
                  onValueChange={(value) =>
                    change({ alertState: isOneOf(value, ALERT_STATES) ? value : undefined })
                  }
                />
              </Field>
            )}
            <Field label={t("audit.category")}>
              <Select
                value={filters.category ?? ""}
                choices={[
                  all(t("audit.category.all")),
                  ...AUDIT_CATEGORIES.map((value) => ({ value, label: t(`audit.category.${value}`) })),
                ]}
                onValueChange={(value) =>
                  change({ category: isOneOf(value, AUDIT_CATEGORIES) ? value : undefined })
                }
              />
            </Field>
            <Field label={t("audit.targetType")}>
              <Select
                value={filters.targetType ?? ""}
                choices={[
                  all(t("audit.targetType.all")),
                  ...targets.map((value) => ({ value, label: auditTargetLabel(t, value) })),
                ]}
                onValueChange={(value) => change({ targetType: value || undefined })}
              />
            </Field>
            <Field label={t("audit.source")}>
              <Select
                value={filters.sourceSystem ?? ""}
                choices={[
                  all(t("audit.source.all")),
                  ...sources.map((value) => ({ value, label: auditSourceLabel(t, value) })),
                ]}
                onValueChange={(value) => change({ sourceSystem: value || undefined })}
              />
            </Field>
          </PopoverContent>
        </Popover>
        {isFiltered && (
          <Button tone="ghost" onClick={clear}>
            {t("audit.clearFilters")}
          </Button>
        )}
      </Toolbar>
      <AsyncView
        query={log}
        errors={{ fallback: "audit.loadFailed" }}
        isEmpty={({ entries }) => entries.length === 0}
        empty={
          <EmptyState
            icon={ScrollText}
            title={t(isFiltered ? "audit.noMatching" : "audit.empty")}
            description={t(isFiltered ? "audit.noMatchingHint" : "audit.emptyHint")}
          />
        }
      >
        {({ entries, totalCount: total }) => (
          <LogView
            aria-label={t("settings.auditLog")}
            items={entries}
            itemKey={({ id }) => id}
            itemTime={({ occurredAt }) => occurredAt}
            selected={selected}
            onSelect={setSelected}
            detailTitle={t("settings.auditLog")}
            detail={
              <AsyncView query={event} errors={{ fallback: "audit.detailLoadFailed" }}>
                {(detail) => <AuditDetail event={detail} />}
              </AsyncView>
            }
            footer={
              <NumberedPagination {...paging} total={total} disabled={log.isFetching} onChange={setPaging} />
            }
          >
            {(entry) => (
              <>
                <span className="min-w-0 grow truncate">{auditSentence(t, entry)}</span>
                {entry.outcome !== "SUCCESS" && entry.category === "GOVERNANCE_CHANGE" && (
                  <OutcomeBadge outcome={entry.outcome} />
                )}
                {entry.riskLevel !== "LOW" && <RiskBadge level={entry.riskLevel} />}
                <AlertStateBadge state={entry.alertState} />
              </>
            )}
          </LogView>
        )}
      </AsyncView>
    </Page>
  );
}
