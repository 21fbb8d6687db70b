/*
 * Describes the calls for the accounts of a workspace's members: the password policy, a check
 * before creation, creating, updating and querying accounts, and changing one's own password. The
 * policy is public and names no workspace. The preflight, creation and update ask for the ADMIN
 * role, while the query and the password change ask for VIEWER.
 */
import * as z from "zod/mini";
import {
  accountChange,
  accountCreation,
  type MemberAccountResults,
} from "../../memberships/accountCommands.ts";
import { boundedString, line, list, uuid } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

/**
 * Both passwords are required.
 */
const passwordChange = z.lazy(() =>
  z.object({ currentPassword: boundedString(1000), newPassword: boundedString(1000) }),
);

/**
 * The two bulk calls send a bare list as their body, not an object: up to 100 lines for the
 * preflight and up to 10,000 ids for the query.
 */
export const memberAccountOperations = {
  accountPasswordPolicyV1: operation("GET /v1/account-password-policy")
    .public()
    .returns<MemberAccountResults["policy"]>(),
  preflightMemberAccountsV1: operation(
    "POST /v1/workspaces/{workspaceId}/member-accounts:preflight",
    "workspaceId",
    body(z.lazy(() => list(line(320), 100))),
  )
    .role("ADMIN")
    .returns<MemberAccountResults["preflight"]>(),
  createMemberAccountV1: operation(
    "POST /v1/workspaces/{workspaceId}/member-accounts",
    "workspaceId",
    body(accountCreation),
  )
    .role("ADMIN")
    .returns<MemberAccountResults["create"]>(),
  updateMemberAccountV1: operation(
    "PUT /v1/workspaces/{workspaceId}/member-accounts/{actorId}",
    "workspaceId",
    "actorId",
    body(accountChange),
  )
    .role("ADMIN")
    .returns<MemberAccountResults["update"]>(),
  queryMemberAccountsV1: operation(
    "POST /v1/workspaces/{workspaceId}/member-accounts:query",
    "workspaceId",
    body(z.lazy(() => list(uuid, 10_000))),
  )
    .role("VIEWER")
    .returns<MemberAccountResults["query"]>(),
  changePasswordV1: operation(
    "PUT /v1/workspaces/{workspaceId}/member-accounts/me/password",
    "workspaceId",
    body(passwordChange),
  )
    .role("VIEWER")
    .returns<MemberAccountResults["change"]>(),
};
