/*
 * Checks how long a scope stays usable once it has been opened. A local scope has to open without
 * the network, a workspace scope has to renew its token, and both have to end with the login they
 * began under. The last test shows that work tied to a workspace keeps its access after the
 * desktop has moved on.
 */
import { expect, test } from "vitest";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "./auth/testing/desktops.ts";
import { localScope } from "./localScope.ts";
import { runWithWorkbenchAccess, workbenchAccessOf } from "./ownerAccess.ts";
import { workspaceScope } from "./workspaceScope.ts";

test("what this computer stores opens while nothing answers, for the same login only", async () => {
  const { network, signedIn, signIn, wait } = await testDesktops();
  const desktop = await signedIn("ada@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const { actorId, currentWorkspaceId = "" } = (await desktop.createWorkspace(names)) as SignedInState;
  const session = await desktop.requireSession();
  const scopeOf = localScope(desktop, { denied: "DENIED" });

  wait(60_000);
  // Bound with `using`, so the network stays silent until the test ends; everything below has to
  // work from what is stored locally.
  using _silence = network.swallow();
  const scope = await scopeOf(currentWorkspaceId);
  expect(scope).toMatchObject({ actorId, workspaceId: currentWorkspaceId });
  // A random id belongs to no workspace of the account, so it is refused even though nothing can
  // be asked.
  await expect(scopeOf(crypto.randomUUID())).rejects.toThrow("DENIED");

  // Only the token differs, as after a renewal. It is still the same login, so `verify` passes.
  await desktop.saveSession({ ...session, accessToken: `${session.accessToken}-renewed` });
  await scope.verify();
  // The same account signs in again. The actor is unchanged but the login is another one, which is
  // enough to end the scope.
  await desktop.saveSession(signIn("ada@example.com"));
  await expect(scope.verify()).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  // With no login left the error is that of a missing sign-in, not the denial of a workspace.
  await desktop.clearSessionOfActor(actorId);
  await expect(scopeOf(currentWorkspaceId)).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
});

test("long work goes on with a renewed token, in its own login only", async () => {
  const { signedIn, signIn, wait } = await testDesktops();
  const desktop = await signedIn("ada@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const { currentWorkspaceId = "" } = (await desktop.createWorkspace(names)) as SignedInState;
  const scope = await workspaceScope(desktop, { denied: "DENIED" })(currentWorkspaceId);
  // Time passes before `renew`, so that the old bearer is due for replacement and the two can be
  // told apart below.
  wait(60 * 60_000);
  const renewed = await scope.renew();
  // The session id has to stay while the bearer changes: this is what separates a renewal from a
  // new login.
  expect(renewed).toMatchObject({ sessionId: scope.sessionId, bearer: await desktop.loadAccessToken() });
  expect(renewed.bearer).not.toBe(scope.bearer);
  await desktop.saveSession(signIn("ada@example.com"));
  await expect(scope.renew()).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("an agent's work goes on in its workspace, and in no other, after its user has left that", async () => {
  const { signedIn } = await testDesktops();
  const desktop = await signedIn("ada@example.com");
  // Creating a workspace also moves the desktop into it, so the current id afterwards is that of
  // the new one.
  const create = async (slug: string) => {
    const state = await desktop.createWorkspace({ name: slug, slug, workItemPrefix: "WI" });
    return (state as SignedInState).currentWorkspaceId ?? "";
  };
  const scopeOf = workspaceScope(desktop, { denied: "DENIED" });
  const first = await create("first");
  // Taken while the desktop is still in "first"; once "second" exists, that scope could no longer
  // be opened.
  const work = workbenchAccessOf(await scopeOf(first));
  const second = await create("second");
  // The same request is refused without the access and admitted with it, so it is the access that
  // makes the difference.
  await expect(scopeOf(first)).rejects.toThrow("DENIED");
  expect(await runWithWorkbenchAccess(work, () => scopeOf(first))).toMatchObject({ workspaceId: first });
  // The desktop is in "second" now, yet work bound to "first" doesn't follow it there.
  await expect(runWithWorkbenchAccess(work, () => scopeOf(second))).rejects.toThrow("DENIED");
});
