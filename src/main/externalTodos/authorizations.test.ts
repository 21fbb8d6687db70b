/*
 * Runs logins at the office platform end to end: the desktop's settings service talks to a test
 * control plane, a local office site and a test browser. `desktopWithKelt` creates a workspace,
 * registers the site as an application and returns a service whose browser openings are recorded
 * in `opened`. A login enters through `beginExternalTodoAuthorization` or through an agent's tool
 * call. The tests vary who asks, on which desktop and with what consent, then judge by the listed
 * status, the thrown code and the recorded openings.
 */
import path from "node:path";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { applicationTable } from "../../../platform/control-plane/externalTodos/applications.ts";
import { startOfficePlatform } from "../../../platform/office-platform/site.ts";
import { browserOf } from "../../../platform/office-platform/testing/signIn.ts";
import { keltIntegration } from "../../host/externalTodos/keltIntegration.ts";
import { temporaryFolder } from "../../host/testing/temporaryFolder.ts";
import type { KeltTurnSelection } from "../agentRuntime/executionHost.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopProductSettingsService } from "../productSettings/service.ts";

/**
 * Resolved from the folder of this test, so the working directory of the test run doesn't matter.
 */
const CLI = path.join(import.meta.dirname, "../../../platform/office-platform/ostrel-work-cli/index.js");

async function desktopWithKelt() {
  const { plane, client, network, userData, signedIn } = await testDesktops();
  const identity = await signedIn("lin@example.com");
  const created = await identity.createWorkspace({ name: "Lin", slug: "lin", workItemPrefix: "WI" });
  const { currentWorkspaceId: id = "", workspaces, actorId } = created as SignedInState;
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  const scope = { tenantId: workspaces[0]?.tenantId ?? "", workspaceId: id };
  // The application's address is the origin of the site just started, which ties this id to that
  // site. The agent test later compares the remembered site with both values.
  const { id: applicationId } = applicationTable.create(plane, scope, "Created", {
    systemCode: "KELT",
    systemName: "Kelt",
    mappingRule: "PHONE",
    providerType: "OSTREL_KELT",
    pcBaseUrl: site.origin,
    enabled: true,
  });
  const opened = vi.fn<(url: string) => void>();
  const browser = browserOf("1001");
  // A folder stands for a computer. Client, identity and control plane are shared, while each call
  // builds its own Kelt integration, so two folders give two desktops of the same member.
  const settingsIn = (folder: string) =>
    createDesktopProductSettingsService(client, identity, {
      apiUrl: plane.baseUrl(),
      appUrl: "https://app.example.com",
      open: async () => undefined,
      fetchImpl: network.fetch,
      kelt: keltIntegration(folder, () => ({
        resolveCli: async () => CLI,
        authorizationBrowser: {
          ...browser,
          async open(url, key, signal) {
            // Recorded before the browser gets to work, so an attempt counts even if the login
            // then fails.
            opened(url);
            await browser.open(url, key, signal);
          },
        },
      })),
    });
  const settings = settingsIn(userData);
  const otherDesktop = async () => settingsIn(await temporaryFolder());
  return { id, actorId, identity, network, settings, otherDesktop, site, applicationId, opened };
}

test("one login serves everybody who asks, is shared, and ends here even when the copy can't be reached", async () => {
  const { id, settings, applicationId, opened, network } = await desktopWithKelt();
  const begin = () => settings.beginExternalTodoAuthorization(id, applicationId, "en-US");
  // Both requests are under way before either has finished, so the second finds the first one's
  // login running and joins it.
  const [one, other] = await Promise.all([begin(), begin()]);
  expect(one).toMatchObject({ status: "AUTHORIZED", systemName: "Kelt" });
  expect(other).toEqual(one);
  // Distinct addresses are counted, not openings: joining a running login asks the engine to
  // reopen it, which may open the same address a second time.
  expect(new Set(opened.mock.calls.map(([url]) => url)).size).toBe(1);

  // From here the control plane can't be reached. Revoking must still end the login on this
  // computer and only then reject, because its copy at the control plane may remain.
  network.isDown = true;
  const revoking = settings.revokeExternalTodoAuthorization(id, applicationId);
  await expect(revoking).rejects.toThrow("OSTREL_KELT_WEB_SESSION_SYNC_FAILED");
  network.isDown = false;
  const { authorizations } = await settings.listExternalTodos(id, {});
  // Read once the network is back: the status shows that the rejected call did end the login here.
  expect(authorizations).toMatchObject([{ status: "AUTH_REQUIRED" }]);
  // Revoking again, now with a network, must resolve although this desktop's login is already
  // over.
  await settings.revokeExternalTodoAuthorization(id, applicationId);
});

