/*
 * Tests the product settings through the client and over plain HTTP, each test in a workspace of
 * its own. They cover the role check on administrators' calls, the life of an API key, the rules
 * for positions and groups, the published API reference and the choice of a personal assistant.
 */
import type {
  OpenPlatformCall,
  OpenPlatformResults,
} from "@corvane/client-sdk/productSettings/openPlatform.ts";
import type {
  PersonnelEntry,
  WorkspacePersonnelCall,
} from "@corvane/client-sdk/productSettings/personnel.ts";
import { expect, test } from "vitest";
import { testAgent } from "../agents/testing/workers.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

const url = "https://github.com/acme/app";
const flags = {
  githubEnabled: true,
  pullRequestSidebar: true,
  coauthoredByTrailer: true,
  automaticPullRequestLink: true,
};

test("the server refuses a plain member every administrator's write", async () => {
  const { client, scope, addMember } = await startTestWorkspace();
  // From here on the calls use a plain member's token. The scope's own user serves only as the
  // target of one of them.
  const { tenantId, workspaceId: id, actorId, accessToken: token } = addMember("MEMBER");
  // Each entry is a function, so its request starts only when the loop reaches it. Ids and
  // versions need not fit, as with the workspace's id given for a repository, because the role is
  // expected to be refused first. Lists and a status belong here too, since they are for
  // administrators as well.
  for (const call of [
    () => client.updateWorkspaceProductFeaturesV1(id, '"0"', flags, token),
    () => client.addWorkspaceRepositoryV1(id, { url }, token),
    () => client.removeWorkspaceRepositoryV1(id, id, token),
    () => client.beginGitConnectionV1(tenantId, id, { provider: "GITHUB", returnTo: url }, token),
    () => client.beginMessagingInstallationV1(tenantId, id, { provider: "FEISHU", returnTo: url }, token),
    () => client.executeOpenPlatformCallV1(tenantId, id, { action: "list" }, token),
    () => client.executeWorkspacePersonnelCallV1(tenantId, id, { action: "list", kind: "groups" }, token),
    () => client.executeOrganizationSyncCallV1(tenantId, id, { action: "status" }, token),
    () =>
      client.changeWorkspaceMemberExternalIdentifiersV1(
        id,
        scope.actorId,
        '"1"',
        { phoneNumber: "1" },
        token,
      ),
    () =>
      client.changeWorkspaceMemberExternalIdentifiersV1(id, actorId, '"1"', { employeeNumber: "1" }, token),
  ]) {
    await expect(call()).rejects.toThrow("WORKSPACE_ROLE_DENIED");
  }
});

test("an open-platform key works within its scopes and workspace until it expires or is revoked", async () => {
  const { client, scope, addWorkspace, wait } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  // Keys are managed with the user's own access token, while the checks below use the keys
  // themselves.
  const call = (body: OpenPlatformCall) =>
    client.executeOpenPlatformCallV1(tenantId, workspaceId, body, accessToken);
  const create = async (expiryDays: number) =>
    (await call({
      action: "create",
      name: "ERP",
      scopes: ["REPOSITORY_READ"],
      expiryDays,
    })) as OpenPlatformResults["create"];
  // The 30-day key will be revoked and the one-day key will run out, so each way of ending is
  // tested on its own key.
  const [{ id, token }, brief] = [await create(30), await create(1)];

  // The key takes the place of an access token. The empty list shows that the call was allowed, as
  // no repository has been added.
  expect(await client.listWorkspaceRepositoriesV1(workspaceId, token)).toEqual([]);
  // The full key is returned on creation and must not turn up again in a list.
  expect(JSON.stringify(await call({ action: "list" }))).not.toContain(token);
  // The scope for reading repositories does not include adding one.
  await expect(client.addWorkspaceRepositoryV1(workspaceId, { url }, token)).rejects.toThrow(
    "OPEN_PLATFORM_SCOPE_DENIED",
  );
  // Listing workspaces concerns the account and not one workspace, so no scope of a key can open
  // it.
  await expect(client.listWorkspacesV1(token)).rejects.toThrow("OPEN_PLATFORM_SCOPE_DENIED");
  const other = await addWorkspace("other");
  // Outside its own workspace the key is told that the workspace does not exist, not that a scope
  // is lacking.
  await expect(client.listWorkspaceRepositoriesV1(other.workspaceId, token)).rejects.toThrow(
    "WORKSPACE_NOT_FOUND",
  );

  await call({ action: "revoke", id });
  // One day is exactly the life of the short key, which is no longer valid at the moment it
  // expires. The other key would have 29 days left, so its refusal is due to the revocation.
  wait(24 * 60 * 60_000);
  for (const each of [token, brief.token]) {
    await expect(client.listWorkspaceRepositoriesV1(workspaceId, each)).rejects.toThrow(
      "IDENTITY_TOKEN_INVALID",
    );
  }
});

