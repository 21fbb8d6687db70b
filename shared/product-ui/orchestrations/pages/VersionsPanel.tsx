/*
 * Lists the published versions of one orchestration, newest state from the server page by page,
 * and lets an editor activate one that is not active. Search text, date range and page share one
 * view state, which feeds both the request and its key. How much of the frame is drawn depends on
 * the total and on whether a filter is set: a short list has no filter bar, and a single page no
 * pagination.
 */
import History from "lucide-react/icons/history";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { DateRange, dateRangeRequest } from "../governance/DateRange.tsx";

/**
 * Used for the view state, the request and the pagination alike; the three must agree, or the page
 * numbers would not match the rows fetched.
 */
const PAGE_SIZE = 20;
/** So many need no search. */
const FEW = 5;

interface VersionsPanelProps {
  readonly orchestrationId: string;
  readonly canEdit: boolean;
  /**
   * May return undefined for somebody unknown; the line under the version then simply leaves the
   * name out.
   */
  readonly memberName: (actorId: string) => string | undefined;
}

/** What has been published; any of it can be made the one that runs. */
export function VersionsPanel({ orchestrationId, canEdit, memberName }: VersionsPanelProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  // `from` and `to` lie in the same state as the paging, so `DateRange` can take `view` and
  // `change` directly.
  const [view, change] = usePagedView({ query: "", from: "", to: "", pageSize: PAGE_SIZE });
  const { query, from, to, page } = view;
  // The orchestration's id is part of the key, so its versions are kept apart from those of
  // another. The previous rows stay visible while a new filter or page loads.
  const versions = useQuery({
    key: [ORCHESTRATIONS, "versions", orchestrationId, view],
    load: () => {
      // The range is converted only when loading; the key keeps the two values as they were
      // entered.
      const published = dateRangeRequest({ from, to });
      // The arguments go by position: the two ends of the range come last, after the locale.
      return api.loadPublishedVersionPage(
        orchestrationId,
        query,
        page,
        PAGE_SIZE,
        locale,
        published.from,
        published.to,
      );
    },
    keepPrevious: true,
  });
  // Separates "nothing published yet" from "nothing found". With a total of 0 and no filter, only
  // the empty state is drawn; with a filter, the search bar stays above the "no results" message
  // so that the filter can be cleared. Unfiltered, 5 versions show no search bar and 6 do.
  const isFiltered = [query, from, to].some(Boolean);
  // One command object serves all rows. Each button looks for its own `snapshotId` among the
  // pending inputs, so only the rows being activated appear busy, and several may be so at once.
  // The active version has no button.
  const activation = useOrchestrationCommand();
  // The list stands between two optional parts: the filters above and the pagination below.
  // Pagination needs more than one page, so 20 versions show none and 21 do.
  return (
    <AsyncView query={versions}>
      {({ items, total }) =>
        total === 0 && !isFiltered ? (
          <EmptyState icon={History} title={t("orchestration.versions.empty")} />
        ) : (
          <>
            {(total > FEW || isFiltered) && (
              <div className="flex flex-wrap gap-2 px-4 pt-3 pb-1">
                <SearchField
                  what={t("orchestration.versions.title")}
                  value={query}
                  onValueChange={(next) => change({ query: next })}
                />
                <DateRange value={view} onChange={change} />
              </div>
            )}
            {total === 0 && <EmptyState icon={History} title={t("common.noResults")} />}
            <ul className="min-h-0 grow divide-y divide-line overflow-y-auto px-4">
              {items.map(({ snapshotId, number, publishedAt, publishedBy, nodeCount, active }) => (
                <li key={snapshotId} className="flex min-h-14 items-center gap-3 py-2">
                  <span className="min-w-0 grow">
                    <span className="flex items-center gap-2 font-medium">
                      {t("orchestration.versions.name", { version: number })}
                      {active && (
                        <Badge dot tone="success">
                          {t("orchestration.versions.active")}
                        </Badge>
                      )}
                    </span>
                    <span className="block truncate text-sm text-muted">
                      <RelativeTime value={publishedAt} />
                      {[memberName(publishedBy), t("orchestration.canvas.hidden", { count: nodeCount })]
                        .filter(Boolean)
                        .map((part) => ` · ${part}`)}
                    </span>
                  </span>
                  {canEdit && !active && (
                    <Button
                      size="compact"
                      busy={activation.pendingInputs.some((form) => form["snapshotId"] === snapshotId)}
                      onClick={() =>
                        activation.mutate({
                          command: "activate-published-version",
                          orchestrationId,
                          snapshotId,
                        })
                      }
                    >
                      {t("orchestration.versions.activate")}
                    </Button>
                  )}
                </li>
              ))}
            </ul>
            {total > PAGE_SIZE && (
              <NumberedPagination
                className="p-3"
                page={page}
                pageSize={PAGE_SIZE}
                total={total}
                onChange={change}
              />
            )}
          </>
        )
      }
    </AsyncView>
  );
}
