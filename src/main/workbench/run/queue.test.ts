/*
 * Drives a whole workbench with messages that arrive while a turn runs, be they queued, steering
 * or follow-ups, and checks what gets stored, what the runtime receives and in which order.
 * `w.prompts.next()` yields the next prompt that the runtime was given, and the test itself ends
 * or fails that turn; `w.until` waits for a session state. A crash is played by building a second
 * workbench from a copy of `w.saved`, so that only stored data survives. Faults and held saves
 * must be set up before `turn.end()`, because that lets the queue go on.
 */
import { expect, test, vi } from "vitest";
import { createUuidV7 } from "@corvane/client-sdk/validation/uuid.ts";
import type { WorkbenchFollowupDecision } from "@corvane/client-sdk/workbench/followups.ts";
import { isWorkbenchHistoryDeltaNotification } from "../../../shared/workbench/notifications.ts";
import { asOwner, chunk, createWorkbench, lines, place } from "../testing/workbench.ts";

/**
 * Drops status and error lines, so that a test can compare the talk alone.
 */
const said = (history: Parameters<typeof lines>[0]) =>
  lines(history).filter((line) => line.includes("-message"));

test("queued messages are stored at once and run in order", async () => {
  const w = createWorkbench();
  let turn = await w.start();
  for (const prompt of ["one", "two"]) await w.send(prompt, { delivery: "queue" });
  const queued = w.saved.get("s1")?.queuedMessages ?? [];
  expect(queued.map(({ prompt }) => prompt)).toEqual(["one", "two"]);
  for (const { prompt, createdAt } of queued) {
    turn.end();
    turn = await w.prompts.next();
    expect(turn.text).toBe(prompt);
    // Queueing uses one clock reading for both the stored message and its request, so the run is
    // told when the message was written, not when it started.
    expect(turn.options.turnContext.writtenAt).toBe(createdAt);
  }
  turn.end();
  expect((await w.until("completed")).queuedMessages).toBeUndefined();
});

test.each(["runs", "fails"])(
  "whenever a crash comes, a queued message that %s is stored once",
  async (outcome) => {
    const w = createWorkbench();
    const turn = await w.start();
    await w.send("next", { delivery: "queue" });
    // The spy begins once the message is safely queued, so every save that it sees must hold
    // "next" somewhere.
    const save = vi.spyOn(w.store, "save");
    if (outcome === "fails")
      vi.spyOn(w.directories, "authorizeDirectory").mockRejectedValueOnce(new Error("DIRECTORY_UNAVAILABLE"));
    turn.end();
    if (outcome === "runs") (await w.prompts.next()).end();
    await w.until("completed");
    // Each save becomes the list of places that hold "next". A length of 0 would mean that a crash
    // at that point loses the message, and 2 that it is in the history and still waits in the
    // queue.
    const places = save.mock.calls.map(([{ history, queuedMessages = [] }]) => [
      ...said(history).filter((line) => line === "user-message next"),
      ...queuedMessages.map(({ prompt }) => prompt),
    ]);
    expect(places.filter((each) => each.length !== 1)).toEqual([]);
    expect(places.at(-1)).toEqual(["user-message next"]);
  },
);

test("a queued message leaves the redaction switch as it was set meanwhile", async () => {
  const w = createWorkbench();
  const turn = await w.start({ desensitizationEnabled: false });
  await w.send("next", { delivery: "queue", desensitizationEnabled: false });
  // The queued request still says `false`. `submitQueued` prefers the value in the session's head,
  // and without that the run would switch redaction off again.
  await w.workbench.updateDesensitizationEnabled("s1", true);
  turn.end();
  (await w.prompts.next()).end();
  expect((await w.until("completed")).desensitizationEnabled).toBe(true);
});

test("a queued message whose run fails stays in the history with the reason", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  for (const prompt of ["one", "two"]) await w.send(prompt, { delivery: "queue" });
  // Rejects only once, so "two" would run if the queue went on after the failure of "one".
  vi.spyOn(w.directories, "authorizeDirectory").mockRejectedValueOnce(new Error("DIRECTORY_UNAVAILABLE"));
  turn.end();
  const session = await w.until("completed");
  expect(lines(session.history).slice(-2)).toEqual(["user-message one", "error DIRECTORY_UNAVAILABLE"]);
  // A failed run ends the drain, so "two" stays in the record.
  expect(session.queuedMessages).toMatchObject([{ prompt: "two" }]);
  expect(w.reports).toEqual(["WORKBENCH_RUNTIME_FAILED"]);
});

