/*
 * Manages the projects, which the preferences hold as plain paths, and what the screen shows of
 * them. Starting a task in a folder or saving one to it lists the project through
 * `rememberProject`. Archiving and deleting both refuse while one of its tasks is active, and both
 * end in `forgetProject`, which cleans the preferences and then leaves the project if the screen
 * is in it. Grants come from the host's actions, through `authorizeProject` or a folder that the
 * user picks.
 */
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import type { LocalWorkbenchSession } from "../types.ts";
import { NEW_TASK_DRAFT } from "./drafts.ts";
import { without, type ScreenMemory } from "./memory.ts";
import { selectedSession, type Screen } from "./screen.ts";
import { folderName, isActive, projectDirectory, projectPathOf } from "./sessions.ts";
import { select, startNewTask } from "./tasks.ts";

/**
 * The newest path comes first and the list is cut at its end: with 500 archived, one more drops
 * the oldest.
 */
const MAX_ARCHIVED_PROJECTS = 500;

/** Lists a project, also one that was archived. */
export function rememberProject({ preferences }: ScreenMemory, path: string): void {
  // A listed project keeps its place, and a new one goes to the front. Both end up expanded and
  // out of the archive.
  const { projects, archivedProjects, collapsedProjects } = preferences.get();
  preferences.set({
    projects: projects.includes(path) ? projects : [path, ...projects],
    archivedProjects: without(archivedProjects, path),
    collapsedProjects: without(collapsedProjects, path),
  });
}

/** Uses the project's stored grant, and asks the user for that folder when there is none. */
export async function authorizeProject(
  { actions }: Screen,
  project: WorkbenchDirectory,
): Promise<WorkbenchDirectory> {
  if (project.authorizationId !== "") return project;
  const granted = await actions.resolveProjectDirectory?.(project);
  if (project.binding === "conversation") {
    // The folder was made for this task, so there is nothing that the user could choose again.
    if (!granted) throw new Error("WORKBENCH_ATTACHMENT_RESELECT_REQUIRED");
    // The binding is set again, so the result still counts as the conversation's own folder,
    // whatever the grant carries.
    return { ...granted, binding: project.binding };
  }
  const chosen = granted ?? (await actions.authorizeProjectDirectory?.(project));
  if (!chosen) throw new Error("WORKBENCH_DIRECTORY_SELECTION_CANCELLED");
  return chosen;
}

export function startTaskInProject(screen: Screen, directory: WorkbenchDirectory): void {
  // When no new task is started, the location and the preferences stay as they are.
  if (!startNewTask(screen, { directory })) return;
  screen.store.set({ executionLocation: "local" });
  rememberProject(screen.memory, directory.path);
  screen.memory.preferences.set({ lastProject: directory.path });
}

export async function addProject(screen: Screen): Promise<void> {
  const directory = await screen.actions.pickDirectory?.().catch(screen.report);
  if (directory) startTaskInProject(screen, directory);
}

export const saveTaskToProject = (screen: Screen, { id }: LocalWorkbenchSession) =>
  screen.whileBusy(async () => {
    const project = await screen.actions.pickDirectory?.();
    const saved = project && (await screen.actions.saveSessionToProject?.(id, project));
    // A dismissed choice of folder also ends here: the project is listed only once the session has
    // been saved to it.
    if (!saved) return;
    screen.storeSession(saved);
    rememberProject(screen.memory, project.path);
  });

function leaveProjectContext(screen: Screen, path: string): void {
  const { state } = screen;
  const session = selectedSession(state);
  // The new task can point to this project even while another task is open, so its directory and
  // attachments are cleared in any case.
  if (state.directory?.path === path) {
    screen.changeDraft(NEW_TASK_DRAFT, { attachments: [] });
    screen.store.set({ directory: undefined });
  }
  // An open session is judged by its own project. Without one, the directory in `state`, taken
  // before it was cleared above, decides.
  if ((session ? projectPathOf(session) : state.directory?.path) !== path) return;
  // These two outlast the return to the default settings.
  const { approvalPolicy, executionLocation } = state;
  select(screen, undefined, {
    ...screen.defaultSettings(),
    approvalPolicy,
    executionLocation,
    outputsOpen: false,
  });
}

/**
 * Knows only the sessions that the screen holds, which is why `deleteProject` also looks at
 * `hasWholeList`.
 */
const tasksOf = ({ state }: Screen, path: string) =>
  state.sessions?.filter((session) => projectPathOf(session) === path) ?? [];

function refuseWhileRunning(screen: Screen, path: string): boolean {
  const running = tasksOf(screen, path).some(isActive);
  if (running) productToast.error(screen.t("desktop.workbench.error.projectRunning"));
  return running;
}

/**
 * Leaves `archivedProjects` alone, so the entry that `archiveProject` has just made stays.
 */
function forgetProject(screen: Screen, path: string): void {
  const { preferences } = screen.memory;
  const { projects, taskOrder, lastProject } = preferences.get();
  preferences.set({
    projects: without(projects, path),
    taskOrder: without(taskOrder, ...tasksOf(screen, path).map(({ id }) => id)),
    lastProject: lastProject === path ? undefined : lastProject,
  });
  leaveProjectContext(screen, path);
}

export function archiveProject(screen: Screen, path: string): void {
  if (refuseWhileRunning(screen, path)) return;
  const { preferences } = screen.memory;
  const { archivedProjects } = preferences.get();
  if (!archivedProjects.includes(path))
    preferences.set({ archivedProjects: [path, ...archivedProjects].slice(0, MAX_ARCHIVED_PROJECTS) });
  // Not awaited: the project leaves the list at once, and a failure is only reported.
  screen.actions.endKeptWorkOfProject?.(projectDirectory(path)).catch(screen.report);
  forgetProject(screen, path);
  productToast.success(screen.t("desktop.workbench.projectArchived"), {
    action: {
      label: screen.t("desktop.workbench.archived.restore"),
      onClick: () => rememberProject(screen.memory, path),
    },
  });
}

export async function deleteProject(screen: Screen, path: string): Promise<void> {
  const { t } = screen;
  // Comes before the dialog, so that nobody confirms a deletion that is then refused.
  if (refuseWhileRunning(screen, path)) return;
  const confirmed = await screen.confirm({
    title: t("desktop.workbench.deleteProject", { name: folderName(path) }),
    description: t("desktop.workbench.deleteDescription"),
    confirmLabel: t("common.delete"),
    dangerous: true,
  });
  if (!confirmed) return;
  await screen.whileBusy(async () => {
    // Read before the request, so the drafts forgotten below are those of the same tasks even if
    // the list changes meanwhile. Finding none rules out the request only when the list is whole.
    const tasks = tasksOf(screen, path);
    // Without a grant, which nobody can give for a folder that has been moved or deleted.
    if (tasks.length > 0 || !screen.hasWholeList)
      await screen.actions.deleteProject?.(projectDirectory(path));
    // Follows the request: if that fails, the drafts and preferences remain.
    for (const { id } of tasks) screen.memory.forgetTask(id);
    const { preferences } = screen.memory;
    preferences.set({
      archivedTasks: without(preferences.get().archivedTasks, ...tasks.map(({ id }) => id)),
    });
    forgetProject(screen, path);
  });
}
