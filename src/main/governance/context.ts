/*
 * Ties a client and an identity to the workspace scope that governance calls run in, and names the
 * failure codes for it.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { GOVERNANCE_RESPONSE_INVALID } from "@corvane/client-sdk/governance/auditRecords.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";

/**
 * Also thrown when an error report comes from another session than the current one.
 */
export const GOVERNANCE_SCOPE_DENIED = "DESKTOP_GOVERNANCE_WORKSPACE_SCOPE_DENIED";

/** Who governs, and where: resolved again for each call. The control plane checks the role. */
export const governanceScope = (client: ControlPlaneClient, identity: ScopeIdentity) =>
  workspaceScope(
    identity,
    {
      invalid: GOVERNANCE_RESPONSE_INVALID,
      denied: GOVERNANCE_SCOPE_DENIED,
      changed: GOVERNANCE_SCOPE_DENIED,
    },
    client,
  );

export type GovernanceScope = ReturnType<typeof governanceScope>;
/**
 * What one call of the scope resolves to, including the `api` that the governance functions use.
 */
export type GovernanceContext = Awaited<ReturnType<GovernanceScope>>;
