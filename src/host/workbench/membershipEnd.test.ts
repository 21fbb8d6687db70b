/*
 * Feeds a sequence of sign-in states to the registered follower and records which workspaces the
 * engine is told to end.
 */
import { expect, test } from "vitest";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { IdentityFollower } from "../requests/identityFollowers.ts";
import { endTurnsWithMembership } from "./membershipEnd.ts";

test("the turns of a workspace end when its user is no longer in it, and not with a sign-out or another account", () => {
  const ended: string[] = [];
  const engine = { ruleOutTurns: (id: string) => void ended.push(id) };
  const identityFollowers: IdentityFollower[] = [];
  // Only the first engine records its calls; the second is there because both are expected to
  // exist.
  const use = () => ({ current: { workbench: engine, messageWorkbench: { ruleOutTurns: () => undefined } } });
  endTurnsWithMembership({ identityFollowers, use } as never);
  const become = (actorId: string, ...ids: string[]) => {
    const state = { authenticated: true, actorId, workspaces: ids.map((id) => ({ id })) };
    identityFollowers[0]?.reconcile(state as unknown as DesktopAuthState, true);
  };

  // From a and b to b and c, only a is lost. The later switch to bo drops b and c without ending
  // them, and d is not ended either, because a sign-out lies between bo's two states.
  become("ann", "a", "b");
  become("ann", "b", "c");
  expect(ended).toEqual(["a"]);
  become("bo", "d");
  identityFollowers[0]?.reconcile({ authenticated: false }, true);
  become("bo");
  expect(ended).toEqual(["a"]);
});
