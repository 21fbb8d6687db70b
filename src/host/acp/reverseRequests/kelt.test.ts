/*
 * Tests the two Kelt requests, tool calls and the import of a login, from the side of the agent.
 * Each test opens a turn whose tool is a mock, and sends requests over the fake connection, so
 * that the checks, the call and the mapping of errors are covered together.
 */
import { expect, test, vi } from "vitest";
import type { KeltTool } from "../../../main/agentRuntime/executionHost.ts";
import { openFakeSession } from "../testing/fakeAgent.ts";

const owner = { tenantId: "tenant", workspaceId: "workspace", actorId: "actor" };
const result = { ok: true, output: "{}", metadata: {} };

/**
 * The prompt stays open, since the requests belong to a running turn, and its rejection is
 * swallowed so that it can't fail a test.
 */
async function openTurn(keltTool: KeltTool) {
  const { agent, session } = await openFakeSession({ owner, keltTool });
  session.prompt("What waits for me?").catch(() => undefined);
  await agent.hear();
  return (method: string, params: object) =>
    agent.ask(`corvane/session/kelt_${method}`, { sessionId: "session-1", ...params });
}

test("the calls of one turn share a site, and a missing tool is something to tell the user", async () => {
  const invoke = vi
    .fn<NonNullable<KeltTool["invoke"]>>()
    .mockResolvedValueOnce(result)
    .mockResolvedValueOnce(result)
    .mockRejectedValueOnce(new Error("OSTREL_KELT_CLI_INSTALLATION_REQUIRED"))
    .mockRejectedValueOnce(new Error("UNIFIED_TODO_NOT_FOUND"))
    .mockRejectedValueOnce(new Error("connect ECONNREFUSED 10.0.0.1"));
  const ask = await openTurn({ invoke });
  const call = (more: object = {}) => ask("tool", { name: "kelt_session_status", input: {}, ...more });
  expect(await call()).toMatchObject({ result });
  await call({ locale: "en-US" });
  const [first, second] = invoke.mock.calls;
  expect(first?.slice(0, 5)).toEqual(["workspace", "actor", "kelt_session_status", {}, undefined]);
  // Argument 6 is the turn's selection, after the locale at 4 and the check of the turn at 5. It
  // must be the same object, not just an equal one.
  expect(second?.[6]).toBe(first?.[6]);
  expect(await call()).toMatchObject({ result: { ok: false, metadata: { installationRequired: true } } });
  expect(await call()).toMatchObject({ error: { message: "UNIFIED_TODO_NOT_FOUND" } });
  // Only the first of these five reaches the tool and uses up the last rejection, whose text must
  // not get out. The other four are refused earlier, which makes five invocations in all.
  for (const more of [{}, { locale: "fr-FR" }, { name: "kelt_delete" }, { input: [] }, { more: 1 }])
    expect(await call(more)).toMatchObject({ error: { message: "OSTREL_KELT_REQUEST_FAILED" } });
  expect(invoke).toHaveBeenCalledTimes(5);
});

test("a local login is passed on only when it is whole", async () => {
  const importProfile = vi.fn<NonNullable<KeltTool["importProfile"]>>(async () => result);
  const ask = await openTurn({ importProfile });
  const texts = {
    profile: "p",
    baseUrl: "https://kelt.example",
    userId: "1",
    tenantName: "t",
    tirvexId: "x",
  };
  const profile = { ...texts, cookieHeader: "c".repeat(16_384) };
  expect(await ask("profile_import", { profile })).toMatchObject({ result });
  const { tenantName: _missing, ...incomplete } = profile;
  // A missing name, a line break, and one character more than the limit. The cookie header above
  // has exactly 16,384 characters and passes.
  for (const bad of [incomplete, { ...profile, userId: "1\n" }, { ...profile, tirvexId: "x".repeat(16_385) }])
    expect(await ask("profile_import", { profile: bad })).toMatchObject({
      error: { message: "OSTREL_KELT_SESSION_INVALID" },
    });
  expect(await ask("profile_import", { profile, more: 1 })).toMatchObject({
    error: { message: "OSTREL_KELT_SCOPE_INVALID" },
  });
  expect(importProfile).toHaveBeenCalledOnce();
});
