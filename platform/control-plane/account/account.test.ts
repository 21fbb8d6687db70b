import { existsSync } from "node:fs";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { PersonalPreferencesChange } from "@corvane/client-sdk/controlPlane/personalPreferences.ts";
import { createProductPasswordLoginClient } from "@corvane/client-sdk/passwordLogin/client.ts";
import { expect, test } from "vitest";
import { acquireLease, openFolder, sweepLeases, type Lease } from "../cloud/sandbox/leases.ts";
import { actAs } from "../executions/queue.ts";
import { findAccountByEmail } from "../login/accounts.ts";
import { createMeeting } from "../meetings/store.ts";
import { startTestControlPlane, startTestWorkspace } from "../testing/controlPlane.ts";
import { joinWorkspace } from "../workspaces/membership.ts";

const DAY_MS = 24 * 60 * 60_000;
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };

test("a profile keeps what a change leaves out, and one kind of picture at a time", async () => {
  const { client, signIn } = await startTestControlPlane();
  const { actorId, accessToken } = signIn("lin@example.com");
  const usual = await client.getProfileV1(accessToken);
  expect(usual).toMatchObject({
    id: actorId,
    displayName: "lin",
    locale: "zh-CN",
    appearance: "SYSTEM",
    version: 1,
  });
  expect(await client.updateUserV1('"1"', actorId, {}, accessToken)).toEqual(usual);
  const change = { displayName: "林", avatarPreset: "member-03", locale: "ja-JP" } as const;
  const changed = { ...usual, ...change, version: 2 };
  expect(await client.updateUserV1('"1"', actorId, change, accessToken)).toEqual(changed);
  expect(await client.updateUserV1('"2"', actorId, { avatarPreset: "" }, accessToken)).toEqual({
    ...changed,
    avatarPreset: null,
    version: 3,
  });
  await expect(client.updateUserV1('"2"', actorId, change, accessToken)).rejects.toMatchObject({
    code: "VERSION_CONFLICT",
  });
  await expect(
    client.updateUserV1('"3"', actorId, { locale: "xx" as never }, accessToken),
  ).rejects.toMatchObject({
    code: "REQUEST_INVALID",
    details: { field: "locale" },
  });
});

test("an account speaks the language of the device until it chooses one", async () => {
  const { plane, signIn } = await startTestControlPlane();
  const { actorId, accessToken } = signIn("lin@example.com");
  const client = createControlPlaneClient({
    baseUrl: plane.baseUrl(),
    surface: "test",
    languages: () => ["fr-FR", "ko", "en-US"],
  });
  expect(await client.getProfileV1(accessToken)).toMatchObject({ locale: "ko-KR" });
  // Not every request names a language.
  const silent = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test" });
  expect(await silent.getProfileV1(accessToken)).toMatchObject({ locale: "ko-KR" });
  await client.updateUserV1('"1"', actorId, { locale: "ja-JP" }, accessToken);
  expect(await client.getProfileV1(accessToken)).toMatchObject({ locale: "ja-JP" });

  // The server's own texts follow the choice too.
  await client.updateUserV1('"2"', actorId, { locale: "en-US" }, accessToken);
  const { id, tenantId } = await client.createWorkspaceV1(names, accessToken);
  expect(JSON.stringify(await client.listAvailableModelsV1(tenantId, id, accessToken))).toContain(
    "Offline assistant",
  );
});

test("members begin with preferences in their language and keep what they save", async () => {
  const { client, signIn } = await startTestControlPlane();
  const { actorId, accessToken } = signIn("lin@example.com");
  const { id } = await client.createWorkspaceV1(names, accessToken);
  const read = () => client.getPersonalProductPreferencesV1(id, accessToken);
  expect(await read()).toMatchObject({ digitalPartnerIdentity: "极光", version: 0 });
  await client.updateUserV1('"1"', actorId, { locale: "en-US" }, accessToken);
  const { version, personalizationOnboardingState, ...usual } = await read();
  expect([usual.digitalPartnerIdentity, personalizationOnboardingState]).toEqual(["Aurora", "PENDING"]);
  const update = (change: object) => {
    const preferences = { ...usual, ...change } as PersonalPreferencesChange;
    return client.updatePersonalProductPreferencesV1(id, `"${version}"`, preferences, accessToken);
  };
  const change = { aboutMe: "我负责设计。\n每周一开会。", personalizationOnboardingState: "SKIPPED" };
  const saved = { ...usual, ...change, version: 1 };
  expect(await update(change)).toEqual(saved);
  expect(await read()).toEqual(saved);
  await expect(update({})).rejects.toMatchObject({ code: "VERSION_CONFLICT" });
  await expect(update({ timeZone: "Mars/Base" })).rejects.toMatchObject({ details: { field: "timeZone" } });
});

