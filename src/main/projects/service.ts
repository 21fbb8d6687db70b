/*
 * Gives the desktop shell its project operations on top of the control plane client. A call checks
 * its ids and input, resolves the workspace scope to a bearer and a client, sends the request and
 * parses the answer. List reads check the scope again before they return, because the user may
 * have switched workspace meanwhile. Writes to a project itself report the workspace through
 * onProjectsChanged once they have succeeded, while resource changes do not.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { inlineContentUrl } from "@corvane/client-sdk/files/fileAddresses.ts";
import type { ProjectListQuery, ProjectWorkQuery } from "@corvane/client-sdk/projects/queries.ts";
import type {
  ProjectCreateInput,
  ProjectResourceInput,
  ProjectUpdateInput,
} from "@corvane/client-sdk/projects/records.ts";
import {
  loadProjectListPage,
  loadProjectWorkPage,
  parseProject,
  parseProjectResource,
  PROJECT_RESPONSE_INVALID,
} from "@corvane/client-sdk/projects/responses.ts";
import { responseList } from "@corvane/client-sdk/validation/checks.ts";
import { CODE_PATTERN, isCount, isString } from "@corvane/client-sdk/validation/values.ts";
import { collectWorkItemPages } from "@corvane/client-sdk/workItems/relations.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import { ID_INVALID, projectInput, projectUpdateInput, requireId, resourceInput } from "./inputs.ts";

const PAGE_SIZE = 200;
const SCOPE_DENIED = "DESKTOP_PROJECTS_WORKSPACE_SCOPE_DENIED";
/**
 * Codes that an update may pass on. The anchors demand a whole match, so WORK_PROJECT_NOT_EMPTY,
 * for example, would become the fallback code here.
 */
const UPDATE_CODES =
  /^WORK_PROJECT_(?:ACTIVE_EXECUTION|ARCHIVED|NAME_CONFLICT|VERSION_CONFLICT|ACCESS_DENIED|NOT_FOUND)$/;

/** Keeps the control plane's code if it matches. */
const writeFailure =
  (kept: RegExp, fallback: string) =>
  (cause: unknown): never => {
    // A kept code wins, then a 403 status becomes the access code, and everything else becomes the
    // fallback. The cause stays attached for diagnosis. The return type never lets a catch handler
    // leave the type of the successful result alone.
    const code = failureField(cause, "code");
    if (isString(code) && kept.test(code)) throw new Error(code, { cause });
    throw new Error(failureField(cause, "status") === 403 ? "WORK_PROJECT_ACCESS_DENIED" : fallback, {
      cause,
    });
  };

/**
 * Runs before authorize in each versioned write, so a malformed id or version ends the call early.
 * Version 0 is a valid count and gets as far as the control plane.
 */
function requireVersioned(projectId: string, expectedVersion: number): void {
  requireId(projectId);
  if (!isCount(expectedVersion)) throw new Error("DESKTOP_PROJECT_VERSION_INVALID");
}

