/*
 * Checks the way from a conversation's history to usage reports, and the reporter that sends them.
 * Small row builders feed the first tests, which look at agent outcomes and at how facts are split
 * into reports. A test control plane then receives the same reports twice, and a reporter with
 * stubbed transport and sessions goes through a backfill and a later change. The last test looks
 * at a workbench while a turn is still running.
 */
import type { WorkbenchUsageReport } from "@corvane/client-sdk/workbench/usageFacts.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestWorkspace } from "../../../../platform/control-plane/testing/controlPlane.ts";
import { testSignedInState } from "../../../shared/testing/authState.ts";
import { conversation } from "../../../shared/testing/conversations.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { createWorkbench } from "../testing/workbench.ts";
import { sessionUsageFacts, usageReports } from "./facts.ts";
import { DesktopWorkbenchUsageReporter } from "./reporter.ts";

const owner = { tenantId: "t1", workspaceId: "w1", actorId: "ann" };
const at = Date.parse("2025-03-01T00:00:00Z");
const user = { kind: "user-message", text: "" };
/**
 * Without a phase the message stands for a final answer. The cases write one agent as "A", "a" and
 * "a ", so case and outer blanks must not make it two.
 */
const said = (id: string, messagePhase?: string) => ({
  kind: "agent-message",
  actor: { id, name: id, type: "AGENT" },
  messagePhase,
});
const executed = (input: object) => ({ kind: "tool", toolCall: { executionAttemptId: "x", input } });

/**
 * All rows share one time, so only the sequence, counted from 1, tells their order.
 */
const session = (rows: readonly object[], id = "s1") =>
  conversation({
    id,
    createdAt: at,
    history: rows.map((row, index) => ({ ...row, sequence: index + 1, at }) as StructuredHistoryEntry),
  });
/**
 * The empty array lets flat() drop a session without facts. In the agent-call cases it has no
 * agentCalls and fails the match.
 */
const factsOf = (rows: readonly object[], id?: string) => sessionUsageFacts(session(rows, id), owner) ?? [];

// Each case gives the rows and the outcomes expected from them. In the formal execution case
// agents a and b both answer, but the tool call names A, so only b's call remains. With an empty
// input no agent is named, and no call is counted.
test.each<[string, object[], string[]]>([
  ["a final answer outweighs a discarded one", [user, said("A"), said("a ", "discarded")], ["SUCCEEDED"]],
  [
    "each turn is counted separately",
    [user, said("a", "discarded"), user, said("a")],
    ["FAILED", "SUCCEEDED"],
  ],
  ["progress alone is no call", [user, said("a", "commentary")], []],
  ["a formal execution is left out", [user, said("a"), said("b"), executed({ agentId: "A" })], ["SUCCEEDED"]],
  ["one without a target leaves out all", [user, said("a"), executed({})], []],
])("agent calls: %s", (_name, rows, outcomes) => {
  // Array lengths must agree too, so an empty list demands that no call was found.
  expect(factsOf(rows)).toMatchObject({ agentCalls: outcomes.map((outcome) => ({ outcome })) });
});

test("reports stay within their bounds, and the control plane counts a repeated fact once", async () => {
  const empty = Array.from({ length: 150 }, (_, index) => factsOf([], `e${index}`));
  const reports = [...usageReports([factsOf(Array.from({ length: 2500 }, () => user)), ...empty].flat())];
  // The 2500 turns of one session split into 1000, 1000 and 500. The third report has room for 99
  // of the 150 empty sessions beside the first one, which makes 100; the other 51 go into a
  // fourth.
  expect(reports.map(({ sessions, turns }) => [sessions.length, turns.length])).toEqual([
    [1, 1000],
    [1, 1000],
    [100, 500],
    [51, 0],
  ]);
  const { plane, client, scope } = await startTestWorkspace();
  // Every report goes out twice, yet the count below must stay at 2500.
  for (const report of [...reports, ...reports]) {
    await client.reportWorkbenchUsageV1(scope.tenantId, scope.workspaceId, report, scope.accessToken);
  }
  expect(plane.sql.get`SELECT count(*) AS turns FROM workbench_usage_turns`).toEqual({ turns: 2500 });
});

test("the first change brings the backfill forward, which skips an unreadable session and runs once", async () => {
  // The transport stub reads this variable when it is called, so a new promise can later catch the
  // second report.
  let sent = Promise.withResolvers<WorkbenchUsageReport>();
  const onFailure = vi.fn();
  const old = Array.from({ length: 60 }, (_, index) => ({ id: `old${index}` }));
  const listSessions = vi.fn(async () => [{ id: "damaged" }, ...old]);
  // The backfill alone would wait an hour, so the report awaited below can only come from the
  // change, whose delay is 0.
  const reporter = new DesktopWorkbenchUsageReporter(
    { report: async (_tenant, _workspace, _bearer, report) => sent.resolve(report) },
    { loadAccessToken: async () => "token" },
    {
      listSessions,
      // "new" and "damaged" are left out here, which makes the reporter ask for each of them
      // singly.
      usageSessions: async (_workspace, ids) =>
        ids.filter((id) => id.startsWith("old")).map((id) => session([user], id)),
      usageSession: async (id) =>
        id === "damaged" ? Promise.reject(new Error("DAMAGED")) : session([user], id),
    },
    { incrementalDelayMilliseconds: 0, backfillDelayMilliseconds: 3_600_000, onFailure },
  );
  onTestFinished(() => reporter.dispose());
  reporter.reconcile(testSignedInState(["w1"]));
  const change = (sessionId: string, sessionState: "running" | "completed", workspaceId = "w1") =>
    reporter.scheduleChange({ workspaceId, sessionId, areas: ["session"], sessionState });

  change("new", "completed");
  change("busy", "running");
  change("elsewhere", "completed", "w2");
  // 60 old sessions and "new" make 61. "damaged" could not be read, "busy" is in a state that is
  // not reported, and "elsewhere" lies in another workspace.
  expect((await sent.promise).sessions).toHaveLength(61);
  expect(onFailure).toHaveBeenCalledExactlyOnceWith(new Error("DAMAGED"), "w1");

  // Replaced before the change, or the next report would resolve a promise that is already
  // settled. If the first run has not quite ended, the id stays pending and that run arms the
  // next.
  sent = Promise.withResolvers();
  change("new", "completed");
  expect((await sent.promise).sessions).toHaveLength(1);
  expect(listSessions).toHaveBeenCalledOnce();
});

test("a conversation at work is not counted from what was stored of it", async () => {
  const w = createWorkbench();
  // This store ignores the ids it is asked for and returns everything saved.
  w.store.usageSessions = async () => [...w.saved.values()];
  w.saved.set("s0", conversation({ id: "s0" }));
  const turn = await w.start();
  expect((await w.workbench.usageSessions("w1", ["s0", "s1"])).map(({ id }) => id)).toEqual(["s0"]);
  // The turn is ended and awaited so that no work outlasts the test.
  turn.end();
  await w.until("completed");
});
