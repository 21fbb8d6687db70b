import { expect, test, vi } from "vitest";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchRunMode, WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import type { PromptTurnResult } from "../../agentRuntime/agentSession.ts";
import type { SessionUpdate } from "../../agentRuntime/sessionUpdate.ts";
import { chunk, createWorkbench, lines, permission } from "../testing/workbench.ts";

const tool = (fields: Partial<AcpToolCall>): Extract<SessionUpdate, { toolCall: unknown }> => ({
  kind: "tool-call-update",
  toolCall: { id: "t1", title: "Work", kind: "edit", status: "in_progress", ...fields },
});

test.each<[WorkbenchRunMode, Partial<PromptTurnResult>, WorkbenchSessionState, string, number]>([
  ["DEFAULT", { stopReason: "max_tokens", goalDisposition: "complete" }, "failed", "CLI 失败，退出码 1", 1],
  ["DEFAULT", { stopReason: "refusal" }, "failed", "审批已拒绝，任务已停止", 1],
  ["DEFAULT", { stopReason: "cancelled" }, "cancelled", "CLI 已取消", 130],
  ["DEFAULT", { completedDegraded: true }, "completed_degraded", "任务已完成，部分辅助阶段采用降级结果", 0],
  [
    "DEFAULT",
    { recoveryDisposition: "waiting_external" },
    "waiting_external",
    "执行现场已保留，等待模型恢复后继续",
    0,
  ],
  ["DEFAULT", { updatesThrough: -1 }, "failed", "CLI 流读取失败：WORKBENCH_ACP_UPDATE_WATERMARK_INVALID", 1],
  ["GOAL", { goalDisposition: "waiting" }, "waiting_external", "等待外部条件", 0],
  ["GOAL", { goalDisposition: "waiting", awaitingUserInput: true }, "waiting_input", "等待用户回答", 0],
  ["GOAL", { goalDisposition: "blocked", completedDegraded: true }, "blocked", "目标已阻塞", 0],
])("a %s turn that ends with %o is %s", async (mode, result, state, message, exitCode) => {
  const w = createWorkbench();
  const turn = await w.start({ mode });
  const stream = w.workbench.stream("s1");
  turn.end(result);
  expect((await w.until(state)).history.at(-1)).toMatchObject({
    message,
    kind: state === "failed" ? "error" : "status",
  });
  let last;
  for await (last of stream);
  expect(last).toMatchObject({ kind: "finished", sessionId: "s1", exitCode, message });
  expect(turn.agent.isClosed).toBe(state === "failed" || state === "cancelled");
});

test.each([
  [{ automationRunId: "r" }, true],
  [{ assistantSourceMessageId: "m", assistantConversation: true as const }, true],
  [{}, undefined],
])(
  "a turn that %o has begun fails without its model where nobody watches: %s",
  async (origin, isUnwatched) => {
    const w = createWorkbench();
    const turn = await w.start(origin);
    expect(turn.options.turnContext?.isUnwatched).toBe(isUnwatched);
  },
);

test("nobody is asked while an automation runs, but whoever writes into its conversation is", async () => {
  const w = createWorkbench();
  const turn = await w.start({ isUnattended: true });
  expect(turn.options.approval).toBe("never");
  expect(await w.workbench.getSession("s1")).toMatchObject({ approvalPolicy: "on-request" });
  const setPolicy = vi.spyOn(turn.agent, "setApprovalPolicy");
  const steered = w.send("Save it as a note, too", { delivery: "steer" });
  (await w.prompts.next()).end();
  await steered;
  expect(setPolicy).toHaveBeenCalledWith("on-request");
});

test("the final state waits for the runtime's last update, and fails when that never comes", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  turn.end({ updatesThrough: 2 });
  turn.agent.emit(chunk("late"));
  await w.settle();
  expect((await w.workbench.getSession("s1")).state).toBe("running");
  turn.agent.events.close();
  expect(lines((await w.until("failed")).history).slice(-2)).toEqual([
    "agent-message late",
    expect.stringContaining("STREAM_TRUNCATED"),
  ]);
});

