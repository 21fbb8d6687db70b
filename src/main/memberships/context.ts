import { isOneOf, isUuid } from "@corvane/client-sdk/validation/values.ts";
import { memberRoles, type MemberRole } from "../../shared/memberships/types.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { authFailureCode } from "../identity/auth/failures.ts";
import { that, uuid } from "./fields.ts";

/** Who asks, and where: found out afresh with each call. */
export interface MembershipContext {
  readonly actorId: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly role: MemberRole;
  readonly bearer: string;
}

const NOT_CURRENT = ["DESKTOP_QUICK_CREATE_WORKSPACE_SCOPE_DENIED", "DESKTOP_AGENT_WORKSPACE_SCOPE_DENIED"];

export async function membershipContext(
  identity: Pick<DesktopAuthService, "authorizeAgentWorkspace">,
  workspaceId: string,
): Promise<MembershipContext> {
  that(isUuid)(workspaceId);
  try {
    const { actorId, tenantId, currentRole, bearer } = await identity.authorizeAgentWorkspace(workspaceId);
    const role = that((value) => isOneOf(value, memberRoles))(currentRole);
    return { actorId: uuid(actorId), tenantId: uuid(tenantId), workspaceId, role, bearer };
  } catch (failure) {
    if (!NOT_CURRENT.includes(authFailureCode(failure))) throw failure;
    throw new Error("DESKTOP_MEMBERSHIP_WORKSPACE_SCOPE_DENIED", { cause: failure });
  }
}
