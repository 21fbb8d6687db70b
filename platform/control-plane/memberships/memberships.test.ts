/*
 * Runs the membership operations against a workspace started for each test, mostly through the
 * client. Every test begins with setUp, which supplies the workspace, its owner's token and
 * helpers to look up and import members. The tests then change members, organizations, invitations
 * or accounts and check either the error code or what a later read returns. Steps within a test
 * build on each other, because a changed membership needs a tag with its new version.
 */
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import type { MemberImportMode, MemberImportRow } from "@corvane/client-sdk/memberships/imports.ts";
import { expect, onTestFinished, test } from "vitest";
import { subscribeToEvents } from "../events/eventLog.ts";
import { accountForEmail } from "../login/emailLogin.ts";
import { findAccountByName, setLoginName } from "../login/accounts.ts";
import { checkPassword } from "../login/passwords.ts";
import { createInvitation } from "../invitations/invitations.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

/**
 * A quoted version number, as an entity tag is written. It fits a record that has not changed
 * since it was created, so later steps on the same record need another one.
 */
const TAG = '"1"';
const expiresAt = "2026-06-01T00:00:00Z";
/**
 * The login name starts with a capital, while an import below spells it newbie for the same
 * address.
 */
const newAccount = {
  email: "new@example.com",
  loginAccount: "Newbie",
  displayName: "New",
  role: "MEMBER",
  password: "amber-kettle-41",
} as const;
/**
 * Numbers rows from 2, so two rows become 2 and 3. A rowNumber in the row itself would win, as the
 * row is spread last.
 */
const numbered = <Row extends object>(rows: readonly Row[]) =>
  rows.map((row, index) => ({ rowNumber: index + 2, ...row }));

async function setUp() {
  const world = await startTestWorkspace();
  const { client, scope, signIn } = world;
  const { workspaceId: id, accessToken: token } = scope;
  const member = async (email: string) =>
    (await client.listWorkspaceMembersV1(id, signIn("owner@example.com").accessToken)).find(
      (each) => each.email === email,
    );
  // Commits without a preview, so the result already reports what became of each row.
  const importMembers = (mode: MemberImportMode, rows: readonly Omit<MemberImportRow, "rowNumber">[]) =>
    client.commitMemberImportV1(id, { mode, rows: numbered(rows), sourceDigest: "d" }, token);
  return { ...world, id, token, member, importMembers };
}

test("a member is refused every administrator's operation", async () => {
  const { client, id, addMember } = await setUp();
  // The caller is a plain member and the target a viewer, so neither the rules about owners nor
  // those about oneself can be what refuses.
  const { accessToken: token } = addMember("MEMBER");
  const { actorId: other } = addMember("VIEWER");
  const organization = { name: "A", description: "" };
  const members = {
    mode: "INVITE_ONLY",
    rows: [{ rowNumber: 2, email: "a@b.cn" }],
    sourceDigest: "d",
  } as const;
  const organizations = {
    mode: "CREATE_ONLY",
    rows: [{ rowNumber: 2, name: "A" }],
    sourceDigest: "d",
  } as const;
  // Functions rather than promises: each call starts only when the loop reaches it, and no
  // rejection goes unhandled meanwhile. The workspace id also fills in for organization and
  // invitation ids, because the role has to be refused before such a record is missed.
  for (const call of [
    () => client.changeWorkspaceMemberRoleV1(id, other, TAG, { role: "MEMBER" }, token),
    () => client.changeWorkspaceMemberDisplayNameV1(id, other, TAG, { displayName: "x" }, token),
    () => client.changeWorkspaceMemberPersonalAssistantEnabledV1(id, other, TAG, { enabled: true }, token),
    () => client.changeWorkspaceMemberPositionV1(id, other, TAG, {}, token),
    () => client.changeWorkspaceMemberOrganizationV1(id, other, TAG, {}, token),
    () => client.changeWorkspaceMemberDirectSupervisorV1(id, other, TAG, {}, token),
    () => client.getWorkspaceMemberRemovalImpactV1(id, other, token),
    () => client.removeWorkspaceMemberV1(id, other, TAG, token),
    () => client.removeWorkspaceMemberWithProjectsV1(id, other, TAG, { projects: [] }, token),
    () => client.createOrganizationV1(id, organization, token),
    () => client.updateOrganizationV1(TAG, id, id, organization, token),
    () => client.deleteOrganizationV1(TAG, id, id, token),
    () => client.previewMemberImportV1(id, members, token),
    () => client.commitMemberImportV1(id, members, token),
    () => client.previewOrganizationImportV1(id, organizations, token),
    () => client.commitOrganizationImportV1(id, organizations, token),
    () => client.createInvitationV1({ workspaceId: id, email: "a@b.cn", role: "ADMIN", expiresAt }, token),
    () => client.listInvitationsV1(id, token),
    () => client.listInvitationPageV1(id, "", 10, "", "", "", "", "", 0, token),
    () => client.revokeInvitationV1(TAG, id, id, token),
    () => client.preflightMemberAccountsV1(id, [], token),
    () => client.createMemberAccountV1(id, newAccount, token),
    () => client.updateMemberAccountV1(id, other, { loginAccount: "taken" }, token),
  ]) {
    await expect(call()).rejects.toThrow("WORKSPACE_ROLE_DENIED");
  }
  // Asking about accounts is not refused, but a member learns nothing from it.
  expect(await client.queryMemberAccountsV1(id, [other], token)).toEqual({});
});

