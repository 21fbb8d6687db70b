/*
 * Defines the tables for projects and their resources and decides in SQL who sees a project.
 * Visibility starts from memberships: owners and administrators see every project of their
 * workspace, others see those open to the tenant and those they take part in as creator, assignee
 * or sharing target. Organizations are expanded upwards first, so sharing with a parent can reach
 * members of its descendants. The fragments are composed into larger queries, and the functions at
 * the end wrap them into lookups that return a project or throw.
 */
import type { DesktopProjectResource, ProjectStatus } from "@corvane/client-sdk/projects/records.ts";
import type { ProjectSharingTarget } from "@corvane/client-sdk/projects/sharing.ts";
import type { WorkPriority } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { allRows, fragment, type Fragment } from "../storage/fragments.ts";
import { recordTable, type StoredRecord } from "../storage/records.ts";

interface ProjectFields {
  readonly name: string;
  /** The name in lower case, which SQLite can't compute beyond ASCII. */
  readonly nameKey: string;
  readonly description: string;
  /**
   * ARCHIVED blocks changes to resources and most edits; see requireNotArchived.
   */
  readonly status: ProjectStatus;
  readonly priority: WorkPriority;
  /**
   * Null means that nobody is assigned.
   */
  readonly assigneeId: string | null;
  /**
   * TENANT opens the project to all members of its workspace. PRIVATE leaves it to those who take
   * part, besides owners and administrators.
   */
  readonly visibility: "TENANT" | "PRIVATE";
  /**
   * Targets may be people or organizations; the visibility query compares their ids with both.
   */
  readonly sharingTargets: readonly ProjectSharingTarget[];
  readonly createdBy: string;
  /**
   * Set by an edit of the project, not by reassigning a member's projects or cleaning up the
   * sharing list.
   */
  readonly updatedBy?: string;
}

export type Project = StoredRecord<ProjectFields>;

export const projectTable = recordTable<ProjectFields>({
  name: "projects",
  aggregateType: "project",
  notFoundCode: "WORK_PROJECT_NOT_FOUND",
  conflictCode: "WORK_PROJECT_VERSION_CONFLICT",
  // The payload names the project and carries none of its content.
  event: ({ id }) => ({ payload: { projectId: id } }),
});

/**
 * Resource events are filed under the project: the aggregate id is projectId, not the id of the
 * resource.
 */
export const resourceTable = recordTable<Omit<DesktopProjectResource, "id"> & { readonly projectId: string }>(
  {
    name: "project_resources",
    aggregateType: "project",
    notFoundCode: "WORK_PROJECT_RESOURCE_NOT_FOUND",
    event: ({ projectId }) => ({ aggregateId: projectId, payload: { projectId } }),
  },
);

/** The organizations of these members, with all above them. */
const ownOrganizations = (members: Fragment): Fragment => fragment`
  WITH RECURSIVE own_organizations (actor_id, workspace_id, id, is_direct) AS (
    SELECT actor_id, workspace_id, organization_id, TRUE FROM memberships WHERE ${members}
    UNION SELECT actor_id, workspace_id, data ->> 'parentId', FALSE
      FROM own_organizations JOIN organizations USING (workspace_id, id)
  )`;

/** Whether `membership` takes part in `project`. */
const takesPart = fragment`(membership.actor_id IN (project.data ->> 'createdBy', project.data ->> 'assigneeId')
  OR EXISTS (SELECT 1 FROM json_each(project.data, '$.sharingTargets') AS target
    WHERE target.value ->> 'id' = membership.actor_id OR target.value ->> 'id' IN
      (SELECT id FROM own_organizations WHERE own_organizations.actor_id = membership.actor_id
        AND (is_direct OR target.value ->> 'includeDescendants'))))`;

/**
 * `people` is the right-hand side of a comparison, such as `= …` or `IN (…)`. It is used twice, to
 * limit the organizations that are expanded and the memberships that are tested, and both must
 * cover the same people.
 */
const visibleProjects = (columns: Fragment, people: Fragment): Fragment => fragment`
  ${ownOrganizations(fragment`actor_id ${people}`)}
  SELECT ${columns} FROM memberships AS membership JOIN projects AS project USING (workspace_id)
  WHERE membership.actor_id ${people} AND (
    membership.role IN ('OWNER', 'ADMIN') OR project.data ->> 'visibility' = 'TENANT' OR ${takesPart})`;

/** A subquery for the ids of the projects that the person may see, in all of their workspaces. */
export const visibleProjectIds = (actorId: string): Fragment =>
  visibleProjects(fragment`project.id`, fragment`= ${actorId}`);

/** The same for many people, each with the ids of theirs. */
export const projectsSeenBy = (actorIds: Fragment): Fragment =>
  visibleProjects(fragment`membership.actor_id, project.id`, fragment`IN ${actorIds}`);

/** Whether all of these people see the project. */
export const isSeenByAll = (plane: ControlPlane, { id }: Project, actorIds: readonly string[]): boolean => {
  // The ids travel as one JSON value, whatever their number. The query then looks for people whose
  // pair with the project is absent from the visible pairs: if `b` of `a` and `b` can't see it,
  // one row remains and the result is false. An empty list leaves no rows and gives true.
  const people = fragment`(SELECT value FROM json_each(${JSON.stringify(actorIds)}))`;
  return (
    allRows(
      plane,
      fragment`SELECT 1 FROM json_each(${JSON.stringify(actorIds)}) WHERE (value, ${id}) NOT IN (${projectsSeenBy(people)})`,
    ).length === 0
  );
};

/** A subquery. */
export const archivedProjectIds = (workspaceId: string): Fragment =>
  fragment`SELECT id FROM projects WHERE workspace_id = ${workspaceId} AND data ->> 'status' = 'ARCHIVED'`;

/** A subquery for those who take part in a project, and so don't see it only as administrators. */
export const projectPeople = (workspaceId: string, projectId: string): Fragment => fragment`
  ${ownOrganizations(fragment`workspace_id = ${workspaceId}`)}
  SELECT membership.actor_id FROM memberships AS membership JOIN projects AS project USING (workspace_id)
  WHERE project.id = ${projectId} AND ${takesPart}`;

/**
 * Made for queries on the projects table, where a bare `id` is the project's. The subquery spans
 * all workspaces of the person, so the limit to one workspace has to come from the query around
 * it. Roles are read from the memberships, not from the caller.
 */
export const isVisibleProject = ({ actorId }: WorkspaceCaller): Fragment =>
  fragment`id IN (${visibleProjectIds(actorId)})`;

/**
 * Uses list because the lookup needs the visibility filter besides the id. A hidden project gives
 * undefined, just as a missing one does.
 */
export const findProject = (plane: ControlPlane, caller: WorkspaceCaller, id: string): Project | undefined =>
  projectTable.list(plane, caller, { where: { id }, filter: isVisibleProject(caller) })[0];

export function requireProject(plane: ControlPlane, caller: WorkspaceCaller, id: string): Project {
  const project = findProject(plane, caller, id);
  // The same 404 for hidden and missing projects keeps the existence of a private one from
  // showing.
  if (!project) throw new ApiError(404, "WORK_PROJECT_NOT_FOUND");
  return project;
}

/**
 * Undefined passes, so a caller that needs the project to exist must check that separately.
 */
export function requireNotArchived(project: Project | undefined): void {
  if (project?.status === "ARCHIVED") throw new ApiError(409, "WORK_PROJECT_ARCHIVED");
}
