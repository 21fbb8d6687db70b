/*
 * Exercises the settings of workspaces and members against a test control plane, through the
 * product settings, generated settings and membership services. Most cases use the real test
 * client; where an answer must be odd or hostile, a single client method is replaced for that
 * case. Besides the results, the cases fix which check answers first, which error code a caller
 * sees, and which addresses reach the browser.
 */
import { ControlPlaneFailure, responseFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { TodayFolderConsent } from "@corvane/client-sdk/homeFolders/consent.ts";
import { parseRepositoryUrl, repositoryUrl } from "@corvane/client-sdk/productSettings/repositories.ts";
import { expect, test } from "vitest";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { createDesktopMembershipService } from "../memberships/service.ts";
import { createDesktopGeneratedSettingsService } from "./generatedSettings.ts";
import { createDesktopProductSettingsService } from "./service.ts";

const flags = {
  githubEnabled: true,
  pullRequestSidebar: false,
  coauthoredByTrailer: true,
  automaticPullRequestLink: true,
};

async function setUp() {
  const { client, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const state = (await desktop.createWorkspace({
    name: "Team",
    slug: "team",
    workItemPrefix: "WI",
  })) as SignedInState;
  const opened: string[] = [];
  // The path in `appUrl` is there on purpose: the addresses expected further down show that it is
  // replaced and not extended.
  const authorization = {
    apiUrl: "https://api.example.com",
    appUrl: "https://app.example.com/base",
    // Addresses are collected here in place of a browser, in the order in which they are opened.
    open: async (url: string) => void opened.push(url),
  };
  // An override replaces single client methods and leaves the others working. A second argument
  // swaps the identity, which lets a case act with another role.
  const service = (overrides: object = {}, identity: ScopeIdentity = desktop) =>
    createDesktopProductSettingsService({ ...client, ...overrides }, identity, authorization);
  return { client, desktop, state, id: state.currentWorkspaceId ?? "", opened, service, settings: service() };
}

// Accepted addresses lose blanks, the default port, a slash at the end and one ".git", and get a
// host in lower case. In the third row the slash follows ".git", which therefore stays part of the
// name. The rest are refused for their scheme, user, port, query, fragment, additional segment,
// leading dot or look-alike host.
test.each([
  [" https://GitHub.com:443/Acme/App.git ", "https://github.com/Acme/App"],
  ["https://gitlab.com/acme/app/", "https://gitlab.com/acme/app"],
  ["https://github.com/acme/app.git/", "https://github.com/acme/app.git"],
  ["http://github.com/acme/app", undefined],
  ["https://me@github.com/acme/app", undefined],
  ["https://github.com:8443/acme/app", undefined],
  ["https://github.com/acme/app?tab=1", undefined],
  ["https://github.com/acme/app#readme", undefined],
  ["https://github.com/acme/app/tree", undefined],
  ["https://github.com/acme/.app", undefined],
  ["https://github.com.example.com/acme/app", undefined],
])("the repository address %j is %j", (input, expected) => {
  const location = parseRepositoryUrl(input);
  // A refused address gives undefined, which `&&` passes on, so both kinds of rows share one
  // comparison.
  expect(location && repositoryUrl(location)).toBe(expected);
});

test("repositories are listed by host, added once, and refused whole when one is not what it claims", async () => {
  const { settings, service, id } = await setUp();
  const added = await settings.addRepository(id, "https://gitlab.com/acme/app");
  await settings.addRepository(id, "https://github.com/zed/app.git");
  // This differs from the repository before it only in case and in the lacking ".git", and still
  // counts as the same one.
  await expect(settings.addRepository(id, "https://github.com/Zed/App")).rejects.toThrow(
    "REPOSITORY_ALREADY_ALLOWED",
  );
  const urls = async () => (await settings.listRepositories(id)).map(({ url }) => url);
  // GitLab was added first but comes second, since the list is sorted by host.
  expect(await urls()).toEqual(["https://github.com/zed/app", "https://gitlab.com/acme/app"]);
  await settings.removeRepository(id, added.id);
  expect(await urls()).toEqual(["https://github.com/zed/app"]);

  // The computed `url` has to go, or the strict schema would refuse the records for that key and
  // the false host would not be what is tested.
  const { url: _url, ...record } = added;
  const misled = service({
    // The first record is valid. The second still names GitLab as its provider but claims the host
    // of GitHub, and that alone refuses the list.
    listWorkspaceRepositoriesV1: async () => [record, { ...record, host: "github.com" }],
  });
  await expect(misled.listRepositories(id)).rejects.toThrow("DESKTOP_REPOSITORY_RESPONSE_INVALID");
});

test("a plain member reads the features, and is refused every administrator's call", async () => {
  const { settings, service, desktop, state, id } = await setUp();
  // Two updates without a version in between: each reads the newest by itself, which is why the
  // member sees version 2 below.
  await settings.updateWorkspaceFeatures(id, { ...flags, githubEnabled: false });
  await settings.updateWorkspaceFeatures(id, flags);
  // Only the role in the status changes, while the session stays the administrator's. The refusals
  // below therefore come from the role check on the desktop and not from the token.
  const asMember = { ...state, workspaces: state.workspaces.map((each) => ({ ...each, role: "MEMBER" })) };
  const member = service(
    {},
    { status: async () => asMember, requireSession: () => desktop.requireSession() },
  );

  expect(await member.getWorkspaceFeatures(id)).toMatchObject({ ...flags, version: 2 });
  // Malformed arguments are reported before the role is looked at, so the loop below has to use
  // valid ones.
  await expect(member.addRepository(id, "nonsense")).rejects.toThrow("DESKTOP_REPOSITORY_URL_INVALID");
  await expect(member.removeRepository(id, "nonsense")).rejects.toThrow("DESKTOP_REPOSITORY_ID_INVALID");
  for (const call of [
    () => member.updateWorkspaceFeatures(id, flags),
    () => member.addRepository(id, "https://github.com/acme/app"),
    () => member.removeRepository(id, id),
    () => member.beginGitConnection(id),
    () => member.beginMessagingInstallation(id),
    () => member.openPlatform(id, { action: "list" }),
    () => member.workspacePersonnel(id, { action: "list", kind: "groups" }),
    () => member.organizationSync(id, { action: "status" }),
  ]) {
    await expect(call()).rejects.toThrow("DESKTOP_REPOSITORY_MANAGE_DENIED");
  }
});

test("a connection opens the address that the control plane returns, and nothing unsafe", async () => {
  const { settings, service, id, opened } = await setUp();
  // Answers with the return address that the desktop sent, so that `opened` shows how it was
  // built.
  const echo =
    (field: string) =>
    async (_tenant: string, _workspace: string, { returnTo }: { returnTo: string }) => ({
      [field]: returnTo,
    });
  await service({ beginGitConnectionV1: echo("authorizationUrl") }).beginGitConnection(id);
  await service({ beginMessagingInstallationV1: echo("authorizationUri") }).beginMessagingInstallation(id);

  // Here the real test client answers, and its own error code reaches the caller unchanged.
  await expect(settings.beginGitConnection(id)).rejects.toThrow("GIT_PROVIDER_NOT_CONFIGURED");
  // An address with the wrong scheme, with a fragment or under the wrong field name is invalid,
  // and so is an unreadable response. A failure without a usable code, such as a bare 502 or "Not
  // a code", becomes the general one.
  for (const [outcome, code] of [
    [{ authorizationUrl: "file:///etc/passwd" }, "DESKTOP_GIT_AUTHORIZATION_URL_INVALID"],
    [{ authorizationUrl: "https://example.com/#token" }, "DESKTOP_GIT_AUTHORIZATION_URL_INVALID"],
    [{ authorizationUri: "https://example.com/" }, "DESKTOP_GIT_AUTHORIZATION_URL_INVALID"],
    [new ControlPlaneFailure("CONTROL_PLANE_RESPONSE_INVALID"), "DESKTOP_GIT_AUTHORIZATION_URL_INVALID"],
    [responseFailure(502, undefined), "DESKTOP_GIT_CONNECTION_BEGIN_FAILED"],
    [responseFailure(400, { code: "Not a code" }), "DESKTOP_GIT_CONNECTION_BEGIN_FAILED"],
  ] as const) {
    // An error in the table stands for a failed request, anything else for the body of an answer.
    const beginGitConnectionV1 = () =>
      outcome instanceof Error ? Promise.reject(outcome) : Promise.resolve(outcome);
    await expect(service({ beginGitConnectionV1 }).beginGitConnection(id)).rejects.toThrow(code);
  }
  // Only the two echoed addresses were opened, so none of the failed attempts above got as far as
  // the browser.
  expect(opened).toEqual([
    "https://app.example.com/team/settings?tab=github",
    "https://app.example.com/integrations/callback?workspace=team",
  ]);
  expect(await settings.openPlatform(id, { action: "configuration" })).toEqual({
    apiBaseUrl: "https://api.example.com",
    documentationUrl: "https://app.example.com/openapi",
  });
});

test("folder consent is kept for its owner, in all workspaces of the tenant", async () => {
  const { settings, desktop, state, id } = await setUp();
  const owner = { tenantId: state.workspaces[0]?.tenantId ?? "", workspaceId: id, actorId: state.actorId };
  // This is what an owner who has never answered reads: nothing is stored yet, and the version is
  // 0.
  const pending: TodayFolderConsent = { state: "pending", kinds: [], version: 0 };
  expect(await settings.homeFolderConsent(owner)).toEqual(pending);
  // The grant carries version 0, the one just read, and is stored as 1. The note has to survive
  // the round trip.
  const granted: TodayFolderConsent = { ...pending, state: "configured", kinds: ["downloads"], note: "kept" };
  const saved = { ...granted, version: 1 };
  expect(await settings.homeFolderConsent(owner, granted)).toEqual(saved);
  // What a page loaded before must not bring back a folder that was withdrawn since.
  await expect(settings.homeFolderConsent(owner, granted)).rejects.toThrow("VERSION_CONFLICT");
  // A workspace id in place of the actor's stands for a page that belongs to someone else.
  await expect(settings.homeFolderConsent({ ...owner, actorId: id })).rejects.toThrow(
    "WORKBENCH_IDENTITY_CHANGED",
  );

  const second = { name: "Second", slug: "second", workItemPrefix: "SE" };
  // Creating the second workspace also makes it the current one. The owner below has to name it,
  // as the first is no longer served.
  const { currentWorkspaceId = "" } = (await desktop.createWorkspace(second)) as SignedInState;
  const { tenantId = "" } =
    ((await desktop.status()) as SignedInState).workspaces.find((each) => each.id === currentWorkspaceId) ??
    {};
  expect(tenantId).toBe(owner.tenantId);
  // Nothing was saved from this workspace, yet the consent given in the first one is found, as
  // tenant and actor are the same.
  expect(await settings.homeFolderConsent({ ...owner, workspaceId: currentWorkspaceId })).toEqual(saved);
});

test("generated settings save known values only", async () => {
  const { client, desktop } = await setUp();
  const generated = createDesktopGeneratedSettingsService(client, desktop);
  await generated.save("appearance", "dark");
  await generated.save("locale", "ko-KR");
  // "dark" is a known value, but of another setting, so values are checked per setting.
  await expect(generated.save("locale", "dark")).rejects.toThrow("SETTING_VALUE_INVALID");
  // The refused save has left the earlier locale in place.
  expect((await generated.load()).values).toEqual({ appearance: "dark", locale: "ko-KR" });
});

test("a member's phone number is set, left alone when unchanged, and cleared", async () => {
  const { client, desktop, state, id } = await setUp();
  const memberships = createDesktopMembershipService(client, desktop);
  // Calling it without a number clears the stored one.
  const change = (phone?: string) => memberships.changePhoneNumber(id, state.actorId, phone);
  const { version } = await change(" +86 138 0000 0000 ");
  // The same number without the outer blanks keeps the version, so it was trimmed before it was
  // compared and no new version was made.
  expect(await change("+86 138 0000 0000")).toMatchObject({ version });
  // Read back through the account settings, to show that the stored number is the trimmed one.
  expect((await desktop.loadAccountSettings(id)).profile.phoneNumber).toBe("+86 138 0000 0000");
  expect(await change()).not.toHaveProperty("phoneNumber");
});