test("only owners act on owners, and the last one stays", async () => {
  const { client, id, token, scope, addMember } = await setUp();
  const admin = addMember("ADMIN");
  const { actorId } = addMember("MEMBER");
  const setRole = (target: string, role: "OWNER" | "MEMBER", as: string) =>
    client.changeWorkspaceMemberRoleV1(id, target, TAG, { role }, as);
  // The owner acts on themselves here, and the rule about the last owner answers rather than
  // SELF_MANAGE_DENIED.
  await expect(setRole(scope.actorId, "MEMBER", token)).rejects.toThrow("LAST_OWNER_REQUIRED");
  await expect(client.removeWorkspaceMemberV1(id, scope.actorId, TAG, token)).rejects.toThrow(
    "LAST_OWNER_REQUIRED",
  );
  // An administrator may neither demote an owner nor make one.
  await expect(setRole(scope.actorId, "MEMBER", admin.accessToken)).rejects.toThrow("OWNER_MANAGE_DENIED");
  await expect(setRole(actorId, "OWNER", admin.accessToken)).rejects.toThrow("OWNER_MANAGE_DENIED");
  // Two rules apply to an administrator who promotes themselves, and the one about oneself answers
  // first.
  await expect(setRole(admin.actorId, "OWNER", admin.accessToken)).rejects.toThrow("SELF_MANAGE_DENIED");
});

