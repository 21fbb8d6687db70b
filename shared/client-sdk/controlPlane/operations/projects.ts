import * as z from "zod/mini";
import type { ProjectListQuery } from "../../projects/queries.ts";
import {
  NEW_PROJECT_STATUSES,
  PROJECT_STATUSES,
  PROJECT_VISIBILITIES,
  type DesktopProject,
  type DesktopProjectResource,
  type ProjectListPage,
} from "../../projects/records.ts";
import { parseProjectSharingTargets } from "../../projects/sharing.ts";
import { line, multiline, parsedBy, uuid } from "../../validation/schemas.ts";
import type { WorkItemPage } from "../../workItems/records.ts";
import { WORK_PRIORITIES } from "../../workItems/vocabulary.ts";
import { body, boundOperation } from "../operation.ts";

const PROJECT = "/v1/projects/{projectId}";

const projectFields = () => ({
  name: line(200),
  description: multiline(2000),
  visibility: z.enum(PROJECT_VISIBILITIES),
  assigneeId: z.optional(uuid),
  sharingTargets: z.optional(parsedBy(parseProjectSharingTargets)),
});

const updateSchema = z.lazy(() =>
  z.partial(
    z.object({
      ...projectFields(),
      status: z.enum(PROJECT_STATUSES),
      priority: z.enum(WORK_PRIORITIES),
      clearAssignee: z.boolean(),
    }),
  ),
);

export const projectOperations = {
  /** Archived ones too, in the order of creation. */
  listProjectsV1: boundOperation("GET /v1/projects", "q", "cursor", "limit").returns<
    WorkItemPage<DesktopProject>
  >(),
  searchProjectsV1: boundOperation("POST /v1/projects:search", body<ProjectListQuery>())
    .role("VIEWER")
    .returns<ProjectListPage>(),
  getProjectV1: boundOperation(`GET ${PROJECT}`, "projectId").returns<DesktopProject>(),
  createProjectV1: boundOperation(
    "POST /v1/projects",
    body(z.lazy(() => z.object({ ...projectFields(), status: z.enum(NEW_PROJECT_STATUSES) }))),
  )
    .creates()
    .returns<DesktopProject>(),
  updateProjectV1: boundOperation(
    `PATCH ${PROJECT}`,
    "projectId",
    "expectedVersion",
    body(updateSchema),
  ).returns<DesktopProject>(),
  /** Only one without work items. */
  deleteProjectV1: boundOperation(`DELETE ${PROJECT}`, "projectId", "expectedVersion"),
  listProjectResourcesV1: boundOperation(`GET ${PROJECT}/resources`, "projectId").returns<
    readonly DesktopProjectResource[]
  >(),
  addProjectResourceV1: boundOperation(
    `POST ${PROJECT}/resources`,
    "projectId",
    body(
      z.lazy(() =>
        z.object({
          type: z.enum(["REPOSITORY", "DOCUMENT", "URL"]),
          reference: multiline(2048, 1),
          label: line(200),
        }),
      ),
    ),
  )
    .creates()
    .returns<DesktopProjectResource>(),
  removeProjectResourceV1: boundOperation(
    `DELETE ${PROJECT}/resources/{resourceId}`,
    "projectId",
    "resourceId",
  ),
};
