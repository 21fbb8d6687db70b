/*
 * Fills the panel beside the canvas with the steps of the followed run and, below them, a paged
 * history of the flow's runs. The two meet in the monitor: a click in the history calls follow,
 * the store then gets the other run, and both the steps above and the highlighted row change with
 * it. The history is loaded by its own query, which depends on the filters and the page and is
 * loaded again when runs change. RunPanel itself holds no state.
 */
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { Locale } from "@corvane/localization";
import Play from "lucide-react/icons/play";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useStore } from "../../data/store.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { usePagedView } from "../../memberships/PagedTable.tsx";
import { useOrchestrationsScreen } from "../context.ts";
import { useEditor } from "../editor/context.ts";
import { KeepAsTest } from "./KeepAsTest.tsx";
import type { RunMonitor } from "./monitor.ts";
import { isHiddenRun } from "./nodeRuns.ts";
import { RunStatusBadge } from "./RunStatusBadge.tsx";
import { RunStatusFilter, type RunStatusChoice } from "./RunStatusFilter.tsx";
import { RunSteps } from "./RunSteps.tsx";
import { runHistoryMetadataText, runReasonText } from "./texts.ts";

/**
 * Handed to onRunChanges as the milliseconds for reloading the list.
 */
const RELOAD_MS = 300;
/** So many need no search. */
const FEW = 5;

/**
 * Lists the runs page by page, with a search and a status filter once there is enough to search
 * through.
 */
function History({
  orchestrationId,
  monitor,
  locale,
}: {
  readonly orchestrationId: string;
  readonly monitor: RunMonitor;
  readonly locale: Locale;
}) {
  const [t, format] = [useTranslate(), useFormat()];
  // Gives the name of whoever started a run, with a text for former members to fall back on.
  const nameOf = useMemberNames();
  const { api, onRunChanges } = useOrchestrationsScreen();
  // Search, status and page live in one object, so that a single value can stand in the query key.
  // The cast widens the literal to all the choices that the filter can make.
  const [view, change] = usePagedView({
    query: "",
    status: "ALL" as RunStatusChoice,
    pageSize: 10,
  });
  const { query, status, page, pageSize } = view;
  // Tells a flow without runs from a search without hits, which need different texts.
  const isFiltered = query !== "" || status !== "ALL";
  // Picks out the id alone, so the list need not be rendered anew when just the view of the same
  // run is refreshed.
  const shownId = useStore(monitor.store, ({ runId }) => runId);
  // With the whole view in the key, each mix of search, status and page is a query of its own.
  // keepPrevious leaves the old rows in place while the next ones load, so the search field is not
  // torn out under somebody who types.
  const history = useQuery({
    key: ["orchestrationRuns", "of", orchestrationId, view],
    // No search and the choice ALL are both sent as undefined: ALL exists for the filter and is
    // not a status of a run.
    load: () =>
      api.loadProductRunPage(
        orchestrationId,
        page,
        pageSize,
        query || undefined,
        status === "ALL" ? undefined : status,
        locale,
      ),
    keepPrevious: true,
    invalidateOn: [onRunChanges(RELOAD_MS)],
  });
  // With no runs and no filter, the hint stands alone. With a filter and no hits, the fields must
  // stay, or nobody could clear them again. Unfiltered, 5 runs show no search and 6 do; page
  // numbers come with the 11th, as a page holds 10.
  return (
    <AsyncView query={history}>
      {({ items, total }) =>
        total === 0 && !isFiltered ? (
          <EmptyState
            icon={Play}
            title={t("orchestration.run.none")}
            description={t("orchestration.run.noneHint")}
          />
        ) : (
          <>
            {(total > FEW || isFiltered) && (
              <div className="mb-1 flex flex-wrap gap-2">
                <SearchField
                  what={t("nav.runs")}
                  className="min-w-32 grow basis-0"
                  value={query}
                  onValueChange={(next) => change({ query: next })}
                />
                <RunStatusFilter value={status} onValueChange={(next) => change({ status: next })} />
              </div>
            )}
            {total === 0 && <EmptyState icon={Play} title={t("common.noResults")} />}
            <ul className="-mx-1.5">
              {items.map((run) => (
                <li key={run.id}>
                  <button
                    type="button"
                    aria-current={run.id === shownId || undefined}
                    className="grid w-full grid-cols-[minmax(0,1fr)_auto] gap-x-2 rounded-md px-1.5 py-2 text-left hover:bg-fill aria-[current]:bg-accent-soft"
                    onClick={() => monitor.follow(run.id)}
                  >
                    <span className="flex items-center gap-2 truncate">
                      <RunStatusBadge run={run} />
                      <span className="truncate">{nameOf(run.startedBy, t("permissions.formerMember"))}</span>
                    </span>
                    <span className="text-sm text-muted">
                      <RelativeTime value={run.startedAt} />
                    </span>
                    <span className="col-span-2 truncate text-sm text-muted">
                      {runHistoryMetadataText(run, locale, t)}
                    </span>
                    <span className="col-span-2 line-clamp-2 text-sm text-muted empty:hidden">
                      {runReasonText(run, t, format)}
                    </span>
                  </button>
                </li>
              ))}
            </ul>
            {total > pageSize && <NumberedPagination {...{ page, pageSize, total }} onChange={change} />}
          </>
        )
      }
    </AsyncView>
  );
}

/** Beside the canvas: the steps of the run that is shown, and the runs before it. */
export function RunPanel({
  orchestrationId,
  monitor,
  canEdit,
}: {
  readonly orchestrationId: string;
  /**
   * Shared by the steps and the history, so both speak of the same run.
   */
  readonly monitor: RunMonitor;
  /**
   * Decides only whether a run can be kept as a test; reading the steps and the history does not
   * depend on it.
   */
  readonly canEdit: boolean;
}) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { canvas } = useEditor();
  // Undefined as long as no run has been loaded. The steps and the heading are then left out, and
  // the history fills the panel.
  const view = useStore(monitor.store, (state) => state.view);
  // Keeping a run as a test takes four things at once: the right to edit, a debug run, an end to
  // it, and details that are not hidden. A click on a step selects its node on the canvas and does
  // not open a result here.
  return (
    <div className="min-h-0 grow overflow-y-auto px-4 py-3">
      {view && (
        <div className="mb-4">
          <RunSteps view={view} onSelect={(nodeId) => canvas.select([nodeId])} />
          {canEdit && view.debugPolicy && isFinishedRunStatus(view.run.status) && !isHiddenRun(view) && (
            <KeepAsTest view={view} />
          )}
        </div>
      )}
      {view && <h3 className="mb-1 text-sm font-medium text-muted">{t("orchestration.run.history")}</h3>}
      <History orchestrationId={orchestrationId} monitor={monitor} locale={locale} />
    </div>
  );
}
