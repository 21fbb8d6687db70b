/*
 * Checks how workspace changes, account closure and restored sessions move the local host and
 * notify pages. `services` supplies a scripted identity service and a fake host that write to one
 * log, and the tests compare that log as a whole, since the order of draining, changing and
 * binding is the point. Failures are injected by replacing single methods with `fail`. Work in the
 * background is awaited with `settled` or by queueing behind it; some tests look earlier on
 * purpose.
 */
import { expect, test, vi } from "vitest";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { testSignedInState as signedIn } from "../../shared/testing/authState.ts";
import { endDesktopIdentitySession, finishDesktopIdentitySession } from "./accountSession.ts";
import { reconcileDesktopHostInBackground } from "./hostBinding.ts";
import type { IdentityPort, IdentityService } from "./ports.ts";
import type { DesktopHostSnapshot } from "../hostProgram/snapshot.ts";
import { requireCurrentWorkspaceAccess, withProjectDirectoryAccess } from "./workspaceAccess.ts";
import {
  createDesktopWorkspace,
  reconcileDesktopIdentityInBackground,
  removeDesktopWorkspaceBinding,
} from "./workspaceLifecycle.ts";

const signedOut: DesktopAuthState = { authenticated: false };

/**
 * The host's snapshot when it serves this workspace. The actor is the one that the signed-in test
 * states carry, so snapshot and state can match.
 */
const running = (workspaceId: string): DesktopHostSnapshot => ({
  state: "running",
  pid: 7,
  binding: { actorId: "ann", workspaceId },
});

/** Fake services, and the log of their calls in order. */
function services(states: readonly DesktopAuthState[], other: Partial<DesktopShellDependencies> = {}) {
  const log: string[] = [];
  const next = [...states];
  // Hands out the states one by one and then repeats the last. With `[a, b]` the first read gives
  // a and every later one b, which plays a change between two reads.
  const status = async () => (next.length > 1 ? next.shift() : next[0]) as DesktopAuthState;
  const identity = { status, createWorkspace: async () => signedIn(["a"]) } as unknown as IdentityService;
  const name = (state: DesktopAuthState) => (state.authenticated ? state.currentWorkspaceId : "nobody");
  const dependencies: DesktopShellDependencies = {
    identity,
    hostSupervisor: {
      prepareForSessionEnd: async () => log.push("drain"),
      reconcile: async (state) => {
        // Logged when the binding begins; the pages are told of its result afterwards.
        log.push(`bind ${name(state)}`);
        return running(name(state) ?? "");
      },
    },
    desktopHostEvents: { changed: ({ state, workspaceId }) => log.push(`tell ${state} ${workspaceId}`) },
    ...other,
  };
  return { dependencies, log };
}

