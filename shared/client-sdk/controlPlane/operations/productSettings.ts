import * as z from "zod/mini";
import { openPlatformCall } from "../../productSettings/openPlatform.ts";
import { organizationSyncCall } from "../../productSettings/organizationSync.ts";
import { workspacePersonnelCall } from "../../productSettings/personnel.ts";
import type { RepositoryRecord } from "../../productSettings/repositories.ts";
import { workspaceFeaturesInput, type WorkspaceFeatures } from "../../productSettings/workspaceSettings.ts";
import { line } from "../../validation/schemas.ts";
import { body, entityTag, operation } from "../operation.ts";

const SETTINGS = "/v1/workspaces/{workspaceId}/product-settings";
const TENANT = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";

const connectionStart = <const Provider extends string>(provider: Provider) =>
  body(z.lazy(() => z.object({ provider: z.literal(provider), returnTo: line(2048) })));

export const workspaceSettingsOperations = {
  getWorkspaceProductFeaturesV1: operation(
    `GET ${SETTINGS}/features`,
    "workspaceId",
  ).returns<WorkspaceFeatures>(),
  updateWorkspaceProductFeaturesV1: operation(
    `PUT ${SETTINGS}/features`,
    "workspaceId",
    entityTag,
    body(workspaceFeaturesInput),
  )
    .role("ADMIN")
    .returns<WorkspaceFeatures>(),

  listWorkspaceRepositoriesV1: operation(`GET ${SETTINGS}/repositories`, "workspaceId")
    .allowPersonalTokens("REPOSITORY_READ")
    .returns<readonly RepositoryRecord[]>(),
  addWorkspaceRepositoryV1: operation(
    `POST ${SETTINGS}/repositories`,
    "workspaceId",
    body(z.lazy(() => z.object({ url: line(2048) }))),
  )
    .role("ADMIN")
    .allowPersonalTokens("REPOSITORY_WRITE")
    .returns<RepositoryRecord>(),
  removeWorkspaceRepositoryV1: operation(
    `DELETE ${SETTINGS}/repositories/{repositoryId}`,
    "workspaceId",
    "repositoryId",
  )
    .role("ADMIN")
    .allowPersonalTokens("REPOSITORY_WRITE"),

  beginGitConnectionV1: operation(
    `POST ${TENANT}/git/connections`,
    "tenantId",
    "workspaceId",
    connectionStart("GITHUB"),
  )
    .role("ADMIN")
    .returns<{ readonly authorizationUrl: string }>(),
  beginMessagingInstallationV1: operation(
    `POST ${TENANT}/messaging/installations`,
    "tenantId",
    "workspaceId",
    connectionStart("FEISHU"),
  )
    .role("ADMIN")
    .returns<{ readonly authorizationUri: string }>(),
  executeOrganizationSyncCallV1: operation(
    `POST ${TENANT}/organization-sync:call`,
    "tenantId",
    "workspaceId",
    body(organizationSyncCall),
  )
    .role("ADMIN")
    .returns<unknown>(),
};

export const personnelOperations = {
  executeWorkspacePersonnelCallV1: operation(
    `POST ${TENANT}/personnel:call`,
    "tenantId",
    "workspaceId",
    body(workspacePersonnelCall),
  )
    .role("ADMIN")
    .returns<unknown>(),
};

export const openPlatformOperations = {
  executeOpenPlatformCallV1: operation(
    `POST ${TENANT}/open-platform:call`,
    "tenantId",
    "workspaceId",
    body(openPlatformCall),
  )
    .role("ADMIN")
    .returns<unknown>(),
};
