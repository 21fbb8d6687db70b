import type { ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { projectTable, resourceTable, type Project } from "./store.ts";

export {
  archivedProjectIds,
  findProject,
  isSeenByAll,
  projectPeople,
  requireNotArchived,
  requireProject,
  projectsSeenBy,
  visibleProjectIds,
} from "./store.ts";

/** Checks no permission: work items show the name of their project to whoever sees them. */
export const findProjectRecord = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  id: string,
): Project | undefined => projectTable.find(plane, scope, id);

export const listProjectResources = (plane: ControlPlane, project: Project) =>
  resourceTable.list(plane, project, { where: { projectId: project.id } });
