/*
 * Checks who may call which control-plane operation by letting five people, from a stranger to the
 * owner, try each one on the owner's resources. `createWorld` builds one workspace with its
 * members, an invitation, a token and a file. The `attempts` table pairs each call with the error
 * codes expected and the people who get them. The test runs every pair of operation and person
 * against that same world, undoes the database changes after each, and compares all refusals with
 * the table at once.
 */
import { createOperationClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { directOperations } from "@corvane/client-sdk/controlPlane/operations/direct.ts";
import { expect, test } from "vitest";
import { startTestControlPlane } from "./testing/controlPlane.ts";
import { createInvitation } from "./invitations/invitations.ts";
import { joinWorkspace } from "./workspaces/membership.ts";

/**
 * The order matters. The test tries people in this order and collects the refused ones in lists,
 * and `toEqual` compares lists by position, so the lists in `attempts` must keep it too:
 * `["member", "viewer"]` would fail.
 */
const people = ["stranger", "viewer", "member", "admin", "owner"] as const;
type Person = (typeof people)[number];

/**
 * `TAG` goes with changes to what the world already holds, such as the workspace, the owner's
 * account or the token. `UNANSWERED` goes with state that nobody has set yet: a selection,
 * preferences or onboarding steps.
 */
const TAG = '"1"';
const UNANSWERED = '"0"';
const expiresAt = "2026-06-01T00:00:00.000Z";
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM" };
const change = { ...names, description: "", agentContext: "" };
const picture = { fileName: "a.png", mediaType: "image/png", length: 3, sha256: "0".repeat(64) } as const;
const preferences = {
  aboutMe: "",
  sendBehavior: "ENTER",
  timeZone: "Asia/Shanghai",
  nativeNotifications: false,
  digitalPartnerAvatar: "sprout",
  digitalPartnerIdentity: "",
  digitalPartnerMission: "",
  digitalPartnerPersonality: "calm",
} as const;

/** The owner's workspace, and in it all of these people but the stranger, who is invited. */
async function createWorld() {
  const { plane, client, signIn } = await startTestControlPlane();
  const direct = createOperationClient(directOperations, { baseUrl: plane.baseUrl(), surface: "test" });
  // The address is derived from the person's name, so the setup and the test loop sign in the same
  // five accounts.
  const sessionOf = (person: Person) => signIn(`${person}@example.com`);
  const { actorId: ownerId, accessToken } = sessionOf("owner");
  const { id, tenantId } = await client.createWorkspaceV1({ ...names, avatar: null }, accessToken);
  const roles: readonly ("VIEWER" | "MEMBER" | "ADMIN")[] = ["VIEWER", "MEMBER", "ADMIN"];
  // These three join directly rather than by invitation, which leaves the stranger's invitation
  // below as the one that the world creates.
  for (const role of roles) {
    joinWorkspace(plane, id, sessionOf(role.toLowerCase() as Person).actorId, role);
  }
  const secret = createInvitation(plane, ownerId, {
    workspaceId: id,
    email: "stranger@example.com",
    role: "MEMBER",
    expiresAt: Date.parse(expiresAt),
  });
  const token = { name: "Build", scopes: ["REPOSITORY_READ"], expiresAt } as const;
  const { uploadId } = await direct.authorizeAvatarUpload(tenantId, id, picture, accessToken);
  // Marks the upload as finished in the database, because the test sends no bytes.
  // `getFileContentV1` then has a committed file to ask for, and the owner's `commitAvatarUpload`
  // can succeed.
  plane.sql.run`UPDATE files SET received = 1, committed = 1 WHERE id = ${uploadId}`;
  return {
    plane,
    client,
    direct,
    sessionOf,
    ownerId,
    id,
    tenantId,
    secret,
    invitationId: plane.sql.get`SELECT id FROM invitations`?.["id"] as string,
    tokenId: (await client.createPersonalTokenV1(token, accessToken)).id,
    fileId: uploadId,
  };
}

type World = Awaited<ReturnType<typeof createWorld>>;
/** Every actor calls it on the owner's resources; those not listed under an error code succeed. */
type Attempt = [
  attempt: (world: World, accessToken: string) => Promise<unknown>,
  refused?: Readonly<Record<string, readonly Person[]>>,
];

/**
 * Lists who is refused, not who is allowed: with this entry just the stranger fails, and the four
 * people in the workspace succeed.
 */
const members = { WORKSPACE_NOT_FOUND: ["stranger"] } as const;
const managers = { ...members, WORKSPACE_ROLE_DENIED: ["viewer", "member"] } as const;
const otherPeople = ["stranger", "viewer", "member", "admin"] as const;
/**
 * The workspace role does not help here: even an admin may not touch the owner's account, nor the
 * owner's tokens below.
 */
const account = { ACCOUNT_ACCESS_DENIED: otherPeople };
const tokenOwner = { PERSONAL_TOKEN_NOT_FOUND: otherPeople };
/**
 * The reverse of the other tables: the invitation is addressed to the stranger, so even the owner
 * of the workspace cannot answer it.
 */
const invited = { INVITATION_ACCOUNT_MISMATCH: ["viewer", "member", "admin", "owner"] } as const;

/**
 * An entry without a second element must succeed for everyone. Where two codes are listed, each
 * names the people who fail for that reason: on `leaveWorkspaceV1` the stranger finds no
 * workspace, while the owner is refused as the last one. `completeOnboardingV1` is refused to all
 * five, since no onboarding step has been answered in this world.
 */
const attempts: Readonly<Record<string, Attempt>> = {
  listWorkspacesV1: [({ client }, token) => client.listWorkspacesV1(token)],
  selectWorkspaceV1: [
    ({ client, plane, id }, token) => {
      // Clears stored selections so that `UNANSWERED` fits everyone, including the owner. The
      // rollback after the attempt brings them back.
      plane.sql.run`DELETE FROM selections`;
      return client.selectWorkspaceV1(id, UNANSWERED, token);
    },
    members,
  ],
  createWorkspaceV1: [
    ({ client }, token) => client.createWorkspaceV1({ ...names, slug: "other", avatar: null }, token),
    { WORKSPACE_CREATE_DENIED: ["viewer"] },
  ],
  getWorkspaceV1: [({ client, id }, token) => client.getWorkspaceV1(id, token), members],
  updateWorkspaceV1: [({ client, id }, token) => client.updateWorkspaceV1(TAG, id, change, token), managers],
  deleteWorkspaceV1: [
    ({ client, id }, token) => client.deleteWorkspaceV1(TAG, id, token),
    { ...members, WORKSPACE_ROLE_DENIED: ["viewer", "member", "admin"] },
  ],
  leaveWorkspaceV1: [
    ({ client, id }, token) => client.leaveWorkspaceV1(id, TAG, token),
    { ...members, LAST_OWNER_REQUIRED: ["owner"] },
  ],

  listWorkspaceMembersV1: [({ client, id }, token) => client.listWorkspaceMembersV1(id, token), members],
  listWorkspaceMemberDirectoryV1: [
    ({ client, id }, token) =>
      client.listWorkspaceMemberDirectoryV1(
        id,
        "",
        10,
        "",
        "",
        "",
        "true",
        "false",
        1,
        "zh-CN",
        "",
        "false",
        "",
        "",
        token,
      ),
    members,
  ],
  listOrganizationsV1: [({ client, id }, token) => client.listOrganizationsV1(id, token), members],
  changeOwnWorkspaceMemberDisplayNameV1: [
    ({ client, id }, token) =>
      client.changeOwnWorkspaceMemberDisplayNameV1(id, TAG, { displayName: "Lin" }, token),
    members,
  ],

  getProfileV1: [({ client }, token) => client.getProfileV1(token)],
  updateUserV1: [({ client, ownerId }, token) => client.updateUserV1(TAG, ownerId, {}, token), account],
  disableAccountV1: [
    ({ client, ownerId }, token) => client.disableAccountV1(TAG, ownerId, token),
    { ...account, LAST_OWNER_REQUIRED: ["owner"] },
  ],
  deleteAccountV1: [
    ({ client, ownerId }, token) => client.deleteAccountV1(TAG, ownerId, token),
    { ...account, LAST_OWNER_REQUIRED: ["owner"] },
  ],
  getWorkspaceProfileV1: [({ client, id }, token) => client.getWorkspaceProfileV1(id, token), members],
  updateWorkspaceProfileV1: [
    ({ client, id }, token) => client.updateWorkspaceProfileV1(id, TAG, { gender: "MALE" }, token),
    members,
  ],
  getPersonalProductPreferencesV1: [
    ({ client, id }, token) => client.getPersonalProductPreferencesV1(id, token),
    members,
  ],
  updatePersonalProductPreferencesV1: [
    ({ client, id }, token) => client.updatePersonalProductPreferencesV1(id, UNANSWERED, preferences, token),
    members,
  ],

  listPersonalTokensV1: [({ client }, token) => client.listPersonalTokensV1(token)],
  createPersonalTokenV1: [
    ({ client }, token) =>
      client.createPersonalTokenV1({ name: "Mine", scopes: ["LOCAL_EXECUTION"], expiresAt }, token),
  ],
  renewPersonalTokenV1: [
    ({ client, tokenId }, token) => client.renewPersonalTokenV1(tokenId, TAG, { expiresAt }, token),
    tokenOwner,
  ],
  revokePersonalTokenV1: [
    ({ client, tokenId }, token) => client.revokePersonalTokenV1(tokenId, TAG, token),
    tokenOwner,
  ],

  checkInvitationV1: [({ client, secret }) => client.checkInvitationV1(secret)],
  acceptInvitationV1: [({ client, secret }, token) => client.acceptInvitationV1({ secret }, token), invited],
  rejectInvitationV1: [({ client, secret }, token) => client.rejectInvitationV1({ secret }, token), invited],
  listPersonalInvitations: [({ direct }, token) => direct.listPersonalInvitations(token)],
  acceptPersonalInvitation: [
    ({ direct, invitationId }, token) => direct.acceptPersonalInvitation(invitationId, token),
    invited,
  ],
  rejectPersonalInvitation: [
    ({ direct, invitationId }, token) => direct.rejectPersonalInvitation(invitationId, token),
    invited,
  ],

  authorizeAvatarUpload: [
    ({ direct, tenantId, id }, token) => direct.authorizeAvatarUpload(tenantId, id, picture, token),
    members,
  ],
  commitAvatarUpload: [
    ({ direct, tenantId, id, fileId }, token) =>
      direct.commitAvatarUpload(tenantId, id, fileId, { sha256: picture.sha256 }, token),
    { ...members, FILE_UPLOAD_INCOMPLETE: ["viewer", "member", "admin"] },
  ],
  getFileContentV1: [
    ({ client, tenantId, id, fileId }, token) => client.getFileContentV1(tenantId, id, fileId, token),
    members,
  ],

  resumeOnboardingV1: [({ client }, token) => client.resumeOnboardingV1(token)],
  updateUserOnboardingV1: [
    ({ client, ownerId }, token) =>
      client.updateUserOnboardingV1(
        ownerId,
        UNANSWERED,
        { step: "ROLE", value: "SALES", source: "USER" },
        token,
      ),
    account,
  ],
  skipOnboardingV1: [({ client }, token) => client.skipOnboardingV1(UNANSWERED, { step: "ROLE" }, token)],
  joinCloudWaitlistV1: [
    ({ client }, token) =>
      client.joinCloudWaitlistV1(
        UNANSWERED,
        { documentVersion: "cloud-waitlist-2026-07-v1", purposes: ["CLOUD_AVAILABILITY"] },
        token,
      ),
  ],
  completeOnboardingV1: [
    ({ client }, token) => client.completeOnboardingV1(token),
    { ONBOARDING_STEP_STALE: people },
  ],
};

test("each actor can access their own resources and nothing more", async () => {
  const world = await createWorld();
  const { database } = world.plane;
  const outcomes: Record<string, Record<string, Person[]>> = {};
  for (const [name, [attempt]] of Object.entries(attempts)) {
    // The same object is kept in `outcomes` and filled below. It stays empty if nobody is refused,
    // which matches the default for entries without refusals.
    const refused: Record<string, Person[]> = (outcomes[name] = {});
    for (const person of people) {
      const { accessToken } = world.sessionOf(person);
      // Lets each attempt start from the same data. Otherwise the owner's successful
      // `deleteWorkspaceV1` would take the workspace away from every later entry. Signing in
      // happens before this point, so it is not undone.
      database.exec("SAVEPOINT untouched");
      // A refusal becomes an entry under its code and leaves `result` undefined. An error without
      // a code lands under "undefined", which no expectation contains, so it fails the comparison.
      const result = await attempt(world, accessToken).catch(({ code }: { code: string }) => {
        (refused[code] ??= []).push(person);
      });
      // Success is not enough for the stranger: the response must not reveal the owner's ID
      // either. `JSON.stringify` gives undefined for an undefined result, hence the fallback to a
      // string.
      if (person === "stranger") expect(JSON.stringify(result) ?? "").not.toContain(world.ownerId);
      // `ROLLBACK TO` undoes the changes but keeps the savepoint open; `RELEASE` then closes it,
      // so savepoints do not pile up over the loop.
      database.exec("ROLLBACK TO untouched; RELEASE untouched");
    }
  }
  // Drops the functions from the table and keeps the expected refusals. Equality works both ways:
  // an unexpected refusal fails the test, and so does a call that succeeds where a refusal is
  // listed.
  expect(outcomes).toEqual(
    Object.fromEntries(Object.entries(attempts).map(([name, [, refused = {}]]) => [name, refused])),
  );
});