test("cycles are refused, and no member keeps a supervisor or organization that is gone", async () => {
  const { client, id, token, addMember, member } = await setUp();
  const [a, b] = [addMember("MEMBER", "a@example.com"), addMember("MEMBER", "b@example.com")];
  const supervise = (actorId: string, directSupervisorActorId: string) =>
    client.changeWorkspaceMemberDirectSupervisorV1(id, actorId, TAG, { directSupervisorActorId }, token);
  // Raises a to version 2, while b stays at 1.
  await supervise(a.actorId, b.actorId);
  // Since b already supervises a, the reverse would close a circle of two.
  await expect(supervise(b.actorId, a.actorId)).rejects.toThrow("MEMBERSHIP_DIRECT_SUPERVISOR_CYCLE");
  await expect(client.removeWorkspaceMemberV1(id, b.actorId, TAG, token)).rejects.toThrow(
    "HAS_DIRECT_REPORTS",
  );

  const top = await client.createOrganizationV1(id, { name: "Top", description: "" }, token);
  const sub = await client.createOrganizationV1(
    id,
    { name: "Sub", description: "", parentId: top.id },
    token,
  );
  // Top is the parent of Sub and can't move below its own child.
  await expect(
    client.updateOrganizationV1(TAG, top.id, id, { name: "Top", description: "", parentId: sub.id }, token),
  ).rejects.toThrow("ORGANIZATION_PARENT_INVALID");
  await expect(client.deleteOrganizationV1(TAG, top.id, id, token)).rejects.toThrow(
    "ORGANIZATION_HAS_CHILDREN",
  );
  // The supervisor given above was the first change of this membership, hence version 2.
  await client.changeWorkspaceMemberOrganizationV1(id, a.actorId, '"2"', { organizationId: sub.id }, token);

  // Leaving works although removal was refused because of b's report. The trigger on deleted
  // memberships then clears a's supervisor.
  await client.leaveWorkspaceV1(id, TAG, b.accessToken);
  // Sub still has a as a member, which doesn't keep it from being deleted: the membership loses
  // its organization instead.
  await client.deleteOrganizationV1(TAG, sub.id, id, token);
  expect(await member("a@example.com")).not.toHaveProperty("directSupervisorActorId");
  expect(await member("a@example.com")).not.toHaveProperty("organizationId");
  await client.deleteWorkspaceV1(TAG, id, token);
});

test("an organization import takes all rows or none", async () => {
  const { client, id, token } = await setUp();
  const commit = (rows: readonly { name: string; parentName?: string }[]) =>
    client.commitOrganizationImportV1(
      id,
      { mode: "UPSERT_BY_NAME", rows: numbered(rows), sourceDigest: "d" },
      token,
    );
  // QA comes before the parent it names, so parents must be looked up across the whole batch, not
  // only in the rows above.
  const good = [{ name: "QA", parentName: "研发" }, { name: "研发" }];
  // A and B name each other, and the small a shows that names match regardless of case. A refused
  // import still resolves, with a report instead of an error.
  const refused = await commit([
    ...good,
    { name: "A", parentName: "B" },
    { name: "B", parentName: "a" },
    { name: "" },
    { name: "C", parentName: "?" },
  ]);
  expect(refused.rows.map(({ errors }) => errors.join().replace("ORGANIZATION_IMPORT_", ""))).toEqual([
    "",
    "",
    "PARENT_CYCLE",
    "PARENT_CYCLE",
    "NAME_INVALID",
    "PARENT_NOT_FOUND",
  ]);
  // Even the two good rows must not have been stored.
  expect(await client.listOrganizationsV1(id, token)).toEqual([]);

  expect(await commit(good)).toMatchObject({ createRows: 2, errorRows: 0 });
  const [qa, research] = await client.listOrganizationsV1(id, token);
  expect(qa?.parentId).toBe(research?.id);
  // QA is stored below 研发, so this single row closes a cycle with what is already there.
  expect(await commit([{ name: "研发", parentName: "QA" }])).toMatchObject({ errorRows: 1 });
  // Nothing differs from what is stored, so both rows are valid but skipped.
  expect(await commit(good)).toMatchObject({ skipRows: 2, validRows: 2 });
});

