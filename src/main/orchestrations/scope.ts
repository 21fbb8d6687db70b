import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { encodeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { invalidResponse, parseOrchestrationDefinition } from "@corvane/client-sdk/orchestrations/records.ts";
import { ORCHESTRATION_RESPONSE_INVALID } from "@corvane/client-sdk/orchestrations/recordRules.ts";
import { strongVersion as entityTagOf } from "@corvane/client-sdk/validation/entityTag.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  requireWorkspaceAdmin,
  workspaceScope,
  type ScopeIdentity,
  type WorkspaceApiScope,
} from "../identity/workspaceScope.ts";

const MANAGE_DENIED = "DESKTOP_ORCHESTRATION_MANAGE_DENIED";

export const canManage = (role: string): boolean => role === "OWNER" || role === "ADMIN";

export function requireUuid(value: unknown, code: string): void {
  if (!isUuid(value)) throw new Error(code);
}
export const requireOrchestrationId = (id: string) => requireUuid(id, "DESKTOP_ORCHESTRATION_ID_INVALID");

export const strongVersion = (version: number) => entityTagOf(version, ORCHESTRATION_RESPONSE_INVALID);

/** Pages act on the code, status and details of a refusal, of which otherwise only the message reaches them. */
export async function withEncodedErrors<Result>(call: () => Promise<Result>): Promise<Result> {
  try {
    return await call();
  } catch (failure) {
    const message = encodeOrchestrationApiError(failure);
    throw message === undefined ? failure : new Error(message, { cause: failure });
  }
}

export const ORCHESTRATION_SCOPE = {
  invalid: "DESKTOP_ORCHESTRATION_WORKSPACE_INVALID",
  denied: "DESKTOP_ORCHESTRATION_WORKSPACE_SCOPE_DENIED",
} as const;

/** What every operation begins with. Tenant, member and token come from the signed-in state, never from a page. */
export function orchestrationScope(client: ControlPlaneClient, identity: ScopeIdentity) {
  const context = workspaceScope(identity, ORCHESTRATION_SCOPE, client);
  return {
    /** Any member. */
    context,
    /** For work in the background, which goes on in all of the member's workspaces. */
    anyContext: workspaceScope(identity, { ...ORCHESTRATION_SCOPE, isForAll: true }, client),
    /** A member who may create and change orchestrations. */
    accessContext: async (workspaceId: string): Promise<WorkspaceApiScope> => {
      const scope = await context(workspaceId);
      if (canManage(scope.role) || (await scope.api.loadOrchestrationWorkspaceAccess()).canAccess)
        return scope;
      throw new Error(MANAGE_DENIED);
    },
    manageContext: async (workspaceId: string): Promise<WorkspaceApiScope> => {
      const scope = await context(workspaceId);
      requireWorkspaceAdmin(scope, MANAGE_DENIED);
      return scope;
    },
    /** The definition as the control plane has it now. */
    current: async (scope: WorkspaceApiScope, orchestrationId: string): Promise<OrchestrationDefinition> => {
      const definition = parseOrchestrationDefinition(
        await scope.api.getOrchestrationV1(orchestrationId),
        scope,
      );
      if (definition.id !== orchestrationId) throw invalidResponse();
      return definition;
    },
  };
}

export type OrchestrationScope = ReturnType<typeof orchestrationScope>;
