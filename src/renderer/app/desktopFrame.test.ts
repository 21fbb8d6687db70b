/*
 * Drives a `DesktopFrame` through its start, sign-ins, sign-outs and pushes from a test host, and
 * checks which gate it shows. The gate is derived from the frame's state by `gateOf`, so the
 * helpers read it anew each time and pass it by its key. Handlers that matter to the start are set
 * before `start`, which returns once the frame has left "checking". The last test exercises the
 * reading of waiting deep links by itself.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost, type TestHost } from "../testing/host.ts";
import { DesktopFrame } from "./desktopFrame.ts";
import { gateOf } from "./gates.ts";
import { consumePendingDeepLinks } from "./pendingDeepLinks.ts";

const signedOut: DesktopAuthState = { authenticated: false };
const ann: SignedInState = { ...testSignedInState(["design", "sales"]), appearance: "dark", locale: "ja-JP" };

let host: TestHost;
let frame: DesktopFrame;

beforeEach(() => {
  host = createTestHost({
    "app:get-info": () => ({ systemLocale: "en-US" }),
    "identity:restore": () => ann,
    "shell:window-state": () => ({ maximized: false }),
  });
});
afterEach(() => frame.dispose());

async function start(): Promise<void> {
  frame = new DesktopFrame(host.desktop);
  await vi.waitFor(() => expect(gate()).not.toBe("checking"));
}
const gate = () => gateOf(frame.state()).shows;
const pass = () => frame.passGate(gateOf(frame.state()).key);
/** The gates up to the shell, each passed. */
function walk(): string[] {
  // The limit of nine ends the walk if a gate can't be passed; the comparison of the list then
  // fails instead of the test hanging.
  const way = [gate()];
  while (way.at(-1) !== "shell" && way.length < 9) {
    pass();
    way.push(gate());
  }
  return way;
}

test("every gate is passed once in its order, and again by whoever signs in next", async () => {
  const links: DeepLink[] = [
    { kind: "work", id: "1" },
    { kind: "invite", invitationCode: "code" },
  ];
  // `shift` gives undefined once both links are taken, which ends the reading. The invitation
  // turns into a gate of its own and only the work link stays pending.
  host.handlers["deepLinks:consume"] = () => links.shift();
  await start();
  expect(walk()).toEqual(["invitation", "personalInvitations", "personalization", "shell"]);
  expect(frame.state().pendingDeepLinks).toEqual([{ kind: "work", id: "1" }]);

  // Personal invitations are passed once for the account, personalization once for each workspace.
  // So "sales" asks only for the latter, and the return to "design" asks for nothing. Signing out
  // forgets both, along with the pending links.
  frame.updateAuth({ ...ann, currentWorkspaceId: "sales" });
  expect(walk()).toEqual(["personalization", "shell"]);
  frame.updateAuth(ann);
  expect(gate()).toBe("shell");

  frame.updateAuth(signedOut);
  expect(gate()).toBe("login");
  expect(frame.state().pendingDeepLinks).toEqual([]);
  frame.updateAuth(ann);
  expect(walk()).toEqual(["personalInvitations", "personalization", "shell"]);
});

test.each([
  [
    "without anything to answer, and then with the tabs that were requested meanwhile",
    [],
    "COMPLETED",
    "shell",
  ],
  ["with an invitation", [{ id: "1" }], "COMPLETED", "personalInvitations"],
  ["in a workspace that is new to them", [], "PENDING", "personalization"],
])("somebody starts %s", async (_, invitations, personalizationOnboardingState, expected) => {
  // Counts the loads of tabs. Without a gate in the way, the load begun during the start also
  // serves the later `loadTabs`, which makes one; after a gate has been passed they are loaded
  // afresh, which makes two.
  const load = vi.fn(() => ({ workspaceId: "design" }));
  Object.assign(host.handlers, {
    "identity:list-personal-invitations": () => invitations,
    "productSettings:get-personal-preferences": () => ({ personalizationOnboardingState }),
    "tabs:load": load,
  });
  await start();
  expect(gate()).toBe(expected);
  if (expected !== "shell") pass();
  await frame.loadTabs("design");
  // Answering takes a while, in which they may change.
  expect(load).toHaveBeenCalledTimes(expected === "shell" ? 1 : 2);
});

test("somebody new makes a workspace and gets to know the partner there", async () => {
  const nobodyYet: SignedInState = { ...testSignedInState([]), canCreateFirstWorkspace: true };
  host.handlers["identity:restore"] = () => nobodyYet;
  await start();
  expect(gate()).toBe("workspaces");
  // The new sign-in state brings the first workspace with it, and the frame goes straight to
  // personalization, marked as being for a new workspace.
  frame.workspaceCreated(ann);
  expect(gateOf(frame.state())).toMatchObject({ shows: "personalization", newWorkspace: true });
  expect(walk()).toEqual(["personalization", "shell"]);
});

