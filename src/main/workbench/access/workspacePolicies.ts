/*
 * Finds a workspace in the signed-in user's status and pairs it with an access token, which is
 * then handed to cloud callers or spent on fetching that workspace's agent policies. Every route
 * runs through `credentials`, which rejects with the error code its caller supplied before any
 * token is loaded. The two policy resolvers take only the token from its result, while the cloud
 * object returns the whole of it.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { parseWorkbenchAgentRuntimeStepPolicy } from "@corvane/client-sdk/workbench/stepPolicy.ts";
import type { DesktopAuthService } from "../../identity/auth/authService.ts";
import { canUseWorkbenchWorkspace } from "../../identity/ownerAccess.ts";

type Identity = Pick<DesktopAuthService, "status" | "loadAccessToken">;

/**
 * `anyWorkspace` skips only the `canUseWorkbenchWorkspace` test. A workspace that is absent from
 * the user's status, or a user who is signed out, is denied either way.
 */
async function credentials(identity: Identity, workspaceId: string, denied: string, anyWorkspace = false) {
  const state = await identity.status();
  const workspace = state.authenticated && state.workspaces.find(({ id }) => id === workspaceId);
  if (!workspace || !(anyWorkspace || canUseWorkbenchWorkspace(state, workspaceId))) throw new Error(denied);
  const accessToken = await identity.loadAccessToken();
  // The tenant comes from the matched status entry, so a caller cannot pair a workspace with
  // another tenant.
  return { accessToken, actorId: state.actorId, tenantId: workspace.tenantId, workspaceId };
}

/** What a workspace has decided for its agents; read afresh whenever an agent session opens. */
export const workspaceAgentPolicies = (
  client: Pick<ControlPlaneClient, "getAgentRuntimeStepPolicyV1" | "getBuiltinSkillPreferencesV1">,
  identity: Identity,
) => ({
  agentRuntimeStepPolicy: {
    async resolve(workspaceId: string) {
      const denied = "WORKBENCH_AGENT_STEP_POLICY_WORKSPACE_DENIED";
      const { accessToken } = await credentials(identity, workspaceId, denied);
      // Only a rejected request gets this code, with the original failure kept as `cause`. An
      // error from the parsing below lies outside the catch and keeps its own message.
      const policy = await client.getAgentRuntimeStepPolicyV1(workspaceId, accessToken).catch((cause) => {
        throw new Error("WORKBENCH_AGENT_STEP_POLICY_UNAVAILABLE", { cause });
      });
      return parseWorkbenchAgentRuntimeStepPolicy(policy);
    },
  },
  builtinSkillPolicy: {
    async resolve(workspaceId: string) {
      const denied = "WORKBENCH_BUILTIN_SKILL_POLICY_WORKSPACE_DENIED";
      const { accessToken } = await credentials(identity, workspaceId, denied);
      // Unlike the step policy, a failed request passes through here unchanged.
      return client.getBuiltinSkillPreferencesV1(workspaceId, accessToken);
    },
  },
});

/** The member's credentials for cloud sessions and the cloud sandbox. */
export const cloudSandboxControlPlane = (identity: Identity, baseUrl: string) => ({
  baseUrl,
  resolve: (workspaceId: string) => credentials(identity, workspaceId, "WORKBENCH_OWNER_SCOPE_DENIED"),
  /** A preparation can still be released after the user has moved to another workspace. */
  resolvePreparationCleanup: (workspaceId: string) =>
    credentials(identity, workspaceId, "WORKBENCH_OWNER_SCOPE_DENIED", true),
});
