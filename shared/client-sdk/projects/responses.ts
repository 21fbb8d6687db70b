import * as z from "zod/mini";
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { parse, withCode } from "../validation/parse.ts";
import {
  boundedString,
  compact,
  count,
  list,
  mapped,
  piped,
  timestamp,
  uuid,
  withFallback,
} from "../validation/schemas.ts";
import { loadWorkMonitorPage } from "../workItems/monitor.ts";
import { absentOrNull, stringEntries } from "../workItems/responses.ts";
import { WORK_PRIORITIES } from "../workItems/vocabulary.ts";
import type { ProjectListQuery, ProjectWorkQuery } from "./queries.ts";
import {
  PROJECT_RESOURCE_TYPES,
  type DesktopProject,
  type DesktopProjectResource,
  type ProjectListPage,
} from "./records.ts";
import { parseProjectSharingTargets } from "./sharing.ts";

export const PROJECT_RESPONSE_INVALID = "DESKTOP_PROJECT_RESPONSE_INVALID";

const projectFields = () => ({
  id: boundedString(36, 1),
  name: boundedString(200, 1),
  description: boundedString(2000),
  status: boundedString(80, 1),
  priority: z.enum(WORK_PRIORITIES),
  assigneeId: absentOrNull(piped(z.string(), withCode(uuid, "DESKTOP_PROJECT_WORKSPACE_INVALID"))),
  assigneeStatus: absentOrNull(z.custom<string>()),
  assigneeName: absentOrNull(z.custom<string>()),
  visibility: boundedString(80, 1),
  sharingTargets: mapped(withFallback(z.unknown(), []), parseProjectSharingTargets),
  createdBy: boundedString(128, 1),
  version: count,
  allowedActions: stringEntries,
  createdAt: timestamp,
  updatedAt: timestamp,
});

const projectSchema = z.lazy(() => compact(z.object(projectFields())));

const pageSchema = z.lazy(() =>
  z.object({
    items: list(
      compact(
        z.object({
          ...projectFields(),
          workItemCount: z.optional(count),
          completedWorkItemCount: z.optional(count),
        }),
      ),
      100,
    ),
    total: count,
    page: count,
    pageSize: count,
  }),
);

const resourceSchema = z.lazy(() =>
  z.object({
    id: boundedString(36, 1),
    type: piped(
      boundedString(80, 1),
      withCode(z.enum(PROJECT_RESOURCE_TYPES), "DESKTOP_PROJECT_RESOURCE_RESPONSE_INVALID"),
    ),
    reference: boundedString(2048, 1),
    label: boundedString(200, 1),
  }),
);

export const parseProject = (value: unknown): DesktopProject =>
  parse(projectSchema, value, PROJECT_RESPONSE_INVALID);

export const parseProjectResource = (value: unknown): DesktopProjectResource =>
  parse(resourceSchema, value, PROJECT_RESPONSE_INVALID);

/** The clients of both loaders must be bound to the workspace. */
export const loadProjectListPage = async (
  client: Pick<ControlPlaneClient, "searchProjectsV1">,
  bearer: string,
  query: ProjectListQuery,
): Promise<ProjectListPage> =>
  parse(pageSchema, await client.searchProjectsV1(query, bearer), PROJECT_RESPONSE_INVALID);

export const loadProjectWorkPage = (
  client: Pick<ControlPlaneClient, "searchWorkItemsV1">,
  bearer: string,
  tenantId: string,
  projectId: string,
  query: ProjectWorkQuery,
  contentUrl: (objectId: string) => string,
) => loadWorkMonitorPage(client, bearer, tenantId, { ...query, projectId }, contentUrl);
