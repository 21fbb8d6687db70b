/*
 * Builds the service that stands in while redaction is off. Files pass through by reference, and
 * no batch is opened. Identity still counts: governance and batch requests resolve the workspace's
 * scope first, and the context key follows the current owner.
 */
import { hash } from "node:crypto";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import type { desensitizationRequests } from "../../shared/desensitization/requests.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import { currentWorkspaceOwner } from "../identity/workspaceAccess.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import type { DesensitizationPreparationPort } from "./port.ts";

type Requests = GroupService<typeof desensitizationRequests>;
type Offered = "beginFileBatch" | "finishFileBatch" | "governance";

/**
 * Callers can rely on the three offered operations; the others are optional and must be tested for
 * before use.
 */
export type DesensitizationService = DesensitizationPreparationPort &
  Pick<Requests, Offered> &
  Partial<Omit<Requests, Offered | "invokeFileBatch">>;

/**
 * Both `false` and `undefined` pass: only an explicit demand fails.
 */
function rejectDemand(enabled: boolean | undefined): void {
  if (enabled) throw new Error("DESENSITIZATION_TENANT_DISABLED");
}

/** Redaction is off: files leave unchanged, and a caller that requires redaction fails. */
export function createDisabledDesensitizationService(
  client: ControlPlaneClient,
  identity: ScopeIdentity,
  apiUrl: string,
): DesensitizationService {
  const scopeOf = workspaceScope(identity, { denied: "DESENSITIZATION_SCOPE_DENIED" });

  async function unchanged<Files extends DesensitizationFile | readonly DesensitizationFile[]>(
    _workspaceId: string | undefined,
    files: Files,
    enabled?: boolean,
  ): Promise<Files> {
    rejectDemand(enabled);
    return files;
  }

  return {
    prepare: unchanged,
    prepareBatch: unchanged,
    // An explicit `false` matters, because the gateway lets attachments stream unprepared only on
    // exactly that answer.
    requiresOriginals: async () => false,

    async contextKey() {
      const state = await identity.status();
      if (!state.authenticated) throw new Error("DESENSITIZATION_SESSION_REQUIRED");
      const owner = currentWorkspaceOwner(state);
      if (!owner) throw new Error("DESENSITIZATION_SCOPE_DENIED");
      const { actorId, tenantId, workspaceId } = owner;
      // Encoding as JSON keeps neighbouring parts distinct: "a", "bc" and "ab", "c" would be equal
      // if simply joined. Only the origin of the address counts, so a different path gives the
      // same key.
      return hash("sha256", JSON.stringify([new URL(apiUrl).origin, actorId, tenantId, workspaceId]));
    },

    async governance(workspaceId, request) {
      const { bearer } = await scopeOf(workspaceId);
      return client.desensitizationGovernanceV1(workspaceId, request, bearer);
    },

    async beginFileBatch(workspaceId, _purpose, _totalFiles, retryBatchId, enabled) {
      // The scope comes first, so a foreign workspace is denied before the retry or the demand is
      // looked at.
      await scopeOf(workspaceId);
      if (retryBatchId !== undefined) throw new Error("DESENSITIZATION_RETRY_EXPIRED");
      rejectDemand(enabled);
      return undefined;
    },

    // No batch is ever open.
    finishFileBatch: () => undefined,
  };
}
