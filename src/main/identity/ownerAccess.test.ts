/*
 * Checks how an owner context travels with a chain of calls and what it permits there. Most tests
 * enter the context with `runWithWorkbenchAccess` and compare the answers with those outside it,
 * where no owner is bound and the checks let work through. The last one pins the name of an
 * owner's directory on disk.
 */
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import {
  assertWorkbenchAuthentication,
  bindWorkbenchAccess,
  canReadWorkbenchSession,
  canUseWorkbenchWorkspace,
  currentWorkbenchAccess,
  runWithWorkbenchAccess,
  withoutWorkbenchAccess,
  workbenchOwnerDirectory,
} from "./ownerAccess.ts";

const owner = { tenantId: "t1", workspaceId: "w1", actorId: "a1" };
const context = { owner, loginSessionId: "s1" };

test("whatever a call starts works for its owner, and nothing else does", async () => {
  // `bound` is created inside the context but called outside it, so it has to carry the context
  // along.
  const bound = runWithWorkbenchAccess(context, () => bindWorkbenchAccess(currentWorkbenchAccess));
  const later = runWithWorkbenchAccess(context, async () => {
    await wait(1);
    return currentWorkbenchAccess();
  });
  expect(currentWorkbenchAccess()).toBeUndefined();
  expect(await later).toBe(context);
  expect(bound()).toBe(context);
  expect(
    runWithWorkbenchAccess(context, () => withoutWorkbenchAccess(currentWorkbenchAccess)),
  ).toBeUndefined();
  // Without a context there is nothing to bind, so the very same function comes back, unwrapped.
  expect(bindWorkbenchAccess(currentWorkbenchAccess)).toBe(currentWorkbenchAccess);
});

test("work of an earlier login reads no later credentials and no other owner's sessions", () => {
  const refused = "WORKBENCH_IDENTITY_CHANGED";
  runWithWorkbenchAccess(context, () => {
    assertWorkbenchAuthentication("a1", "s1");
    expect(() => assertWorkbenchAuthentication("a1", "s2")).toThrow(refused);
    expect(() => assertWorkbenchAuthentication("a2", "s1")).toThrow(refused);
    expect(canReadWorkbenchSession({ ownerScope: { ...owner } })).toBe(true);
    expect(canReadWorkbenchSession({ ownerScope: { ...owner, actorId: "a2" } })).toBe(false);
    expect(canReadWorkbenchSession({})).toBe(false);
  });
  // Outside a context the assertion returns without comparing, so another actor and login pass.
  assertWorkbenchAuthentication("a2", "s2");
  expect(canReadWorkbenchSession({})).toBe(true);
});

test("requests use the current workspace, work under way its own", () => {
  const state = { ...testSignedInState(["w1", "w2"], "w2"), actorId: "a1" };
  const usable = (of: DesktopAuthState) =>
    ["w1", "w2", "w3"].filter((id) => canUseWorkbenchWorkspace(of, id));
  const boundUsable = (of: DesktopAuthState) => runWithWorkbenchAccess(context, () => usable(of));
  expect(usable(state)).toEqual(["w2"]);
  expect(usable({ ...state, currentWorkspaceId: "w3" })).toEqual([]);
  // The context is bound to w1, which stays usable although the state's current workspace is w2.
  expect(boundUsable(state)).toEqual(["w1"]);
  expect(boundUsable({ ...state, actorId: "a2" })).toEqual([]);
  // The workspace id still matches, but its tenant is now t2 while the owner's is t1.
  expect(boundUsable({ ...state, workspaces: [testWorkspace("w1", { tenantId: "t2" })] })).toEqual([]);
  expect(boundUsable({ authenticated: false })).toEqual([]);
});

test("an owner keeps the same directory for ever", () => {
  // A literal digest, not a computed one: if the key or the hash changed, existing owners would be
  // sent to new, empty directories.
  const digest = "4ac7cefabad377ba447fbfa0ce16dd6697fa46438a2198599edffbd21515852b";
  expect(workbenchOwnerDirectory("/data", owner)).toBe(path.join("/data", "owners-v1", digest));
});
