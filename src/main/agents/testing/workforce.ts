/*
 * Builds fixtures for agent tests: default edits for agents and digital employees, and a workspace
 * whose members share one control plane, client and network. The workspace is created by a
 * signed-in owner before anybody joins, since `join` needs its id.
 */
import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import { joinWorkspace } from "../../../../platform/control-plane/workspaces/membership.ts";
import { skillBundles } from "../../../host/skills/bundles.ts";
import { testDesktops } from "../../identity/auth/testing/desktops.ts";
import { createDesktopAgentsService } from "../service.ts";

/**
 * `change` is spread last, so a test may replace any default.
 */
export const agentEdit = (name: string, change?: Partial<AgentMutation>): AgentMutation => ({
  name,
  provider: "CV_AGENT",
  description: "",
  instructions: "Answer briefly.",
  visibility: "WORKSPACE",
  concurrencyLimit: 4,
  ...change,
});

/**
 * The caller's change comes after the employee fields and can override those too.
 */
export const employeeEdit = (name: string, change?: Partial<AgentMutation>): AgentMutation =>
  agentEdit(name, { workerKind: "DIGITAL_EMPLOYEE", roleTitle: "Analyst", ...change });

/** A workspace on a real control plane, whose members each have the real service. */
export async function startWorkforce() {
  const desktops = await testDesktops();
  const { plane, client, network } = desktops;
  const { accessToken } = desktops.signIn("owner@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);

  async function join(role: WorkspaceRole, email = `${role.toLowerCase()}@example.com`) {
    const session = desktops.signIn(email);
    // The membership is entered on the control plane directly, without an invitation. The default
    // email follows from the role, so a second member with the same role needs an email of their
    // own.
    joinWorkspace(plane, workspaceId, session.actorId, role);
    const identity = await desktops.signedIn(email);
    const serviceWith = (options?: Partial<Parameters<typeof createDesktopAgentsService>[0]>) =>
      createDesktopAgentsService({
        client,
        identity,
        baseUrl: plane.baseUrl(),
        fetchImpl: network.fetch,
        skillBundles,
        // A test that needs this step must pass its own version through `serviceWith`, whose
        // options override the defaults.
        prepareAssignedSkillRuntime: () => Promise.reject(new Error("No folder in this test.")),
        ...options,
      });
    const agents = serviceWith();
    return {
      agents,
      identity,
      serviceWith,
      scope: { tenantId, workspaceId, actorId: session.actorId, accessToken: session.accessToken },
      detail: async (id: string) => {
        const { selectedAgent, ...data } = await agents.load(workspaceId, id, true);
        // Throwing here lets tests use `worker` without checking for undefined.
        if (!selectedAgent) throw new Error("No worker was selected.");
        return { ...data, worker: selectedAgent };
      },
    };
  }

  // The default email for this role is the one that created the workspace, so `owner` is that same
  // account.
  return { ...desktops, workspaceId, tenantId, join, owner: await join("OWNER") };
}
