/*
 * Declares the requests for projects, their work and their resources. Creating and updating share
 * the name, description and sharing fields but differ in the choices they allow and in how they
 * treat a blank assignee. An update's fields are read first and then checked against each other.
 */
import {
  parseProjectListQuery,
  parseProjectWorkQuery,
  type ProjectListQuery,
  type ProjectWorkQuery,
} from "@corvane/client-sdk/projects/queries.ts";
import {
  NEW_PROJECT_STATUSES,
  PROJECT_RESOURCE_TYPES,
  PROJECT_STATUSES,
  PROJECT_VISIBILITIES,
  type DesktopProject,
  type DesktopProjectResource,
  type ProjectCreateInput,
  type ProjectListPage,
  type ProjectUpdateInput,
} from "@corvane/client-sdk/projects/records.ts";
import { parseProjectSharingTargets } from "@corvane/client-sdk/projects/sharing.ts";
import type { WorkMonitorPage } from "@corvane/client-sdk/workItems/monitor.ts";
import { WORK_PRIORITIES } from "@corvane/client-sdk/workItems/vocabulary.ts";
import {
  argument,
  flag,
  integer,
  oneOf,
  optional,
  parsed,
  request,
  requestGroup,
  spread,
  text,
  type Argument,
  type Field,
} from "../ipc/contract.ts";
import { readString, refusePayload } from "../ipc/payload.ts";

const workspace = text("workspaceId");
const project = [workspace, text("projectId")] as const;
/**
 * Unarchiving, updating and deleting name the version that they expect; creating has none to name.
 */
const version = integer("expectedVersion");
const texts = [text("name"), text("description")] as const;
const sharing = optional(parsed("sharingTargets", parseProjectSharingTargets));

/**
 * A page may leave out parts of the query; the parser's result is typed as the whole one. The same
 * goes for `workQuery`.
 */
const listQuery: Field<"query", Partial<ProjectListQuery>, ProjectListQuery> = parsed(
  "query",
  parseProjectListQuery,
);
const workQuery: Field<"query", Partial<ProjectWorkQuery>, ProjectWorkQuery> = parsed(
  "query",
  parseProjectWorkQuery,
);

/**
 * A new project is "PRIVATE" and needs an assignee: " a1 " is read as "a1", while a blank id trims
 * to an empty string and is refused.
 */
const creation: Argument<ProjectCreateInput> = spread(
  ...texts,
  oneOf("status", NEW_PROJECT_STATUSES),
  oneOf("visibility", ["PRIVATE"]),
  argument("assigneeId", (payload, key) => readString(payload, key).trim() || refusePayload()),
  sharing,
);

/**
 * Here a blank assignee becomes undefined instead of being refused.
 */
const updateFields: Argument<ProjectUpdateInput> = spread(
  ...texts,
  oneOf("status", PROJECT_STATUSES),
  oneOf("priority", WORK_PRIORITIES),
  flag("clearAssignee"),
  oneOf("visibility", PROJECT_VISIBILITIES),
  optional(argument("assigneeId", (payload, key) => readString(payload, key).trim() || undefined)),
  sharing,
);

/**
 * Everything but `take` comes from `updateFields`, so the fields are described in one place and
 * only the reading gains a rule.
 */
const update: Argument<ProjectUpdateInput> = {
  ...updateFields,
  take(payload) {
    // Has to call `updateFields.take`; calling its own `take` would recurse without end.
    const input = updateFields.take(payload);
    // Clearing the assignee and naming one contradict each other. With `clearAssignee` true, "a1"
    // is refused, but " " passes, since it has already become undefined.
    return input.clearAssignee && input.assigneeId ? refusePayload() : input;
  },
};

export const projectsRequests = requestGroup("projects", {
  workPage: request(...project, workQuery).returns<WorkMonitorPage>(),
  listPage: request(workspace, listQuery).returns<ProjectListPage>(),
  list: request(workspace).returns<readonly DesktopProject[]>(),
  create: request(workspace, creation).returns<DesktopProject>(),
  get: request(...project).returns<DesktopProject>(),
  unarchive: request(...project, version).returns<DesktopProject>(),
  update: request(...project, version, update).returns<DesktopProject>(),
  delete: request(...project, version),
  listResources: request(...project).returns<readonly DesktopProjectResource[]>(),
  addResource: request(
    ...project,
    spread(oneOf("type", PROJECT_RESOURCE_TYPES), text("reference"), text("label")),
  ).returns<DesktopProjectResource>(),
  removeResource: request(...project, text("resourceId")),
});