test("a member import marks each bad row, and the others join with what their row said", async () => {
  const { plane, client, id, token, signIn, member, importMembers } = await setUp();
  const sales = await client.createOrganizationV1(id, { name: "Sales", description: "" }, token);
  const events: string[] = [];
  // Subscribed after the organization is created, so its events don't count. The returned function
  // ends the subscription when the test does.
  onTestFinished(subscribeToEvents(plane, ({ envelope }) => events.push(envelope.eventType)));
  const result = await importMembers("UPSERT_BY_EMAIL", [
    {
      email: "Li@example.com",
      displayName: "李雷",
      gender: "男",
      role: "管理员",
      organizationName: "sales",
      directSupervisorEmail: "han@example.com",
    },
    { email: "han@example.com", employeeNumber: "7" },
    { email: "nobody" },
    { email: "boss@example.com", role: "OWNER" },
    { email: "c@example.com", directSupervisorEmail: "boss@example.com" },
    { email: "d@example.com", directSupervisorEmail: "d@example.com" },
    { email: "owner@example.com", role: "VIEWER" },
  ]);
  // Each entry holds the row's codes without their prefix, and an empty string means that the row
  // has none.
  expect(result.rows.map(({ errors }) => errors.join().replace("MEMBER_IMPORT_", ""))).toEqual([
    "",
    "",
    "EMAIL_INVALID",
    "ROLE_INVALID",
    "SUPERVISOR_NOT_FOUND",
    "SUPERVISOR_CYCLE",
    "SELF_DENIED",
  ]);
  // Two people are invited, yet the batch yields one event of each type.
  expect(events).toEqual(["InvitationCreated", "GOVERNANCE_AUDIT_RECORDED"]);
  // The report joins before the supervisor does.
  for (const { email, invitationToken = "" } of result.rows.slice(0, 2)) {
    await client.acceptInvitationV1({ secret: invitationToken }, signIn(email).accessToken);
  }
  const han = await member("han@example.com");
  // The words in the row arrive as stored values: 男 as MALE, 管理员 as ADMIN and sales as the id of
  // Sales.
  expect(await member("li@example.com")).toMatchObject({
    displayName: "李雷",
    gender: "MALE",
    role: "ADMIN",
    organizationId: sales.id,
    directSupervisorActorId: han?.actorId,
  });

  // So far Li reports to Han. Taken alone, the first row would close a cycle, and only together
  // with the second does the chain become Han, Li, owner. The check therefore has to look at the
  // result of all rows.
  const swapped = await importMembers("UPSERT_BY_EMAIL", [
    { email: "han@example.com", directSupervisorEmail: "li@example.com" },
    { email: "li@example.com", directSupervisorEmail: "owner@example.com" },
  ]);
  expect(swapped).toMatchObject({ updateRows: 2, errorRows: 0 });
  // A column that the row leaves out keeps its value, here the number 7 from the first import.
  expect(await member("han@example.com")).toMatchObject({
    employeeNumber: "7",
    directSupervisorActorId: (await member("li@example.com"))?.actorId,
  });
});

test("an invitation with a login name sets up the account when it is accepted", async () => {
  const { plane, client, signIn, importMembers } = await setUp();
  const { rows } = await importMembers("INVITE_WITH_ACCOUNT", [
    { email: "li@example.com", loginAccount: "li.lei" },
  ]);
  const secret = rows[0]?.invitationToken ?? "";
  expect(await client.checkInvitationV1(secret)).toMatchObject({ loginAccount: "li.lei" });
  await client.acceptInvitationV1(
    { secret, password: "amber-kettle-41" },
    signIn("li@example.com").accessToken,
  );
  // RIGHT rather than MUST_CHANGE, as the person chose this password themselves.
  expect(await checkPassword(plane, findAccountByName(plane, "li.lei"), "amber-kettle-41")).toBe("RIGHT");
});