test("updates continue their entries, and no part of a streamed secret is kept", async () => {
  const w = createWorkbench();
  const turn = await w.start({ reasoningEffort: "none" });
  const long = "line\n".repeat(500);
  const files = [{ op: "upsert", id: "f", path: "a.md", change: "created" }] as const;
  turn.agent.emit(
    { kind: "thought", text: "hidden" },
    tool({}),
    ...[long, "Bearer", " k9Q", "x2m", "Z7 ok"].map((text) => chunk(text)),
    {
      ...tool({ status: "completed", output: "\u001b[1mdone", content: ["done"] }),
      resourceDelta: { version: 1, files },
    },
    { kind: "agent-message", messageId: "m1", text: "", messagePhase: "final_answer" },
    { kind: "agent-message", messageId: "m2", text: "", messagePhase: "discarded" },
  );
  turn.end();
  const { history, outputs } = await w.until("completed");
  expect(history.slice(3, -1)).toEqual([
    {
      sequence: 4,
      at: expect.any(Number),
      kind: "tool",
      toolCall: { id: "t1", title: "Work", kind: "edit", status: "completed", output: "done" },
    },
    expect.objectContaining({ text: `${long}Bearer [已脱敏] ok`, messagePhase: "final_answer" }),
  ]);
  expect(outputs).toMatchObject({ freshness: "completed", files: [{ path: "a.md", historySequence: 4 }] });
});

test("a malformed update fails the turn, although the runtime never responds", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  turn.agent.emit(tool({ name: "1st" }));
  expect(lines((await w.until("failed")).history).slice(3)).toEqual(["error WORKBENCH_TOOL_NAME_INVALID"]);
});

test("a lost model connection keeps the runtime session for later", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  turn.agent.emit(tool({ name: "model_reconnect" }));
  await w.until("recovering");
  turn.agent.emit(tool({ name: "model_reconnect", status: "failed" }));
  await w.until("waiting_external");
  turn.fail(new Error("fetch failed"));
  await w.settle();
  expect([w.saved.get("s1")?.state, turn.agent.isClosed]).toEqual(["waiting_external", false]);
});

test("a permission is offered without “always”, answered once, and followed in the inbox", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  turn.agent.emit({ kind: "permission-request", request: permission() });
  // The answer to an earlier request with the same id.
  turn.agent.emit({ kind: "permission-resolved", requestId: "p1", requestedTool: permission().toolCall });
  await w.settle();
  expect(await w.workbench.pendingPermissions("s1")).toMatchObject([
    { options: [{ id: "yes" }, { id: "no" }] },
  ]);
  const decide = (optionId: string) =>
    w.workbench.resolvePermission({ sessionId: "s1", requestId: "p1", optionId });
  await expect(decide("always")).rejects.toThrow("WORKBENCH_PERMISSION_OPTION_INVALID");
  await decide("yes");
  await expect(decide("yes")).rejects.toThrow("WORKBENCH_PERMISSION_NOT_FOUND");
  expect(turn.agent.received).toEqual(["p1:yes"]);
  expect(w.inbox.map(({ eventKey, state }) => `${eventKey} ${state}`)).toEqual([
    '[2,"p1"] PENDING',
    '[2,"p1"] HANDLED',
  ]);
  const requestedTool = permission().toolCall;
  turn.agent.emit({ kind: "permission-resolved", requestId: "p1", allowed: true, requestedTool });
  turn.agent.emit({ kind: "tool-call-update", toolCall: { ...requestedTool, status: "completed" } });
  turn.end();
  const { history } = await w.until("completed");
  expect(history.findLast(({ kind }) => kind === "tool")).toMatchObject({
    toolCall: { status: "completed", decision: { allowed: true, at: expect.any(Number) } },
  });
});

test.each(["end", "stop"] as const)("a turn's %s withdraws its open permission request", async (how) => {
  const w = createWorkbench();
  const turn = await w.start();
  turn.agent.emit({ kind: "permission-request", request: permission() });
  await w.settle();
  w.notifications.length = 0;
  if (how === "end") turn.end();
  else await w.workbench.stop("s1");
  await w.until(how === "end" ? "failed" : "cancelled");
  expect([
    await w.workbench.pendingPermissions("s1"),
    turn.agent.received,
    w.inbox.map(({ state }) => state),
  ]).toEqual([[], ["p1:no"], how === "end" ? ["PENDING", "CANCELLED", "FAILED"] : ["PENDING", "CANCELLED"]]);
  expect(w.notifications).toContainEqual(expect.objectContaining({ areas: ["permissions"] }));
});

test("opening a session evicts idle residents, but not a goal that continues", async () => {
  const w = createWorkbench();
  (await w.start({ mode: "GOAL" })).end({ goalDisposition: "continuing" });
  (await w.start({ sessionId: "s2" })).end();
  await w.until("completed", "s2");
  await w.start({ sessionId: "s3" });
  expect(w.agents.map(({ isClosed }) => isClosed)).toEqual([false, true, false]);
  // When its runtime dies, pages are notified without having to read.
  w.agents[0]?.events.close();
  await w.until("cancelled");
});
