/*
 * Runs the workspace operations and authorizations of test desktops against a test control plane.
 * Hooks on the network stage what another device does between a read and a write, and direct
 * changes to the plane add members without going through a desktop. Most checks go by the returned
 * state or the error code, which is what callers see.
 */
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import { expect, test } from "vitest";
import { joinWorkspace } from "../../../../../platform/control-plane/workspaces/membership.ts";
import type { DesktopAuthState, SignedInState } from "../../../../shared/identity/authState.ts";
import { testDesktops } from "../testing/desktops.ts";

/**
 * The path on which the tests hook answers and count requests; switching and landing both begin by
 * reading it.
 */
const MEMBERSHIPS = "/v1/me/workspaces";

const named = (slug: string) => ({ name: slug, slug, workItemPrefix: "WI" });

/** Where the desktop works now, by slug. */
function place(state: DesktopAuthState): string | undefined {
  // The cast holds for signed-in states only. Without a current id nothing matches, and the result
  // is undefined.
  const { workspaces, currentWorkspaceId } = state as SignedInState;
  return workspaces.find(({ id }) => id === currentWorkspaceId)?.slug;
}

const idOf = (state: DesktopAuthState, slug: string) =>
  (state as SignedInState).workspaces.find((workspace) => workspace.slug === slug)?.id ?? "";

