/*
 * Runs workspace hosts as real processes against a test control plane and compares what the
 * registry lists with what the supervisor did. The first test is one continuous story of start,
 * crash, switch and quit, in which each step builds on the state left by the previous one. The
 * second looks only at how access tokens are tied to an actor.
 */
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { runtimeRegistry } from "../../../platform/control-plane/runtimeIdentity/services.ts";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import { DesktopWorkspaceHostSupervisor } from "../../main/hostProgram/workspaces/workspaceHostSupervisor.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { signedInTo } from "../runtimeIdentity/testing/registeredDesktop.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { createWorkspaceHostContext, scopedAccessTokens, type HostContextOptions } from "./context.ts";
import { JsonDesktopHostPreferencesStore } from "./storage/preferencesStore.ts";
import { installProgram, isAlive } from "./testing/program.ts";

test("the control plane sees the capacity of the workspace on screen, through a crash, a switch and the quit", async () => {
  const { plane, scope, addWorkspace } = await startTestWorkspace();
  // This gives the test the control plane's date. Without fake timers only the date is replaced,
  // so the waits and polls below still run in real time.
  vi.setSystemTime(plane.now());
  onTestFinished(() => void vi.useRealTimers());
  const other = await addWorkspace("other");
  // Both workspaces are in the state from the start, so the later switch changes nothing but the
  // current workspace id.
  const state = {
    ...signedInTo(scope),
    workspaces: [scope, other].flatMap((each) => signedInTo(each).workspaces),
  };
  const root = await temporaryFolder();
  const options: HostContextOptions = {
    platform: "darwin",
    version: "1.2.3",
    userData: root,
    endpoints: { serverUrl: plane.baseUrl(), appUrl: plane.baseUrl() },
    session: { status: async () => state, loadAccessToken: async () => scope.accessToken },
    fetch,
    resources: {
      resourcesRoot: root,
      desktopHostCli: await installProgram(root),
      agenticRuntimePath: "/opt/agent/index.js",
      agenticNodePath: process.execPath,
      requesterV2AgenticNode: { path: process.execPath, version: "26.0.0", sha256: "a".repeat(64) },
    },
    preferences: new JsonDesktopHostPreferencesStore(root),
    logSink: { append: () => undefined },
    port: {},
  };
  // The second argument builds a context for a named actor, with its data in a separate folder so
  // that it does not mix with the first.
  const hosts = new DesktopWorkspaceHostSupervisor(
    createWorkspaceHostContext(options, root),
    ({ actorId }) => createWorkspaceHostContext(options, path.join(root, "other"), actorId),
    async () => state,
  );
  // This ends the child processes even when an expectation fails halfway. On success it is a
  // second call after the one in the test, which therefore has to be harmless.
  onTestFinished(async () => {
    await hosts.prepareForQuit();
  });
  const listed = ({ workspaceId }: typeof scope) => plane.service(runtimeRegistry).list(workspaceId)[0];
  const serving = { readiness: "READY", availableSlots: 1024 };

  const crashing = await hosts.reconcile(state);
  expect(listed(scope)).toMatchObject({ ...serving, logicalRuntimeId: crashing.runtimeId });
  // SIGKILL cannot be caught, so the program has no chance to report its own end and the
  // supervisor has to notice it.
  process.kill(crashing.pid!, "SIGKILL");
  // The wait goes on while the old process id is still shown or there is none at all, and then
  // yields the new id.
  const replacement = await vi.waitUntil(() => hosts.snapshot().pid !== crashing.pid && hosts.snapshot().pid);
  // The new process id can be visible before the registry is up to date, hence the poll.
  await expect.poll(() => listed(scope)).toMatchObject(serving);

  const foreground = await hosts.reconcile({ ...state, currentWorkspaceId: other.workspaceId });
  expect(listed(other)).toMatchObject(serving);
  // The switch may return while the old host is still shutting down; its final registry entry is
  // read only after its process has gone.
  await vi.waitUntil(() => !isAlive(replacement));
  expect(listed(scope)).toMatchObject({ readiness: "DRAINED", availableSlots: 0 });

  // Nothing is polled after this: once the promise resolves, the registry entry must be drained
  // and the process gone.
  await hosts.prepareForQuit();
  expect(listed(other)).toMatchObject({ readiness: "DRAINED" });
  expect(isAlive(foreground.pid)).toBe(false);
});

test("one actor's context never gets the token of the next", async () => {
  // The session hands out the same token whoever asks. A loader bound to a different actor must
  // reject instead of returning it, while one without an actor takes what the session gives.
  const session = { status: async () => testSignedInState(["w1"]), loadAccessToken: async () => "ann's" };
  await expect(scopedAccessTokens(session, "bob").load()).rejects.toThrow(
    "DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED",
  );
  expect(await scopedAccessTokens(session).load()).toBe("ann's");
});