export function createDesktopProjectsService(
  identity: ScopeIdentity,
  onProjectsChanged: (workspaceId: string) => void,
  workspaceClient: (workspaceId: string) => ControlPlaneClient,
) {
  // Denied and changed share one code, so a switch of workspace during a read looks to the caller
  // like a workspace without access.
  const scopeOf = workspaceScope(identity, {
    invalid: ID_INVALID,
    denied: SCOPE_DENIED,
    changed: SCOPE_DENIED,
  });
  // The scope is awaited before the client is made, so a refused workspace never gets one.
  const authorize = async (workspaceId: string) => ({
    ...(await scopeOf(workspaceId)),
    client: workspaceClient(workspaceId),
  });

  /** A page that arrives after a switch of workspace must not reach the screen. */
  async function slowRead<Result>(
    workspaceId: string,
    read: (call: Awaited<ReturnType<typeof authorize>>) => Promise<Result>,
  ) {
    // The scope is kept for the whole read, because verify has to compare against the identity
    // that the read began with.
    const call = await authorize(workspaceId);
    const result = await read(call);
    // If this throws, the loaded result is dropped.
    await call.verify();
    return result;
  }

  // Shared by update and unarchive, which must check the id and version first because nothing here
  // does.
  async function save(
    workspaceId: string,
    projectId: string,
    expectedVersion: number,
    body: Parameters<ControlPlaneClient["updateProjectV1"]>[2],
  ) {
    const { client, bearer } = await authorize(workspaceId);
    // Only the request has the catch, so an answer that parseProject refuses keeps its own error.
    const project = parseProject(
      await client
        .updateProjectV1(projectId, expectedVersion, body, bearer)
        .catch(writeFailure(UPDATE_CODES, "DESKTOP_PROJECT_UPDATE_FAILED")),
    );
    // Reached only when the request and the parse have both succeeded.
    onProjectsChanged(workspaceId);
    return project;
  }

  return {
    async workPage(workspaceId: string, projectId: string, query: ProjectWorkQuery) {
      requireId(projectId);
      // The callback turns object ids in the page into content addresses for this same workspace.
      return slowRead(workspaceId, ({ client, bearer, tenantId }) =>
        loadProjectWorkPage(client, bearer, tenantId, projectId, query, (objectId) =>
          inlineContentUrl(workspaceId, objectId),
        ),
      );
    },

    listPage: (workspaceId: string, query: ProjectListQuery) =>
      slowRead(workspaceId, ({ client, bearer }) => loadProjectListPage(client, bearer, query)),

    // Fetches by cursor, 200 rows a page, and parses the rows once they are collected. The scope
    // is verified once, after the last page.
    list: (workspaceId: string) =>
      slowRead(workspaceId, async ({ client, bearer }) =>
        (await collectWorkItemPages((cursor) => client.listProjectsV1("", cursor, PAGE_SIZE, bearer))).map(
          parseProject,
        ),
      ),

    async create(workspaceId: string, input: ProjectCreateInput) {
      // Built before authorize, so invalid input fails without touching the identity.
      const body = projectInput(input);
      const { client, bearer } = await authorize(workspaceId);
      // The parse comes before the catch, so an unreadable answer also goes through writeFailure,
      // unlike in save.
      const project = await client
        .createProjectV1(body, bearer)
        .then(parseProject)
        .catch(writeFailure(/^WORK_PROJECT_NAME_CONFLICT$/, "DESKTOP_PROJECT_CREATE_FAILED"));
      onProjectsChanged(workspaceId);
      return project;
    },

    async get(workspaceId: string, projectId: string) {
      requireId(projectId);
      const { client, bearer } = await authorize(workspaceId);
      return parseProject(await client.getProjectV1(projectId, bearer));
    },

    async unarchive(workspaceId: string, projectId: string, expectedVersion: number) {
      requireVersioned(projectId, expectedVersion);
      // The body holds the status alone, so unarchiving sends no other field that could overwrite
      // the project.
      return save(workspaceId, projectId, expectedVersion, { status: "ACTIVE" });
    },

    async update(workspaceId: string, projectId: string, expectedVersion: number, input: ProjectUpdateInput) {
      requireVersioned(projectId, expectedVersion);
      return save(workspaceId, projectId, expectedVersion, projectUpdateInput(input));
    },

    async delete(workspaceId: string, projectId: string, expectedVersion: number) {
      requireVersioned(projectId, expectedVersion);
      const { client, bearer } = await authorize(workspaceId);
      // Keeps any code of the general pattern, not just the update list, so that
      // WORK_PROJECT_NOT_EMPTY reaches the caller.
      await client
        .deleteProjectV1(projectId, expectedVersion, bearer)
        .catch(writeFailure(CODE_PATTERN, "DESKTOP_PROJECT_DELETE_FAILED"));
      onProjectsChanged(workspaceId);
    },

    async listResources(workspaceId: string, projectId: string) {
      requireId(projectId);
      const { client, bearer } = await authorize(workspaceId);
      return responseList(
        await client.listProjectResourcesV1(projectId, bearer),
        PROJECT_RESPONSE_INVALID,
      ).map(parseProjectResource);
    },

    async addResource(workspaceId: string, projectId: string, input: ProjectResourceInput) {
      requireId(projectId);
      const body = resourceInput(input);
      const { client, bearer } = await authorize(workspaceId);
      // There is no writeFailure here, so failures of the client reach the caller as they are.
      return parseProjectResource(await client.addProjectResourceV1(projectId, body, bearer));
    },

    async removeResource(workspaceId: string, projectId: string, resourceId: string) {
      requireId(projectId);
      requireId(resourceId);
      const { client, bearer } = await authorize(workspaceId);
      await client.removeProjectResourceV1(projectId, resourceId, bearer);
    },
  };
}

/**
 * Derived from the factory, so the type follows whatever the returned object offers.
 */
export type DesktopProjectsService = ReturnType<typeof createDesktopProjectsService>;
