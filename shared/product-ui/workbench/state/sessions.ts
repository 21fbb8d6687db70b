/*
 * Works out, from sessions and remembered preferences passed in, who runs a task, which project it
 * belongs to and where it stands in the list. Nothing here stores anything: callers keep the
 * returned lists. Grouping drops archived tasks, applies the manual order and then splits by
 * project path, so each group inherits that order. Moving a task gives a new id list, whose
 * positions later serve as ranks.
 */
import {
  isDesktopRemoteWorkbenchDirectory,
  type WorkbenchDirectory,
} from "@corvane/client-sdk/workbench/directory.ts";
import { TRANSIENT_WORKBENCH_SESSION_STATES } from "@corvane/client-sdk/workbench/sessions.ts";
import { workbenchSessionDisplayTitle } from "@corvane/client-sdk/workbench/titles.ts";
import type { LocalWorkbenchSession } from "../types.ts";
import type { Preferences } from "./memory.ts";

const MAX_TITLE_LENGTH = 80;

export const isActive = (session: LocalWorkbenchSession | undefined): boolean =>
  session !== undefined && TRANSIENT_WORKBENCH_SESSION_STATES.has(session.state);

/** Another device has the conversation, until a message from here takes it over. */
export const isHeldElsewhere = (session: LocalWorkbenchSession | undefined): boolean =>
  session !== undefined && isDesktopRemoteWorkbenchDirectory(session.directory);

export const isActiveHere = (session: LocalWorkbenchSession | undefined): boolean =>
  isActive(session) && !isHeldElsewhere(session);

export const sessionTitle: (session: LocalWorkbenchSession) => string = workbenchSessionDisplayTitle;

/**
 * An explicit project directory wins; otherwise the working directory counts only when bound as a
 * project. Undefined puts the task among the conversations.
 */
export const projectPathOf = ({ projectDirectory, directory }: LocalWorkbenchSession): string | undefined =>
  projectDirectory?.path ?? (directory.binding === "project" ? directory.path : undefined);

/**
 * Skips the empty piece after a trailing separator: "/a/b/" gives "b", while "/" has no piece and
 * comes back whole.
 */
export const folderName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** A project as it is remembered; its grant is requested from the host when it is used. */
export const projectDirectory = (path: string): WorkbenchDirectory => ({
  path,
  authorizationId: "",
  binding: "project",
});

/** Nothing when the title is empty or too long. */
export function normalizeTaskTitle(draft: string): string | undefined {
  const title = draft.replace(/\s+/g, " ").trim();
  // Counts code points, so a surrogate pair is one character; exactly 80 still passes.
  return title !== "" && Array.from(title).length <= MAX_TITLE_LENGTH ? title : undefined;
}

/** Tasks that were never moved are newer than the manual order, and come first. */
export function orderTasks(
  sessions: readonly LocalWorkbenchSession[],
  order: readonly string[],
): readonly LocalWorkbenchSession[] {
  if (order.length === 0) return sessions;
  const ranks = new Map(order.map((id, index) => [id, index]));
  // Rank -1 sorts before 0, and the stable sort keeps equals as they came: order [b, a] turns [a,
  // c, b] into [c, b, a].
  return sessions.toSorted((one, other) => (ranks.get(one.id) ?? -1) - (ranks.get(other.id) ?? -1));
}

export function moveInTaskOrder(
  visibleIds: readonly string[],
  order: readonly string[],
  movedId: string,
  targetId?: string,
  after = false,
): string[] {
  if (!order.includes(movedId) || (targetId !== undefined && !order.includes(targetId)))
    throw new Error("WORKBENCH_ORDER_TARGET_CHANGED");
  const candidates = [...new Set([...order, ...visibleIds])];
  // Past this point the target would be missing from `rest`, and its index -1 would misplace the
  // task.
  if (movedId === targetId) return candidates;
  const rest = candidates.filter((id) => id !== movedId);
  // The index is taken after removal: moving a behind c in [a, b, c] inserts at 1 + 1 in [b, c],
  // giving [b, c, a].
  return rest.toSpliced(
    targetId === undefined ? rest.length : rest.indexOf(targetId) + Number(after),
    0,
    movedId,
  );
}

export interface TaskGroups {
  readonly projects: readonly { readonly path: string; readonly tasks: readonly LocalWorkbenchSession[] }[];
  readonly conversations: readonly LocalWorkbenchSession[];
}

export function groupTasks(
  sessions: readonly LocalWorkbenchSession[],
  { projects, archivedProjects, archivedTasks, taskOrder }: Preferences,
): TaskGroups {
  const archived = new Set(archivedTasks);
  const groups = Map.groupBy(
    orderTasks(
      sessions.filter(({ id }) => !archived.has(id)),
      taskOrder,
    ),
    projectPathOf,
  );
  // Projects known only from their tasks follow the remembered ones, sorted by path. Tasks of an
  // archived project appear in neither result.
  const unremembered = [...groups.keys()].filter((path) => path !== undefined).toSorted();
  return {
    projects: [...new Set([...projects, ...unremembered])]
      .filter((path) => !archivedProjects.includes(path))
      .map((path) => ({ path, tasks: groups.get(path) ?? [] })),
    conversations: groups.get(undefined) ?? [],
  };
}
