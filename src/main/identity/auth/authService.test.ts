/*
 * Runs the desktop's login service against a test control plane whose clock and network the tests
 * steer. Calling start again without signing in stands for a restart or a second process, as it
 * finds the login that an earlier desktop stored. Many tests count requests by path, or hold a
 * response while the account or workspace changes, to show what is shared, cached or thrown away.
 */
import { mkdir, readdir, rename, rmdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import type { SignedInState } from "../../../shared/identity/authState.ts";
import { runWithWorkbenchAccess } from "../ownerAccess.ts";
import { lost, testDesktops } from "./testing/desktops.ts";

const MINUTE = 60_000;
const REFRESH = "/v1/sessions:refresh";
const PROFILE = "/v1/me";

/**
 * Rejects if the directory is missing, so an expected empty list means that the files went and the
 * directory stayed.
 */
const filesOf = (userData: string) => readdir(path.join(userData, "identity"));

test.each(["by its time", "by the control plane, whose clock is right"])(
  "ten requests at once with a token that is over %s refresh it once",
  async (how) => {
    const { plane, client, network, signIn, wait, start } = await testDesktops();
    const time = plane.now();
    // In the second case the desktop's clock stands still, so it goes on taking the token for
    // valid and only the control plane can find it over.
    const desktop = start(how === "by its time" ? {} : { now: () => time });
    await desktop.saveSession(signIn("lin@example.com"));
    await desktop.requireSession();
    wait(16 * MINUTE);
    const read = async () => client.getProfileV1(await desktop.loadAccessToken());
    await Promise.all(Array.from({ length: 10 }, read));
    // An eleventh read, after the ten, shows that the new token was kept and not just shared among
    // those in flight.
    await read();
    expect(network.count(REFRESH)).toBe(1);
  },
);

test("a refresh whose response is lost keeps the login", async () => {
  const { network, signIn, wait, start } = await testDesktops();
  const desktop = start();
  await desktop.saveSession(signIn("lin@example.com"));
  // Each round needs a refresh of its own, so the second also shows that the login outlived the
  // first loss. The text is matched as a part of the message; status puts its own code in front.
  for (const [request, failure] of [
    [desktop.loadAccessToken, "CONTROL_PLANE_UNREACHABLE"],
    [desktop.status, "DESKTOP_AUTH_SERVICE_UNAVAILABLE:CONTROL_PLANE_UNREACHABLE"],
  ] as const) {
    wait(16 * MINUTE);
    network.next(REFRESH, lost);
    await expect(request()).rejects.toThrow(failure);
  }
  expect(await start().status()).toMatchObject({ authenticated: true });
});

test("an old copy of the login gets today's tokens and spends none of its own", async () => {
  const { client, network, signIn, wait, start } = await testDesktops();
  const desktop = start();
  const copy = signIn("lin@example.com");
  await desktop.saveSession(copy);
  for (let times = 0; times < 2; times += 1) {
    wait(16 * MINUTE);
    await client.getProfileV1(await desktop.loadAccessToken());
  }
  // The copy is two refreshes old by now. It gets the stored session, and the count stays at 2, so
  // no third refresh was sent.
  expect(await desktop.refreshIfNeeded(copy)).toEqual(await desktop.requireSession());
  expect(network.count(REFRESH)).toBe(2);
});

test("responses never cross from one account to another", async () => {
  const { client, network, signIn, start } = await testDesktops();
  const desktop = start();
  const lin = signIn("lin@example.com");
  await desktop.saveSession(lin);
  const owner = { tenantId: "t1", workspaceId: "w1", actorId: lin.actorId };
  // Binds work to the first account's login, as for a workbench session that outlives a change of
  // account.
  const asLin = <Result>(work: () => Result) =>
    runWithWorkbenchAccess({ owner, loginSessionId: lin.sessionId }, work);

  const { reached, release } = network.hold(PROFILE);
  const reading = desktop.readWithAccessToken(client.getProfileV1);
  // The request must be under way with the first account's token before the second hold is set, or
  // the two holds would not catch separate requests.
  await reached;
  const held = network.hold(PROFILE);
  const statuses = [desktop.status(), asLin(desktop.status), asLin(desktop.loadWorkbenchIdentity)];
  // Collected before anything is released, so that the rejections have a handler when they come.
  const settled = Promise.allSettled([reading, ...statuses]);
  await held.reached;
  await desktop.logout();
  const mei = signIn("mei@example.com");
  await desktop.saveSession(mei);
  release();
  held.release();

  const changed = { status: "rejected", reason: new Error("WORKBENCH_IDENTITY_CHANGED") };
  // Work tied to the first account is refused even though its responses arrive. The unbound status
  // starts over and answers for the account now signed in.
  expect(await settled).toEqual([
    changed,
    { status: "fulfilled", value: expect.objectContaining({ actorId: mei.actorId }) },
    changed,
    changed,
  ]);
  await expect(asLin(desktop.loadAccessToken)).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  // Read from disk by a new desktop: the late responses have not overwritten the second account's
  // state.
  expect(await start().restore()).toMatchObject({ actorId: mei.actorId });
});

test("a reconciliation that starts over does not wait for itself", async () => {
  const { network, signIn, wait, start } = await testDesktops();
  const desktop = start();
  await desktop.saveSession(signIn("lin@example.com"));
  wait(16 * MINUTE);
  // It ends the tokens with which it came, but others have taken their place.
  network.next(PROFILE, () => Response.json({ code: "STEP_AUTHENTICATION_REQUIRED" }, { status: 401 }));
  // If the reconciliation waited for itself, this would never settle and the test would run into
  // its time limit.
  expect(await desktop.status()).toMatchObject({ authenticated: true });
});

test("the state is cached for 30 seconds, and refetched after each change", async () => {
  const { network, signIn, wait, start } = await testDesktops();
  const desktop = start();
  await desktop.saveSession(signIn("lin@example.com"));
  const readings = async (action: () => Promise<unknown>) => {
    const before = network.count(PROFILE);
    await action();
    return network.count(PROFILE) - before;
  };
  // Two calls at once share a single request.
  expect(await readings(() => Promise.all([desktop.status(), desktop.status()]))).toBe(1);
  wait(29_999);
  expect(await readings(desktop.status)).toBe(0);
  // Completes 30,000 ms, the first moment at which the cached state no longer counts.
  wait(1);
  expect(await readings(desktop.status)).toBe(1);
  expect(await readings(desktop.refreshStatus)).toBe(1);
});

test("a restart without the network shows who is signed in, and signing out then leaves nothing", async () => {
  const { network, signIn, wait, start, userData } = await testDesktops();
  const desktop = start();
  await desktop.saveSession(signIn("lin@example.com"));
  const state = await desktop.createWorkspace({ name: "设计", slug: "design", workItemPrefix: "DES" });

  network.isDown = true;
  wait(16 * MINUTE);
  const restarted = start();
  expect(await restarted.restore()).toEqual(state);
  await expect(restarted.status()).rejects.toThrow(
    "DESKTOP_AUTH_SERVICE_UNAVAILABLE:CONTROL_PLANE_UNREACHABLE",
  );
  // Work on local data goes on, and sends few requests meanwhile.
  const before = network.count(REFRESH);
  // Mixes two processes over the same files. With the status below there are five calls, so a
  // refresh attempt for each would exceed the limit of three.
  for (const each of [restarted, start(), restarted, restarted]) {
    expect(await each.loadWorkbenchIdentity()).toMatchObject(state);
  }
  await restarted.status().catch(() => undefined);
  expect(network.count(REFRESH) - before).toBeLessThanOrEqual(3);
  expect(await start().restore()).toEqual(state);
  // Signing out must not depend on the control plane: the failed notification is swallowed and the
  // local files go all the same.
  expect(await restarted.logout()).toEqual({ authenticated: false });
  expect(await filesOf(userData)).toEqual([]);
  expect(await start().restore()).toEqual({ authenticated: false });
});

test("what is damaged on this machine goes; what can't be read stays", async () => {
  const { signIn, start, userData } = await testDesktops();
  const file = (name: string) => path.join(userData, "identity", `${name}.local.json`);
  const desktop = start();
  await desktop.saveSession(signIn("lin@example.com"));
  const state = await desktop.status();
  // Text that doesn't parse and a state of another actor are treated alike: the state file goes,
  // but the session stays, so the next status can fetch the state again.
  for (const stored of ["{", JSON.stringify({ ...state, actorId: "somebody-else" })]) {
    await writeFile(file("state"), stored);
    expect(await start().restore()).toEqual({ authenticated: false });
    expect(await filesOf(userData)).toEqual(["session.local.json"]);
  }
  expect(await start().status()).toEqual(state);

  await rename(file("session"), file("moved"));
  // A directory in the file's place makes reading fail without any damaged content, which has to
  // surface as an error and not as signed out.
  await mkdir(file("session"));
  const unreadable = start();
  for (const action of [unreadable.restore, unreadable.status]) {
    await expect(action()).rejects.toThrow("DESKTOP_AUTH_SERVICE_UNAVAILABLE:EISDIR");
  }
  // Works only if the directory is still there and empty, so the service has neither removed nor
  // filled it.
  await rmdir(file("session"));
  await rename(file("moved"), file("session"));
  // The same desktop recovers, so it has not remembered the failure.
  expect(await unreadable.restore()).toMatchObject({ authenticated: true });

  await writeFile(file("session"), "{");
  expect(await start().restore()).toEqual({ authenticated: false });
  expect(await filesOf(userData)).toEqual([]);
});

test("a login ends with its time or by the control plane's word", async () => {
  const { plane, signIn, wait, start, userData } = await testDesktops();
  const desktop = start();
  await desktop.saveSession(signIn("lin@example.com"));
  await desktop.status();
  plane.sql.run`DELETE FROM login_sessions`;
  // Has to be refreshStatus, as the state read just before would still be answered from the cache.
  expect(await desktop.refreshStatus()).toEqual({ authenticated: false });
  expect(await filesOf(userData)).toEqual([]);

  await desktop.saveSession(signIn("lin@example.com"));
  // 31 days, which outlasts the login itself and not just its access token.
  wait(31 * 24 * 60 * MINUTE);
  await expect(desktop.localSessionIdentity()).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
  await expect(desktop.requireSession()).rejects.toThrow("DESKTOP_AUTH_EXPIRED");
  expect(await filesOf(userData)).toEqual([]);
});

test("each desktop stays in its own workspace, whatever the account's others do", async () => {
  const { network, signedIn } = await testDesktops();
  const one = await signedIn("lin@example.com");
  const names = { name: "设计", workItemPrefix: "DES" };
  await one.createWorkspace({ ...names, slug: "first" });
  const { workspaces } = (await one.createWorkspace({ ...names, slug: "second" })) as SignedInState;
  const [first = "", second = ""] = ["first", "second"].map(
    (name) => workspaces.find(({ slug }) => slug === name)?.id,
  );

  const other = await signedIn("lin@example.com");
  expect(await other.status()).toMatchObject({ currentWorkspaceId: second });
  // A state that is still being read when the user chooses doesn't undo the choice.
  const { reached, release } = network.hold(PROFILE);
  const reading = other.refreshStatus();
  await reached;
  await other.selectWorkspace(first);
  release();
  expect(await reading).toMatchObject({ currentWorkspaceId: first });
  // The second round matters: it reads each desktop again after the other has refreshed, when a
  // shared choice would show.
  for (let times = 0; times < 2; times += 1) {
    expect(await one.refreshStatus()).toMatchObject({ currentWorkspaceId: second });
    expect(await other.refreshStatus()).toMatchObject({ currentWorkspaceId: first });
  }
});
