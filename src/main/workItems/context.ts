import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { isCount, isString, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import { normalizeWorkItemDetail } from "@corvane/client-sdk/workItems/responses.ts";
import type { WorkActor } from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { ExecutionOrigin } from "../hostProgram/executionOrigin.ts";
import { workspaceScope, type ScopeIdentity, type WorkspaceScope } from "../identity/workspaceScope.ts";

/** What all parts of the work items service share. */

const ID_INVALID = "DESKTOP_WORK_ITEMS_WORKSPACE_INVALID";
export const INPUT_INVALID = "DESKTOP_WORK_ITEMS_INPUT_INVALID";

export interface WorkItemContext extends WorkspaceScope {
  /** Bound to the workspace. */
  readonly client: ControlPlaneClient;
}

export interface WorkItemCollaborators {
  /** For operations that take the tenant id. */
  readonly client: ControlPlaneClient;
  readonly identity: ScopeIdentity;
  readonly executionOrigin: ExecutionOrigin;
  readonly workspaceClient: (workspaceId: string) => ControlPlaneClient;
}

export interface WorkItemsCore extends WorkItemCollaborators {
  /** Every operation starts with this. It then checks the given ids, skipping absent ones. */
  readonly context: (
    workspaceId: string,
    ...ids: readonly (string | undefined)[]
  ) => Promise<WorkItemContext>;
}

export const workItemScope = (identity: ScopeIdentity) =>
  workspaceScope(identity, {
    invalid: ID_INVALID,
    denied: "DESKTOP_WORK_ITEMS_WORKSPACE_SCOPE_DENIED",
  });

export function createWorkItemsCore(collaborators: WorkItemCollaborators): WorkItemsCore {
  const scopeOf = workItemScope(collaborators.identity);
  return {
    ...collaborators,
    async context(workspaceId, ...ids) {
      const scope = await scopeOf(workspaceId);
      for (const id of ids) if (id !== undefined) requireUuid(id);
      return { ...scope, client: collaborators.workspaceClient(workspaceId) };
    },
  };
}

export function requireUuid(id: unknown): asserts id is string {
  if (!isUuid(id)) throw new Error(ID_INVALID);
}

export function requireVersion(version: unknown): asserts version is number {
  if (!isCount(version)) throw new Error("DESKTOP_WORK_ITEMS_VERSION_INVALID");
}

type Access = Pick<WorkItemContext, "client" | "bearer">;

/** A project only supplies defaults, so one that can't be read has none. */
async function projectDefaults({ client, bearer }: Access, projectId: string) {
  const project = await client.getProjectV1(projectId, bearer).catch(() => undefined);
  const text = (key: "name" | "assigneeId" | "assigneeName" | "assigneeStatus") => {
    const value = project?.[key];
    return (isString(value) && value.trim()) || undefined;
  };
  return {
    name: text("name"),
    id: text("assigneeId"),
    displayName: text("assigneeName"),
    memberStatus: text("assigneeStatus"),
  };
}

/** Shows the project's name, and its owner for an item without an assignee. */
export async function withProjectContext(detail: WorkItemDetail, access: Access): Promise<WorkItemDetail> {
  if (detail.projectId === undefined || (detail.projectName && detail.assignee)) return detail;
  const { name, id, ...owner } = await projectDefaults(access, detail.projectId);
  const assignee =
    id === undefined ? undefined : present({ type: "MEMBER", id, displayType: "MEMBER", ...owner });
  return present({
    ...detail,
    projectName: detail.projectName ?? name,
    assignee: detail.assignee ?? assignee,
  });
}

/** A response as it leaves the service. */
export const readDetail = (response: unknown, context: WorkItemContext): Promise<WorkItemDetail> =>
  withProjectContext(normalizeWorkItemDetail(response, context.tenantId), context);

/** A new item of a project goes to the project's owner, unless the request names somebody. */
export async function withProjectAssigneeDefault<
  Request extends {
    readonly projectId?: string | undefined;
    readonly assignee?: unknown;
    readonly assignees?: unknown;
  },
>(
  request: Request,
  access: Access,
): Promise<Request | (Request & { readonly assignee: WorkActor<"MEMBER"> })> {
  if (!request.projectId || request.assignee || request.assignees) return request;
  const { id } = await projectDefaults(access, request.projectId);
  return id === undefined ? request : { ...request, assignee: { type: "MEMBER", id } };
}
