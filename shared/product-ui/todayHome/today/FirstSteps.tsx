/*
 * Offers a newcomer a short list of things to set up, and exports the check for being new that
 * other panels can use as well. A step appears only if its condition holds and the home context
 * supplies the callback or source that it acts on. The list is rebuilt on each render in a fixed
 * order: model, task, to-dos, folders. The only local state is whether the folder popover is open,
 * and that also helps to decide whether the folder step stays.
 */
import Cpu from "lucide-react/icons/cpu";
import Folder from "lucide-react/icons/folder";
import Plug from "lucide-react/icons/plug";
import SquarePen from "lucide-react/icons/square-pen";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { decorativeIcon, type Icon } from "../../components/icon.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../components/overlays/Popover.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { FolderChoice } from "../companion/FolderMenu.tsx";
import { useTodayHome } from "../context.ts";
import { PanelHeading } from "./PanelHeading.tsx";
import { useTasks } from "./useWaiting.ts";

interface Step {
  readonly icon: Icon;
  readonly title: string;
  readonly hint: string;
  readonly action: ReactNode;
}

/** Whether the member has just begun; undefined while that isn't known. */
export function useIsFirstDay(): boolean | undefined {
  const { data } = useTasks();
  const { unifiedTodoSource } = useTodayHome();
  // While the tasks are loading, `data &&` passes undefined on, so callers can tell "not known"
  // from false. With 0 tasks and 3 pending to-dos the last part is !3, hence false; without a
  // to-do source it is !undefined, hence true.
  return data && data.counts.all === 0 && !unifiedTodoSource?.waiting.pendingCount;
}

/** What makes the page useful, each gone once it is done. Later on only a missing model is worth a line. */
export function FirstSteps() {
  const t = useTranslate();
  const home = useTodayHome();
  // Not known counts as no here, so the newcomer's steps don't flash up while the tasks load.
  const isFirstDay = useIsFirstDay() === true;
  // The first folder doesn't close the choice of the others.
  const [isChoosing, setChoosing] = useState(false);
  const { hasModel, onConfigureModels, onCreateTask, onConnectTodos, unifiedTodoSource, localFolders } = home;
  const name = home.partnerName ?? t("todayHome.partner");
  const steps: Step[] = [];
  // Compared with false, since an undefined hasModel must not bring up the step. It doesn't depend
  // on isFirstDay, unlike the steps below.
  if (hasModel === false && onConfigureModels)
    steps.push({
      icon: Cpu,
      title: t("todayHome.start.model"),
      hint: t("todayHome.start.modelHint"),
      action: (
        <Button tone="primary" data-home-item="" onClick={onConfigureModels}>
          {t("todayHome.start.model")}
        </Button>
      ),
    });
  if (isFirstDay && onCreateTask)
    steps.push({
      icon: SquarePen,
      title: t("todayHome.start.task"),
      hint: t("todayHome.start.taskHint"),
      action: (
        <Button data-home-item="" onClick={onCreateTask}>
          {t("todayHome.newTask")}
        </Button>
      ),
    });
  if (isFirstDay && onConnectTodos && !unifiedTodoSource)
    steps.push({
      icon: Plug,
      title: t("todayHome.start.todos"),
      hint: t("todayHome.start.todosHint"),
      action: (
        <Button data-home-item="" onClick={onConnectTodos}>
          {t("todayHome.start.todosAction")}
        </Button>
      ),
    });
  // An empty list that is still loading or has failed says nothing about the folders, so it
  // doesn't count. Without localFolders the comparison is undefined === 0, which is false and ends
  // the expression before the plain property reads.
  const hasNoFolders = localFolders?.entries.length === 0 && !localFolders.loading && !localFolders.error;
  // Once a folder is added hasNoFolders turns false, but isChoosing is still true and keeps the
  // step, and with it the open popover, mounted. Closing the popover then removes the step.
  if (isFirstDay && localFolders && (hasNoFolders || isChoosing))
    steps.push({
      icon: Folder,
      title: t("todayHome.start.folders", { name }),
      hint: t("todayHome.folders.hint"),
      action: (
        <Popover open={isChoosing} onOpenChange={setChoosing}>
          <PopoverTrigger>
            <Button data-home-item="">{t("todayHome.start.foldersAction")}</Button>
          </PopoverTrigger>
          <PopoverContent align="end" aria-label={t("todayHome.folders", { name })}>
            <FolderChoice folders={localFolders} />
          </PopoverContent>
        </Popover>
      ),
    });
  if (steps.length === 0) return undefined;
  return (
    <section aria-labelledby="today-start">
      <PanelHeading id="today-start" title={t("todayHome.start")} />
      <ul className="divide-y divide-line">
        {steps.map(({ icon, title, hint, action }) => (
          <li key={title} className="flex items-center gap-3.5 py-4">
            <span className="grid size-9 shrink-0 place-items-center rounded-lg bg-accent-soft text-accent-ink">
              {decorativeIcon(icon, "size-4.5")}
            </span>
            <div className="min-w-0 grow">
              <p className="font-medium">{title}</p>
              <p className="text-sm text-muted">{hint}</p>
            </div>
            {action}
          </li>
        ))}
      </ul>
    </section>
  );
}
