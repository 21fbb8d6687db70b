/*
 * Serves the project operations of a workspace: listing, searching, creating, changing and
 * deleting projects, and managing their resources. Reads go through the visibility filter of the
 * store, and changes to an existing project first pass requireManaged, which adds the check of the
 * caller's rights. Records leave through toResponse, which adds the assignee's name and the
 * actions open to the caller. The module also hands project functions to others: reassigning a
 * member's projects, cleaning up sharing lists, telling whether an organization is in use, and
 * global search.
 */
import { projectOperations } from "@corvane/client-sdk/controlPlane/operations/projects.ts";
import { parseProjectListQuery, type ProjectListQuery } from "@corvane/client-sdk/projects/queries.ts";
import { PROJECT_STATUSES, type DesktopProject } from "@corvane/client-sdk/projects/records.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parsedBy } from "@corvane/client-sdk/validation/schemas.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import type { OperationAudit } from "../governance/auditedOperations.ts";
import { memberProjects, organizationUsers } from "../memberships/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { recordResourceAccess } from "../navigation/recent.ts";
import { searchSources } from "../navigation/sources.ts";
import { provide } from "../services.ts";
import { fragment } from "../storage/fragments.ts";
import { field } from "../storage/records.ts";
import { findAppearance, hasRole, memberRights } from "../workspaces/membership.ts";
import {
  findProject,
  isVisibleProject,
  projectTable,
  requireNotArchived,
  requireProject,
  resourceTable,
  type Project,
} from "./store.ts";

const MAX_RESOURCES = 200;
/**
 * Sorting by name uses the lower-case key, so upper and lower case don't form separate blocks.
 */
const SORT_FIELDS = { updated: "updatedAt", name: "nameKey", created: "createdAt" } as const;

/**
 * A MEMBER manages the projects they created or are assigned to. The role is part of the
 * condition, so being the assignee isn't enough for a VIEWER.
 */
const mayManage = ({ actorId, role }: WorkspaceCaller, { createdBy, assigneeId }: Project) =>
  hasRole(role, "ADMIN") || (role === "MEMBER" && [createdBy, assigneeId].includes(actorId));

function requireManaged(plane: ControlPlane, caller: WorkspaceCaller, id: string): Project {
  // Visibility comes first: a hidden project answers 404 like a missing one, and 403 is left for
  // projects the caller can see but not manage.
  const project = requireProject(plane, caller, id);
  if (!mayManage(caller, project)) throw new ApiError(403, "WORK_PROJECT_ACCESS_DENIED");
  return project;
}

function toResponse(plane: ControlPlane, caller: WorkspaceCaller, project: Project): DesktopProject {
  // Takes the internal fields out of the rest, and assigneeId too, because it is put back below
  // only if it is set.
  const { assigneeId, nameKey: _nameKey, updatedBy: _updatedBy, ...fields } = project;
  // An assignee without an appearance in the workspace is reported as REMOVED with no name. A
  // project without an assignee gets none of the three assignee fields.
  const owner = assigneeId === null ? undefined : findAppearance(plane, caller.workspaceId, assigneeId);
  return {
    ...fields,
    ...(assigneeId !== null && {
      assigneeId,
      assigneeName: owner?.displayName,
      assigneeStatus: owner ? "ACTIVE" : "REMOVED",
    }),
    allowedActions: [
      ...(mayManage(caller, project) ? ["UPDATE", "DELETE"] : []),
      ...(caller.role !== "VIEWER" && project.status !== "ARCHIVED" ? ["CREATE_WORK_ITEM"] : []),
    ],
  };
}