test("signing out on one desktop ends an older login on another, and signing in again is a new one", async () => {
  const { id, settings, applicationId, otherDesktop } = await desktopWithKelt();
  const other = await otherDesktop();
  const statusOf = async (desktop: typeof settings) =>
    (await desktop.listExternalTodos(id, {})).authorizations[0]?.status;
  const begin = (desktop: typeof settings) =>
    desktop.beginExternalTodoAuthorization(id, applicationId, "en-US");
  // Both desktops log in before the first signs out, so the other's login is older than the
  // sign-out and must end with it.
  await begin(settings);
  await begin(other);
  await settings.revokeExternalTodoAuthorization(id, applicationId);
  expect(await statusOf(other)).toBe("AUTH_REQUIRED");
  await begin(other);
  expect(await statusOf(other)).toBe("AUTHORIZED");
  // The new login belongs to the desktop that made it; the first one stays signed out.
  expect(await statusOf(settings)).toBe("AUTH_REQUIRED");
});

test("agents use the site that their turn has chosen, as the member they work for", async () => {
  const { id, actorId, settings, site, applicationId, opened } = await desktopWithKelt();
  // As in an automation, until somebody is there.
  const selection: KeltTurnSelection = { sourceSessionId: "s", onOpened: vi.fn<() => void>() };
  // The defaults describe the regular case: the member's own id, and a `reauthorize` that doesn't
  // throw, meaning that the turn may go on.
  const call = (name: string, input = {}, actor = actorId, reauthorize = () => undefined) =>
    settings.invokeWorkbenchKeltTool({
      workspaceId: id,
      actorId: actor,
      name,
      input,
      locale: "en-US",
      reauthorize,
      selection,
    });
  await expect(call("kelt_session_status", {}, crypto.randomUUID())).rejects.toThrow(
    "OSTREL_KELT_SCOPE_INVALID",
  );
  // An application that nobody knows is an answer that the agent can read, with `ok: false`,
  // whereas a wrong member rejects the call.
  const unknown = { applicationId: crypto.randomUUID() };
  expect(await call("kelt_api_request", unknown)).toMatchObject({
    ok: false,
    metadata: { configured: false },
  });

  // Without `confirm` there is nobody to sign in, so the call must fail before a browser opens.
  await expect(call("kelt_authorize")).rejects.toThrow("OSTREL_KELT_AUTHORIZATION_UNAVAILABLE");
  expect(opened).not.toHaveBeenCalled();
  // Refusing has no effect here, because the site belongs to an application and no card is needed.
  // Had the card been asked, the call would have been cancelled, as in the last test.
  selection.confirm = async () => "denied";
  expect(await call("kelt_authorize")).toMatchObject({ ok: true, metadata: { verification: "valid" } });
  selection.confirm = undefined;
  // The login from the call before is still good, so this succeeds with nobody there, and
  // `onOpened` stays at one call.
  expect(await call("kelt_authorize")).toMatchObject({ ok: true });
  expect(selection.onOpened).toHaveBeenCalledOnce();
  expect(selection).toMatchObject({ site: { baseUrl: site.origin, applicationId } });
  // Names neither application nor address: the call depends on the site that authorising has just
  // written into `selection`.
  const listed = await call("kelt_api_request", { provider: "ostrel-work-cli", args: ["todo", "list"] });
  expect(listed).toMatchObject({ ok: true });
  expect(listed.output).not.toContain("TIRVEXID");

  // Plays a turn that has ended. Its error must reach the caller under the same code.
  const isOver = () => {
    throw new Error("OSTREL_KELT_SCOPE_INVALID");
  };
  await expect(call("kelt_session_status", {}, actorId, isOver)).rejects.toThrow("OSTREL_KELT_SCOPE_INVALID");
});

test("a login at an address of no application opens only after a click on a card that shows it", async () => {
  const { id, actorId, settings, opened } = await desktopWithKelt();
  // No application is registered for this second site, so its address has to be confirmed.
  const other = await startOfficePlatform();
  onTestFinished(other.close);
  const answers = ["unasked", "denied", "allowed"] as const;
  const confirm = vi.fn<ConfirmAction>();
  // Queued in order, one answer for each `authorize` call: "unasked" ends as unavailable, "denied"
  // as cancelled, and "allowed" logs in. Reordering `answers` breaks the expectations below.
  for (const answer of answers) confirm.mockResolvedValueOnce(answer);
  const selection = { sourceSessionId: "s", onOpened: () => undefined, confirm };
  const authorize = () =>
    settings.invokeWorkbenchKeltTool({
      workspaceId: id,
      actorId,
      name: "kelt_authorize",
      input: { baseUrl: other.origin },
      locale: "en-US",
      reauthorize: () => undefined,
      selection,
    });
  await expect(authorize()).rejects.toThrow("OSTREL_KELT_AUTHORIZATION_UNAVAILABLE");
  await expect(authorize()).rejects.toThrow("OSTREL_KELT_AUTHORIZATION_CANCELLED");
  expect(opened).not.toHaveBeenCalled();
  expect(await authorize()).toMatchObject({ ok: true, metadata: { verification: "valid" } });
  expect(opened).toHaveBeenCalledOnce();
  // The card must show exactly the origin that would be opened and nothing else, since that is
  // what the person agrees to.
  expect(confirm.mock.calls[0]?.[0].entries).toEqual([{ kind: "address", url: other.origin }]);
});
