import { expect, test } from "vitest";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopMembershipService } from "./service.ts";

async function setUp() {
  const desktops = await testDesktops();
  const desktop = await desktops.signedIn("lin@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM" };
  const state = (await desktop.createWorkspace(names)) as SignedInState;
  const [workspace] = state.workspaces;
  const { id: workspaceId = "", tenantId = "" } = workspace ?? {};
  const memberships = createDesktopMembershipService(desktops.client, desktop);
  return { ...desktops, desktop, memberships, workspaceId, tenantId, actorId: state.actorId };
}

test("members are told with their roles, for the current workspace only", async () => {
  const { memberships, desktop, plane, signIn, workspaceId, actorId } = await setUp();
  joinWorkspace(plane, workspaceId, signIn("wu@example.com").actorId, "VIEWER");
  const snapshot = await memberships.load(workspaceId);
  expect(snapshot).toMatchObject({ actorId, currentRole: "OWNER", invitations: [], organizations: [] });
  expect(snapshot.members.map(({ email, role }) => [email, role])).toEqual([
    ["lin@example.com", "OWNER"],
    ["wu@example.com", "VIEWER"],
  ]);
  await desktop.createWorkspace({ name: "Other", slug: "other", workItemPrefix: "OT" });
  await expect(memberships.load(workspaceId)).rejects.toThrow("DESKTOP_MEMBERSHIP_WORKSPACE_SCOPE_DENIED");
});

const ids = ["0198a4f0-0000-7000-8000-000000000001", "0198a4f0-0000-7000-8000-000000000002"] as const;

test.each<[string, object, object, string]>([
  ["nothing wrong", {}, {}, "read"],
  [
    "a member of no listed organization",
    { organizationId: ids[1] },
    {},
    "DESKTOP_MEMBERSHIP_RESPONSE_INVALID",
  ],
  [
    "a supervisor who is no member",
    { directSupervisorActorId: ids[1] },
    {},
    "DESKTOP_MEMBERSHIP_RESPONSE_INVALID",
  ],
  ["another role than the login's", { role: "ADMIN" }, {}, "DESKTOP_MEMBERSHIP_RESPONSE_INVALID"],
  ["an unknown field", { salary: 1 }, {}, "DESKTOP_MEMBERSHIP_RESPONSE_INVALID"],
  ["an organization of another company", {}, { tenantId: ids[1] }, "DESKTOP_MEMBERSHIP_RESPONSE_INVALID"],
  ["an organization above itself", {}, { parentId: ids[0] }, "DESKTOP_ORGANIZATION_PARENT_INVALID"],
])("an answer with %s", async (_, member, organization, outcome) => {
  const { memberships, network, workspaceId, tenantId, actorId } = await setUp();
  const lin = {
    actorId,
    displayName: "林",
    email: "Lin@Example.com",
    role: "OWNER",
    avatarPreset: "preset-3",
  };
  const design = { id: ids[0], tenantId, managingWorkspaceId: workspaceId, name: "Design", version: 1 };
  network.next(`/v1/workspaces/${workspaceId}/members`, () =>
    Response.json([{ ...lin, organizationId: ids[0], version: 1, ...member }]),
  );
  network.next(`/v1/workspaces/${workspaceId}/organizations`, () =>
    Response.json([{ ...design, ...organization }]),
  );
  const load = memberships.load(workspaceId);
  if (outcome !== "read") return expect(load).rejects.toThrow(outcome);
  return expect(load).resolves.toMatchObject({
    members: [{ email: "lin@example.com", avatarPreset: "member-03", organizationId: ids[0] }],
    organizations: [{ id: ids[0], name: "Design", description: "", version: 1 }],
  });
});