/**
 * Long enough for the fakes' promise chains, which wait for no timer or network themselves.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));
const fail = (code: string) => async (): Promise<never> => {
  throw new Error(code);
};

// The workspace a is known before each attempt. A lost creation counts only if the requested slug
// is new and its workspace is now the current one.
test.each<[string, DesktopAuthState, "created" | "refused"]>([
  ["new and current", signedIn(["a", "b"], "b"), "created"],
  ["new but not current", signedIn(["a", "b"]), "refused"],
  ["known before", signedIn(["a"]), "refused"],
  ["signed out", signedOut, "refused"],
])(
  "a creation whose response was lost counts when the workspace is %s",
  async (_, authoritative, outcome) => {
    // The first state is read before the creation, the second after its response was lost.
    const { dependencies } = services([signedIn(["a"]), authoritative]);
    const identity = {
      ...dependencies.identity,
      createWorkspace: fail("LOST"),
    } as unknown as IdentityService;
    // Takes the slug of the last workspace listed afterwards: b's in the first two rows, but a's
    // in the third, where it was there all along. Signed out there is no list, so a fixed slug
    // stands in.
    const slug = authoritative.authenticated ? (authoritative.workspaces.at(-1)?.slug ?? "") : "b-slug";
    const result = createDesktopWorkspace(
      { ...dependencies, identity },
      { name: "B", slug, workItemPrefix: "B" },
    );
    if (outcome === "created") await expect(result).resolves.toBe(authoritative);
    else await expect(result).rejects.toThrow("LOST");
  },
);

test("leaving the current workspace drains the host first and rebinds it afterwards", async () => {
  const { dependencies, log } = services([signedIn(["a", "b"])]);
  const leave = async () => {
    log.push("leave");
    return signedIn(["b"]);
  };
  await removeDesktopWorkspaceBinding(dependencies, "a", leave);
  await settled();
  // The drain comes before the departure because the host needs the membership to sign off. Pages
  // hear "starting" before the new binding and "running" after it.
  expect(log).toEqual(["drain", "leave", "tell starting b", "bind b", "tell running b"]);
});

test("leaving another workspace leaves the host alone", async () => {
  const { dependencies, log } = services([signedIn(["a", "b"])]);
  // The current workspace is a, so the host has nothing to do with leaving b.
  await removeDesktopWorkspaceBinding(dependencies, "b", async () => signedIn(["a"]));
  await settled();
  expect(log).toEqual([]);
});

test("a host that cannot be drained keeps its workspace, and the user stays a member", async () => {
  const { dependencies, log } = services([signedIn(["a"])]);
  const hostSupervisor = { ...dependencies.hostSupervisor, prepareForSessionEnd: fail("DRAIN_FAILED") };
  const leave = vi.fn();
  const removal = removeDesktopWorkspaceBinding(
    { ...dependencies, hostSupervisor } as DesktopShellDependencies,
    "a",
    leave,
  );
  await expect(removal).rejects.toThrow("DRAIN_FAILED");
  expect(leave).not.toHaveBeenCalled();
  // The drain may have stopped part of the work, so the host is bound to a again although nothing
  // was left.
  expect(log).toEqual(["bind a"]);
});

// Each row gives the state that the control plane reports after the loss, the service that picks a
// new workspace, the result and the host's log. If a is still listed, the removal failed and the
// host returns to it. If a is gone, the removal counts, provided that there is a workspace to land
// in or none is left at all. Signed out, nothing can be told, so the original failure stands and
// the host stays unbound.
test.each<[string, DesktopAuthState, IdentityPort["ensureLandingWorkspace"], string, string[]]>([
  ["not made", signedIn(["a", "b"]), undefined, "LOST", ["drain", "bind a"]],
  ["made", signedIn(["b"]), undefined, "b", ["drain", "tell starting b"]],
  [
    "made before a new choice",
    signedIn(["b"], null),
    async () => signedIn(["b"]),
    "b",
    ["drain", "tell starting b"],
  ],
  ["made without a choice left", signedIn(["b"], null), fail("NOWHERE"), "LOST", ["drain"]],
  ["made with the last one", signedIn([]), undefined, "undefined", ["drain", "tell stopping undefined"]],
  ["perhaps made", signedOut, undefined, "LOST", ["drain"]],
])(
  "a removal whose answer was lost, but that was %s",
  async (_, state, ensureLandingWorkspace, outcome, host) => {
    const { dependencies, log } = services([signedIn(["a", "b"])]);
    const identity = { ...dependencies.identity, refreshStatus: async () => state, ensureLandingWorkspace };
    const removal = removeDesktopWorkspaceBinding(
      { ...dependencies, identity } as DesktopShellDependencies,
      "a",
      fail("LOST"),
    );
    // Turns success and failure into one string to compare. Signed in without a workspace gives
    // "undefined".
    const result = removal.then(
      (after) => String(after.authenticated && after.currentWorkspaceId),
      (failure: Error) => failure.message,
    );
    await expect(result).resolves.toBe(outcome);
    // Read without `settled`, so after a removal that counts the log ends with the first notice;
    // the binding in the background is yet to come.
    expect(log).toEqual(host);
  },
);

// A message in the form of a code is passed on, while free text or none is replaced by a general
// code.
test.each([
  ["HOST_BUSY", "HOST_BUSY"],
  ["host is busy", "DESKTOP_HOST_DISCONNECT_FAILED"],
  [undefined, "DESKTOP_HOST_DISCONNECT_FAILED"],
])("without a supervisor a host that fails with %j fails the removal", async (message, code) => {
  const desktopHost = {
    disconnect: async (): Promise<DesktopHostSnapshot> => ({ state: "failed", ...(message && { message }) }),
    reconcile: async () => running("a"),
  };
  // The explicit `undefined` overrides the fake supervisor, which makes the removal use
  // `desktopHost.disconnect`.
  const { dependencies } = services([signedIn(["a"])], { hostSupervisor: undefined, desktopHost });
  // The removal itself must not run: if it did, the error would read NEVER.
  await expect(removeDesktopWorkspaceBinding(dependencies, "a", fail("NEVER"))).rejects.toThrow(code);
});

test("an account that may not be closed goes on working; a closed one stops the host for good", async () => {
  const { dependencies, log } = services([signedIn(["a"])]);
  await expect(endDesktopIdentitySession(dependencies, fail("REFUSED"))).rejects.toThrow("REFUSED");
  // `splice(0)` also empties the log, so the second half starts afresh. The refused closure
  // drained the host and then bound it to a again.
  expect(log.splice(0)).toEqual(["drain", "bind a"]);
  const state = await endDesktopIdentitySession(dependencies, async () => signedOut);
  await finishDesktopIdentitySession(dependencies, state);
  // No binding follows a closure that went through; pages are just told that the host has stopped.
  expect(log).toEqual(["drain", "tell stopped undefined"]);
});

test("pages are notified of a change, but not of a host that serves them already", async () => {
  // No states are needed, since the background reconcile is handed its state directly.
  const { dependencies, log } = services([]);
  reconcileDesktopHostInBackground(dependencies, signedOut);
  await settled();
  expect(log.splice(0)).toEqual(["tell stopping undefined", "bind nobody", "tell running nobody"]);

  // The snapshot says that the host already serves a, so a is bound without a "starting" notice,
  // while b gets one.
  const supervisor = { ...dependencies.hostSupervisor, snapshot: () => running("a") };
  const serving = { ...dependencies, hostSupervisor: supervisor } as DesktopShellDependencies;
  reconcileDesktopHostInBackground(serving, signedIn(["a"]));
  reconcileDesktopHostInBackground(
    { ...serving, hostSupervisor: { ...supervisor, reconcile: fail("DOWN") } } as DesktopShellDependencies,
    signedIn(["b"]),
  );
  await settled();
  // Both calls overlap: b is announced at once, before a's binding begins. The failed binding ends
  // in a notice for b and not in a rejection.
  expect(log).toEqual(["tell starting b", "bind a", "tell running a", "tell failed b"]);
});

test("a restored session is announced again only when the control plane knows better", async () => {
  const changed = vi.fn();
  // The first check reads a, which equals the restored state, and the second reads b, which
  // doesn't.
  const { dependencies } = services([signedIn(["a"]), signedIn(["b"])], { identityEvents: { changed } });
  const identity = dependencies.identity as IdentityPort;
  const queue = createSerialQueue();
  reconcileDesktopIdentityInBackground(dependencies, identity, signedIn(["a"]), queue);
  // The empty task runs behind the check in the same queue, so awaiting it means that the check is
  // done.
  await queue(() => undefined);
  expect(changed).not.toHaveBeenCalled();
  reconcileDesktopIdentityInBackground(dependencies, identity, signedIn(["a"]), queue);
  await queue(() => undefined);
  expect(changed).toHaveBeenCalledWith(signedIn(["b"]));
});

test("work on directories is bound to the workspace that it began in", async () => {
  const stays = services([signedIn(["a"])]).dependencies;
  const owner = { tenantId: "t1", workspaceId: "a", actorId: "ann" };
  await expect(withProjectDirectoryAccess(stays, async (who) => who)).resolves.toEqual(owner);
  // The same user, but the second read finds b current instead of a, so the finished result is
  // withheld.
  const moves = services([signedIn(["a", "b"]), signedIn(["a", "b"], "b")]).dependencies;
  await expect(withProjectDirectoryAccess(moves, async () => 1)).rejects.toThrow(
    "WORKBENCH_IDENTITY_CHANGED",
  );
  const access = (state: DesktopAuthState) => requireCurrentWorkspaceAccess(services([state]).dependencies);
  await expect(access(signedOut)).rejects.toThrow("DESKTOP_AUTH_REQUIRED");
  // The current workspace "gone" is not among the listed ones, so no owner can be derived although
  // somebody is signed in.
  await expect(access(signedIn(["a"], "gone"))).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
});
