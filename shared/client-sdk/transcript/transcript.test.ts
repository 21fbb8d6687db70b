import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import type {
  StructuredHistoryEntry,
  ToolEntry,
  WorkbenchAgentActor,
  WorkbenchToolCall,
} from "../workbench/history.ts";
import {
  cleanDelegationReplyText,
  composeDelegationReply,
  parseSquadMemberResults,
} from "./delegationReplies.ts";
import { buildSegmentItems } from "./displayItems.ts";
import { dropMirroredPendingCalls, supersededFailedCalls } from "./entryPasses.ts";
import { attachPromptLinkedItems } from "./promptLinks.ts";
import { layeredGraphLayout, readGoalCycles, readGoalEvidence } from "./runProgress.ts";
import { statusNoticeKey } from "./statusNotices.ts";
import { groupToolEntries } from "./toolGroups.ts";
import { buildTurnItems, finalAnswerFromFinishCall, splitDelegations } from "./turnItems.ts";

const ann: WorkbenchAgentActor = { id: "ann", name: "Ann", type: "AGENT" };
const bob: WorkbenchAgentActor = { id: "bob", name: "Bob", type: "AGENT" };

const tool = (
  sequence: number,
  call: Partial<WorkbenchToolCall> = {},
  actor?: WorkbenchAgentActor,
): ToolEntry => ({
  kind: "tool",
  sequence,
  at: sequence * 1000,
  toolCall: { id: `call-${sequence}`, title: "", kind: "read", status: "completed", ...call },
  ...(actor && { actor }),
});
const said = (
  kind: "user-message" | "agent-message" | "thought",
  sequence: number,
  text: string,
): StructuredHistoryEntry => ({ kind, sequence, at: sequence * 1000, text });

test("groups only adjacent calls of one actor and kind, and never commands", () => {
  const entries = [
    tool(1),
    tool(2),
    tool(3, {}, ann),
    tool(4),
    tool(5, { kind: "execute" }),
    tool(6, { kind: "execute" }),
    tool(7, { kind: "other", name: "a" }),
    tool(8, { kind: "other", name: "b" }),
  ];
  expect(
    groupToolEntries(entries).map((each) =>
      each.kind === "tool" ? each.sequence : each.entries.map(({ sequence }) => sequence),
    ),
  ).toEqual([[1, 2], 3, 4, 5, 6, 7, 8]);
});

test("drops a pending mirror only when exactly one delegated call matches it", () => {
  const entries = [
    tool(1, { id: "x", status: "pending" }),
    tool(2, { id: "subagent:ann:subagent:bob:x" }, ann),
  ];
  expect(dropMirroredPendingCalls(entries)).toHaveLength(1);
  expect(dropMirroredPendingCalls([...entries, tool(3, { id: "subagent:bob:x" }, bob)])).toHaveLength(3);
});

test("a failure is superseded only by later work of the same actor", () => {
  expect([
    ...supersededFailedCalls([tool(1, { status: "failed" }), tool(2, { status: "failed" }, ann), tool(3)]),
  ]).toEqual([1]);
});

test("merges thoughts into their analysis once, splits delegations and answers from a finish call", () => {
  const entries = [
    tool(1, { name: "analysis" }),
    said("thought", 2, "First."),
    said("thought", 3, "Second."),
    said("thought", 4, "Second."),
    tool(5, { name: "agent_run" }),
    tool(6, { name: "finish", input: { summary: "Done" } }),
    tool(7, { name: "finish", status: "failed", input: { summary: "Rejected" } }),
  ];
  const items = splitDelegations(buildTurnItems(entries), true);
  expect(items).toMatchObject([
    { entries: [{ reasoning: "First.\n\nSecond." }] },
    { kind: "delegation" },
    { kind: "tools" },
  ]);
  expect(finalAnswerFromFinishCall(items)?.message).toMatchObject({
    text: "Done",
    messageId: "finish:call-6",
  });
});