/** Among the projects that the caller sees, so that a conflict reveals no private one. */
function uniqueNameKey(plane: ControlPlane, caller: WorkspaceCaller, name: string, ownId?: string): string {
  // `Alpha` and `ALPHA` both become `alpha` and so conflict. Because hidden projects are left out
  // of the comparison, the key isn't unique within the workspace, and no code may rely on that.
  const nameKey = name.toLowerCase();
  const named = projectTable.list(plane, caller, { where: { nameKey }, filter: isVisibleProject(caller) });
  // On an update, ownId keeps the project from conflicting with itself. On creation it is
  // undefined, so one match is enough to refuse.
  if (named.some(({ id }) => id !== ownId)) throw new ApiError(409, "WORK_PROJECT_NAME_CONFLICT");
  return nameKey;
}

function requireOwner(plane: ControlPlane, { workspaceId }: WorkspaceCaller, actorId: string | undefined) {
  // No assignee passes unchecked, which lets callers hand in an optional field as it came.
  if (actorId && !findAppearance(plane, workspaceId, actorId))
    throw new ApiError(422, "WORK_ASSIGNEE_UNAVAILABLE");
  return actorId;
}

function matching(caller: WorkspaceCaller, text: string) {
  // The blank keeps the last word of the name from running into the first word of the description.
  // The visibility condition is built in, so callers of this filter needn't add it.
  return fragment`${isVisibleProject(caller)} AND holds_words(${field("nameKey")} || ' ' || ${field("description")}, ${text})`;
}

function searchProjects(plane: ControlPlane, caller: WorkspaceCaller, query: ProjectListQuery) {
  // An empty list of statuses means all but ARCHIVED; archived projects appear here only when the
  // query names that status. Names sort upwards, both dates with the newest first.
  const page = projectTable.pageByNumber(plane, caller, query, {
    where: {
      status:
        query.statuses.length > 0
          ? query.statuses
          : PROJECT_STATUSES.filter((status) => status !== "ARCHIVED"),
    },
    filter: matching(caller, query.q),
    orderBy: SORT_FIELDS[query.sort],
    descending: query.sort !== "name",
  });
  // Runs once for each project on the page, not for the whole result. A project without work items
  // gets 0 for both counts, since an aggregate without groups still returns a row.
  const counts = ({ id }: Project) =>
    plane.sql
      .get`SELECT count(*) AS workItemCount, count(*) FILTER (WHERE status = 'DONE') AS completedWorkItemCount
      FROM work_items WHERE project_id = ${id}`;
  return {
    ...page,
    items: page.items.map((project) => ({ ...toResponse(plane, caller, project), ...counts(project) })),
  };
}

/**
 * An execution counts as active while its record has no finishedAt; a missing field and a JSON
 * null both read as NULL here. One row is enough, so nothing is counted.
 */
const hasActiveExecution = ({ sql }: ControlPlane, { id, workspaceId }: Project) =>
  sql.get`SELECT 1 FROM executions JOIN work_items ON work_items.id = work_item_id
    WHERE executions.workspace_id = ${workspaceId} AND executions.record ->> 'finishedAt' IS NULL AND project_id = ${id}` !==
  undefined;

const toSearchResult = ({ id, name, description, updatedAt }: Project) => ({
  id,
  title: name,
  body: description,
  updatedAt,
});

const auditProject = (action: string): OperationAudit => ({
  action: `project.${action}`,
  targetType: "project",
  target: "projectId",
  // Looks the name up with the caller's own visibility, so a project hidden from them yields no
  // name.
  name: (plane, caller, id) => findProject(plane, caller, id)?.name,
});

