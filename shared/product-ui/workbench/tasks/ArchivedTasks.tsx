/*
 * Lists archived projects and tasks, with search, paging, restore and delete. The archived ids and
 * project paths live in the preferences of the screen memory, while the task details come page by
 * page from `archivedPage`, which receives those ids. Search text and page number sit in one local
 * state and feed both the task query and the filter on project paths. Restoring changes the
 * preferences, and the list follows because it is drawn from them.
 */
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import Archive from "lucide-react/icons/archive";
import ArchiveRestore from "lucide-react/icons/archive-restore";
import Folder from "lucide-react/icons/folder";
import MessageSquare from "lucide-react/icons/message-square";
import Trash2 from "lucide-react/icons/trash-2";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useStore } from "../../data/store.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { ProductSettingsPanel } from "../../productSettings/ProductSettingsPanel.tsx";
import { screenMemory, without } from "../state/memory.ts";
import { rememberProject } from "../state/projects.ts";
import { folderName, projectPathOf, sessionTitle } from "../state/sessions.ts";
import { deleteTask } from "../state/tasks.ts";
import type { LocalWorkbenchSession, ProductLocalWorkbenchPageProps } from "../types.ts";

/**
 * The shape shared by project rows and task rows; `children` is the slot for further buttons,
 * which a task row uses for delete.
 */
interface RowProps {
  readonly icon: Icon;
  readonly title: string;
  readonly detail: string;
  readonly onRestore: () => void;
  readonly children?: ReactNode;
}

/**
 * Places `children` before the restore button, so restore stays last in the row whether or not
 * there is a delete button.
 */
function Row({ icon, title, detail, onRestore, children }: RowProps) {
  const t = useTranslate();
  return (
    <li className="flex items-center gap-3 border-b border-line py-2">
      {decorativeIcon(icon, "text-muted")}
      <div className="min-w-0 grow">
        <p className="truncate">{title}</p>
        <p className="truncate text-xs text-muted">{detail}</p>
      </div>
      {children}
      <Button size="compact" icon={ArchiveRestore} onClick={onRestore}>
        {t("desktop.workbench.archived.restore")}
      </Button>
    </li>
  );
}

/** Shown in the workbench and in the settings. */
export function ArchivedTasks({
  actions,
  projectMemoryScope,
}: Pick<ProductLocalWorkbenchPageProps, "actions" | "projectMemoryScope">) {
  const t = useTranslate();
  const format = useFormat();
  const confirm = useConfirm();
  const memory = screenMemory(projectMemoryScope);
  const { archivedTasks: ids, archivedProjects } = useStore(memory.preferences, (state) => state);
  // Kept together so that a new search text goes back to page 1 in the same update; otherwise page
  // 3 of the old results could be requested for a search that has a single page.
  const [{ query, page, pageSize }, setFilter] = useState({ query: "", page: 1, pageSize: 20 });
  // The ids are part of the key, so restoring a task, which shortens them, leads to a new request.
  // The search text and paging are in it for the same reason.
  const tasks = useQuery({
    key: ["workbench", projectMemoryScope, "archived", ids, page, pageSize, query],
    // Without archived ids nothing is requested. That case and a host without `archivedPage` both
    // fall through to an empty page, so the view below always gets a result with `items` and
    // `total`.
    load: async () =>
      (ids.length > 0 && (await actions.archivedPage?.(ids, page, pageSize, query))) || {
        items: [],
        total: 0,
        page,
        pageSize,
      },
    keepPrevious: true,
  });
  // Projects are not paged: they are filtered here by their whole path, and the matches stand
  // above the tasks on the first page.
  const projects = archivedProjects.filter((path) => holdsWords(path, query));
  const report = (error: unknown) => void productToast.error(actions.errorMessage(error));

  // Takes the task out of the archived ids and then, if it belongs to a project, remembers that
  // project too. This is the same call that restores a project row, so the task has its project to
  // return to.
  function restore(session: LocalWorkbenchSession) {
    const project = projectPathOf(session);
    memory.preferences.set({ archivedTasks: without(ids, session.id) });
    if (project !== undefined) rememberProject(memory, project);
  }

  // The list counts as empty when tasks and projects together are zero: no tasks but two matching
  // projects still show rows. Rows and pagination follow `result.page` rather than the requested
  // page, as the previous result may still be on display. Pagination appears at 21 tasks with the
  // default size of 20, and stays for any larger size: with 30 tasks at 50 per page everything
  // fits, yet the user needs the control to go back to a smaller size.
  return (
    <ProductSettingsPanel
      title={t("desktop.workbench.archived.title")}
      actions={
        <SearchField
          placeholder={t("desktop.workbench.search.placeholder")}
          value={query}
          maxLength={100}
          onValueChange={(text) => setFilter({ query: text, page: 1, pageSize })}
        />
      }
    >
      <AsyncView
        query={tasks}
        isEmpty={({ total }) => total + projects.length === 0}
        empty={
          query ? (
            <EmptyState title={t("common.noResults")} />
          ) : (
            <EmptyState
              icon={Archive}
              title={t("desktop.workbench.archived.empty")}
              description={t("desktop.workbench.archived.emptyDescription")}
            />
          )
        }
      >
        {(result) => (
          <div>
            <ul data-slot="archived-tasks">
              {result.page === 1 &&
                projects.map((path) => (
                  <Row
                    key={path}
                    icon={Folder}
                    title={folderName(path)}
                    detail={path}
                    onRestore={() => rememberProject(memory, path)}
                  />
                ))}
              {result.items.map((session) => (
                <Row
                  key={session.id}
                  icon={MessageSquare}
                  title={sessionTitle(session)}
                  detail={[folderName(projectPathOf(session) ?? ""), format.dateTime(session.updatedAt)]
                    .filter(Boolean)
                    .join(" · ")}
                  onRestore={() => restore(session)}
                >
                  {actions.deleteSession && (
                    <IconButton
                      size="compact"
                      icon={Trash2}
                      label={t("common.delete")}
                      onClick={() => void deleteTask({ t, confirm, actions, memory, report }, session)}
                    />
                  )}
                </Row>
              ))}
            </ul>
            {(result.total > pageSize || pageSize > 20) && (
              <NumberedPagination
                className="mt-3"
                page={result.page}
                pageSize={pageSize}
                total={result.total}
                onChange={(paging) => setFilter({ query, ...paging })}
              />
            )}
          </div>
        )}
      </AsyncView>
    </ProductSettingsPanel>
  );
}
