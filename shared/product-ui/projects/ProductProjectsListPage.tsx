/*
 * Shows the projects as a table that can be searched, filtered by status, sorted and paged. The
 * query is owned by the parent: each control reports a change through onQueryChange, and the new
 * query and its result come back as props. The one piece of state here is whether the dialog for a
 * new project is open. An empty result gets one of two explanations, depending on whether the
 * query could be the cause.
 */
import { PROJECT_SORTS, type ProjectListQuery } from "@corvane/client-sdk/projects/queries.ts";
import {
  PROJECT_STATUSES,
  type ProjectCreateInput,
  type ProjectListItem,
  type ProjectListPage,
} from "@corvane/client-sdk/projects/records.ts";
import FolderKanban from "lucide-react/icons/folder-kanban";
import Lock from "lucide-react/icons/lock";
import Plus from "lucide-react/icons/plus";
import SearchX from "lucide-react/icons/search-x";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { DataTable, type Column } from "../components/lists/DataTable.tsx";
import { TIME_COLUMN_WIDTH } from "../components/lists/timeColumn.ts";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import type { AsyncState } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { WorkAssignees } from "../workItems/fields/chips.tsx";
import { WorkPriorityIcon } from "../workItems/fields/glyphs.tsx";
import { workPriorityLabel } from "../workItems/fields/labels.ts";
import { SortMenu } from "../workItems/lists/SortMenu.tsx";
import { CreateProjectDialog, type LoadOrganizations } from "./dialogs.tsx";
import { projectOwners, ProjectProgressCell, projectSharingSummary, ProjectStatusBadge } from "./parts.tsx";

interface ProductProjectsListPageProps {
  /**
   * The state of loading the result, separate from the query that asked for it; its data can be
   * absent, which leaves the header without a count.
   */
  readonly page: AsyncState<ProjectListPage>;
  readonly query: ProjectListQuery;
  /**
   * Receives only the fields that change, so the owner has to merge them into the current query.
   */
  readonly onQueryChange: (change: Partial<ProjectListQuery>) => void;
  /**
   * When false, both ways to create go away: the button in the header and the one in the empty
   * state.
   */
  readonly canCreate: boolean;
  readonly onCreate: (input: ProjectCreateInput) => Promise<unknown>;
  readonly loadSharingOrganizations: LoadOrganizations;
  readonly onOpen: (projectId: string) => void;
}

/**
 * A hook because the headers and labels need the translator, so it must be called unconditionally
 * while rendering. The name column is the one without a fixed width.
 */
function useColumns(): Column<ProjectListItem>[] {
  const t = useTranslate();
  return [
    {
      id: "name",
      header: t("common.name"),
      // The min-w-0 is needed for truncation: a flex child does not shrink below its content by
      // default, so a long name would push the row wider. The lock appears for PRIVATE projects
      // alone and speaks the sharing summary to screen readers, while the folder is mere
      // decoration and hidden from them.
      cell: (project) => (
        <span className="flex items-center gap-3 py-1">
          <span className="grid size-8 shrink-0 place-items-center rounded-md bg-fill text-muted">
            <FolderKanban aria-hidden="true" className="size-4" />
          </span>
          <span className="min-w-0">
            <span className="flex items-center gap-1.5 font-medium">
              <span className="truncate">{project.name}</span>
              {project.visibility === "PRIVATE" && (
                <Lock
                  role="img"
                  aria-label={projectSharingSummary(project, t)}
                  className="size-3 shrink-0 text-muted"
                />
              )}
            </span>
            <span className="block truncate text-sm text-muted">{project.description}</span>
          </span>
        </span>
      ),
    },
    {
      id: "status",
      header: t("common.status"),
      width: 116,
      cell: ({ status }) => <ProjectStatusBadge status={status} />,
    },
    {
      id: "priority",
      header: t("workItems.field.priority"),
      width: 76,
      secondary: true,
      // The icon stands without text, so the wrapper names it twice: for screen readers by the
      // label and for the mouse by the title.
      cell: ({ priority }) => (
        <span role="img" aria-label={workPriorityLabel(priority, t)} title={workPriorityLabel(priority, t)}>
          <WorkPriorityIcon priority={priority} />
        </span>
      ),
    },
    {
      id: "owner",
      header: t("projects.owner"),
      width: 136,
      className: "text-sm",
      cell: (project) => <WorkAssignees showNames assignees={projectOwners(project)} />,
    },
    {
      id: "progress",
      header: t("projects.progress"),
      width: 148,
      // The work item counts come with the list item itself; the inspector has to pass the same
      // cell counts from a summary of the work.
      cell: (project) => <ProjectProgressCell project={project} />,
    },
    {
      id: "updated",
      header: t("common.updatedAt"),
      width: TIME_COLUMN_WIDTH,
      secondary: true,
      className: "text-sm text-muted",
      cell: ({ updatedAt }) => <RelativeTime value={updatedAt} />,
    },
  ];
}

