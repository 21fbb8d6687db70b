/*
 * Shows the directory of agents or digital employees as a paged table with tabs, search, filters,
 * sorting and actions on ticked rows. The view belongs to the page above, and changes go up as
 * partial updates, come back as props and, through the query key, load the list again. The kind of
 * the screen decides which endpoint is called and which controls appear. Editor options are held
 * back until the first list has loaded, so the groups and their column arrive later. Ticks are
 * kept by worker id and translated to and from row keys, because one worker can fill several rows.
 */
import { DIRECTORY_SEGMENTS, DIRECTORY_SORTS } from "@corvane/client-sdk/agents/directory.ts";
import type { WorkerAction } from "@corvane/client-sdk/agents/workers.ts";
import { withRouteParameters } from "@corvane/client-sdk/navigation/routes.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import ArrowDownWideNarrow from "lucide-react/icons/arrow-down-wide-narrow";
import ArrowUpWideNarrow from "lucide-react/icons/arrow-up-wide-narrow";
import Bot from "lucide-react/icons/bot";
import FolderTree from "lucide-react/icons/folder-tree";
import IdCard from "lucide-react/icons/id-card";
import Plus from "lucide-react/icons/plus";
import SearchX from "lucide-react/icons/search-x";
import { useEffect, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { ColumnMenu } from "../../components/lists/ColumnMenu.tsx";
import { SelectedCount } from "../../components/lists/SelectedCount.tsx";
import type { ScrollMemory } from "../../components/lists/scrollMemory.ts";
import { useQuery } from "../../data/useQuery.ts";
import { whenIdle } from "../../data/whenIdle.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { PagedTable } from "../../memberships/PagedTable.tsx";
import { activeOnly, treeChoices } from "../choices.tsx";
import { AGENTS, may, surfaceOf, useAgentsScreen, useEditorOptions, workerRoute } from "../context.ts";
import { CreateWorkerDialog } from "../form/CreateWorkerDialog.tsx";
import { useLifecycle } from "../lifecycle/useLifecycle.tsx";
import { SetupFilters, SquadFilters } from "./AgentFilters.tsx";
import { CategoriesDialog } from "./CategoriesDialog.tsx";
import { besideSquads, directoryRows, useDirectoryColumns, useSquadColumn } from "./columns.tsx";
import { MAX_QUERY_LENGTH, OPTIONAL_COLUMNS, type DirectoryView } from "./savedView.ts";

interface ProductWorkerDirectoryProps {
  /** Kept by the page, so that the list is as it was on the way back from a worker. */
  readonly view: DirectoryView;
  readonly onViewChange: (change: Partial<DirectoryView>) => void;
  readonly scrollMemory: ScrollMemory;
  /** The employee whose page the user has come back from. */
  readonly directoryReturnId: string | undefined;
  /**
   * Read only for the initial state, so a later change of this prop opens nothing. It has no
   * effect for a viewer.
   */
  readonly openCreateOnMount: boolean;
}

export function ProductWorkerDirectory({
  view,
  onViewChange,
  scrollMemory,
  directoryReturnId,
  openCreateOnMount,
}: ProductWorkerDirectoryProps) {
  const t = useTranslate();
  const locale = useLocale();
  const { api, kind, role, navigate, onChanges } = useAgentsScreen();
  const surface = surfaceOf(kind);
  const isEmployee = kind === "DIGITAL_EMPLOYEE";
  const mayCreate = role !== "VIEWER";
  const [dialog, setDialog] = useState<"create" | "categories" | undefined>(
    openCreateOnMount && mayCreate ? "create" : undefined,
  );
  // Holds worker ids rather than row keys, so a tick survives a change of grouping, which changes
  // the row keys.
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>(new Set());
  const lifecycle = useLifecycle();
  // The hidden columns are kept out of the filters and so out of the query key, because hiding a
  // column needs no new read.
  const { hiddenColumns, ...filters } = view;
  // The kind and the locale are in the key because both change the request. With grouping on,
  // changes to squads also make the list stale, as its rows then show squads.
  const directory = useQuery({
    key: [AGENTS, "directory", kind, filters, locale],
    async load() {
      // Takes out the fields that need translating or that only one endpoint gets, so the rest can
      // be spread into both requests. A group id becomes an organization with its descendants for
      // employees, and a category for agents. Spreading an empty string adds nothing, so a filter
      // that is off is left out of the request.
      const { groupId, reversed, runtimeFilter, modelFilter, groupBySquad, squadRole, ...query } = filters;
      const page = await (isEmployee
        ? api.loadDigitalEmployeePage({
            ...query,
            locale,
            availability: "ALL",
            ...(groupId && { organizationId: groupId, includeDescendants: true }),
          })
        : api.loadDirectoryPage({
            ...query,
            locale,
            reversed,
            groupBySquad,
            squadRole,
            ...(groupId && { categoryId: groupId }),
            ...(runtimeFilter && { runtimeId: runtimeFilter }),
            ...(modelFilter && { model: modelFilter }),
          }));
      return { ...page, items: directoryRows(page) };
    },
    keepPrevious: "offline",
    invalidateOn: [onChanges(view.groupBySquad ? ["agent", "squad"] : ["agent"])],
  });
  // Seven reads, each of which would draw the list again before it is first seen.
  const [isShown, setShown] = useState(false);
  const hasLoaded = !directory.isPending;
  useEffect(() => {
    if (hasLoaded) whenIdle(() => setShown(true));
  }, [hasLoaded]);
  // Until these arrive the groups are empty. The filter for groups is then left out unless one is
  // already chosen.
  const options = useEditorOptions(undefined, isShown);
  const counts = directory.data?.counts;
  // Employees are grouped by organization and agents by category, and archived categories are not
  // offered.
  const groups = treeChoices(
    isEmployee ? (options.data?.organizations ?? []) : activeOnly(options.data?.categories),
  );
  const allColumns = useDirectoryColumns(groups, options.data, lifecycle.menuItems);
  const columns = allColumns.filter(({ id }) => !isOneOf(id, hiddenColumns));
  // The current page is sent along with the columns, so that hiding one does not move the user to
  // another page. Inside onChange, isShown is the column's new state and not the flag of the same
  // name above.
  const columnMenu = (
    <ColumnMenu
      columns={allColumns.flatMap(({ id, header }) =>
        isOneOf(id, OPTIONAL_COLUMNS) ? { id, header, isShown: !hiddenColumns.includes(id) } : [],
      )}
      onChange={(id, isShown) =>
        onViewChange({
          page: view.page,
          hiddenColumns: isShown ? hiddenColumns.filter((each) => each !== id) : [...hiddenColumns, id],
        })
      }
    />
  );
  // Takes the whole view and the scroll position along in the route. The position is read at the
  // click, since one read while rendering would be out of date after scrolling.
  const squadColumn = useSquadColumn((squadId) =>
    navigate(
      withRouteParameters(`/squads/${encodeURIComponent(squadId)}`, {
        agentDirectory: JSON.stringify({ ...view, ...scrollMemory.read() }),
      }),
    ),
  );
  // An agent in two squads has two rows, which are ticked together.
  const rows = directory.data?.items ?? [];
  // Built from the loaded rows, so ids ticked on another page stay in the state but are neither
  // counted nor acted on here. The map leaves one entry per worker: rows "s1:w1" and "s2:w1" give
  // a single w1.
  const selected = [
    ...new Map(rows.filter(({ id }) => selectedIds.has(id)).map((row) => [row.id, row])).values(),
  ];
  const keys = new Set(rows.filter(({ id }) => selectedIds.has(id)).map(({ rowKey }) => rowKey));
  // Only rows whose tick differs from before count as toggled. With "s1:w1" and "s2:w1" both
  // ticked, unticking the first leaves next with "s2:w1" alone. Adding up what is in next would
  // keep w1, but the difference is just "s1:w1", so w1 is removed and both rows lose their tick.
  function select(next: ReadonlySet<string>) {
    const toggled = rows.filter(({ rowKey }) => next.has(rowKey) !== keys.has(rowKey));
    // Starts from a copy, which keeps the ids ticked on other pages and gives React a new set to
    // notice.
    const ids = new Set(selectedIds);
    for (const { id, rowKey } of toggled) {
      if (next.has(rowKey)) ids.add(id);
      else ids.delete(id);
    }
    setSelectedIds(ids);
  }
  // True for an empty selection as well, which does no harm because the buttons that use it are
  // drawn only when something is selected.
  const allMay = (action: WorkerAction) => selected.every((worker) => may(worker, action));

  const createButton = mayCreate && (
    <Button tone="primary" icon={Plus} onClick={() => setDialog("create")}>
      {t(`${surface}.create.title`)}
    </Button>
  );
  // Decides which empty state is shown. Sorting and grouping do not count, as they arrange the
  // list rather than narrow it, but the squad role does.
  const isFiltered =
    [view.query, view.groupId, view.runtimeFilter, view.modelFilter].some(Boolean) ||
    view.segment !== "ALL" ||
    view.squadRole !== "ALL";
  // Only a list that is empty without filters offers to create a worker. For a viewer the button
  // is false, and React draws nothing.
  const empty = isFiltered ? (
    <EmptyState icon={SearchX} title={t("common.noResults")} />
  ) : (
    <EmptyState icon={isEmployee ? IdCard : Bot} title={t(`${surface}.empty`)} action={createButton} />
  );

  // A segment whose count is 0 passes undefined to its tab. In the "DISABLED" segment the
  // selection can be restored, and elsewhere it can be archived. Rows can be ticked only by those
  // who may create, and the squad column comes first whenever the page brought squads with its
  // items.
  return (
    <Page>
      <PageHeader
        title={t(`nav.${surface}`)}
        count={counts?.ALL}
        description={t(`${surface}.description`)}
        actions={
          <>
            {!isEmployee && mayCreate && (
              <Button icon={FolderTree} onClick={() => setDialog("categories")}>
                {t("agents.category.manage")}
              </Button>
            )}
            {createButton}
          </>
        }
      />
      <Tabs
        aria-label={t("common.status")}
        value={view.segment}
        onValueChange={(segment) => onViewChange({ segment })}
        tabs={DIRECTORY_SEGMENTS.map((value) => ({
          value,
          label: t(`agents.segment.${value}`),
          count: counts?.[value] || undefined,
        }))}
      >
        <Toolbar
          end={
            selected.length === 0 ? (
              columnMenu
            ) : (
              <>
                <SelectedCount count={selected.length} />
                {view.segment === "DISABLED" ? (
                  <Button
                    busy={lifecycle.isPending}
                    disabled={!allMay("RESTORE")}
                    onClick={() => lifecycle.restore(selected)}
                  >
                    {t("agents.controls.restore")}
                  </Button>
                ) : (
                  <Button
                    busy={lifecycle.isPending}
                    disabled={!allMay("ARCHIVE")}
                    onClick={() => void lifecycle.archive(selected)}
                  >
                    {t("agents.controls.archive")}
                  </Button>
                )}
                {isEmployee && (
                  <Button
                    tone="danger"
                    disabled={lifecycle.isPending || !allMay("DELETE")}
                    onClick={() => void lifecycle.remove(selected)}
                  >
                    {t("common.delete")}
                  </Button>
                )}
              </>
            )
          }
        >
          <SearchField
            what={t(`nav.${surface}`)}
            maxLength={MAX_QUERY_LENGTH}
            value={view.query}
            onValueChange={(query) => onViewChange({ query })}
          />
          {(groups.length > 0 || view.groupId !== "") && (
            <Combobox
              aria-label={t(`${surface}.group`)}
              value={view.groupId}
              choices={[{ value: "", label: t(`${surface}.allGroups`) }, ...groups]}
              onValueChange={(groupId) => onViewChange({ groupId })}
            />
          )}
          {!isEmployee && <SetupFilters view={view} onViewChange={onViewChange} options={options.data} />}
          <Select
            aria-label={t("agents.sort.label")}
            value={view.sort}
            choices={DIRECTORY_SORTS.map((value) => ({ value, label: t(`agents.sort.${value}`) }))}
            onValueChange={(sort) => onViewChange({ sort })}
          />
          {!isEmployee && (
            <>
              <IconButton
                icon={view.reversed ? ArrowUpWideNarrow : ArrowDownWideNarrow}
                label={t("agents.sort.reverse")}
                aria-pressed={view.reversed}
                onClick={() => onViewChange({ reversed: !view.reversed })}
              />
              <SquadFilters view={view} onViewChange={onViewChange} />
            </>
          )}
        </Toolbar>
        <PageBody>
          <PagedTable
            aria-label={t(`nav.${surface}`)}
            query={directory}
            columns={directory.data?.itemSquads ? [squadColumn, ...columns.map(besideSquads)] : columns}
            rowKey={({ rowKey }) => rowKey}
            rowHeight={53}
            selection={mayCreate ? { keys, onChange: select } : undefined}
            activeKey={directoryReturnId}
            paging={view}
            scrollMemory={scrollMemory}
            onPagingChange={onViewChange}
            onOpen={(worker) => navigate(workerRoute(worker))}
            empty={empty}
          />
        </PageBody>
      </Tabs>
      {lifecycle.dialog}
      {dialog === "create" && <CreateWorkerDialog onClose={() => setDialog(undefined)} />}
      {dialog === "categories" && (
        <CategoriesDialog counts={directory.data?.categoryCounts} onClose={() => setDialog(undefined)} />
      )}
    </Page>
  );
}