test.each([
  ["local", 1],
  ["cloud", 0],
] as const)(
  "what comes as a turn ends starts the next one, in a %s conversation after %i in the queue",
  async (executionLocation, queued) => {
    const w = createWorkbench();
    const turn = await w.start({ executionLocation });
    const { promise: maySave, resolve } = Promise.withResolvers<void>();
    // The original is bound before it is replaced, as the replacement calls it.
    const save = w.store.save.bind(w.store);
    // Saves now wait for `maySave`. The turn is thus over in memory while its last save is still
    // pending, and the next message arrives in that gap.
    w.store.save = (session) => maySave.then(() => save(session));
    turn.end();
    await w.until("completed");
    // Not awaited yet, since it may depend on a save that only `resolve` lets through.
    const sent = w.send("next", { executionLocation, delivery: "steer" });
    await w.settle();
    resolve();
    expect((await sent).queuedMessages ?? []).toHaveLength(queued);
    expect((await w.prompts.next()).text).toContain("next");
  },
);

test("a queue that a crash left behind goes back to the page, and a live one stays", async () => {
  const w = createWorkbench();
  await w.start();
  await w.send("later", { delivery: "queue" });
  // The first workbench is still running a turn, so its queue is live and nothing is handed back.
  expect(await w.workbench.returnQueuedMessages("s1", [])).toEqual([]);

  const { workbench } = createWorkbench(new Map(w.saved));
  const [left] = await workbench.returnQueuedMessages("s1", []);
  expect(left).toMatchObject({ prompt: "later" });
  // The first call handed the message over but left it stored. Naming its id as kept is what
  // removes it.
  expect(await workbench.returnQueuedMessages("s1", [left!.id])).toEqual([]);
  expect((await workbench.getSession("s1")).queuedMessages).toBeUndefined();
});

test("after a crash, a page learns which of its messages the host has, whatever other conversations say", async () => {
  const w = createWorkbench();
  const [first, steered, queued, lost] = Array.from({ length: 4 }, () => createUuidV7());
  await w.start({ sessionId: first, clientMessageId: first });
  await w.start({ sessionId: "other" });
  const next = { resumeSessionId: first, sessionId: undefined };
  await w.send("later", { ...next, clientMessageId: queued, delivery: "queue" });
  // Nobody ends this prompt, so awaiting the send could hang. The next line waits until the
  // runtime has the message, which is stored before that.
  void w.send("faster", { ...next, clientMessageId: steered, delivery: "steer" });
  await w.prompts.next();

  const deltas = w.notifications.filter((each) => "entry" in each);
  expect(deltas.filter((each) => !isWorkbenchHistoryDeltaNotification(each))).toEqual([]);
  const { workbench } = createWorkbench(new Map(w.saved));
  const ids = [first!, steered!, queued!, lost!];
  // The answer follows the order of `ids` and leaves out `lost`, which was never sent.
  expect(await workbench.receivedMessages("w1", [first!, "other"], ids)).toEqual([first, steered, queued]);
  expect(await workbench.receivedMessages("w1", [], ids)).toEqual([first]);
  // `steered` was written in the conversation `first`, so a search of "other" must not find it.
  expect(await workbench.receivedMessages("w1", ["other"], [steered!])).toEqual([]);
});

test("a steering message is stored before it is sent, and stays when the reply is lost", async () => {
  const w = createWorkbench();
  await w.start();
  const steered = w.send("faster", { delivery: "steer" });
  const steering = await w.prompts.next();
  expect(steering.options.delivery).toBe("steer");
  expect(steering.text).toMatch(/finish the original task, unless .*\n\nfaster$/);
  // Read while the runtime has not answered yet, which proves that storing comes before sending.
  expect(lines(w.saved.get("s1")?.history ?? []).at(-1)).toBe("user-message faster");
  steering.fail(new Error("lost"));
  await expect(steered).rejects.toThrow("WORKBENCH_STEERING_UNCONFIRMED");
  expect((await w.workbench.getSession("s1")).state).toBe("running");
});

test("a deferred steering message becomes the next turn, which leaves the entries of the last one alone", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  turn.agent.emit(chunk("first"));
  // Lets "first" reach the history before the steering message, as the expected order relies on
  // it.
  await w.settle();
  const steered = w.send("also this", { delivery: "steer" });
  // The runtime takes the message but puts it off, so the send succeeds and the text comes back as
  // a prompt once the turn ends.
  (await w.prompts.next()).end({ steeringDeferred: true });
  await steered;
  turn.end();
  const next = await w.prompts.next();
  next.agent.emit(chunk("second"));
  next.end();
  expect(said((await w.until("completed")).history)).toEqual([
    "user-message hello",
    "agent-message first",
    "user-message also this",
    "agent-message also this",
    "agent-message second",
  ]);
});

test("steering with another model ends the turn and loads the runtime session again", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  const model = { provider: "GLM", model: "g" } as const;
  const { history } = await w.send("switch", { delivery: "steer", model });
  expect(turn.agent.isClosed).toBe(true);
  // The second agent loads the first one's runtime session, so the conversation goes on under the
  // new model.
  expect(w.agents[1]?.request).toMatchObject({ loadSessionId: "agent-1", model });
  expect(lines(history).slice(3)).toEqual([
    "status CLI 已取消",
    "status 正在继续 CLI 会话",
    "user-message switch",
    "status CLI 已启动",
  ]);
});

