/*
 * Drives sessions from opening to storage against a simulated control plane, with a host that can
 * lose the connection or switch workspace. A test edits through a session, moves the fake clock so
 * that pending sends and retries run, then compares what the plane has with what the host still
 * keeps. Ending the sessions stands in for leaving or restarting the application, since the kept
 * edits outlive it.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { OrchestrationsApi } from "../../context.ts";
import { add, graphPlane, node, update } from "../../testing/graphPlane.ts";
import { endSessions } from "./openSessions.ts";
import { openGraphSession, sendUnsentEdits } from "./sessions.ts";

const account = { actorId: "me", workspaceId: "w" };
const owner = { ...account, orchestrationId: "o" };

beforeEach(() => {
  vi.useFakeTimers();
  // Vitest runs the returned function after each test. The tests share one owner, so a session
  // left open would be handed to the next one under the same key.
  return () => {
    endSessions();
    vi.useRealTimers();
  };
});

/** The control plane, and the host with what it keeps over a restart. */
function desktop() {
  const plane = graphPlane([node("a", { prompt: "old" })]);
  const kept = new Map<string, string>();
  const host = { isOffline: false, isElsewhere: false };
  async function reach<Result>(call: () => Promise<Result>): Promise<Result> {
    // The flags are read at each call, so flipping one also affects a retry that was scheduled
    // before.
    if (host.isElsewhere) throw new Error("DESKTOP_ORCHESTRATION_WORKSPACE_SCOPE_DENIED");
    if (host.isOffline) throw new Error("fetch failed");
    return call();
  }
  const api = {
    listUnsentEdits: async () => [...kept.keys()],
    loadUnsentEdits: async (id: string) => kept.get(id),
    async keepUnsentEdits(id: string, _actorId: string, edits: string) {
      // Nothing left to keep removes the entry, so the map's size tells whether anything is still
      // stored.
      if (edits) kept.set(id, edits);
      else kept.delete(id);
    },
    applyBatch: (
      _id: string,
      expectedVersion: number,
      commandId: string,
      commands: never,
      _locale: string,
      atomicHistory: boolean,
    ) => reach(() => plane.ports.send({ expectedVersion, commandId, commands, atomicHistory })),
    loadProductDetail: () =>
      reach(async () => {
        const { definition, changedBy } = await plane.ports.loadLatest();
        return { definition, summary: { updatedBy: changedBy } };
      }),
  } as unknown as OrchestrationsApi;
  return { plane, kept, host, source: { api, locale: "en-US" as const } };
}

const prompt = (plane: ReturnType<typeof graphPlane>) => plane.definition.nodes[0]?.config["prompt"];

test("edits of a closed page go out once there is a connection, and the next opening names what both changed", async () => {
  const { plane, kept, host, source } = desktop();
  const page = openGraphSession(owner, source);
  const session = await page.session;
  host.isOffline = true;
  session.edit(update("a", { prompt: "mine" }));
  page.close();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(kept.size).toBe(1);

  // The application starts again, still without a connection.
  endSessions();
  plane.edit(update("a", { prompt: "theirs" }));
  const stop = sendUnsentEdits(account, source);
  // Without a connection the opening can't load the definition, so the edit stays stored and
  // another round follows 15 seconds later.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(prompt(plane)).toBe("theirs");
  host.isOffline = false;
  await vi.advanceTimersByTimeAsync(60_000);
  // The edit was made on "old" and the plane now has "theirs": the rebase keeps "mine" and records
  // the field as contested.
  expect(prompt(plane)).toBe("mine");
  stop();

  const next = await openGraphSession(owner, source).session;
  expect(next.store.get().colleagueChange).toMatchObject({
    changedBy: "colleague",
    contested: [{ field: "prompt", theirs: "theirs", isMine: true }],
  });
  // The contested field was the last thing worth storing; once dismissed, nothing is left to keep.
  next.dismissColleagueChange();
  await vi.advanceTimersByTimeAsync(0);
  expect(kept.size).toBe(0);
});

test("edits wait while another workspace is the current one, and nothing is sent once theirs was left", async () => {
  const { plane, kept, host, source } = desktop();
  const session = await openGraphSession(owner, source).session;
  host.isElsewhere = true;
  session.edit(add("b"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(session.store.get().status).toBe("waiting");
  endSessions();
  host.isElsewhere = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(plane.definition.nodes).toHaveLength(1);

  sendUnsentEdits(account, source);
  await vi.advanceTimersByTimeAsync(1000);
  expect(plane.definition.nodes).toHaveLength(2);
  expect(kept.size).toBe(0);
});

test("a hidden page's session is the one that it, or another page, goes on with", async () => {
  const { plane, source } = desktop();
  const page = openGraphSession(owner, source);
  const session = await page.session;
  page.close();
  await vi.advanceTimersByTimeAsync(1000);
  plane.edit(update("a", { prompt: "theirs" }));

  const again = openGraphSession(owner, source);
  // The closed session had nothing to send and is now held only weakly; the test's own reference
  // keeps it from being collected.
  expect(await again.session).toBe(session);
  await session.catchUp();
  expect(session.definition.nodes[0]?.config["prompt"]).toBe("theirs");
  // The queue was paused when the session settled, so this edit arrives only because reopening
  // resumed it.
  session.edit(add("b"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(plane.definition.nodes).toHaveLength(2);
  again.close();
});