export const projects = controlPlaneModule({
  name: "projects",
  operations: projectOperations,
  audits: {
    createProjectV1: { action: "project.created", targetType: "project" },
    updateProjectV1: {
      ...auditProject("updated"),
      shows: ["name", "visibility"],
      state: findProject,
    },
    deleteProjectV1: { ...auditProject("deleted"), riskLevel: "MEDIUM" },
    addProjectResourceV1: auditProject("updated"),
    removeProjectResourceV1: auditProject("updated"),
  },
  migrations: {
    "create-projects": projectTable.createTable(),
    "create-project-resources": resourceTable.createTable(),
    "index-project-resources": resourceTable.createIndex("projectId"),
  },
  provides: [
    provide(memberProjects, (plane) => ({
      // Neither this nor handOver applies the visibility filter, so a member's private projects
      // are found and reassigned as well.
      ownedBy: (scope, assigneeId) =>
        projectTable.list(plane, scope, { where: { assigneeId } }).map(({ id, name }) => ({ id, name })),
      handOver: (caller, id, assigneeId) =>
        void projectTable.update(
          plane,
          caller,
          { id, tag: null, eventType: "PROJECT_UPDATED" },
          { assigneeId },
        ),
    })),
    provide(memberRights, (plane) => (scope, actorId) => {
      // Searching the stored text of the list merely narrows the candidates. The filter in the
      // update compares whole ids and decides what is removed.
      const filter = fragment`instr(${field("sharingTargets")}, ${actorId}) > 0`;
      for (const { id, sharingTargets } of projectTable.list(plane, scope, { filter }))
        projectTable.update(
          plane,
          scope,
          { id, tag: null, eventType: "PROJECT_UPDATED" },
          { sharingTargets: sharingTargets.filter((target) => target.id !== actorId) },
        );
    }),
    provide(organizationUsers, (plane) => (scope, organizationId) => {
      const filter = fragment`instr(${field("sharingTargets")}, ${organizationId}) > 0`;
      // One project sharing with the organization is enough, whether or not the person asking
      // could see it.
      return projectTable.count(plane, scope, { filter }) > 0;
    }),
    provide(searchSources, (plane) => ({
      type: "PROJECT",
      search(caller, text, limit) {
        const isNamed = ({ nameKey }: Project) => Number(holdsWords(nameKey, text));
        const found = projectTable.list(plane, caller, {
          filter: matching(caller, text),
          orderBy: "updatedAt",
          descending: true,
        });
        // The sort is stable, so hits in the name come first and both groups stay ordered by
        // latest update. The limit must come after it: with a limit of 2, two fresh hits in
        // descriptions and an older one in a name, the result is the older one and then the
        // freshest.
        return found
          .toSorted((one, other) => isNamed(other) - isNamed(one))
          .slice(0, limit)
          .map(toSearchResult);
      },
      find(caller, id) {
        const project = findProject(plane, caller, id);
        return project && toSearchResult(project);
      },
    })),
  ],
  handlers: (plane) => ({
    // Unlike searchProjects, this sets no condition on the status, so archived projects are
    // included.
    listProjectsV1: (caller, text, cursor, limit) => {
      const page = projectTable.pageByCursor(
        plane,
        caller,
        { cursor, limit, maxSize: 200 },
        { filter: matching(caller, text) },
      );
      return { ...page, items: page.items.map((project) => toResponse(plane, caller, project)) };
    },

    searchProjectsV1: (caller, body) => {
      const query = tryParse(parsedBy(parseProjectListQuery), body);
      if (!query) throw new ApiError(400, "WORK_PROJECT_QUERY_INVALID");
      return searchProjects(plane, caller, query);
    },

    getProjectV1: (caller, id) => toResponse(plane, caller, requireProject(plane, caller, id)),

    createProjectV1: (caller, { assigneeId, sharingTargets = [], ...fields }) => {
      // The fixed values follow the spread and therefore win over fields of the same name in the
      // request. A missing assignee is stored as null, the value that toResponse tests for.
      const project = projectTable.create(plane, caller, "PROJECT_CREATED", {
        ...fields,
        nameKey: uniqueNameKey(plane, caller, fields.name),
        priority: "NONE",
        assigneeId: requireOwner(plane, caller, assigneeId) ?? null,
        sharingTargets,
        createdBy: caller.actorId,
      });
      recordResourceAccess(plane, caller, "PROJECT", project.id);
      return toResponse(plane, caller, project);
    },

    updateProjectV1: (caller, id, version, { assigneeId, clearAssignee, ...fields }) => {
      requireManaged(plane, caller, id);
      // The change is computed from the current record inside the update, so the checks below see
      // the state they are about to replace. The version is sent as a quoted tag: 3 becomes `"3"`.
      const updated = projectTable.update(
        plane,
        caller,
        { id, tag: `"${version}"`, eventType: "PROJECT_UPDATED" },
        (current) => {
          // This is the status after the update, not before. Renaming an archived project without
          // a new status is refused, while moving it to another status passes, together with other
          // changes in the same request.
          const isArchived = (fields.status ?? current.status) === "ARCHIVED";
          if (isArchived) requireNotArchived(current);
          if (isArchived && hasActiveExecution(plane, current))
            throw new ApiError(409, "WORK_PROJECT_ACTIVE_EXECUTION");
          // Sending back the same assignee skips the check, so a project whose assignee has left
          // the workspace can still be edited.
          if (assigneeId !== current.assigneeId) requireOwner(plane, caller, assigneeId);
          const { name = current.name } = fields;
          // An undefined nameKey or assigneeId stands for "unchanged" and relies on the table
          // leaving such fields alone; null is what clears the assignee.
          return {
            ...fields,
            updatedBy: caller.actorId,
            nameKey: name === current.name ? undefined : uniqueNameKey(plane, caller, name, id),
            assigneeId: clearAssignee ? null : assigneeId,
          };
        },
      );
      return toResponse(plane, caller, updated);
    },

    deleteProjectV1: (caller, id, version) =>
      plane.transaction(() => {
        requireManaged(plane, caller, id);
        // The record goes before the check for work items, so the refusal below depends on the
        // surrounding transaction to undo the removal.
        projectTable.remove(plane, caller, { id, tag: `"${version}"`, eventType: "PROJECT_DELETED" });
        // Without their project, the items of a private one would be open to everybody.
        if (plane.sql.get`SELECT 1 FROM work_items WHERE project_id = ${id}`)
          throw new ApiError(409, "WORK_PROJECT_NOT_EMPTY");
        // Resources are stored apart from the project and have to be deleted here, or they would
        // stay behind without one.
        plane.sql
          .run`DELETE FROM project_resources WHERE workspace_id = ${caller.workspaceId} AND data ->> '$.projectId' = ${id}`;
      }),

    listProjectResourcesV1: (caller, projectId) => {
      // Seeing the project is enough to read its resources; changing them requires managing it.
      requireProject(plane, caller, projectId);
      // Only a project's own page asks for these.
      recordResourceAccess(plane, caller, "PROJECT", projectId);
      return resourceTable.list(plane, caller, { where: { projectId } });
    },

    addProjectResourceV1: (caller, projectId, resource) => {
      requireNotArchived(requireManaged(plane, caller, projectId));
      // With 199 resources one more is accepted, with 200 the request is refused.
      if (resourceTable.count(plane, caller, { where: { projectId } }) >= MAX_RESOURCES) {
        throw new ApiError(409, "WORK_PROJECT_RESOURCE_LIMIT_EXCEEDED");
      }
      // projectId comes last, so the project that was checked above is the one that is stored.
      return resourceTable.create(plane, caller, "PROJECT_RESOURCE_ADDED", { ...resource, projectId });
    },

    removeProjectResourceV1: (caller, projectId, id) => {
      requireNotArchived(requireManaged(plane, caller, projectId));
      // The rights were checked for the project in the request, so a resource of another project
      // must not be removed through it. The answer has the same code as the table's own for an
      // unknown resource.
      if (resourceTable.get(plane, caller, id).projectId !== projectId)
        throw new ApiError(404, "WORK_PROJECT_RESOURCE_NOT_FOUND");
      resourceTable.remove(plane, caller, { id, tag: null, eventType: "PROJECT_RESOURCE_REMOVED" });
    },
  }),
});