test("a personal token signs a program in to what it is for, as long as it is good", async () => {
  const { client, signIn, wait } = await startTestControlPlane();
  const { actorId, accessToken } = signIn("lin@example.com");
  const request = {
    name: "Build",
    scopes: ["REPOSITORY_READ"],
    expiresAt: "2026-06-03T08:00:00.000Z",
  } as const;
  const { id, token } = await client.createPersonalTokenV1(request, accessToken);
  expect(token).toMatch(/^cvn_pat_/);
  expect(await client.getProfileV1(token)).toMatchObject({ id: actorId });
  await expect(client.createPersonalTokenV1(request, token)).rejects.toMatchObject({
    code: "PERSONAL_TOKEN_SCOPE_DENIED",
  });
  expect(await client.listPersonalTokensV1(accessToken)).toEqual([
    {
      ...request,
      id,
      createdAt: "2026-05-04T08:00:00.000Z",
      lastUsedAt: "2026-05-04T08:00:00.000Z",
      revokedAt: null,
      version: 1,
    },
  ]);

  const renewed = await client.renewPersonalTokenV1(id, '"1"', { expiresAt: request.expiresAt }, accessToken);
  const refused = { code: "IDENTITY_TOKEN_INVALID" };
  await expect(client.getProfileV1(token)).rejects.toMatchObject(refused);
  expect(await client.getProfileV1(renewed.token)).toMatchObject({ id: actorId });
  await client.revokePersonalTokenV1(id, '"2"', accessToken);
  await expect(client.getProfileV1(renewed.token)).rejects.toMatchObject(refused);

  const other = await client.createPersonalTokenV1(request, accessToken);
  wait(30 * DAY_MS);
  await expect(client.getProfileV1(other.token)).rejects.toMatchObject(refused);
});

test("password recovery revokes personal tokens, which an intruder may have made", async () => {
  const { plane, client, fetchAsDesktop, signIn } = await startTestControlPlane();
  const request = { name: "Build", scopes: ["REPOSITORY_READ"], expiresAt: "2026-06-03T08:00:00Z" } as const;
  const { token } = await client.createPersonalTokenV1(request, signIn("lin@example.com").accessToken);
  const passwords = createProductPasswordLoginClient(plane.baseUrl(), fetchAsDesktop);
  const { challengeId, developmentCode } = await passwords.requestRecovery("lin@example.com", "desktop-1");
  await passwords.completeRecovery({ challengeId, proof: developmentCode!, newPassword: "orange kettle 47" });
  await expect(client.getProfileV1(token)).rejects.toMatchObject({ code: "IDENTITY_TOKEN_INVALID" });
});

test("an account is closed with what is only its own, never with the work of others", async () => {
  const { plane, client, signIn } = await startTestControlPlane();
  const { actorId, accessToken } = signIn("lin@example.com");
  const colleague = signIn("colleague@example.com");
  const shared = await client.createWorkspaceV1(names, accessToken);
  await client.createWorkspaceV1({ ...names, slug: "own" }, accessToken);
  joinWorkspace(plane, shared.id, colleague.actorId, "MEMBER");
  const close = () => client.deleteAccountV1('"1"', actorId, accessToken);
  const workspaces = [{ id: shared.id, name: "Team" }];
  const refusal = { code: "LAST_OWNER_REQUIRED", details: { workspaces } };
  await expect(close()).rejects.toMatchObject(refusal);
  await expect(client.disableAccountV1('"1"', actorId, accessToken)).rejects.toMatchObject(refusal);

  plane.sql.run`UPDATE memberships SET role = 'OWNER' WHERE actor_id = ${colleague.actorId}`;
  expect(await close()).toEqual({ id: actorId });
  await expect(client.getProfileV1(accessToken)).rejects.toMatchObject({ code: "IDENTITY_TOKEN_INVALID" });
  expect(findAccountByEmail(plane, "lin@example.com")).toBeUndefined();
  expect(plane.sql.all`SELECT id FROM workspaces`).toMatchObject([{ id: shared.id }]);
  expect(await client.listWorkspaceMembersV1(shared.id, colleague.accessToken)).toHaveLength(1);
});

test("a closed account takes its cloud conversations, their folders, its recordings and its keys along", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  const { workspaceId } = scope;
  const { actorId, accessToken } = addMember("MEMBER");
  const { sql, dataRoot } = plane;
  sql.run`INSERT INTO cloud_sessions (workspace_id, actor_id, id, updated_at, search_title)
    VALUES (${workspaceId}, ${actorId}, 'talk', 0, '')`;
  sql.run`INSERT INTO mcp_member_keys VALUES ('server', ${actorId}, ${workspaceId}, '', 'sealed')`;
  const caller = actAs(plane, { actorId, workspaceId, locale: "en-US" });
  createMeeting(plane, caller, {
    actorId,
    captureKeyHash: "",
    title: "Budget",
    isTitled: true,
    locale: "en-US",
    epoch: 1,
    captureState: "STOPPED",
    transcribedSamples: 0,
    utteranceCount: 0,
    noteCount: 0,
    resultVersion: 0,
  });
  await acquireLease(plane, caller, { purpose: "TASK", taskReference: "talk" });
  const lease = sql.get`SELECT workspace_id AS workspaceId, actor_id AS actorId, reference
    FROM sandbox_leases` as unknown as Lease;
  const { root } = await openFolder(plane, lease);
  expect(root.startsWith(dataRoot)).toBe(true);

  await client.deleteAccountV1('"1"', actorId, accessToken);
  await sweepLeases(plane);
  expect(existsSync(root)).toBe(false);
  for (const table of [
    "cloud_sessions",
    "meetings",
    "mcp_member_keys",
    "sandbox_leases",
    "abandoned_task_folders",
  ])
    expect(plane.database.prepare(`SELECT * FROM ${table}`).all()).toEqual([]);
});
