/*
 * Runs the membership service against a test control plane, with real sign-ins, workspaces and
 * stored rows. Most cases go through the service alone; some change the stored data or replace a
 * single network reply to reach states that the service would not produce. Each test builds its
 * own set-up, so no data is shared between them.
 */
import type { MemberDirectoryQuery } from "@corvane/client-sdk/memberships/records.ts";
import { expect, test } from "vitest";
import { issueInvitation } from "../../../platform/control-plane/invitations/invitationStore.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopMembershipService } from "./service.ts";

/**
 * Signs in lin, whose new workspace makes them its owner. The service gets the desktop as its
 * identity, so it follows whatever that desktop does later.
 */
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

test("members are listed with their roles, for the current workspace only", async () => {
  const { memberships, desktop, plane, signIn, workspaceId, actorId } = await setUp();
  joinWorkspace(plane, workspaceId, signIn("wu@example.com").actorId, "VIEWER");
  const snapshot = await memberships.load(workspaceId);
  expect(snapshot).toMatchObject({ actorId, currentRole: "OWNER", invitations: [], organizations: [] });
  expect(snapshot.members.map(({ email, role }) => [email, role])).toEqual([
    ["lin@example.com", "OWNER"],
    ["wu@example.com", "VIEWER"],
  ]);
  // The new workspace becomes the current one, so the id that worked a moment ago is now out of
  // scope.
  await desktop.createWorkspace({ name: "Other", slug: "other", workItemPrefix: "OT" });
  await expect(memberships.load(workspaceId)).rejects.toThrow("DESKTOP_MEMBERSHIP_WORKSPACE_SCOPE_DENIED");
});

test("an owner builds the structure, and the directory follows it", async () => {
  const { memberships, plane, signIn, workspaceId: id } = await setUp();
  const [wu = "", li = ""] = ["wu", "li"].map((name) => signIn(`${name}@example.com`).actorId);
  for (const actorId of [wu, li]) joinWorkspace(plane, id, actorId, "MEMBER");
  const top = await memberships.createOrganization(id, { name: " Top ", description: "" });
  const sub = await memberships.createOrganization(id, { name: "Sub", description: "", parentId: top.id });
  // Sub already lies under Top, so this would put Top beneath its own child. The last argument is
  // what the user saw before the edit.
  await expect(memberships.updateOrganization(id, top.id, { ...top, parentId: sub.id }, top)).rejects.toThrow(
    "DESKTOP_ORGANIZATION_PARENT_INVALID",
  );
  // The id is given in upper case on purpose: it must find the same member.
  await memberships.assignOrganization(id, wu.toUpperCase(), sub.id);
  // Wu now reports to li, which makes the opposite assignment below a loop. The version is taken
  // after both changes to wu.
  const { version } = await memberships.assignDirectSupervisor(id, wu, li);
  await expect(memberships.assignDirectSupervisor(id, li, wu)).rejects.toThrow(
    "DESKTOP_MEMBERSHIP_DIRECT_SUPERVISOR_CYCLE",
  );
  // Wu is a MEMBER already, so nothing is written and the version must not move.
  expect(await memberships.changeRole(id, wu, "MEMBER")).toMatchObject({ version });
  await expect(memberships.changePersonalAssistantEnabled(id, wu, true, version - 1)).rejects.toThrow(
    "VERSION_CONFLICT",
  );

  const found = async (query: MemberDirectoryQuery) => {
    const { items, total } = await memberships.loadMemberDirectoryPage(id, query);
    // Every query here fits on one page, so the total must equal the number of items.
    expect(total).toBe(items.length);
    return items.map(({ displayName }) => displayName);
  };
  // Wu belongs to Sub and not to Top itself, and is found because descendants are included by
  // default. The next query turns that off and finds nobody.
  expect(await found({ organizationId: top.id })).toEqual(["wu"]);
  expect(await found({ organizationId: top.id, includeDescendants: false })).toEqual([]);
  // Lin has no organization either, but is an OWNER, so the role leaves only li.
  expect(await found({ unassignedOnly: true, role: "MEMBER" })).toEqual(["li"]);
  // Li cannot supervise themselves, and wu already reports to li, which leaves lin.
  expect(await found({ supervisorFor: li })).toEqual(["lin"]);
  expect(await found({ eligibleActorIds: [] })).toEqual([]);
  // Arrays must match in length too, so this also proves that only the caller is among the
  // members. Wu is the one counted in Sub.
  expect(await memberships.loadOrganizationSnapshot(id)).toMatchObject({
    members: [{ account: { loginAccount: "lin@example.com" } }],
    memberCounts: { [sub.id]: 1 },
  });

  // Li still supervises wu, so a removal without a plan is refused. With a plan and the version
  // from the impact it goes through, leaving lin and wu.
  await expect(memberships.removeMember(id, li)).rejects.toThrow("MEMBERSHIP_HAS_DIRECT_REPORTS");
  const impact = await memberships.loadMemberRemovalImpact(id, li);
  expect(impact.directReportIds).toEqual([wu]);
  await memberships.removeMember(id, li, { projects: [] }, impact.version);
  expect((await memberships.load(id)).members).toHaveLength(2);
});

