import * as z from "zod/mini";
import type { MemberAccountResults } from "../../memberships/accountCommands.ts";
import { boundedString, list, uuid } from "../../validation/schemas.ts";
import { body, operation } from "../operation.ts";

const passwordChange = z.lazy(() =>
  z.object({ currentPassword: boundedString(1000), newPassword: boundedString(1000) }),
);

export const memberAccountOperations = {
  accountPasswordPolicyV1: operation("GET /v1/account-password-policy")
    .public()
    .returns<MemberAccountResults["policy"]>(),
  /** Members may ask about themselves, administrators about anybody. */
  queryMemberAccountsV1: operation(
    "POST /v1/workspaces/{workspaceId}/member-accounts:query",
    "workspaceId",
    body(z.lazy(() => list(uuid, 100))),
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