test("whoever is invited anew, or gets an account, joins with what the import said, but not after having left", async () => {
  const { plane, client, id, token, signIn, member, wait, importMembers } = await setUp();
  const sales = await client.createOrganizationV1(id, { name: "Sales", description: "" }, token);
  const email = "li@example.com";
  // Spread into the import and compared again after joining, so each of these values must survive
  // the invitations in between.
  const row = { email, displayName: "李雷", employeeNumber: "7", phoneNumber: "13800000000" };
  await importMembers("INVITE_WITH_ACCOUNT", [
    { ...row, organizationName: "Sales", directSupervisorEmail: "owner@example.com", loginAccount: "li.lei" },
    { email: newAccount.email, displayName: "Old", employeeNumber: "8", loginAccount: "newbie" },
  ]);
  await client.createMemberAccountV1(id, newAccount, token);
  // The request's display name wins over the imported Old, while the number it doesn't mention
  // comes from the import.
  expect(await member(newAccount.email)).toMatchObject({ displayName: "New", employeeNumber: "8" });
  const invite = async () => {
    const { accessToken } = signIn("owner@example.com");
    // Counted from the plane's own clock, which has moved by the time this runs, and one day
    // ahead.
    const inviteUntil = new Date(plane.now() + 86_400_000).toISOString();
    const request = {
      workspaceId: id,
      email: "Li@example.com",
      role: "MEMBER",
      expiresAt: inviteUntil,
    } as const;
    return (await client.createInvitationV1(request, accessToken)).token;
  };
  // After 31 days two invitations follow each other. What the import said has to carry over to the
  // second as well, not merely to the next one.
  wait(31 * 86_400_000);
  await invite();
  const secret = await invite();
  expect(await client.checkInvitationV1(secret)).toMatchObject({ loginAccount: "li.lei" });
  // Somebody else has taken the name meanwhile, which must keep nobody out.
  setLoginName(plane, signIn("other@example.com").actorId, "li.lei");
  // The taken name is no longer offered, and the invitation can then be accepted without a
  // password.
  expect(await client.checkInvitationV1(secret)).not.toHaveProperty("loginAccount");
  const { accessToken } = signIn(email);
  await client.acceptInvitationV1({ secret }, accessToken);
  expect(await member(email)).toMatchObject({ ...row, organizationId: sales.id });

  await client.leaveWorkspaceV1(id, '"2"', accessToken);
  // The imported organization was used up by the first joining, so a new invitation after leaving
  // doesn't bring it back.
  await client.acceptInvitationV1({ secret: await invite() }, accessToken);
  expect(await member(email)).not.toHaveProperty("organizationId");
});

test("an administrator's accounts are no way into somebody else's", async () => {
  const { plane, client, id, token, scope, signIn, addMember, addWorkspace } = await setUp();
  const reset = (actorId: string) =>
    client.updateMemberAccountV1(
      id,
      actorId,
      { loginAccount: "renamed", password: "violet-ladder-73" },
      token,
    );
  // This member didn't get their account through createMemberAccountV1, so an administrator can't
  // set its password.
  await expect(reset(addMember("MEMBER").actorId)).rejects.toThrow("IDENTITY_ACCOUNT_NOT_MANAGED");

  const { actorId } = await client.createMemberAccountV1(id, newAccount, token);
  await reset(actorId);
  const check = () => checkPassword(plane, findAccountByName(plane, "renamed"), "violet-ladder-73");
  // An administrator knows this password, so it is accepted only with the demand to change it.
  expect(await check()).toBe("MUST_CHANGE");

  const { workspaceId } = await addWorkspace("other");
  createInvitation(plane, scope.actorId, {
    workspaceId,
    email: newAccount.email,
    role: "ADMIN",
    expiresAt: Date.parse(expiresAt),
  });
  const direct = createOperationClient(directOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const invitations = () => direct.listPersonalInvitations(signIn(newAccount.email).accessToken);
  // Nobody has shown yet that the address is theirs, so the account doesn't see what was sent to
  // it.
  expect(await invitations()).toEqual([]);

  // Enters the account through its address. From then on it belongs to whoever holds that address:
  // the administrator's password stops working, the invitation appears and another reset is
  // refused.
  accountForEmail(plane, newAccount.email);
  expect(await check()).toBe("WRONG");
  expect(await invitations()).toHaveLength(1);
  await expect(reset(actorId)).rejects.toThrow("IDENTITY_ACCOUNT_NOT_MANAGED");
});

test("a member's preferences follow the personal assistant switch", async () => {
  const { client, id, token, addMember } = await setUp();
  const { actorId, accessToken } = addMember("MEMBER");
  const isEnabled = async () =>
    (await client.getPersonalProductPreferencesV1(id, accessToken)).personalAssistantEnabled;
  // Off until an administrator switches it on, and read with the member's own token.
  expect(await isEnabled()).toBe(false);
  await client.changeWorkspaceMemberPersonalAssistantEnabledV1(id, actorId, TAG, { enabled: true }, token);
  expect(await isEnabled()).toBe(true);
});