test("after a change of the workspace's settings, the next message loads the runtime session again", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  turn.end();
  await w.until("completed");
  // Stands for changed settings: the idle agent reports that it no longer matches them, and must
  // be replaced, not reused.
  turn.agent.isAsSet = async () => false;
  await w.send("search again", { resumeSessionId: "s1", sessionId: undefined });
  expect([turn.agent.isClosed, w.agents[1]?.request.loadSessionId]).toEqual([true, "agent-1"]);
});

test("a queued follow-up has left the queue before the runtime gets it", async () => {
  const { w, turn } = await followUp({ kind: "queue" });
  expect(w.saved.get("s1")?.queuedMessages).toHaveLength(1);
  turn.end();
  await w.prompts.next();
  // Had the message stayed in the stored queue until now, a crash would hand back something that
  // the runtime already has.
  expect(w.saved.get("s1")?.queuedMessages).toBeUndefined();
});

test("a queued message runs with the approval policy that was chosen while it waited", async () => {
  const w = createWorkbench();
  const turn = await w.start({ approvalPolicy: "never" });
  await w.send("next", { delivery: "queue", approvalPolicy: "never" });
  await w.workbench.updateApprovalPolicy("s1", "always");
  turn.end();
  expect((await w.prompts.next()).options.approval).toBe("always");
  expect(w.saved.get("s1")?.approvalPolicy).toBe("always");
});

test("“Try again” after a restart asks for permission as was chosen in between", async () => {
  const before = createWorkbench();
  (await before.start({ approvalPolicy: "never" })).fail(new Error("ACP_AGENT_FAILED"));
  await before.until("failed");
  const w = createWorkbench(new Map(before.saved));
  // `recover` takes the policy from the stored session, so the change must reach the record and
  // not just the failed turn's request.
  await w.workbench.updateApprovalPolicy("s1", "always");
  await asOwner(() => w.workbench.recover({ ...place, sessionId: "s1" }));
  expect((await w.prompts.next()).options.approval).toBe("always");
});

/**
 * Sends "by the way" as a follow-up to a running turn, with a classifier that answers `decision`.
 * A promise that never settles leaves the follow-up unanswered. The session is read only after
 * `settle`, so that it shows what the decision led to.
 */
async function followUp(
  decision: WorkbenchFollowupDecision | undefined | Promise<never>,
  desensitizationEnabled = false,
) {
  const w = createWorkbench();
  const resolve = vi.fn(async () => decision);
  w.workbench.setFollowupPort({ resolve });
  const turn = await w.start({ desensitizationEnabled });
  await w.send("by the way", { delivery: "followup" });
  await w.settle();
  return { w, turn, resolve, session: await w.workbench.getSession("s1") };
}

// The Chinese fragments say that the message waits until the current task is done, that the task
// was stopped, and that the message could not be handled. Only "stop" may change the state; a
// missing verdict leaves the turn running.
test.each<[WorkbenchFollowupDecision | undefined, string, string]>([
  [{ kind: "question", reply: "Nearly done" }, "Nearly done", "running"],
  [{ kind: "queue" }, "当前任务完成后", "running"],
  [{ kind: "stop" }, "已停止当前任务", "cancelled"],
  [undefined, "没能处理", "running"],
])("a follow-up classified as %o is answered with “%s”", async (decision, reply, state) => {
  const { session } = await followUp(decision);
  expect(session.state).toBe(state);
  expect(said(session.history)).toEqual([
    "user-message hello",
    "user-message by the way",
    expect.stringContaining(reply),
  ]);
});

test("a follow-up that steers carries the turn's objective and is stored once", async () => {
  const { w, session } = await followUp({ kind: "steer" });
  expect((await w.prompts.next()).text).toMatch(/"hello"[^]*by the way$/);
  // Matching an array also compares its length, so a second copy of the message would fail here.
  expect(session.history.slice(3)).toMatchObject([{ text: "by the way", messageId: "workbench:steer:s1:4" }]);
});

test("the classifier never sees a desensitised session", async () => {
  // The decision is "stop" and would end the turn if it were asked for.
  expect((await followUp({ kind: "stop" }, true)).resolve).not.toHaveBeenCalled();
});

test("a follow-up that a crash left unanswered gets one failure reply", async () => {
  const { w } = await followUp(new Promise(() => undefined));
  const { workbench } = createWorkbench(new Map(w.saved));
  // Two reads at once could each add the failure reply; the third read below must still find just
  // one.
  await Promise.all([workbench.getSession("s1"), workbench.getSession("s1")]);
  expect(said((await workbench.getSession("s1")).history).slice(2)).toEqual([
    expect.stringContaining("没能处理"),
  ]);
});
