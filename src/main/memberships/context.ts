/*
 * Works out who makes a membership call and in which workspace. The identity service authorizes
 * the workspace, its answer is checked against a schema, and the result is bundled with the client
 * and token into the context that the invitation and member functions take.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { normalizedUuid, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { memberRoles, type MemberRole } from "../../../shared/client-sdk/memberships/records.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { authFailureCode } from "../identity/auth/failures.ts";
import { MEMBERSHIP_INVALID } from "./fields.ts";

export type MembershipIdentity = Pick<DesktopAuthService, "authorizeAgentWorkspace" | "refreshStatus">;

/** Who calls, and where: resolved again for each call. */
export interface MembershipContext {
  readonly client: ControlPlaneClient;
  readonly identity: MembershipIdentity;
  readonly actorId: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly role: MemberRole;
  readonly bearer: string;
}

const callerSchema = z.lazy(() =>
  z.object({ actorId: normalizedUuid, tenantId: normalizedUuid, role: z.enum(memberRoles) }),
);

/**
 * Both codes are turned into the one membership code for a denied workspace.
 */
const NOT_CURRENT = ["DESKTOP_QUICK_CREATE_WORKSPACE_SCOPE_DENIED", "DESKTOP_AGENT_WORKSPACE_SCOPE_DENIED"];

export async function membershipContext(
  client: ControlPlaneClient,
  identity: MembershipIdentity,
  workspaceId: string,
): Promise<MembershipContext> {
  parse(uuid, workspaceId, MEMBERSHIP_INVALID);
  try {
    const { actorId, tenantId, currentRole, bearer } = await identity.authorizeAgentWorkspace(workspaceId);
    const caller = parse(callerSchema, { actorId, tenantId, role: currentRole }, MEMBERSHIP_INVALID);
    // The workspace id stays as the caller wrote it, so it must be lower-cased before it is
    // compared with ids from an answer, as parseInvitations does.
    return { ...caller, workspaceId, bearer, client, identity };
  } catch (failure) {
    // Other failures pass unchanged; a translated one keeps the original as its cause.
    if (!NOT_CURRENT.includes(authFailureCode(failure))) throw failure;
    throw new Error("DESKTOP_MEMBERSHIP_WORKSPACE_SCOPE_DENIED", { cause: failure });
  }
}
