/*
 * Drives the identity requests through the shell's IPC, with a signed-in desktop from
 * `testDesktops` and a fake local host. The host, the change events and some network handlers
 * write to one log, so a test can check the order of steps across these parts. `network` loses,
 * watches or holds single responses, while `plane` and `client` change the control plane without
 * the desktop knowing. Background work on the host shows in the log only after `settled`.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createInvitation } from "../../../platform/control-plane/invitations/invitations.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { createDesktopShell } from "../desktopShell.ts";
import { SIGN_OUT_DRAIN_WAIT_MS } from "./accountSession.ts";
import { lost, testDesktops } from "./auth/testing/desktops.ts";

const team = { name: "Team", slug: "team", workItemPrefix: "TEAM" };

/** A page of a desktop on which this address is signed in, and the calls to its local host. */
async function page(email: string) {
  // Each call gets its own desktops and log, so tests share no state.
  const desktops = await testDesktops();
  const log: string[] = [];
  const hostSupervisor = {
    prepareForSessionEnd: async () => log.push("drain"),
    reconcile: async (state: DesktopAuthState) => {
      // Signed out and signed in without a workspace both read as "nowhere".
      log.push(`bind ${(state.authenticated && state.currentWorkspaceId) || "nowhere"}`);
      return { state: "running" };
    },
  };
  const identityEvents = { changed: () => log.push("changed") };
  const identity = await desktops.signedIn(email);
  const dependencies = { identity, hostSupervisor, identityEvents } as unknown as DesktopShellDependencies;
  const { ipc } = createDesktopShell(dependencies);
  const invoke = (action: string, payload?: unknown) => ipc.invoke(`identity:${action}`, payload);
  return { ...desktops, identity, hostSupervisor, invoke, log };
}

/** The host is notified on a later tick. */
const settled = () => new Promise((resolve) => setImmediate(() => setImmediate(resolve)));

test("a workspace counts as created when only the response was lost", async () => {
  const { invoke, network } = await page("lin@example.com");
  // The control plane has handled the request by the time its response is dropped, so the
  // workspace exists although the desktop sees a failure.
  network.next("/v1/workspaces", lost);
  expect(await invoke("create-workspace", team)).toMatchObject({ workspaces: [{ slug: "team" }] });
  // Here the creation is answered, but the next read of `/v1/me` is lost. Arming that loss inside
  // the handler makes it hit a read after the creation, not one before it.
  network.next("/v1/workspaces", (response) => {
    network.next("/v1/me", lost);
    return response;
  });
  const second = (await invoke("create-workspace", { ...team, slug: "second" })) as SignedInState;
  expect(second.workspaces.find(({ id }) => id === second.currentWorkspaceId)).toMatchObject({
    slug: "second",
  });
});

test("the host signs off from a workspace before its user leaves, also when the response is lost", async () => {
  const { invoke, identity, network, log, plane, signIn, client } = await page("guest@example.com");
  const { accessToken } = signIn("owner@example.com");
  const { id: workspaceId } = await client.createWorkspaceV1({ ...team, avatar: null }, accessToken);
  joinWorkspace(plane, workspaceId, (await identity.requireSession()).actorId, "MEMBER");
  // "leave" is logged when the response comes back, before it is lost, which gives the departure
  // its place between the drain and the new binding.
  network.next(`/v1/workspaces/${workspaceId}:leave`, (response) => {
    log.push("leave");
    return lost(response);
  });
  expect(await invoke("leave-workspace", { workspaceId })).toMatchObject({ workspaces: [] });
  await settled();
  expect(log).toEqual(["drain", "leave", "bind nowhere"]);
});

test("who joins a workspace goes on there once the host works for it", async () => {
  const { invoke, log, plane, signIn, client } = await page("guest@example.com");
  const owner = signIn("owner@example.com");
  const { id: workspaceId } = await client.createWorkspaceV1({ ...team, avatar: null }, owner.accessToken);
  const credential = createInvitation(plane, owner.actorId, {
    workspaceId,
    email: "guest@example.com",
    role: "MEMBER",
    expiresAt: plane.now() + 60_000,
  });
  // One character above the longest password that is accepted. The refusal must leave the
  // invitation unused, since the next call accepts the same credential.
  const tooLong = invoke("accept-invitation", { credential, password: "x".repeat(129) });
  await expect(tooLong).rejects.toThrow("IDENTITY_PASSWORD_TOO_LONG");
  expect(await invoke("accept-invitation", { credential })).toMatchObject({
    currentWorkspaceId: workspaceId,
  });
  // No `settled` comes before this check: the host must be bound by the time the response arrives.
  // The single entry also shows that the refused attempt bound nothing.
  expect(log).toEqual([`bind ${workspaceId}`]);
});

