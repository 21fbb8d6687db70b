/*
 * Renders a usage report as a sortable, paged table with one row per entity, and turns entities
 * and model providers into display names. The table keeps no state of its own: rows come from the
 * report, sorting and page from the query. A click on a header or on the pager goes out through
 * onQueryChange, and the table changes once the parent passes new props. The metric that sorts the
 * table also decides what the share column measures.
 */
import { DISPLAY_NAMES } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { UsageEntity, UsageReport, UsageRow } from "@corvane/client-sdk/usage/report.ts";
import type { UsageAttribution, UsageReportQuery, UsageSort } from "@corvane/client-sdk/usage/reportQuery.ts";
import type { Translate } from "@corvane/localization";
import TriangleAlert from "lucide-react/icons/triangle-alert";
import { ShareBar } from "../components/charts/ShareBar.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { IdentityAvatar } from "../components/identity/IdentityAvatar.tsx";
import { ProductMemberAvatar } from "../components/identity/ProductMemberAvatar.tsx";
import { DataTable, type Column } from "../components/lists/DataTable.tsx";
import type { Sort } from "../components/lists/sorting.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { UsageCostAmounts } from "./UsageCostAmounts.tsx";
import { formatHours, measureOf } from "./UsageMetrics.tsx";

/** Connections come with the name that people gave them. */
export function providerName(provider: string, t: Translate): string {
  if (provider === "CUSTOM") return t("models.custom.title");
  // Object.hasOwn leaves out inherited keys, so a provider named "toString" comes back as that
  // text and not as a function from the prototype. A provider without an entry shows its raw key.
  return Object.hasOwn(DISPLAY_NAMES, provider)
    ? DISPLAY_NAMES[provider as keyof typeof DISPLAY_NAMES]
    : provider;
}

/**
 * Without a name, the id picks the message: for MODEL, id "" gives usage.none.MODEL and any other
 * id gives usage.gone.MODEL. An empty name is kept, because ?? replaces only null and undefined.
 */
export const entityName = ({ id, name }: UsageEntity, attribution: UsageAttribution, t: Translate): string =>
  name ?? t(`usage.${id === "" ? "none" : "gone"}.${attribution}`);

function EntityAvatar({
  entity,
  attribution,
  label,
}: {
  readonly entity: UsageEntity;
  readonly attribution: UsageAttribution;
  readonly label: string;
}) {
  const { id, avatarUrl, avatarPreset } = entity;
  // An empty id stands for usage that belongs to no entity, so there is nobody to picture.
  if (id === "") return undefined;
  if (attribution === "ORIGIN") {
    return (
      <ProductMemberAvatar
        actorId={id}
        label={label}
        avatarUrl={avatarUrl}
        avatarPreset={avatarPreset}
        size="tiny"
      />
    );
  }
  if (attribution !== "AGENT") return undefined;
  return (
    <IdentityAvatar identityType="AGENT" stableId={id} label={label} avatarUrl={avatarUrl} size="tiny" />
  );
}

interface UsageTableProps {
  readonly report: UsageReport;
  readonly query: UsageReportQuery;
  readonly onQueryChange: (change: Partial<UsageReportQuery>) => void;
  readonly onOpen: (row: UsageRow) => void;
}

export function UsageTable({ report, query, onQueryChange, onOpen }: UsageTableProps) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const { attribution, rows, total, totals } = report;
  // The report's totals, not the sum of the visible rows, are the base of the shares, so shares on
  // one page need not add up to 1.
  const whole = measureOf(totals, query.sort);
  // The id does three jobs: it names the column, selects the usage.metric message and becomes
  // query.sort when the header is clicked. It must therefore be a UsageSort.
  const figure = (id: UsageSort, cell: Column<UsageRow>["cell"], width: number): Column<UsageRow> => ({
    id,
    header: t(`usage.metric.${id}`),
    width,
    align: "end",
    sortable: true,
    secondary: id === "time",
    cell,
  });
  const columns: Column<UsageRow>[] = [
    {
      id: "name",
      header: t(`usage.by.${attribution}`),
      cell(row) {
        const name = entityName(row, attribution, t);
        // Only for MODEL is the detail a provider key that needs translating; elsewhere it is
        // shown as it stands.
        const detail = attribution === "MODEL" && row.detail ? providerName(row.detail, t) : row.detail;
        return (
          <span className="flex items-center gap-2">
            <EntityAvatar entity={row} attribution={attribution} label={name} />
            <span className={row.name === undefined ? "truncate text-muted" : "truncate font-medium"}>
              {name}
            </span>
            {detail && <span className="truncate text-sm text-muted">{detail}</span>}
          </span>
        );
      },
    },
    {
      id: "share",
      header: t("usage.share"),
      width: 170,
      // With a total of 200 tokens, a row of 50 gets 0.25. A total of 0 gives 0 instead of
      // dividing by zero. When sorting by cost, a row without amounts leaves the cell empty, as a
      // bar of 0 would claim that it was free.
      cell: (row) =>
        // What has no price may cost anything.
        (query.sort !== "cost" || row.cost.amounts.length > 0) && (
          <ShareBar value={whole === 0 ? 0 : measureOf(row, query.sort) / whole} />
        ),
    },
    figure(
      "cost",
      ({ cost }) => (
        <span className="inline-flex max-w-full items-center justify-end gap-1.5">
          {cost.unpricedRecords > 0 && cost.amounts.length > 0 && (
            <TriangleAlert aria-hidden="true" className="size-3.5 shrink-0 text-warning-ink" />
          )}
          <UsageCostAmounts cost={cost} locale={locale} t={t} />
        </span>
      ),
      170,
    ),
    figure("tokens", ({ totalTokens }) => format.compactNumber(totalTokens), 100),
    figure("time", ({ elapsedMillis }) => formatHours(format, elapsedMillis), 110),
  ];
  /** The greatest first, unless that is how they are. */
  function changeSort(sort: Sort | undefined): void {
    // No sort at all means the current column was clicked again. The cast holds because only the
    // columns made by figure are sortable, and their ids are UsageSort values.
    const column = (sort?.columnId ?? query.sort) as UsageSort;
    // The direction the table proposes is ignored. From cost descending, a click on cost gives
    // ascending and a click on tokens gives tokens descending; from cost ascending, cost turns
    // descending again.
    const isAscending = column === query.sort && query.direction === "desc";
    // A new order puts other rows on each page, so the view goes back to page 1.
    onQueryChange({ sort: column, direction: isAscending ? "asc" : "desc", page: 1 });
  }
  return (
    <DataTable
      aria-label={t(`usage.by.${attribution}`)}
      className="shrink-0 grow-0"
      columns={columns}
      rows={rows}
      rowKey={({ id }) => id}
      onOpen={onOpen}
      sort={{ columnId: query.sort, direction: query.direction === "asc" ? "ascending" : "descending" }}
      onSortChange={changeSort}
      footer={rows.length === 0 && <EmptyState title={t("common.noResults")} />}
      {...(total > query.pageSize && {
        pagination: {
          page: query.page,
          pageSize: query.pageSize,
          total,
          pageSizes: [10, 20, 50, 100],
          onChange: onQueryChange,
        },
      })}
    />
  );
}