export function ProductProjectsListPage(props: ProductProjectsListPageProps) {
  const { page, query, onQueryChange, canCreate } = props;
  const t = useTranslate();
  const columns = useColumns();
  const [creating, setCreating] = useState(false);
  // Goes back to the first page, since a narrower or reordered result makes the old page number
  // meaningless. Typing "api" on page 4 sends page 1 with q "api"; staying on page 4 could show
  // nothing although there are matches. The change is spread last, so a page given in it would
  // win.
  const filter = (change: Partial<ProjectListQuery>) => onQueryChange({ page: 1, ...change });
  // Yields false without the permission, which React renders as nothing, so callers can place the
  // result directly.
  const createButton = (label: string) =>
    canCreate && (
      <Button tone="primary" icon={Plus} onClick={() => setCreating(true)}>
        {label}
      </Button>
    );
  // An empty result under a search, a status or a later page does not mean there are no projects.
  // Page 3 without any filter therefore also says "no results", and clearing leads back to page 1
  // because it goes through filter. The sort is left out of the test, as an order cannot empty a
  // list.
  const empty =
    query.q !== "" || query.statuses.length > 0 || query.page > 1 ? (
      <EmptyState
        icon={SearchX}
        title={t("common.noResults")}
        action={
          <Button onClick={() => filter({ q: "", statuses: [] })}>{t("workItems.filters.clear")}</Button>
        }
      />
    ) : (
      <EmptyState
        icon={FolderKanban}
        title={t("projects.emptyTitle")}
        description={t("projects.emptyDescription")}
        action={createButton(t("projects.createFirst"))}
      />
    );
  // The status control offers one choice at a time, while the query holds a list. "current" is a
  // value of this control alone: it stands for an empty list and is never sent, whereas choosing a
  // status sends a list of just that one. Paging calls onQueryChange directly, as it must not be
  // tied to a reset. The dialog is mounted only while creating, so its own state starts anew with
  // each opening.
  return (
    <Page>
      <PageHeader
        title={t("nav.projects")}
        count={page.data?.total}
        actions={createButton(t("projects.new"))}
      />
      <Toolbar
        end={
          <SortMenu
            value={query.sort}
            choices={PROJECT_SORTS.map((value) => ({
              value,
              label: t(value === "name" ? "common.name" : `workItems.sort.${value}`),
            }))}
            onValueChange={(sort) => filter({ sort })}
          />
        }
      >
        <SearchField
          placeholder={t("projects.search")}
          value={query.q}
          onValueChange={(q) => filter({ q })}
        />
        <SegmentedControl
          aria-label={t("common.status")}
          value={query.statuses[0] ?? "current"}
          choices={[
            { value: "current" as const, label: t("projects.current") },
            ...PROJECT_STATUSES.map((value) => ({ value, label: t(`projects.status.${value}`) })),
          ]}
          onValueChange={(status) => filter({ statuses: status === "current" ? [] : [status] })}
        />
      </Toolbar>
      <PageBody>
        <AsyncView query={page} errors={{ fallback: "projects.loadFailed" }} empty={empty}>
          {({ items, total }) => (
            <DataTable
              aria-label={t("nav.projects")}
              columns={columns}
              rows={items}
              rowKey={({ id }) => id}
              onOpen={({ id }) => props.onOpen(id)}
              pagination={{ page: query.page, pageSize: query.pageSize, total, onChange: onQueryChange }}
            />
          )}
        </AsyncView>
      </PageBody>
      {creating && (
        <CreateProjectDialog
          onCreate={props.onCreate}
          loadOrganizations={props.loadSharingOrganizations}
          onClose={() => setCreating(false)}
        />
      )}
    </Page>
  );
}
