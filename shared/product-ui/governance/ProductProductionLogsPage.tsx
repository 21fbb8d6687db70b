/*
 * Shows production log entries as a searchable, paged list with a detail pane. Search text, level,
 * period and paging live in the page's state; together they form the query key, so a change to one
 * of them leads to another search through the api. The result goes through AsyncView to LogView,
 * which draws the rows and, for the entry whose trace id is selected, the detail. Each filter
 * change must also go back to page one, because the old page number belongs to the old result set.
 */
import type { ProductionLogEntry } from "@corvane/client-sdk/governance/productionLogs.ts";
import {
  PRODUCTION_LOG_PAGE_SIZE,
  PRODUCTION_LOG_PAGE_SIZES,
  type ProductionLogQuery,
} from "@corvane/client-sdk/governance/queries.ts";
import { PRODUCTION_LOG_LEVELS } from "@corvane/client-sdk/governance/vocabulary.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import Copy from "lucide-react/icons/copy";
import Logs from "lucide-react/icons/logs";
import RefreshCw from "lucide-react/icons/refresh-cw";
import { useState } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { cn } from "../components/cn.ts";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { productToast } from "../components/feedback/ProductToaster.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { Select } from "../components/forms/Select.tsx";
import { DescriptionItem, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { Page, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { LogView } from "../components/lists/LogView.tsx";
import { NumberedPagination } from "../components/lists/NumberedPagination.tsx";
import { copyTextToClipboard } from "../components/text/copyText.ts";
import { useQuery } from "../data/useQuery.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import type { GovernanceApi } from "./api.ts";
import { PERIODS, PeriodSelect, type Period } from "./PeriodSelect.tsx";

/**
 * ERROR is compared exactly; every other level string, even one that is not known here, gets the
 * warning badge.
 */
function ProductionLogLevelBadge({ level }: { readonly level: string }) {
  const t = useTranslate();
  return level === "ERROR" ? (
    <Badge tone="danger">{t("productionLogs.levelError")}</Badge>
  ) : (
    <Badge tone="warning">{t("productionLogs.levelWarn")}</Badge>
  );
}

/**
 * Shows the trace id in full, breaking inside it where needed, so that it can be read as well as
 * copied.
 */
function ProductionLogTraceId({ traceId }: { readonly traceId: string }) {
  const t = useTranslate();
  const copy = async () => {
    // Failure ends in a toast here, which is why the click handler can discard the promise with
    // void.
    try {
      // Awaited so that the success toast appears only once the copy has gone through; a rejection
      // skips it and lands in the catch.
      await copyTextToClipboard(traceId);
      productToast.success(t("productionLogs.traceCopied"));
    } catch {
      productToast.error(t("productionLogs.traceCopyFailed"));
    }
  };
  return (
    <span className="flex items-start gap-1">
      <span className="font-mono text-xs break-all">{traceId}</span>
      <IconButton
        icon={Copy}
        size="compact"
        className="-my-1"
        label={t("productionLogs.copyTrace")}
        onClick={() => void copy()}
      />
    </span>
  );
}

/**
 * The pre element with wrapping keeps the line breaks of a stack and the indentation of JSON,
 * while long lines still fold inside the pane.
 */
const ProductionLogDetailSection = ({
  label,
  value,
  danger = false,
}: {
  readonly label: string;
  readonly value: string;
  /**
   * Colours the text only; LogDetail sets it for the message of an ERROR entry, and the stack and
   * diagnostic stay neutral.
   */
  readonly danger?: boolean;
}) => (
  <section className="mt-5">
    <h3 className="mb-1.5 text-sm font-medium">{label}</h3>
    <pre
      className={cn(
        "rounded-md bg-fill p-3 font-mono text-xs break-words whitespace-pre-wrap",
        danger && "text-danger-ink",
      )}
    >
      {value}
    </pre>
  </section>
);

/**
 * Each word here is also the last part of a translation key under productionLogs.place, so a new
 * place needs its text as well.
 */
const PLACES = ["workbench", "work-messages", "desensitization"] as const;

/** Routes such as "desktop://desensitization/install". */
function placeOf(t: Translate, route: string): string {
  const [, place = ""] = /^desktop:\/\/([^/]+)/.exec(route) ?? [];
  // A place outside PLACES, including the empty one, falls back to the raw route, so the reader
  // still sees where the entry came from.
  return isOneOf(place, PLACES) ? t(`productionLogs.place.${place}`) : route;
}

/**
 * The message is shown as type and text, such as "TypeError: x is not a function". Stack and
 * diagnostic get a section only when there is something in them; stack lines are joined with line
 * breaks and the diagnostic is printed as JSON indented by two spaces.
 */
function LogDetail({ entry }: { readonly entry: ProductionLogEntry }) {
  const t = useTranslate();
  const format = useFormat();
  return (
    <div>
      <div className="mb-4 flex items-center gap-2">
        <ProductionLogLevelBadge level={entry.level} />
        <span className="min-w-0 truncate font-semibold">{placeOf(t, entry.route)}</span>
      </div>
      <DescriptionList>
        <DescriptionItem label={t("productionLogs.time")}>
          {format.date(entry.occurredAt, { dateStyle: "medium", timeStyle: "medium" })}
        </DescriptionItem>
        <DescriptionItem label={t("productionLogs.member")}>{entry.actorDisplayName}</DescriptionItem>
        <DescriptionItem label={t("productionLogs.errorCode")}>
          <span className="font-mono text-xs break-all">{entry.errorCode}</span>
        </DescriptionItem>
        <DescriptionItem label={t("productionLogs.traceId")}>
          <ProductionLogTraceId traceId={entry.traceId} />
        </DescriptionItem>
      </DescriptionList>
      <ProductionLogDetailSection
        label={t("productionLogs.message")}
        value={`${entry.exceptionType}: ${entry.message}`}
        danger={entry.level === "ERROR"}
      />
      {entry.stack.length > 0 && (
        <ProductionLogDetailSection label={t("productionLogs.stack")} value={entry.stack.join("\n")} />
      )}
      {entry.diagnostic && (
        <ProductionLogDetailSection
          label={t("productionLogs.diagnostic")}
          value={JSON.stringify(entry.diagnostic, undefined, 2)}
        />
      )}
    </div>
  );
}

export function ProductProductionLogsPage({
  api,
}: {
  /**
   * Narrowed to the one call the page makes, so a caller can pass any object that has it.
   */
  readonly api: Pick<GovernanceApi, "searchProductionLogs">;
}) {
  const t = useTranslate();
  const [query, setQuery] = useState("");
  // An empty string is the choice for all levels.
  const [level, setLevel] = useState("");
  const [period, setPeriod] = useState<Period>("all");
  // Pages count from 1. Number and size are kept in one object because the pagination reports both
  // together through setPaging.
  const [paging, setPaging] = useState({ page: 1, pageSize: PRODUCTION_LOG_PAGE_SIZE });
  // Holds a trace id and not the entry itself, so the detail is looked up anew in whatever items
  // are loaded.
  const [selected, setSelected] = useState<string>();
  // Leaves out what does not filter: the empty level becomes undefined, and a search of only
  // spaces trims to "" and then undefined. Since the trimmed text goes into the query key, "abc"
  // and "abc " are the same search.
  const filters = present({
    level: isOneOf(level, PRODUCTION_LOG_LEVELS) ? level : undefined,
    query: query.trim() || undefined,
  });
  // Decides which empty state is shown: no matches for the filters, or no entries at all. It
  // counts keys, so it depends on present dropping the undefined ones. The period is checked apart
  // because it is not among the filters.
  const isFiltered = Object.keys(filters).length > 0 || period !== "all";
  const log = useQuery({
    key: ["governance", "production-logs", period, filters, paging],
    keepPrevious: true,
    // The start time is worked out inside load, at the moment of the search, while the key holds
    // just the name of the period. A refresh therefore asks PERIODS again under the same key.
    load: () =>
      api.searchProductionLogs(
        present({ ...filters, occurredFrom: PERIODS[period](), ...paging }) as ProductionLogQuery,
      ),
  });
  // Keeps the chosen page size: page 7 with 50 a page becomes page 1 with 50 a page.
  const toFirstPage = () => setPaging({ ...paging, page: 1 });
  return (
    <Page>
      <PageHeader
        title={t("settings.productionLogs")}
        description={t("productionLogs.description")}
        actions={
          <IconButton
            icon={RefreshCw}
            label={t("common.refresh")}
            busy={log.isFetching}
            onClick={log.refetch}
          />
        }
      />
      <Toolbar>
        <SearchField
          className="w-72"
          maxLength={200}
          placeholder={t("productionLogs.search")}
          value={query}
          onValueChange={(next) => {
            // Both state changes happen in one event handler, so React renders once with the new
            // text and page 1, and no key pairs the new text with the old page.
            setQuery(next);
            toFirstPage();
          }}
        />
        <PeriodSelect
          value={period}
          onValueChange={(next) => {
            setPeriod(next);
            toFirstPage();
          }}
        />
        <Select
          aria-label={t("productionLogs.level")}
          value={level}
          choices={[
            { value: "", label: t("productionLogs.levelAll") },
            { value: "ERROR", label: t("productionLogs.levelError") },
            { value: "WARN", label: t("productionLogs.levelWarn") },
          ]}
          onValueChange={(next) => {
            setLevel(next);
            toFirstPage();
          }}
        />
      </Toolbar>
      <AsyncView
        query={log}
        errors={{ fallback: "productionLogs.loadFailed" }}
        empty={
          isFiltered ? (
            <EmptyState icon={Logs} title={t("common.noResults")} />
          ) : (
            <EmptyState
              icon={Logs}
              title={t("productionLogs.emptyTitle")}
              description={t("productionLogs.emptyDescription")}
            />
          )
        }
      >
        {({ items, total }) => {
          // The selection counts only while its entry is among the loaded items. After paging or
          // filtering it away, entry is undefined and both the marked row and the detail go; the
          // id stays in state, so they return when the entry is loaded again.
          const entry = items.find(({ traceId }) => traceId === selected);
          // Trace ids serve as row keys and as the selection, so they have to be unique within a
          // page. In a row, level is read under the name shown because level already means the
          // filter, and an empty place or member name is filtered out so that no lone separator
          // remains.
          return (
            <LogView
              aria-label={t("settings.productionLogs")}
              items={items}
              itemKey={({ traceId }) => traceId}
              itemTime={({ occurredAt }) => occurredAt}
              selected={entry?.traceId}
              onSelect={setSelected}
              detailTitle={t("settings.productionLogs")}
              detail={entry && <LogDetail entry={entry} />}
              footer={
                <NumberedPagination
                  {...paging}
                  total={total}
                  pageSizes={PRODUCTION_LOG_PAGE_SIZES}
                  disabled={log.isFetching}
                  onChange={setPaging}
                />
              }
            >
              {({ level: shown, message, route, actorDisplayName }) => (
                <>
                  <ProductionLogLevelBadge level={shown} />
                  <span className="min-w-0 grow truncate">{message}</span>
                  <span className="max-w-48 shrink-0 truncate text-sm text-muted">
                    {[placeOf(t, route), actorDisplayName].filter(Boolean).join(" · ")}
                  </span>
                </>
              )}
            </LogView>
          );
        }}
      </AsyncView>
    </Page>
  );
}
