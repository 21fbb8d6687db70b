/*
 * Runs the history service against a small history in memory and a fake clock, and checks what it
 * learns, when and for whom. `setUp` returns the service with the maps and objects behind it, so a
 * test can change what was said, the policy, the server or the login while the service is running.
 * The tests cover the nightly window, learning switched off, and failures with retries and a
 * changed login.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import type { WorkbenchMemorySource } from "../../workbench/sessionStore.ts";
import { DesktopCompanionMemoryHistoryService, type MemoryHistoryOptions } from "./history.ts";

type Status = "pending" | "completed" | "failed" | "disabled";

/**
 * Months count from 0, so 11 is December. Both are local times, eleven hours apart: the first lies
 * within a window, and the second is where the next one begins.
 */
const EVENING = new Date(2026, 11, 27, 21).getTime();
const MORNING = new Date(2026, 11, 28, 8).getTime();

beforeEach(() => void vi.useFakeTimers({ now: EVENING }));
afterEach(() => void vi.useRealTimers());

/** Two workspaces, each with what was said there. */
function setUp() {
  // The text of a message serves as its key and as its content hash, which keeps the expectations
  // short.
  const said = new Map<string, Map<string, Status>>([
    ["one", new Map([["a", "pending"], ["b", "pending"]])], // prettier-ignore
    ["two", new Map([["c", "pending"]])],
  ]);
  const policy = { learningEnabled: true, version: 1, memoryVersion: 1, profile: "" };
  const learned: string[] = [];
  // Held in an object so that a test can replace `learn` after the service has been built.
  const server = { learn: async (text: string) => void learned.push(text) };
  let isBlocked = false;
  let login = "login-1";
  // Failed messages stay outstanding, so they count as pending and can be handed out again after a
  // retry.
  const outstanding = (id: string) =>
    [...said.get(id)!].flatMap(([text, status]) => (["pending", "failed"].includes(status) ? [text] : []));
  const history: MemoryHistoryOptions["history"] = {
    async memorySourcesPage(id, page, pageSize) {
      const left = outstanding(id);
      // After a failure the page is empty while `pending` stays above 0, which the service reads
      // as blocked.
      const items = (isBlocked ? [] : left).map((text): WorkbenchMemorySource => ({
        text,
        sessionId: id,
        sourceSequence: 1,
        contentHash: text,
        occurredAt: 1,
      }));
      const total = said.get(id)!.size;
      const counts = { total, processed: total - left.length, pending: left.length, failed: 0 };
      // The version is made of the statuses, so each message that is marked differently makes an
      // earlier version stale.
      return { version: JSON.stringify([...said.get(id)!]), ...counts, page, pageSize, items };
    },
    async markMemorySource(id, { text }, status) {
      said.get(id)!.set(text, status);
      isBlocked ||= status === "failed";
    },
    async skipMemorySources(id) {
      for (const text of outstanding(id)) said.get(id)!.set(text, "disabled");
    },
    // Only lifts the block. The message keeps the status "failed" until it is learned.
    async retryMemorySources() {
      isBlocked = false;
    },
  };
  const service = new DesktopCompanionMemoryHistoryService({
    history,
    identity: {
      localStatus: async () => testSignedInState(["one", "two"]),
      localSessionIdentity: async () => ({ actorId: "ann", sessionId: login }),
    },
    async request(_workspaceId, _actorId, request) {
      // Returns the shared object itself, so changing `policy` in a test acts like a switch made
      // on another desktop.
      if (request.operation === "state") return policy;
      await server.learn(request.turns[0]!.text);
      return { version: 1 };
    },
  });
  const state = () => service.state("one", "ann", "en-US");
  return {
    service,
    said,
    policy,
    learned,
    server,
    state,
    signInAgain: () => void (login = "login-2"),
    reconcile: () =>
      service.reconcile({
        authenticated: true,
        actorId: "ann",
        locale: "en-US",
        currentWorkspaceId: "two",
        workspaces: [{ id: "one" }, { id: "two" }],
      } as unknown as DesktopAuthState),
  };
}

test("history is learned in its window, and what comes later waits for the next one", async () => {
  const { service, said, learned, reconcile } = setUp();
  reconcile();
  await vi.advanceTimersByTimeAsync(1000);
  // Workspace "two" is the current one, so "c" comes first. Then "one" gives "a", "two" is passed
  // over as done, and "one" gives "b".
  expect(learned).toEqual(["c", "a", "b"]);

  said.get("one")!.set("d", "pending");
  service.scheduleChange({
    areas: ["session"],
    sessionState: "completed",
    workspaceId: "one",
    ownerScope: { actorId: "ann" },
  } as never);
  // One millisecond before the window opens, "d" is still waiting; the next second takes the clock
  // past it.
  await vi.advanceTimersByTimeAsync(MORNING - Date.now() - 1);
  expect(learned).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(1000);
  expect(learned).toEqual(["c", "a", "b", "d"]);
});

test("what is said while learning is off is never learned", async () => {
  const { service, said, policy, state } = setUp();
  await service.learningTransition("one", "ann", false);
  // Said while this desktop is paused, though the policy still says that learning is on. `state`
  // takes that for a resumption and skips the message before it counts.
  said.get("one")!.set("secret", "pending");
  // Switched on again on another desktop.
  expect(await state()).toMatchObject({ learningEnabled: true, phase: "complete" });
  expect([...said.get("one")!.values()]).toEqual(["disabled", "disabled", "disabled"]);
  policy.learningEnabled = false;
  expect(await state()).toMatchObject({ phase: "disabled" });
});

test("a failure holds learning back until the member tries again, and a new login completes nothing", async () => {
  const { service, said, server, state, reconcile, signInAgain } = setUp();
  const { learn } = server;
  server.learn = () => Promise.reject(new Error("COMPANION_MEMORY_MODEL_MISSING"));
  // The call resolves although learning failed: the failure is noted on the message and shows in
  // the phase.
  const failed = await service.advance("one", "ann", "en-US", (await state()).version);
  expect(failed.phase).toBe("blocked");
  server.learn = learn;
  reconcile();
  await vi.advanceTimersByTimeAsync(1000);
  expect(said.get("one")!.get("a")).toBe("failed");

  const first = service.advance("one", "ann", "en-US", failed.version, true);
  // The wrong version doesn't matter while another call runs, as that call's promise is returned
  // before versions are compared. Once it has ended, the same call is a conflict.
  expect(service.advance("one", "ann", "en-US", "other")).toBe(first);
  const { version } = await first;
  expect(said.get("one")!.get("a")).toBe("completed");
  await expect(service.advance("one", "ann", "en-US", "other")).rejects.toThrow("VERSION_CONFLICT");

  // The login changes during the request. The answer then belongs to someone else's session, so
  // "b" is marked neither completed nor failed.
  server.learn = async () => signInAgain();
  await expect(service.advance("one", "ann", "en-US", version)).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  expect(said.get("one")!.get("b")).toBe("pending");
  service.dispose();
  await expect(state()).rejects.toThrow("COMPANION_MEMORY_LOCAL_SOURCE_STOPPED");
});