test("a start shows the stored state, and verifies it with the control plane in the background", async () => {
  const { invoke, identity, client, log } = await page("lin@example.com");
  await invoke("create-workspace", team);
  const { actorId, accessToken } = await identity.requireSession();
  // The locale is changed directly on the control plane, so the desktop's stored state still says
  // zh-CN.
  await client.updateUserV1('"1"', actorId, { locale: "ja-JP" }, accessToken);
  identity.invalidateStatusCache();
  // Dropping the status cache doesn't make `restore` wait for the control plane: it answers with
  // the stored locale, and `status` then brings the new one.
  expect(await invoke("restore")).toMatchObject({ locale: "zh-CN" });
  expect(await invoke("status")).toMatchObject({ locale: "ja-JP" });
  expect(log).toContain("changed");
});

test("closing the account stops the host first", async () => {
  const { invoke, log } = await page("lin@example.com");
  expect(await invoke("disable-account")).toEqual({ authenticated: false });
  expect(log).toEqual(["drain"]);
});

// The drain resolves, rejects or never settles. In the third case the promise's executor moves the
// fake clock on by the longest wait, so that the sign-out gives up on it.
test.each<[string, () => Promise<number>]>([
  ["ends", async () => 0],
  ["fails", () => Promise.reject(new Error("DESKTOP_HOST_SUPERVISOR_DRAIN_FAILED"))],
  ["takes too long", () => new Promise(() => vi.advanceTimersByTime(SIGN_OUT_DRAIN_WAIT_MS))],
])("signing out unbinds the host for good, when its drain %s", async (_outcome, drain) => {
  const { invoke, identity, hostSupervisor, log } = await page("lin@example.com");
  await invoke("create-workspace", team);
  await settled();
  // Drops the entries from creating the workspace, so that the log holds the sign-out alone.
  log.length = 0;
  // `setImmediate` stays real because `settled` depends on it; faking it too would leave the test
  // hanging.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  let poll: Promise<unknown> | undefined;
  hostSupervisor.prepareForSessionEnd = async () => {
    // Throws if the login is already gone, so the log entry below proves that the drain still had
    // credentials.
    await identity.requireSession();
    log.push("drain with a login");
    // A status request in the middle of the sign-out must not bring the old login or its workspace
    // back.
    poll = invoke("status");
    await settled();
    return drain();
  };
  expect(await invoke("logout")).toEqual({ authenticated: false });
  expect(await poll).toEqual({ authenticated: false });
  await settled();
  // The status request has the host follow its result as well, so there are two bindings. What
  // matters is that neither names a workspace.
  expect(log).toEqual(["drain with a login", "bind nowhere", "bind nowhere"]);
});

test("a token that is over early fails no request; a login that was ended elsewhere is over at the next one", async () => {
  const { invoke, identity, plane } = await page("lin@example.com");
  await invoke("create-workspace", team);
  // Expires the access tokens but keeps the login session, so the desktop can get a new token and
  // the request still succeeds.
  plane.sql.run`UPDATE login_tokens SET access_expires_at = 0`;
  expect(await invoke("load-account-settings")).toMatchObject({ profile: { displayName: "lin" } });
  // Without the login session no token can be renewed. The refused request makes the desktop ask
  // for its state, find nobody signed in and report the expiry.
  plane.sql.run`DELETE FROM login_sessions`;
  await expect(invoke("load-account-settings")).rejects.toThrow("DESKTOP_AUTH_EXPIRED");
  expect(await identity.restore()).toEqual({ authenticated: false });
});

test.each([
  ["load-account-settings", "/v1/me/workspaces"],
  ["list-personal-invitations", "/v1/me/invitations"],
  ["resume-onboarding", "/v1/me/onboarding"],
])("the response to %s never reaches whoever has signed in since", async (action, path) => {
  const { invoke, identity, network, signIn } = await page("lin@example.com");
  // `reached` resolves once the request is under way, and its response then waits for `release`.
  // The account can thus change exactly in between.
  const { reached, release } = network.hold(path);
  // The expectation is attached before the switch, so the rejection has a handler whenever it
  // comes.
  const response = expect(invoke(action)).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  await reached;
  await invoke("logout");
  await identity.saveSession(signIn("mei@example.com"));
  release();
  await response;
});
