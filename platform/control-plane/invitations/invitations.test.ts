/*
 * Runs invitations end to end: each test starts a control plane, creates a workspace with an owner
 * and then acts as the invited through the client. Together the tests follow an invitation through
 * acceptance, rejection, replacement and expiry, and check what it still grants once its inviter
 * has lost their role. The first three share a helper whose clock can be moved forward with wait.
 * The last one starts a control plane on a temporary folder instead, so that the command has a
 * database file to open beside the running one.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createControlPlaneClient, createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { expect, onTestFinished, test } from "vitest";
import { startControlPlane } from "../controlPlane.ts";
import { createAccount } from "../login/accounts.ts";
import { openLoginSession } from "../login/sessions.ts";
import { startTestControlPlane } from "../testing/controlPlane.ts";
import { joinWorkspace } from "../workspaces/membership.ts";
import { createInvitation } from "./invitations.ts";
import { invite } from "./inviteCommand.ts";

const DAY_MS = 24 * 60 * 60_000;
const names = { name: "设计团队", slug: "design", workItemPrefix: "DES", avatar: null };

async function start() {
  const { plane, client, signIn, wait } = await startTestControlPlane();
  const direct = createOperationClient(directOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  const owner = signIn("owner@example.com");
  const { id: workspaceId } = await client.createWorkspaceV1(names, owner.accessToken);
  // Reads the plane's clock at each call, so an invitation made after a wait still gets its full
  // day. The address stays the same, so a second call replaces an invitation that is still open.
  const inviteGuest = () => {
    const guest = { email: "guest@example.com", role: "VIEWER", expiresAt: plane.now() + DAY_MS } as const;
    return createInvitation(plane, owner.actorId, { workspaceId, ...guest });
  };
  return { plane, client, direct, signIn, wait, workspaceId, inviteGuest };
}

test("an invitation's link lets the invited join, once", async () => {
  const { client, signIn, workspaceId, inviteGuest, wait } = await start();
  const secret = inviteGuest();
  // 48 letters and digits, without 0, 1, I, O and l, which are easily mistaken for one another.
  expect(secret).toMatch(/^[2-9A-HJ-NP-Za-km-z]{48}$/);
  const status = async (of = secret) => (await client.checkInvitationV1(of)).status;
  expect(await status()).toBe("OPEN");
  const { accessToken } = signIn("guest@example.com");
  const accept = () => client.acceptInvitationV1({ secret }, accessToken);
  expect(await accept()).toEqual({ workspaceId, role: "VIEWER", version: 1 });
  // The second acceptance finds the state ACCEPTED, which is what it asks for, so it gets the same
  // answer and nobody joins twice: the version stays 1.
  expect(await accept()).toEqual({ workspaceId, role: "VIEWER", version: 1 });
  expect(await status()).toBe("ACCEPTED");
  expect(() => inviteGuest()).toThrow("INVITATION_MEMBER_EXISTS");

  await client.leaveWorkspaceV1(workspaceId, '"1"', accessToken);
  // The invitation still counts as accepted, so answering it passes, but joining is skipped and
  // the membership lookup then fails.
  await expect(accept()).rejects.toMatchObject({ code: "WORKSPACE_NOT_FOUND" });

  const late = inviteGuest();
  // Two days go past the one-day expiry. The stored state stays PENDING; EXPIRED is worked out
  // from the clock.
  wait(2 * DAY_MS);
  expect(await status(late)).toBe("EXPIRED");
  const session = signIn("guest@example.com");
  await expect(client.acceptInvitationV1({ secret: late }, session.accessToken)).rejects.toMatchObject({
    code: "INVITATION_NOT_OPEN",
    details: { status: "EXPIRED" },
  });
});

test("who is invited sees that before making a workspace of their own", async () => {
  const { client, direct, signIn, workspaceId, inviteGuest } = await start();
  const replaced = inviteGuest();
  inviteGuest();
  expect((await client.checkInvitationV1(replaced)).status).toBe("REVOKED");
  const { accessToken } = signIn("guest@example.com");
  const listed = await direct.listPersonalInvitations(accessToken);
  expect(listed).toEqual([
    {
      id: expect.any(String),
      workspaceId,
      workspaceName: "设计团队",
      role: "VIEWER",
      inviterName: "owner",
      expiresAt: "2026-05-05T08:00:00.000Z",
    },
  ]);
  // While an invitation is open the property is missing altogether, not false.
  expect(await client.listWorkspacesV1(accessToken)).not.toHaveProperty("canCreateFirstWorkspace");
  const { id } = listed[0] as { id: string };
  expect(await direct.rejectPersonalInvitation(id, accessToken)).toEqual({ id, state: "REJECTED" });
  await expect(direct.acceptPersonalInvitation(id, accessToken)).rejects.toMatchObject({
    code: "INVITATION_NOT_OPEN",
  });
  expect(await client.listWorkspacesV1(accessToken)).toHaveProperty("canCreateFirstWorkspace", true);
});

test("who no longer is an administrator makes nobody one", async () => {
  const { plane, client, direct, signIn, workspaceId } = await start();
  const { actorId } = signIn("admin@example.com");
  joinWorkspace(plane, workspaceId, actorId, "ADMIN");
  const request = { workspaceId, role: "ADMIN", expiresAt: plane.now() + DAY_MS } as const;
  // Keeps the guest's secret alone, as the friend's invitation is looked up by account below.
  const [secret] = ["guest@example.com", "friend@example.com"].map((email) =>
    createInvitation(plane, actorId, { ...request, email }),
  );
  const friend = signIn("friend@example.com").accessToken;
  expect(await direct.listPersonalInvitations(friend)).toMatchObject([{ role: "ADMIN" }]);
  // Removes the inviter's membership without touching the invitations. The role is worked out anew
  // at each reading, so ADMIN becomes MEMBER both in the list and on acceptance.
  plane.sql.run`DELETE FROM memberships WHERE actor_id = ${actorId}`;
  expect(await direct.listPersonalInvitations(friend)).toMatchObject([{ role: "MEMBER" }]);
  const guest = signIn("guest@example.com").accessToken;
  expect(await client.acceptInvitationV1({ secret: secret ?? "" }, guest)).toMatchObject({ role: "MEMBER" });
});

test("a link can be made from the command line while the control plane runs", async () => {
  const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-"));
  onTestFinished(() => rmSync(dataRoot, { recursive: true, force: true }));
  const plane = await startControlPlane({ dataRoot });
  // Vitest runs these callbacks in reverse order, so the control plane closes before its folder is
  // removed.
  onTestFinished(plane.close);
  const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test" });
  const owner = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
  await client.createWorkspaceV1(names, owner.accessToken);
  // Ends with an option's name, so the first argument appended to it is the workspace.
  const args = ["--data", dataRoot, "--email", "Guest@example.com", "--workspace"];
  const link = invite([...args, "design", "--role", "admin"]);
  const [, secret = ""] = /^corvane-dev:\/\/invite\/(\w+)$/.exec(link) ?? [];
  expect(await client.checkInvitationV1(secret)).toMatchObject({ email: "guest@example.com", role: "ADMIN" });
  expect(() => invite([...args, "sales"])).toThrow("There is no workspace sales.");
});
