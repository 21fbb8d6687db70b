import { expect, test } from "vitest";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "./auth/testing/desktops.ts";
import { localScope } from "./localScope.ts";

test("what this computer stores opens while nothing answers, for the same login only", async () => {
  const { network, signedIn, signIn, wait } = await testDesktops();
  const desktop = await signedIn("ada@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const { actorId, currentWorkspaceId = "" } = (await desktop.createWorkspace(names)) as SignedInState;
  const session = await desktop.requireSession();
  const scopeOf = localScope(desktop, { denied: "DENIED" });

  wait(60_000);
  using _silence = network.swallow();
  const scope = await scopeOf(currentWorkspaceId);
  expect(scope).toMatchObject({ actorId, workspaceId: currentWorkspaceId });
  await expect(scopeOf(crypto.randomUUID())).rejects.toThrow("DENIED");

  await desktop.saveSession({ ...session, accessToken: `${session.accessToken}-renewed` });
  await scope.verify();
  await desktop.saveSession(signIn("ada@example.com"));
  await expect(scope.verify()).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  await desktop.clearSessionOfActor(actorId);
  await expect(scopeOf(currentWorkspaceId)).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
});
