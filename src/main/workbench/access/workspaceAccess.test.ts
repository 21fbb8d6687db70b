/*
 * Checks how a bound owner changes access to a workspace other than the current one. An account in
 * w1 and w2 starts with w1 current, and the same requests run with and without a context for w2.
 * The error codes tell a refused request from one that was let through and then failed.
 */
import { expect, test } from "vitest";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import { runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { resolveDesktopWorkbenchRequesterContext } from "./requesterContext.ts";
import { cloudSandboxControlPlane, workspaceAgentPolicies } from "./workspacePolicies.ts";

function signedIn() {
  let state = testSignedInState(["w1", "w2"]);
  return {
    status: async () => state,
    // Replaces the captured state, so that a later `status()` shows whether a switch took place.
    selectWorkspace: async (currentWorkspaceId: string) => (state = { ...state, currentWorkspaceId }),
    loadAccessToken: async () => "token",
  };
}

/**
 * Stands for work that continues in w2 while the window shows w1.
 */
const inBackground = <Result>(work: () => Result) =>
  runWithWorkbenchAccess(
    { owner: { tenantId: "t1", workspaceId: "w2", actorId: "ann" }, loginSessionId: "login" },
    work,
  );

test("only a foreground call for the requester's context switches the workspace", async () => {
  const identity = signedIn();
  const settings = { getPersonalPreferences: async (id: string) => ({ aboutMe: `in ${id}` }) };
  const resolve = (id: string) => resolveDesktopWorkbenchRequesterContext(identity, settings, id);
  const context = { locale: "zh-CN", displayName: "Ann", aboutMe: "in w2", enterpriseContext: "" };
  expect(await inBackground(() => resolve("w2"))).toEqual(context);
  // Being the current workspace doesn't help w1 here: the bound owner decides.
  await expect(inBackground(() => resolve("w1"))).rejects.toThrow("WORKBENCH_REQUESTER_CONTEXT_SCOPE_DENIED");
  // Neither bound call has moved the selection; the unbound one below does.
  expect(await identity.status()).toMatchObject({ currentWorkspaceId: "w1" });
  expect(await resolve("w2")).toEqual(context);
  expect(await identity.status()).toMatchObject({ currentWorkspaceId: "w2" });
});

test("another workspace's policy and credentials need its owner context, except for a clean-up", async () => {
  // Both policy requests always fail, so the "unavailable" code below proves that the access check
  // let the call pass, while "denied" comes from the check itself.
  const unreachable = () => Promise.reject(new Error("fetch failed"));
  const { agentRuntimeStepPolicy } = workspaceAgentPolicies(
    { getAgentRuntimeStepPolicyV1: unreachable, getBuiltinSkillPreferencesV1: unreachable },
    signedIn(),
  );
  const resolve = () => agentRuntimeStepPolicy.resolve("w2");
  await expect(resolve()).rejects.toThrow("WORKBENCH_AGENT_STEP_POLICY_WORKSPACE_DENIED");
  await expect(inBackground(resolve)).rejects.toThrow("WORKBENCH_AGENT_STEP_POLICY_UNAVAILABLE");

  const cloud = cloudSandboxControlPlane(signedIn(), "");
  await expect(cloud.resolve("w2")).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
  // Also runs without a bound owner and for a workspace that isn't current, yet receives the
  // token, unlike the plain `resolve` above.
  expect(await cloud.resolvePreparationCleanup("w2")).toMatchObject({
    workspaceId: "w2",
    accessToken: "token",
  });
});