test("somebody who was made a member edits only their own name, phone and gender", async () => {
  const { memberships, plane, signIn, workspaceId: id, actorId } = await setUp();
  const other = signIn("wu@example.com").actorId;
  joinWorkspace(plane, id, other, "OWNER");
  // Changes the row behind the session's back: the desktop still takes lin for an OWNER while the
  // list says MEMBER. The other owner joined before, so the workspace keeps one.
  plane.sql.run`UPDATE memberships SET role = 'MEMBER', employee_number = '7' WHERE actor_id = ${actorId}`;
  // The order matters: this read fails on the mismatch but refreshes the session, and so the next
  // one succeeds with the new role.
  await expect(memberships.loadMemberNames(id)).rejects.toThrow("DESKTOP_MEMBERSHIP_RESPONSE_INVALID");
  expect(await memberships.load(id)).toMatchObject({ currentRole: "MEMBER" });

  await memberships.changeDisplayName(id, actorId, " 林 ");
  await memberships.changePhoneNumber(id, actorId, "139");
  // Only the gender is given, so the phone number and the employee number must survive, as checked
  // below.
  await memberships.changeExternalIdentifiers(id, actorId, undefined, undefined, "FEMALE");
  expect((await memberships.load(id)).members[0]).toMatchObject({
    displayName: "林",
    phoneNumber: "139",
    employeeNumber: "7",
    gender: "FEMALE",
  });
  // Wrapped in functions so that each call starts only when its turn comes. They try a changed
  // employee number, somebody else's name, and a list for managers.
  for (const call of [
    () => memberships.changeExternalIdentifiers(id, actorId, "8", "139"),
    () => memberships.changeDisplayName(id, other, "x"),
    () => memberships.loadInvitationPage(id, {}),
  ]) {
    await expect(call()).rejects.toThrow("DESKTOP_MEMBERSHIP_MANAGE_DENIED");
  }
});

test("the oldest of more pending invitations than a list holds can be revoked", async () => {
  const { memberships, client, plane, workspaceId, actorId } = await setUp();
  // Expires one day after the plane's own clock, so all of them are still pending.
  const request = { workspaceId, role: "MEMBER", expiresAt: plane.now() + 86_400_000 } as const;
  const issue = (index: number) =>
    issueInvitation(plane, actorId, { ...request, email: `${index}@example.com` });
  const oldest = issue(0);
  // With the oldest this makes 2001 invitations. One transaction holds all the inserts.
  plane.transaction(() => {
    for (let index = 1; index <= 2000; index += 1) issue(index);
  });
  await memberships.revokeInvitation(workspaceId, oldest.id);
  expect(await client.checkInvitationV1(oldest.secret)).toMatchObject({ status: "REVOKED" });
  // An actor's id is well formed but belongs to no invitation.
  await expect(memberships.revokeInvitation(workspaceId, actorId)).rejects.toThrow(
    "DESKTOP_INVITATION_NOT_FOUND",
  );
});

