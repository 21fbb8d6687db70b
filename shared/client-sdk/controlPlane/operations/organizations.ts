import * as z from "zod/mini";
import type { OrganizationImportPreview } from "../../memberships/imports.ts";
import { organizationImportSchema } from "../../memberships/importSchemas.ts";
import { line, uuid } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";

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

/** Without a parent it stands at the top. */
const organizationFields = z.lazy(() =>
  z.object({ name: line(160), description: line(2000, 0), parentId: z.optional(uuid) }),
);

/** 2,000 rows with the longest descriptions, in Chinese. */
const MAX_IMPORT_BYTES = 20 * 1024 * 1024;

const organizationImport = <const Step extends string>(step: Step) =>
  operation(
    `POST /v1/workspaces/{workspaceId}/organization-imports:${step}`,
    "workspaceId",
    body(organizationImportSchema),
  )
    .role("ADMIN")
    .maxBody(MAX_IMPORT_BYTES)
    .returns<OrganizationImportPreview>();

export const organizationOperations = {
  createOrganizationV1: operation(
    "POST /v1/workspaces/{workspaceId}/organizations",
    "workspaceId",
    body(organizationFields),
  )
    .creates()
    .role("ADMIN")
    .returns<OrganizationRecord>(),
  updateOrganizationV1: operation(
    "PUT /v1/workspaces/{workspaceId}/organizations/{organizationId}",
    entityTag,
    "organizationId",
    "workspaceId",
    body(organizationFields),
  )
    .role("ADMIN")
    .returns<OrganizationRecord>(),
  /** Its members are left without an organization. One that has others below it can't be deleted. */
  deleteOrganizationV1: operation(
    "DELETE /v1/workspaces/{workspaceId}/organizations/{organizationId}",
    entityTag,
    "organizationId",
    "workspaceId",
  ).role("ADMIN"),
  previewOrganizationImportV1: organizationImport("preview"),
  /** Imports all rows or, if one has an error, none. */
  commitOrganizationImportV1: organizationImport("commit"),
  listOrganizationsV1: operation("GET /v1/workspaces/{workspaceId}/organizations", "workspaceId").returns<
    readonly OrganizationRecord[]
  >(),
};
