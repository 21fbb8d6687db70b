/*
 * Puts the access wrapper around a small fake workbench and checks which calls, stream events and
 * notifications get through. The fake reports the owner bound during a call and can swap the
 * identity halfway, which stands for a change of login or workspace. The cached identity can be
 * switched off to make notifications wait for a load.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test } from "vitest";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import type { WorkbenchIdentity } from "../../identity/auth/authService.ts";
import { currentWorkbenchAccess, runWithWorkbenchAccess } from "../../identity/ownerAccess.ts";
import { protectWorkbench } from "./protectWorkbench.ts";

const ann: WorkbenchIdentity = { ...testSignedInState(["w1", "w2"]), loginSessionId: "login-1" };
const ownerOf = (workspaceId: string, actorId = "ann") => ({ tenantId: "t1", workspaceId, actorId });

function setUp() {
  // Shared mutable state: tests and the fake's methods change the identity, and subscribing
  // replaces `publish` with the wrapped listener.
  const desktop = { identity: ann, isCached: true, publish: (_notification: object): void => undefined };
  const target = {
    assertSessionAccess: async (id: string) =>
      id === "own" ? undefined : Promise.reject(new Error("WORKBENCH_SESSION_NOT_FOUND")),
    listSessions: async (_workspaceId: string) => currentWorkbenchAccess()?.owner,
    createSession: async (_request: object) => "started",
    // Changes the identity while the call is running, so that the check after it meets a different
    // one.
    renameSession: async (_id: string, meanwhile: WorkbenchIdentity) => void (desktop.identity = meanwhile),
    detectCli: () => currentWorkbenchAccess(),
    subscribeChanges: (listener: (notification: object) => void) => void (desktop.publish = listener),
    async *stream(_id: string) {
      yield "first";
      desktop.identity = { ...ann, loginSessionId: "login-2" };
      yield "second";
    },
  };
  const cached = () => (desktop.isCached ? desktop.identity : undefined);
  return { desktop, workbench: protectWorkbench(target, async () => desktop.identity, cached) };
}

test("a call works for the owner of its workspace, and only on that owner's sessions", async () => {
  const { workbench } = setUp();
  expect(await workbench.listSessions("w2")).toEqual(ownerOf("w2"));
  // Has no entry in the scope table, so it runs unbound and returns its value directly, not as a
  // promise.
  expect(workbench.detectCli()).toBeUndefined();
  await expect(workbench.listSessions("w3")).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
  // The id "new" would fail the access check, but only `resumeSessionId` names a session that must
  // already exist.
  expect(await workbench.createSession({ workspaceId: "w1", sessionId: "new" })).toBe("started");
  await expect(workbench.createSession({ workspaceId: "w1", resumeSessionId: "foreign" })).rejects.toThrow(
    "WORKBENCH_SESSION_NOT_FOUND",
  );
  // Simulates a call made from work that is already bound to an owner and a login.
  const nested = (loginSessionId: string, owner = ownerOf("w1")) =>
    runWithWorkbenchAccess({ owner, loginSessionId }, () => workbench.renameSession("own", ann));
  await nested("login-1");
  // Its work goes on in a workspace that the window doesn't show.
  await nested("login-1", ownerOf("w2"));
  await expect(nested("login-0")).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("results and events are withheld after a change of login, but not of workspace", async () => {
  // Passes because the check afterwards looks up w1, where the call began, and not the workspace
  // now shown.
  await setUp().workbench.renameSession("own", { ...ann, currentWorkspaceId: "w2" });
  await expect(setUp().workbench.renameSession("own", { ...ann, actorId: "bob" })).rejects.toThrow(
    "WORKBENCH_IDENTITY_CHANGED",
  );
  const events = setUp().workbench.stream("own");
  expect((await events.next()).value).toBe("first");
  // The fake had already produced the second event, but under a new login it is not handed on.
  await expect(events.next()).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
});

test("only the signed-in account's notifications pass, in order also while the identity is loading", async () => {
  const { desktop, workbench } = setUp();
  const received: object[] = [];
  workbench.subscribeChanges((notification) => received.push(notification));
  const own = ["w1", "w2", "w1"].map((workspaceId, index) => ({
    index,
    workspaceId,
    ownerScope: ownerOf(workspaceId),
  }));
  desktop.isCached = false;
  // Without a cached identity this one starts the load and waits; bob's joins the queue and is
  // dropped on release.
  desktop.publish(own[0] ?? {});
  desktop.publish({ workspaceId: "w1", ownerScope: ownerOf("w1", "bob") });
  desktop.isCached = true;
  // Has to queue although the identity is cached again, or it would arrive before the first.
  desktop.publish(own[1] ?? {});
  await nextTurn();
  // Dropped for want of an owner; the next one is delivered synchronously, so no further wait is
  // needed.
  desktop.publish({ workspaceId: "w1" });
  desktop.publish(own[2] ?? {});
  expect(received).toEqual(own);
});