test("a switch gets past one choice that another device makes at the same time", async () => {
  const { plane, network, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  await desktop.createWorkspace(named("first"));
  const state = await desktop.createWorkspace(named("second"));
  // Runs when the answer already exists, so the desktop gets the old version while the plane moves
  // on by one. The selection that follows is therefore stale.
  const choose = (response: Response) => {
    plane.sql.run`UPDATE selections SET version = version + 1`;
    return response;
  };
  // Only the next reading is hooked: the first attempt conflicts, and the retry reads the new
  // version and succeeds.
  network.next(MEMBERSHIPS, choose);
  expect(place(await desktop.selectWorkspace(idOf(state, "first")))).toBe("first");

  // The first reading hooks the second one as well, so both attempts carry a stale version. The
  // conflict then reaches the caller, as there is no third attempt.
  network.next(MEMBERSHIPS, (response) => {
    network.next(MEMBERSHIPS, choose);
    return choose(response);
  });
  await expect(desktop.selectWorkspace(idOf(state, "second"))).rejects.toThrow("VERSION_CONFLICT");
  // The desktop remembers a selection only after a successful write, so it is still where the
  // first switch put it.
  expect(place(await desktop.status())).toBe("first");
  // A workspace of another account: its id is well formed and exists, but isn't among this
  // account's memberships.
  const stranger = await (await signedIn("wu@example.com")).createWorkspace(named("theirs"));
  await expect(desktop.selectWorkspace(idOf(stranger, "theirs"))).rejects.toThrow(
    "DESKTOP_WORKSPACE_SCOPE_DENIED",
  );
});

test("whoever leaves or deletes where they work goes on elsewhere, and nowhere after the last one", async () => {
  const { plane, signIn, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  let state = await desktop.createWorkspace(named("first"));
  state = await desktop.createWorkspace(named("second"));
  await expect(desktop.leaveWorkspace(idOf(state, "second"))).rejects.toThrow(
    "DESKTOP_WORKSPACE_LAST_OWNER_REQUIRED",
  );
  // Added straight to the plane as a second owner, which lifts the owner count from one to two and
  // lets the first one leave.
  joinWorkspace(plane, idOf(state, "second"), signIn("wu@example.com").actorId, "OWNER");
  // Leaving the current workspace makes the landing pick from what remains, which is only "first".
  expect(place(await desktop.leaveWorkspace(idOf(state, "second")))).toBe("first");
  // Deleting needs no second owner, unlike leaving. It takes away the last workspace, and the
  // account stays signed in without one.
  const homeless = await desktop.deleteWorkspace(idOf(state, "first"));
  expect(homeless).toMatchObject({ authenticated: true, workspaces: [] });
  expect(homeless).not.toHaveProperty("currentWorkspaceId");
});

// Each row holds the role, what a change comes to and what a deletion comes to; "saved" stands for
// success, the others are error codes.
test.each<[WorkspaceRole, string, string]>([
  ["ADMIN", "saved", "DESKTOP_WORKSPACE_DELETE_DENIED"],
  ["MEMBER", "DESKTOP_WORKSPACE_MANAGE_DENIED", "DESKTOP_WORKSPACE_DELETE_DENIED"],
])("%s: changing a workspace is %s, deleting it %s", async (role, change, deletion) => {
  const { plane, signedIn } = await testDesktops();
  const workspaceId = idOf(await (await signedIn("wu@example.com")).createWorkspace(named("team")), "team");
  const desktop = await signedIn("lin@example.com");
  joinWorkspace(plane, workspaceId, (await desktop.requireSession()).actorId, role);
  // Untidy on purpose: " Team " is to be stored as "Team", " Our Team!! " as "our-team" and "ab1"
  // as "AB1".
  const settings = { name: " Team ", slug: " Our Team!! ", workItemPrefix: "ab1", agentContext: "" };
  // Turns a rejection into its message, so that success and failure can be compared in the same
  // way for both roles.
  const outcome = (pending: Promise<DesktopAuthState>) =>
    pending.then(
      (state) => state,
      (failure: Error) => failure.message,
    );
  // Matches what was stored at creation, so the differences in the input count as this user's
  // edits and none as a conflict.
  const seen = { ...named("team"), description: "", agentContext: "" };
  const changed = await outcome(
    desktop.updateWorkspace(workspaceId, { ...settings, description: "A\n\tB" }, seen),
  );
  if (change === "saved") {
    expect(changed).toMatchObject({
      workspaces: [{ name: "Team", slug: "our-team", workItemPrefix: "AB1" }],
    });
  } else {
    expect(changed).toBe(change);
  }
  expect(await outcome(desktop.deleteWorkspace(workspaceId))).toBe(deletion);
});

test("other services may act only where the desktop works now, and read only pictures that are shown", async () => {
  const { client, network, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const first = idOf(await desktop.createWorkspace(named("first")), "first");
  const second = idOf(await desktop.createWorkspace(named("second")), "second");
  // Counted before the authorization, to show below that it is answered from the remembered state
  // without another membership request.
  const asked = network.count(MEMBERSHIPS);
  const { actorId, accessToken } = await desktop.requireSession();
  expect(await desktop.authorizeAgentWorkspace(second)).toMatchObject({
    actorId,
    bearer: accessToken,
    currentRole: "OWNER",
  });
  expect(network.count(MEMBERSHIPS)).toBe(asked);
  // The account owns this workspace too, but the desktop moved to "second" when that was created,
  // so membership alone isn't enough.
  await expect(desktop.authorizeWorkspace(first)).rejects.toThrow(
    "DESKTOP_QUICK_CREATE_WORKSPACE_SCOPE_DENIED",
  );

  // Latin-1 keeps \x89 as a single byte; UTF-8 would make two of it and spoil the PNG signature.
  const content = Buffer.from("\x89PNG\r\n\x1a\n0000", "latin1").toString("base64");
  const avatar = { fileName: "me.png", mediaType: "IMAGE/PNG", content };
  await desktop.updateProfile({ displayName: "林", avatar, memberVersion: 1 });
  const { tenantId = "", objectId = "" } =
    (await client.getWorkspaceProfileV1(second, accessToken)).avatar ?? {};
  expect(await desktop.authorizeProfileAvatar(second, tenantId, objectId)).toEqual({
    bearer: accessToken,
    tenantId,
  });
  // A workspace id in place of the tenant passes the format check, so it is the comparison with
  // the profile that refuses it.
  await expect(desktop.authorizeProfileAvatar(second, first, objectId)).rejects.toThrow(
    "DESKTOP_PROFILE_AVATAR_SCOPE_DENIED",
  );
  // The picture exists but belongs to the profile. The workspace shows none, so the same ids are
  // refused here.
  await expect(desktop.authorizeWorkspaceAvatar(second, tenantId, objectId)).rejects.toThrow(
    "DESKTOP_WORKSPACE_AVATAR_SCOPE_DENIED",
  );
});

test("two administrators save the same settings, and nothing is lost unseen", async () => {
  const { plane, signedIn } = await testDesktops();
  const lin = await signedIn("lin@example.com");
  const id = idOf(await lin.createWorkspace(named("team")), "team");
  const wu = await signedIn("wu@example.com");
  joinWorkspace(plane, id, (await wu.requireSession()).actorId, "ADMIN");
  // Both administrators start from this view. For the second one it is out of date as soon as the
  // first has saved.
  const seen = { ...named("team"), description: "", agentContext: "" };
  await lin.updateWorkspace(id, { ...seen, agentContext: "Never quote prices" }, seen);
  // The empty agentContext equals what was seen and so isn't an edit: the text saved by the other
  // administrator stays, and only the description changes.
  await wu.updateWorkspace(id, { ...seen, description: "Sales" }, seen);
  // The description was seen as "", now stands as "Sales" and is to become "Buying". Both sides
  // changed the same text, so the save is refused.
  const unseen = wu.updateWorkspace(id, { ...seen, agentContext: "", description: "Buying" }, seen);
  await expect(unseen).rejects.toThrow("VERSION_CONFLICT");
  expect(await wu.status()).toMatchObject({
    workspaces: [{ description: "Sales", agentContext: "Never quote prices" }],
  });
});
