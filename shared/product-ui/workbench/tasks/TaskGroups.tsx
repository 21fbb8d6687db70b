/*
 * Draws the task list of the sidebar in two groups, projects with their tasks and conversations
 * without one. `TaskGroups` reads sessions and preferences from the stores, has `groupTasks` sort
 * them into both groups, and gives each project to a `Project`, which handles its own folding and
 * actions. Folding is kept in the preferences, where `TaskGroups` also reads it to estimate row
 * heights. New sessions are taken over just while the tab is visible.
 */
import Archive from "lucide-react/icons/archive";
import Folder from "lucide-react/icons/folder";
import FolderOpen from "lucide-react/icons/folder-open";
import FolderPlus from "lucide-react/icons/folder-plus";
import MessageSquarePlus from "lucide-react/icons/message-square-plus";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { memo, useMemo, useState, type ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { ItemsWhenNear } from "../../components/lists/WhenNear.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { useStore } from "../../data/store.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useDocumentTabVisible } from "../../shell/tabs/documentTab.ts";
import { without } from "../state/memory.ts";
import { addProject, archiveProject, deleteProject, startTaskInProject } from "../state/projects.ts";
import { useScreenState, useStableScreen } from "../state/screen.ts";
import { folderName, groupTasks, projectDirectory, type TaskGroups as Groups } from "../state/sessions.ts";
import { refreshSessions } from "../state/sync.ts";
import { startNewConversation } from "../state/tasks.ts";
import { firstRowsHeight, rowActionsClass, TaskRows } from "./TaskRows.tsx";

/** In pixels, with the gap below it. */
const HEADING_HEIGHT = 33;

/**
 * A labelled section whose heading row holds an optional action at its end; `action` may be
 * undefined when the host does not offer it.
 */
const Group = ({
  title,
  action,
  children,
}: {
  readonly title: string;
  readonly action: ReactNode;
  readonly children: ReactNode;
}) => (
  <section aria-label={title} className="flex flex-col gap-px">
    <div className="flex h-7 items-center justify-between pl-2.5">
      <h2 className="text-xs font-medium text-muted">{title}</h2>
      {action}
    </div>
    {children}
  </section>
);

/**
 * Memoized on `path` and `tasks`, so a project is drawn again when either changes or when a store
 * value it reads does. Folding state is therefore read here and not passed in as a prop.
 */
const Project = memo(function Project({ path, tasks }: Groups["projects"][number]) {
  const t = useTranslate();
  const screen = useStableScreen();
  const { preferences } = screen.memory;
  const collapsed = useStore(preferences, (state) => state.collapsedProjects);
  // Projects are open unless their path is listed, so a newly added one starts open. Clicking the
  // heading appends the path to the list or removes it, and `TaskRows` is mounted only while the
  // project is open.
  const open = !collapsed.includes(path);
  return (
    <div role="group" aria-label={folderName(path)}>
      <div className="group mb-px flex h-8 items-center rounded-md hover:bg-fill">
        <button
          type="button"
          title={path}
          aria-expanded={open}
          className="flex h-full min-w-0 grow items-center gap-2.5 rounded-md px-2.5 text-left -outline-offset-2"
          onClick={() =>
            preferences.set({ collapsedProjects: open ? [...collapsed, path] : without(collapsed, path) })
          }
        >
          {decorativeIcon(open ? FolderOpen : Folder, "text-muted")}
          <span className="truncate">{folderName(path)}</span>
        </button>
        <div className={rowActionsClass}>
          <IconButton
            size="compact"
            icon={Plus}
            label={t("desktop.workbench.newTaskInProject")}
            className="-outline-offset-2"
            onClick={() => startTaskInProject(screen, projectDirectory(path))}
          />
          <ActionMenu name={folderName(path)} className="-outline-offset-2">
            <DropdownMenuItem icon={Archive} onSelect={() => archiveProject(screen, path)}>
              {t("desktop.workbench.archive")}
            </DropdownMenuItem>
            {screen.actions.deleteProject && (
              <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void deleteProject(screen, path)}>
                {t("common.delete")}
              </DropdownMenuItem>
            )}
          </ActionMenu>
        </div>
      </div>
      {open && <TaskRows indented tasks={tasks} />}
    </div>
  );
});

/** Not drawn again with whatever else the page reads while it opens. */
export const TaskGroups = memo(function TaskGroups() {
  const t = useTranslate();
  const screen = useStableScreen();
  const { pickDirectory, createConversationDirectory, errorMessage } = screen.actions;
  const isVisible = useDocumentTabVisible();
  // `read` is the latest list in the store, while `sessions` below is the one being drawn; they
  // may differ as long as the tab is hidden.
  const read = useScreenState((state) => state.sessions);
  // Thousands of older tasks may arrive when the user is on another page already, which would have to wait for them.
  const [sessions, setSessions] = useState(read);
  // Setting state while rendering makes React render this component again at once, before its
  // children. The comparison ends that: after the update both are the same list. When the tab
  // becomes visible again, the newest list is taken over in one step.
  if (isVisible && sessions !== read) setSessions(read);
  const error = useScreenState((state) => state.listError);
  const preferences = useStore(screen.memory.preferences, (state) => state);
  // Grouping is repeated when the drawn list or a preference changes, not on other renders. It
  // stays undefined while there are no sessions, which the loading state below relies on.
  const groups = useMemo(() => sessions && groupTasks(sessions, preferences), [sessions, preferences]);
  // The error takes the whole place just when no list has been loaded. If a later refresh fails,
  // the tasks already there remain visible.
  if (!sessions && error)
    return <ErrorState message={errorMessage(error)} onRetry={() => void refreshSessions(screen)} />;
  if (!groups) return <LoadingState />;
  const { projects, conversations } = groups;
  // A set, since `heightOf` looks up the path of each project it measures.
  const collapsed = new Set(preferences.collapsedProjects);
  // `heightOf` has to agree with what `Project` draws: the heading is 32 pixels plus a gap of 1,
  // so a collapsed project counts 33, and an open one adds the height of its first rows. If the
  // heading's classes change, `HEADING_HEIGHT` must follow. The buttons for adding a project or
  // conversation appear only if the host provides the matching action.
  return (
    <div className="flex flex-col gap-4">
      <Group
        title={t("desktop.workbench.projects")}
        action={
          pickDirectory && (
            <IconButton
              size="compact"
              icon={FolderPlus}
              label={t("desktop.workbench.addProject")}
              onClick={() => void addProject(screen)}
            />
          )
        }
      >
        <ItemsWhenNear
          items={projects}
          itemKey={({ path }) => path}
          heightOf={({ path, tasks }) =>
            HEADING_HEIGHT + (collapsed.has(path) ? 0 : firstRowsHeight(tasks.length))
          }
          // The tools stand below the list.
          firstHeight={innerHeight / 2}
        >
          {(project) => <Project {...project} />}
        </ItemsWhenNear>
        {projects.length === 0 && (
          <p className="px-2.5 py-1.5 text-sm text-muted">{t("desktop.workbench.noProjects")}</p>
        )}
      </Group>
      <Group
        title={t("desktop.workbench.conversations")}
        action={
          createConversationDirectory && (
            <IconButton
              size="compact"
              icon={MessageSquarePlus}
              label={t("desktop.workbench.newConversation")}
              onClick={() => startNewConversation(screen)}
            />
          )
        }
      >
        <TaskRows tasks={conversations} />
      </Group>
    </div>
  );
});