test("an invitation is listed, and revoked once", async () => {
  const { memberships, client, workspaceId: id } = await setUp();
  const invite = (email: string) => memberships.invite(id, { email, role: "VIEWER", expiryDays: 7 });
  await expect(invite("wu@example")).rejects.toThrow("DESKTOP_INVITATION_INPUT_INVALID");
  // This one stays pending, so that the total of 1 below shows that the state filter works.
  await invite("li@example.com");
  const { invitation, credential } = await invite("Wu@Example.com");
  await memberships.revokeInvitation(id, invitation.id);
  await expect(memberships.revokeInvitation(id, invitation.id)).rejects.toThrow(
    "DESKTOP_INVITATION_NOT_PENDING",
  );
  expect(await client.checkInvitationV1(credential)).toMatchObject({ status: "REVOKED" });
  expect(await memberships.loadInvitationPage(id, { state: "REVOKED" })).toMatchObject({
    total: 1,
    items: [{ email: "wu@example.com" }],
  });
});

test("an import preview shows the errors first, and must agree with its own counts", async () => {
  const { memberships, network, workspaceId: id } = await setUp();
  // Indexes 0 to 24 have a blank address, which makes 25 errors, and 25 to 29 have a good one,
  // which makes 5 invitations. The row numbers run from 2 to 31.
  const rows = Array.from({ length: 30 }, (_, at) => ({
    rowNumber: at + 2,
    email: at < 25 ? " " : `${at}@example.com`,
  }));
  const input = {
    mode: "INVITE_ONLY",
    rows,
    sourceDigest: " d ",
    previewQuery: { page: 9, pageSize: 10, filter: "AUTO" },
  };
  const preview = await memberships.previewMemberImport(id, input);
  // 25 errors at 10 a page fill three pages, so the requested page 9 becomes 3. AUTO turns into
  // ERROR because there are errors.
  expect(preview).toMatchObject({
    sourceDigest: "d",
    inviteRows: 5,
    paging: { page: 3, total: 25, filter: "ERROR" },
  });
  // Each entry spoils the good preview in one place: a count that is one short, another digest, a
  // missing row, no paging.
  for (const invalid of [
    { errorRows: 24 },
    { sourceDigest: "e" },
    { rows: preview.rows.slice(1) },
    { paging: null },
  ]) {
    network.next(`/v1/workspaces/${id}/member-imports:preview`, () =>
      Response.json({ ...preview, ...invalid }),
    );
    await expect(memberships.previewMemberImport(id, input)).rejects.toThrow(
      "DESKTOP_MEMBERSHIP_RESPONSE_INVALID",
    );
  }
  // No rows at all, a row number of 0 and an unknown column are refused as payload, not as a bad
  // reply.
  for (const bad of [[], [{ rowNumber: 0, email: "" }], [{ rowNumber: 1, email: "", salary: "1" }]]) {
    await expect(memberships.previewMemberImport(id, { ...input, rows: bad })).rejects.toThrow(
      "IPC_PAYLOAD_INVALID",
    );
  }
});

/**
 * The first is the id of the one listed organization. The second belongs to nothing in the
 * replies, so it serves as the wrong reference.
 */
const ids = ["0198a4f0-0000-7000-8000-000000000001", "0198a4f0-0000-7000-8000-000000000002"] as const;

// Each row gives a title, what to change in the member, what to change in the organization, and
// the outcome: "read" for success, otherwise the expected error.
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
])("a response with %s", async (_, member, organization, outcome) => {
  const { memberships, network, workspaceId, tenantId, actorId } = await setUp();
  const lin = {
    actorId,
    displayName: "林",
    email: "Lin@Example.com",
    role: "OWNER",
    avatarPreset: "preset-3",
  };
  const design = { id: ids[0], tenantId, managingWorkspaceId: workspaceId, name: "Design", version: 1 };
  // The member sits in the listed organization unless the row says otherwise, so the unchanged
  // case is consistent and each failure comes from its one override.
  network.next(`/v1/workspaces/${workspaceId}/members`, () =>
    Response.json([{ ...lin, organizationId: ids[0], version: 1, ...member }]),
  );
  network.next(`/v1/workspaces/${workspaceId}/organizations`, () =>
    Response.json([{ ...design, ...organization }]),
  );
  const load = memberships.load(workspaceId);
  if (outcome !== "read") return expect(load).rejects.toThrow(outcome);
  // Also shows what parsing evens out: the address in lower case, preset-3 as member-03, and an
  // absent description as an empty one.
  return expect(load).resolves.toMatchObject({
    members: [{ email: "lin@example.com", avatarPreset: "member-03", organizationId: ids[0] }],
    organizations: [{ id: ids[0], name: "Design", description: "", version: 1 }],
  });
});