test("what an account's screens obtain late doesn't reach the next one", async () => {
  await start();
  // Both are obtained while ann is signed in. The updater is bound to her id and the key belongs
  // to her gate, so neither may act on a signed-out page or on bob's: his own gate is still
  // unpassed at the end.
  const [late, latePass] = [frame.updateAuthOf("ann"), gateOf(frame.state()).key];
  frame.updateAuth(signedOut);
  late(ann);
  frame.workspaceCreated(ann);
  expect(gate()).toBe("login");

  frame.updateAuth({ ...ann, actorId: "bob" });
  late(signedOut);
  frame.passGate(latePass);
  expect(gateOf(frame.state()).key).toBe("invitations bob");
});

test("what the host pushes during the start is newer than what it had stored", async () => {
  // Holding back this answer keeps the start unfinished while the push arrives. The restored
  // state, without "Anna", must not overwrite the pushed one afterwards.
  const information = Promise.withResolvers();
  host.handlers["app:get-info"] = () => information.promise;
  frame = new DesktopFrame(host.desktop);
  host.push("identity:state-changed", { ...ann, displayName: "Anna" });
  information.resolve({ systemLocale: "en-US" });
  await vi.waitFor(() => expect(frame.state().applicationInfo).toBeDefined());
  expect(frame.state().auth).toMatchObject({ displayName: "Anna" });
});

test.each([
  ["the system's language", () => ({ systemLocale: "ko-KR" }), "ko"],
  [
    "Chinese when the host tells none",
    () => Promise.reject(new Error("IPC_CAPABILITY_UNAVAILABLE")),
    "zh-Hans",
  ],
])("without a stored sign-in the login speaks %s", async (_, information, language) => {
  host.handlers["identity:restore"] = () => Promise.reject(new Error("DESKTOP_AUTH_STORE_FAILED"));
  host.handlers["app:get-info"] = information;
  await start();
  expect(gate()).toBe("login");
  const root = document.documentElement;
  expect([root.lang, root.dataset["appearance"]]).toEqual([language, "system"]);

  // With nobody signed in, the page follows the system's language. Once ann is signed in, her
  // "ja-JP" and dark theme hold, and the change to "ko-KR" doesn't show.
  host.push("app:system-locale-changed", "en-US");
  expect(root.lang).toBe("en");
  frame.updateAuth(ann);
  host.push("app:system-locale-changed", "ko-KR");
  expect([root.lang, root.dataset["theme"]]).toEqual(["ja", "dark"]);
});

test("a sign-in that is over leads to the login, which says why; one that the user ended doesn't", async () => {
  await start();
  host.handlers["identity:select-workspace"] = () => Promise.reject(new Error("DESKTOP_AUTH_EXPIRED"));
  // The rejection is swallowed because only its effect counts: the frame notices the expired
  // sign-in from the failed request itself, whoever made it.
  await host.desktop.identity.selectWorkspace("sales").catch(() => undefined);
  expect([gate(), frame.state().loginError]).toEqual(["login", "desktop.shell.sessionExpired"]);

  frame.updateAuth(ann);
  // A signed-out state that the host pushes unasked is explained as an expired session, unlike the
  // one that follows `frame.signOut()`.
  host.push("identity:state-changed", signedOut);
  expect([gate(), frame.state().loginError]).toEqual(["login", "desktop.shell.sessionExpired"]);

  frame.updateAuth(ann);
  host.handlers["identity:logout"] = () => signedOut;
  await frame.signOut();
  expect([gate(), frame.state().loginError]).toEqual(["login", undefined]);

  // The account is closed, which other requests may notice before or after the page hears of it.
  frame.updateAuth(ann);
  // The push comes first and would be taken for an expired session. The updater bound to the
  // account then reports the sign-out as intended, which clears the message, and a second push
  // must not bring it back.
  const closed = frame.updateAuthOf("ann");
  host.push("identity:state-changed", signedOut);
  closed(signedOut);
  host.push("identity:state-changed", signedOut);
  expect([gate(), frame.state().loginError]).toEqual(["login", undefined]);
});

test("takes the waiting links up to the first gap, and keeps those it has when the host fails", async () => {
  const link = (id: string): DeepLink => ({ kind: "work", id });
  const gone = new Error("HOST_GONE");
  const consume = vi.fn<() => Promise<DeepLink | null>>();

  // Null marks the end of the waiting links.
  consume.mockResolvedValueOnce(link("1")).mockResolvedValueOnce(link("2")).mockResolvedValueOnce(null);
  expect(await consumePendingDeepLinks({ consume })).toEqual([link("1"), link("2")]);

  // A link that has been taken would be lost if the later failure were thrown, so "3" is returned.
  // Only a failure before the first link reaches the caller, as in the case below.
  consume.mockResolvedValueOnce(link("3")).mockRejectedValueOnce(gone);
  expect(await consumePendingDeepLinks({ consume })).toEqual([link("3")]);

  consume.mockRejectedValueOnce(gone);
  await expect(consumePendingDeepLinks({ consume })).rejects.toBe(gone);
});
