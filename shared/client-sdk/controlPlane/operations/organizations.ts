import { operation } from "../operation.ts";

/** A part of the company whose people work in the workspace. */
export interface OrganizationRecord {
  readonly id: string;
  readonly tenantId: string;
  readonly managingWorkspaceId: string;
  readonly name: string;
  readonly description?: string | null;
  readonly parentId?: string | null;
  readonly version: number;
}

export const organizationOperations = {
  listOrganizationsV1: operation("GET /v1/workspaces/{workspaceId}/organizations", "workspaceId").returns<
    readonly OrganizationRecord[]
  >(),
};
