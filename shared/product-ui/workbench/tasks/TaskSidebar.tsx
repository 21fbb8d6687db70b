/*
 * Draws the column beside the conversation: a new task and the search on top, the tasks or the
 * search results in the middle, and the other pages with the runtime's status at the bottom. What
 * is open and selected is read from the screen's store, and clicks change it there or through
 * `startNewTask` and `showView`. Only the search words are held here, and they decide what fills
 * the middle. Closing the sidebar hides it without unmounting it, so the words and the state of
 * the list are still there when it opens again.
 */
import { WORKBENCH_SEARCH_QUERY_MAX_LENGTH } from "@corvane/client-sdk/workbench/search.ts";
import { WORKBENCH_SECTIONS } from "@corvane/client-sdk/workbench/ui.ts";
import Archive from "lucide-react/icons/archive";
import Bot from "lucide-react/icons/bot";
import LayoutDashboard from "lucide-react/icons/layout-dashboard";
import Minimize2 from "lucide-react/icons/minimize-2";
import NotebookPen from "lucide-react/icons/notebook-pen";
import PanelLeftClose from "lucide-react/icons/panel-left-close";
import Plug from "lucide-react/icons/plug";
import Puzzle from "lucide-react/icons/puzzle";
import Server from "lucide-react/icons/server";
import Settings from "lucide-react/icons/settings";
import SquarePen from "lucide-react/icons/square-pen";
import { useRef } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { useSearchWords } from "../../components/forms/useSearchWords.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { SidebarItem } from "../../shell/Sidebar.tsx";
import { useScreen, useScreenState } from "../state/screen.ts";
import { showView, startNewTask } from "../state/tasks.ts";
import { RuntimeStatus } from "./RuntimeStatus.tsx";
import { SearchResults } from "./SearchResults.tsx";
import { StatusMark, TaskDragArea } from "./TaskRows.tsx";
import { describeStatus } from "./taskStatus.ts";
import { TaskGroups } from "./TaskGroups.tsx";

/**
 * Looked up by section name, so each name in WORKBENCH_SECTIONS needs an icon here, besides its
 * translated label. The order of the entries comes from that list and not from this object.
 */
const SECTION_ICONS = {
  assistant: Bot,
  intelligence: LayoutDashboard,
  skills: Puzzle,
  mcpHub: Plug,
  wiki: NotebookPen,
  runtime: Server,
  settings: Settings,
};

/**
 * A section gets an entry unless its content is undefined; null still counts as content. Only the
 * assistant's entry carries a status mark. Without a navigation state it is given an empty string,
 * for which `describeStatus` finds no tone, and so nothing is drawn.
 */
export function TaskSidebar() {
  const t = useTranslate();
  const { screen, props } = useScreen();
  const open = useScreenState((state) => state.sidebarOpen);
  const view = useScreenState((state) => state.view);
  // A pending run ends this even while no task is selected yet. The entry for a new task also
  // requires the "task" view, so it isn't marked while a section or the archive is open.
  const isNew = useScreenState(({ selectedId, pendingRun }) => selectedId === undefined && !pendingRun);
  // Refers to the block around the button and the field, not to the input itself.
  const searchField = useRef<HTMLDivElement>(null);
  // The callback opens the sidebar because the field lies inside it and can't be seen or focused
  // while it is hidden.
  const [query, setQuery] = useSearchWords(props.givenSearch, searchField, () =>
    screen.store.set({ sidebarOpen: true }),
  );
  // Below, the query is trimmed both for the choice and for the search, while the field keeps what
  // was typed. Two spaces still show the task list, and " plan " searches for "plan". The drag
  // area is unmounted while results are shown, so these can't be dragged.
  return (
    <nav
      hidden={!open}
      aria-label={t("desktop.workbench.tasks")}
      className="inset-y-0 left-0 z-20 flex w-69 shrink-0 flex-col border-r border-line bg-[color-mix(in_oklab,var(--color-canvas)_60%,var(--color-surface))] select-none max-[860px]:absolute max-[860px]:shadow-overlay"
    >
      <div ref={searchField} className="flex shrink-0 flex-col gap-2 p-2">
        <div className="flex gap-1">
          <SidebarItem
            data-guide="new-session"
            icon={SquarePen}
            label={t("desktop.workbench.newTask")}
            active={isNew && view === "task"}
            className="w-auto grow"
            onClick={() => startNewTask(screen)}
          />
          <IconButton
            icon={PanelLeftClose}
            label={t("desktop.workbench.hideTasks")}
            onClick={() => screen.store.set({ sidebarOpen: false })}
          />
        </div>
        {props.actions.search && (
          <SearchField
            className="w-full"
            placeholder={t("desktop.workbench.search.placeholder")}
            maxLength={WORKBENCH_SEARCH_QUERY_MAX_LENGTH}
            value={query}
            onValueChange={setQuery}
          />
        )}
      </div>
      <div data-guide="sessions" className="min-h-0 grow overflow-x-hidden overflow-y-auto px-2 pt-1 pb-3">
        {query.trim() === "" ? (
          <TaskDragArea>
            <TaskGroups />
          </TaskDragArea>
        ) : (
          <SearchResults query={query.trim()} />
        )}
      </div>
      <div className="flex shrink-0 flex-col gap-px border-t border-line p-2">
        {WORKBENCH_SECTIONS.filter((name) => props.sections?.[name] !== undefined).map((name) => (
          <SidebarItem
            key={name}
            icon={SECTION_ICONS[name]}
            label={t(`desktop.workbench.section.${name}`)}
            active={view === name}
            trailing={
              name === "assistant" && (
                <StatusMark status={describeStatus(props.assistantNavigationState ?? "", t)} />
              )
            }
            onClick={() => showView(screen, name)}
          />
        ))}
        <SidebarItem
          data-view="archived"
          icon={Archive}
          label={t("desktop.workbench.archived.title")}
          active={view === "archived"}
          onClick={() => showView(screen, "archived")}
        />
        <div className="flex items-center justify-between">
          <RuntimeStatus />
          {props.onExit && (
            <IconButton
              size="compact"
              icon={Minimize2}
              label={t("desktop.workbench.exit")}
              onClick={props.onExit}
            />
          )}
        </div>
      </div>
    </nav>
  );
}
