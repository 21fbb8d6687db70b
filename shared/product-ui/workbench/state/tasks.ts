/** Opening, starting and organising tasks. */
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { LocalWorkbenchSession } from "../types.ts";
import { NEW_TASK_DRAFT } from "./drafts.ts";
import { without } from "./memory.ts";
import { isNarrowWindow, settingsOf, type Screen, type ScreenState } from "./screen.ts";
import { isActive, moveInTaskOrder, orderTasks, sessionTitle } from "./sessions.ts";

export function showView(screen: Screen, view: ScreenState["view"], isAgents = false): void {
  screen.showsAgentsPage = isAgents;
  screen.store.set({ view, ...(isNarrowWindow() && { sidebarOpen: false }) });
}

/** Leaves the current conversation with everything that belongs to it. */
export function select(screen: Screen, selectedId: string | undefined, change: Partial<ScreenState>): void {
  screen.generation += 1;
  screen.store.set({
    selectedId,
    pendingRun: screen.sending.get(selectedId ?? ""),
    focus: undefined,
    previewTarget: undefined,
    previewOpen: false,
    shareOpen: false,
    ...change,
  });
  screen.memory.preferences.set({ lastSessionId: selectedId });
  showView(screen, "task");
}

export function openTask(screen: Screen, session: LocalWorkbenchSession, sequence?: number): void {
  if (session.id === screen.state.selectedId) showView(screen, "task");
  else select(screen, session.id, settingsOf(session));
  if (sequence !== undefined) screen.store.set({ focus: { sequence } });
}

/** For a link to a task that isn't listed, after it was looked up. */
export function showUnlisted(screen: Screen, id: string, wasRead: boolean): void {
  const { actions, state, report } = screen;
  if (actions.isListed?.(id) === false) showView(screen, "assistant");
  else if (wasRead) showView(screen, "missing");
  else report(state.listError);
}

/** The directory of the last new task stays chosen, unless `place` names another. */
export function startNewTask(
  screen: Screen,
  place?: { readonly directory: WorkbenchDirectory | undefined },
): boolean {
  const { busy, attaching } = screen.state;
  if (busy || attaching === NEW_TASK_DRAFT) return false;
  // The unsent text is kept; files were staged for the directory that is being left.
  if (place) screen.changeDraft(NEW_TASK_DRAFT, { attachments: [] });
  select(screen, undefined, { ...screen.defaultSettings(), outputsOpen: false, ...place });
  return true;
}

/** Its directory is created with the first message or file, so that no empty folder is left behind. */
export function startNewConversation(screen: Screen): void {
  if (startNewTask(screen, { directory: undefined }))
    screen.memory.preferences.set({ lastProject: undefined });
}

export function moveTask(screen: Screen, movedId: string, targetId: string, after: boolean): void {
  const { preferences } = screen.memory;
  // Starting from what is shown lets the first move work, and drops the ids of deleted tasks.
  const { taskOrder } = preferences.get();
  const shown = orderTasks(screen.state.sessions ?? [], taskOrder).map(({ id }) => id);
  const unlisted = screen.hasWholeList ? [] : without(taskOrder, ...shown);
  try {
    const moved = moveInTaskOrder(shown, shown, movedId, targetId, after);
    preferences.set({ taskOrder: [...moved, ...unlisted] });
  } catch (error) {
    screen.report(error);
  }
}

export function archiveTask(screen: Screen, session: LocalWorkbenchSession): void {
  const { t, memory } = screen;
  if (isActive(session)) return void productToast.error(t("desktop.workbench.error.running"));
  const others = () => without(memory.preferences.get().archivedTasks, session.id);
  memory.preferences.set({ archivedTasks: [session.id, ...others()] });
  screen.actions.endKeptWork?.(session.id).catch(screen.report);
  if (screen.state.selectedId === session.id) startNewTask(screen);
  productToast.success(t("desktop.workbench.taskArchived"), {
    action: {
      label: t("desktop.workbench.archived.restore"),
      onClick: () => memory.preferences.set({ archivedTasks: others() }),
    },
  });
}

/** Asks first, and returns whether the task is gone. */
export async function deleteTask(
  { t, confirm, actions, memory, report }: Pick<Screen, "t" | "confirm" | "actions" | "memory" | "report">,
  session: LocalWorkbenchSession,
): Promise<boolean> {
  const confirmed = await confirm({
    title: t("desktop.workbench.deleteTask", { name: sessionTitle(session) }),
    description: t("desktop.workbench.deleteDescription"),
    confirmLabel: t("common.delete"),
    dangerous: true,
  });
  if (!confirmed) return false;
  try {
    await actions.deleteSession?.(session.id);
  } catch (error) {
    report(error);
    return false;
  }
  memory.forgetTask(session.id);
  memory.preferences.set({ archivedTasks: without(memory.preferences.get().archivedTasks, session.id) });
  return true;
}