test.each([
  [
    "SEQUENTIAL",
    [
      [undefined, undefined, undefined],
      ["ann", 1, 1000],
      ["bob", undefined, 3000],
      ["ann", undefined, 4000],
      ["ann", 2, 5000],
    ],
  ],
  [
    "PARALLEL",
    [
      [undefined, undefined, undefined],
      ["ann", 1, 1000],
      ["bob", undefined, 5000],
      ["ann", 2, 5000],
    ],
  ],
] as const)("builds the turns of a %s squad", (strategy, expected) => {
  const squadRouting = { squadId: "squad", leaderId: "lead", leaderName: "Lead", strategy, memberIds: [] };
  const items = buildSegmentItems([
    said("user-message", 1, "Go"),
    tool(2, { name: "squad_dispatch", squadRouting }),
    tool(3, { executionAttemptId: "first" }, ann),
    tool(4, {}, bob),
    tool(5, {}, ann),
    ...(strategy === "SEQUENTIAL"
      ? [{ kind: "user-stopped", sequence: 6, at: 6000, elapsedMillis: 1 } as const]
      : []),
    tool(7, { executionAttemptId: "second" }, ann),
  ]);
  expect(
    items.flatMap((item) =>
      item.kind === "turn" ? [[item.actor?.id, item.attemptNumber, item.executionStartedAt]] : [],
    ),
  ).toEqual(expected);
  const members = items.filter((item) => item.kind === "turn" && item.actor);
  expect(members).toEqual(members.map((item) => ({ ...item, squadId: "squad" })));
});

test("what ended a turn is shown once, and never as an exit code", () => {
  const ended = (message: string): StructuredHistoryEntry => ({ kind: "error", sequence: 2, at: 2, message });
  const shown = (...entries: StructuredHistoryEntry[]) => buildSegmentItems(entries).length;
  const refused = ended("审批已拒绝，任务已停止");
  expect([shown(refused), shown(said("agent-message", 1, "Not allowed."), refused)]).toEqual([1, 1]);
  const stopped: StructuredHistoryEntry = { kind: "status", sequence: 2, at: 2, message: "CLI 已取消" };
  const byUser: StructuredHistoryEntry = { kind: "user-stopped", sequence: 3, at: 3, elapsedMillis: 1 };
  const goingOn: StructuredHistoryEntry = { ...stopped, sequence: 3, message: "正在继续 CLI 会话" };
  expect([shown(stopped), shown(stopped, byUser), shown(stopped, goingOn)]).toEqual([1, 1, 0]);
  expect(statusNoticeKey("CLI 失败，退出码 1")).toMatch(/unfinished$/);
});

test("links the newest item to the newest message, or to the pending one", () => {
  const rows = [1, 2].map((sequence) => said("user-message", sequence, "Go"));
  const items = [10, 20].map((at) => ({ prompt: "Go", at }));
  expect(Object.fromEntries(attachPromptLinkedItems(rows, items))).toEqual({ 0: [items[0]], 1: [items[1]] });
  expect(Object.fromEntries(attachPromptLinkedItems(rows, items, { prompt: "Go", at: 15 }))).toEqual({
    1: [items[0]],
    2: [items[1]],
  });
});

test("reads a squad's results and words its tasks", () => {
  const members = ["Ann", "Ann Lee"].map((agentName, index) => ({
    agentId: `id${index}`,
    agentName,
    task: index ? "@Ann Lee check" : "one\ntwo",
  }));
  expect(
    parseSquadMemberResults(
      "[completed] @Ann Lee\nok\n[failed] @Eve\n[failed] @Ann（尝试 2 次）：timeout\r\nlog",
      members,
    ),
  ).toMatchObject([
    { agentId: "id1", status: "completed", text: "ok\n[failed] @Eve" },
    { agentId: "id0", status: "failed", text: "timeout\nlog" },
  ]);
  expect(
    composeDelegationReply({ members, parallel: true }, createTranslator("en-US")).split("\n").slice(1),
  ).toEqual(["- [@Ann](mention://agent/id0) one", "  two", "- @Ann Lee check"]);
  expect(cleanDelegationReplyText("当前委派任务：x\n\nResult\n内部读取路径：/tmp/a")).toBe("Result");
});

test("counts a criterion once per cycle, and lays out a cyclic graph", () => {
  const evidence = { cycle: 1, criterionId: "c", status: "passed", summary: "" };
  const payloads = [
    { state: { cycle: 1, phase: "done" } },
    { evidence },
    { evidence },
    { state: { cycle: 2, phase: "executing" } },
  ];
  const event = { payload: { eventHistory: payloads.map((payload) => ({ payload })) } };
  expect(readGoalCycles(event, 1, readGoalEvidence(event))).toMatchObject([
    { cycle: 2, passed: 0 },
    { cycle: 1, passed: 1 },
  ]);
  const edges = ["ab", "bc", "ca"].map(([from = "", to = ""]) => ({ from, to }));
  expect(
    layeredGraphLayout({ nodes: [{ id: "a" }, { id: "b" }, { id: "c" }], edges }).map(({ x }) => x),
  ).toEqual([942, 338, 640]);
});