test("positions and groups have unique codes, versions, and only members of the workspace", async () => {
  const { client, scope, signIn } = await startTestWorkspace();
  const call = (body: WorkspacePersonnelCall) =>
    client.executeWorkspacePersonnelCallV1(scope.tenantId, scope.workspaceId, body, scope.accessToken);
  const input = { name: "Designer", code: "DES", description: "", enabled: true };
  const kind = "positions";
  const { id, version } = (await call({ action: "create", kind, input })) as PersonnelEntry;
  await call({ action: "create", kind, input: { ...input, name: "Seller", code: "SAL" } });
  // The code differs from the stored "DES" only in case and still counts as taken.
  await expect(call({ action: "create", kind, input: { ...input, code: "des" } })).rejects.toThrow(
    "PERSONNEL_CODE_TAKEN",
  );

  // The update moves the position to a new version, so the delete that follows, still holding the
  // one from the creation, is out of date.
  await call({ action: "update", kind, id, version, input: { ...input, enabled: false } });
  await expect(call({ action: "delete", kind, id, version })).rejects.toThrow("VERSION_CONFLICT");
  // The designer has just been disabled, which leaves the seller as the only enabled position.
  expect(await call({ action: "list", kind, enabled: true })).toMatchObject({
    total: 1,
    items: [{ code: "SAL" }],
  });
  // The query matches inside "Designer" whatever its case. Without a filter on enabled, the
  // disabled position is found as well.
  expect(await call({ action: "list", kind, query: "SIGN" })).toMatchObject({
    total: 1,
    items: [{ code: "DES" }],
  });

  // The groups reuse the code "DES" of the position, which is allowed because codes are unique
  // within one kind only.
  const group = (memberIds: string[]) =>
    call({ action: "create", kind: "groups", input: { ...input, memberIds } });
  // The stranger has an account but no membership here. The refused group is not stored, so the
  // next one can use the same code.
  await expect(group([signIn("stranger@example.com").actorId])).rejects.toThrow("PERSONNEL_MEMBER_INVALID");
  expect(await group([scope.actorId])).toMatchObject({ memberIds: [scope.actorId] });
});

test("the API reference lists what tokens may call, and nothing else", async () => {
  const { plane } = await startTestWorkspace();
  // The expected texts below are English, so the language is requested explicitly.
  const get = (path: string) => fetch(plane.baseUrl() + path, { headers: { "Accept-Language": "en-US" } });
  const { paths } = (await (await get("/openapi.json")).json()) as { paths: Record<string, object> };
  // Scope and role in the description, and the required url in the body, all come from the
  // operation's declaration.
  expect(paths["/v1/workspaces/{workspaceId}/product-settings/repositories"]).toMatchObject({
    post: {
      description: "Scope REPOSITORY_WRITE · Role ADMIN or above",
      requestBody: { content: { "application/json": { schema: { required: ["url"] } } } },
    },
  });
  // Only reading is open to tokens on this path, so no other method may be listed for it.
  expect(Object.keys(paths["/v1/workspaces/{workspaceId}"] ?? {})).toEqual(["get"]);
  const page = await (await get("/openapi")).text();
  // This is the translated summary of adding a repository, which shows that the page uses the
  // summaries.
  expect(page).toContain("Allow a repository");
  // An operation without a summary shows its name in the code.
  expect(page).not.toMatch(/<h2>\w+V\d/);
});

test("a personal assistant is a usable employee, stays through other saves, and can become unavailable", async () => {
  const { client, scope, addMember } = await startTestWorkspace();
  const { tenantId, workspaceId: id, accessToken: token } = scope;
  const member = addMember("MEMBER");
  const read = () => client.getPersonalProductPreferencesV1(id, member.accessToken);
  // Every save starts from the current preferences and sends their version, so repeated saves do
  // not conflict. The change is spread last and replaces just what the test is about.
  const save = async (change: { personalAssistantId?: string }) => {
    const current = await read();
    const body = { ...current, personalizationOnboardingState: "SKIPPED", ...change };
    return client.updatePersonalProductPreferencesV1(
      id,
      `"${current.version}"`,
      body as never,
      member.accessToken,
    );
  };
  const create = (...employee: Parameters<typeof testAgent>) =>
    client.createDigitalEmployeeV1(tenantId, id, testAgent(...employee), token);
  const shared = await create("Mia");
  // This employee is private and was created by someone other than the member.
  const hidden = await create("Secret", { visibility: "PRIVATE" });
  // The employee itself could be used, but the member has not been given the assistant yet.
  await expect(save({ personalAssistantId: shared.id })).rejects.toThrow("PERSONAL_ASSISTANT_DISABLED");
  // The scope's user now enables it for the member. The quoted 1 is the version this change
  // expects.
  await client.changeWorkspaceMemberPersonalAssistantEnabledV1(
    id,
    member.actorId,
    '"1"',
    { enabled: true },
    token,
  );
  await expect(save({ personalAssistantId: hidden.id })).rejects.toThrow("PERSONAL_ASSISTANT_UNAVAILABLE");
  await save({ personalAssistantId: shared.id });
  // A save that changes nothing about the assistant must keep it.
  expect((await save({})).personalAssistant).toEqual({ id: shared.id, name: "Mia", available: true });
  await client.archiveDigitalEmployeeV1(tenantId, id, shared.id, `"${shared.version}"`, {}, token);
  // After archiving, the choice keeps its name for display but is reported as unavailable.
  expect((await read()).personalAssistant).toMatchObject({ name: "Mia", available: false });
  // An empty id clears the choice, unlike leaving the field unchanged.
  expect((await save({ personalAssistantId: "" })).personalAssistant).toBeUndefined();
});
