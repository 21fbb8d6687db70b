/*
 * Plays the agent's side of a session against mocked executors. Most cases open a turn with one
 * delegate, let the fake agent send a request about it, and check the reply, the arguments that
 * reached the executor or the events that the session gives out. The order matters: the prompt has
 * to reach the agent before the agent asks for anything. One case prepares delegates without a
 * session, and the last table feeds messages straight into a projected run to compare the exact
 * events.
 */
import type { ExecutionMessage, ExecutionMessageKind } from "@corvane/client-sdk/executions/records.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  CORVANE_EMPLOYEE_REPLY_EVALUATION_METHOD,
  CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD,
  CORVANE_REFRESH_AGENT_DELEGATE_METHOD,
  CORVANE_RUN_AGENT_METHOD,
  type AgentRunResult,
} from "@corvane/client-sdk/workbench/delegates.ts";
import { expect, test, vi } from "vitest";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import type {
  AgentDelegateExecutor,
  AgentExecutionHost,
  ModelGateway,
} from "../../../main/agentRuntime/executionHost.ts";
import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { openFakeSession, take } from "../testing/fakeAgent.ts";
import { prepareCoordinationDelegates } from "../turns/coordinationDelegates.ts";
import { AGENT_FINAL_RESPONSE_BOUNDARY as BOUNDARY } from "./projectedText.ts";
import { ProjectedAgentRun } from "./projection.ts";

/**
 * Shared by the delegate and the run's parameters, so that an unmodified run matches its binding
 * and a case can break one fact at a time.
 */
const binding = { provider: "CV_AGENT", model: "", configurationVersion: 3 };
const writer: AgentDelegate = { id: "w", name: "Writer", workerKind: "AGENT", ...binding };
const done: AgentRunResult = {
  attemptId: "a1",
  provider: "CV_AGENT",
  model: "m",
  runtimeId: "r",
  output: "Done.",
};
const squadRouting = {
  squadId: "s",
  leaderId: "l",
  leaderName: "Lead",
  strategy: "PARALLEL",
  squadVersion: 1,
  routingPolicyVersion: 1,
  memberIds: ["w"],
} as const;
/**
 * Both the squad and its report get these, so that a refreshed member has a model, an effort and a
 * connector to show.
 */
const ownModel = {
  coordinationModel: { provider: "CUSTOM", model: "m" },
  settings: { reasoningEffort: "high", commandVariables: {} },
  mcpServerIds: ["c"],
  squadRouting,
};
/**
 * Its id and execution target agree with `squadId` and `leaderId` in the routing, while the report
 * keeps the writer's id "w".
 */
const squad: AgentDelegate = {
  ...writer,
  ...ownModel,
  id: "s",
  participantType: "SQUAD",
  executionTargetId: "l",
  directReports: [{ ...writer, ...ownModel }],
};

const message = (kind: ExecutionMessageKind, content: string, tool?: string): ExecutionMessage => ({
  seq: 1,
  kind,
  content,
  tool,
  occurredAt: "",
});

async function openTurn(host: Partial<AgentExecutionHost>, delegate = writer) {
  const fake = await openFakeSession(host);
  // The prompt isn't awaited, because the turn must still be open when the agent makes its
  // requests. Its rejection is swallowed, or a turn that is cut off would surface as an unhandled
  // rejection.
  fake.session.prompt("Go", { delegates: [delegate] }).catch(() => undefined);
  await fake.agent.hear();
  const params = (more?: object) => ({
    sessionId: "session-1",
    agentId: "w",
    ...binding,
    prompt: " Write ",
    ...more,
  });
  return { ...fake, params, run: (more?: object) => fake.agent.ask(CORVANE_RUN_AGENT_METHOD, params(more)) };
}

// In the second case the two characters "~/" give way to two spaces, so the text keeps its length
// but no longer names a path.
test.each([
  { assistantConversation: false, userText: "Sum up ~/Receipts" },
  { assistantConversation: true, userText: "Sum up   Receipts" },
])(
  "a folder that a message names is open to its agents, unless others may have written it: %o",
  async ({ assistantConversation, userText }) => {
    const executeMention = vi.fn<AgentDelegateExecutor["executeMention"]>(async () => done);
    const { agent, session } = await openFakeSession({ executor: { executeMention } });
    const turnContext = { userText: "Sum up ~/Receipts", assistantConversation };
    session.prompt("Go", { delegates: [writer], turnContext }).catch(() => undefined);
    await agent.hear();
    await agent.ask(CORVANE_RUN_AGENT_METHOD, {
      sessionId: "session-1",
      agentId: "w",
      ...binding,
      prompt: "Sum up",
    });
    expect(executeMention.mock.lastCall?.[2].userText).toBe(userText);
  },
);

const details = ({ error }: ValueRecord) => (error as { data: { details: string } }).data.details;

/**
 * `open` lists the workers whose leases are still held: opening adds the id, closing takes it out,
 * and a denied worker throws before it is added. An empty list therefore means that every lease
 * was closed.
 */
function fakeGateway(failsFor?: string) {
  const open: string[] = [];
  const modelGateway = {
    async open({ usageContext, reasoningEffort }) {
      const { workerId } = usageContext as { workerId: string };
      if (workerId === failsFor) throw new Error("WORKBENCH_MODEL_GATEWAY_MODEL_DENIED");
      open.push(workerId);
      return { reasoningEffort, close: async () => void open.splice(open.indexOf(workerId), 1) };
    },
  } as ModelGateway;
  return {
    open,
    modelGateway,
    mcpResolver: { resolveMcpServers: vi.fn(async () => [{ name: "crm" }] as never) },
  };
}

// The first three cases each change one fact of the binding. The next two fail on the shape of the
// request, by a fallback with an empty model and a prompt that is only blanks. The last resumes an
// attempt that this session never paused, and gives no request id to rejoin it by.
test.each([
  [{ agentId: "stranger" }, "WORKBENCH_AGENT_RUNTIME_BINDING_MISMATCH"],
  [{ configurationVersion: 4 }, "WORKBENCH_AGENT_RUNTIME_BINDING_MISMATCH"],
  [{ model: "other" }, "WORKBENCH_AGENT_RUNTIME_BINDING_MISMATCH"],
  [{ modelFallback: { provider: "p", model: "" } }, "WORKBENCH_ACP_AGENT_RUN_INVALID"],
  [{ prompt: "  " }, "WORKBENCH_ACP_AGENT_RUN_INVALID"],
  [{ resumeAttemptId: "a9" }, "WORKBENCH_AGENT_RUNTIME_RESUME_INVALID"],
])("a run with %o starts nothing", async (change, code) => {
  const executeMention = vi.fn(async () => done);
  const { run } = await openTurn({ executor: { executeMention } });
  expect(details(await run(change))).toBe(code);
  expect(executeMention).not.toHaveBeenCalled();
});

test("the 21st run at once is refused, and a stop reaches all the others", async () => {
  const signals: (AbortSignal | undefined)[] = [];
  // The promise never settles, so each run keeps its place, and only its signal is kept.
  const executeMention: AgentDelegateExecutor["executeMention"] = (...call) =>
    new Promise(() => signals.push(call[3]));
  const { agent, session, params, run } = await openTurn({ executor: { executeMention } });
  for (let id = 0; id < 20; id += 1) agent.say({ id, method: CORVANE_RUN_AGENT_METHOD, params: params() });
  expect(details(await run())).toBe("WORKBENCH_AGENT_RUNTIME_BRIDGE_BUSY");
  await session.cancel();
  // The length counts too: a 21st signal would mean that the refused run had still reached the
  // executor.
  expect(signals.map((signal) => signal?.aborted)).toEqual(Array(20).fill(true));
});

test("a question can be answered again after a failed resume; a blocked run starts anew with its history", async () => {
  const executeMention = vi
    .fn<AgentDelegateExecutor["executeMention"]>(async () => done)
    .mockResolvedValueOnce({ ...done, output: "For whom?", awaitingUserInput: true, humanRequestId: "h1" });
  // The first resume throws. Later ones report another stop, this time without a `humanRequestId`,
  // so there is no request left to answer and the next reply has to start a new run.
  const continueMention = vi
    .fn<AgentDelegateExecutor["continueMention"]>(async () => ({
      ...done,
      output: "No access",
      awaitingUserInput: true,
    }))
    .mockRejectedValueOnce(new Error("Authorization: Bearer abc123"));
  const { run, session } = await openTurn({ executor: { executeMention, continueMention } });
  await run();
  const resume = { resumeAttemptId: "a1", prompt: "Staff" };
  // The executor's error text carries a credential, which must not reach the agent in the reply.
  expect(details(await run(resume))).not.toContain("abc123");
  await run(resume);
  expect(continueMention.mock.lastCall?.[2]).toMatchObject({
    attemptId: "a1",
    humanRequestId: "h1",
    response: "Staff",
  });
  await run({ ...resume, prompt: "Granted" });
  // The new prompt holds the blocked run's output, then the reply, and ends with the first prompt
  // without its outer blanks.
  expect(executeMention.mock.lastCall?.[2].prompt).toMatch(/问题：No access\n.*补充：Granted\n[^]*Write$/);
  expect(session.holdsPausedRuns).toBe(false);
});

test("a reply rejoins a run that the session doesn't know, or whose request is no longer pending", async () => {
  const asked = { ...done, awaitingUserInput: true, humanRequestId: "h2" } as const;
  const executor = {
    executeMention: vi.fn(async () => asked),
    continueMention: () => Promise.reject(new Error("DESKTOP_AGENT_HUMAN_REQUEST_INVALID")),
    rejoinMention: vi.fn<AgentDelegateExecutor["rejoinMention"]>(async () => done),
  };
  // The first reply finds no paused run, so its own "h1" is what it rejoins by. The plain run then
  // pauses on "h2", and the second reply, which names no request, takes that id from the session
  // once `continueMention` has rejected it.
  const { run, session } = await openTurn({ executor });
  const reply = { resumeAttemptId: "a1", prompt: "Staff" };
  expect(await run({ ...reply, humanRequestId: "h1" })).toMatchObject({ result: done });
  await run();
  expect(await run(reply)).toMatchObject({ result: done });
  expect(executor.rejoinMention.mock.calls.map((call) => call[2])).toMatchObject(
    ["h1", "h2"].map((humanRequestId) => ({ attemptId: "a1", humanRequestId, response: "Staff" })),
  );
  // One execution in all: neither reply may start the work a second time.
  expect([executor.executeMention.mock.calls.length, session.holdsPausedRuns]).toEqual([1, false]);
});

test("what is attached to an answer reaches the run, whatever else the conversation holds", async () => {
  const asked = { ...done, awaitingUserInput: true, humanRequestId: "h1" } as const;
  const continueMention = vi.fn<AgentDelegateExecutor["continueMention"]>(async () => done);
  const { run, session, agent } = await openTurn({
    executor: { executeMention: async () => asked, continueMention },
  });
  const attach = async (...ids: number[]) => {
    const attachments = ids.map((id) => ({
      id: `f${id}`,
      name: `${id}.txt`,
      uri: `file:///${id}.txt`,
      mediaType: "text/plain",
      size: 1,
    }));
    session.prompt("More", { delivery: "steer", delegates: [writer], attachments }).catch(() => undefined);
    await agent.hear();
  };
  // These 20 files, f0 to f19, are there before the run starts; f20 arrives only while it waits
  // for its answer.
  await attach(...Array(20).keys());
  await run();
  await attach(20);
  expect(await run({ resumeAttemptId: "a1", prompt: "Staff" })).toMatchObject({ result: done });
  const given = continueMention.mock.lastCall?.[2].attachments;
  // Of the 21 files the run gets 20, f1 to f20: the newest is kept and the oldest makes way for
  // it.
  expect(given?.map(({ id }) => id)).toEqual(Array.from({ length: 20 }, (_, id) => `f${id + 1}`));
});

test("a denied approval reaches the run, and is asked again while the decision does not arrive", async () => {
  const decided = Promise.withResolvers<void>();
  // The first decision is lost on its way. Only the second call resolves `decided`, so the run
  // can't finish unless the approval is asked again.
  const decideMentionApproval = vi
    .fn<NonNullable<AgentDelegateExecutor["decideMentionApproval"]>>(async () => decided.resolve())
    .mockRejectedValueOnce(new Error("fetch failed"));
  const approval = JSON.stringify({
    approvalId: "p1",
    action: "run_command",
    target: "rm -r old",
    risk: "HIGH",
    files: [{ name: "a.sh", sha256: "1" }],
  });
  const files = [{ name: "a.sh", content: "rm a" }];
  const loadMentionApprovalFiles = async () => files;
  const executeMention: AgentDelegateExecutor["executeMention"] = async (...call) => {
    // Three requests arrive in one poll, but only p1 may be shown. Each `replace` changes the
    // first occurrence alone, which turns the same JSON into p0 with another target and into p2
    // with a reviewer.
    await call[4]?.({
      attemptId: "a1",
      progressSummary: "",
      messages: [
        // Decided on the run's page before this poll.
        message("APPROVAL_REQUEST", approval.replace("p1", "p0").replace("old", "older")),
        message("APPROVAL_RESOLVED", JSON.stringify({ approvalId: "p0", status: "APPROVED" })),
        // An administrator's to decide.
        message(
          "APPROVAL_REQUEST",
          approval.replace("p1", "p2").replace("{", '{"reviewedBy":"ADMINISTRATOR",'),
        ),
        message("APPROVAL_REQUEST", approval),
      ],
    });
    await decided.promise;
    return done;
  };
  const { session, run } = await openTurn({
    executor: { executeMention, decideMentionApproval, loadMentionApprovalFiles },
  });
  const running = run();
  // The same request has to come up in both rounds, with the file contents that were loaded for
  // it. Each denial is shown as resolved, even the one that didn't arrive.
  for (let round = 0; round < 2; round += 1) {
    expect(await take(session, 1)).toMatchObject([
      { kind: "permission-request", request: { actor: { id: "w" }, step: { target: "rm -r old", files } } },
    ]);
    await session.resolvePermission("approval:p1", "reject_once");
    expect(await take(session, 1)).toMatchObject([{ kind: "permission-resolved" }]);
  }
  expect(await running).toMatchObject({ result: done });
  expect(decideMentionApproval.mock.calls.map((call) => call.slice(1))).toEqual([
    ["p1", false],
    ["p1", false],
  ]);
});

test("a flood waits for the reader instead of pushing other events out", async () => {
  const messages = Array.from({ length: 3000 }, () => message("THINKING", "x"));
  const executeMention: AgentDelegateExecutor["executeMention"] = async (...call) => {
    await call[4]?.({ attemptId: "a1", progressSummary: "", messages });
    return done;
  };
  const { agent, session, run } = await openTurn({ executor: { executeMention } });
  agent.tell("Mine");
  const running = run();
  // Gives the run time to fill the queue before anything is read; otherwise the reader might keep
  // pace and nothing would have to wait.
  await new Promise(setImmediate);
  // 3002 is the agent's own "Mine", 3000 thoughts of one character each, and the answer. A dropped
  // event would leave the count short.
  const events = await take(session, 3002);
  expect([events[0], events.at(-1)]).toMatchObject([{ text: "Mine" }, { text: "Done.", actor: { id: "w" } }]);
  await running;
});

test("a member gets its connectors at its dispatch, and only while the squad is unchanged", async () => {
  const host = fakeGateway();
  const resolveSquads = vi.fn(async () => [squad]);
  const { agent } = await openTurn({ ...host, executor: { resolve: async () => [], resolveSquads } }, squad);
  // One call, although squad and member both name a connector: the member's isn't resolved when
  // the turn opens. `resolve` returns nobody, so the refresh below can find the member only
  // through the squad.
  expect(host.mcpResolver.resolveMcpServers).toHaveBeenCalledTimes(1);
  const params = { sessionId: "session-1", agentId: "w", name: "Writer", configurationVersion: 3 };
  const { result } = await agent.ask(CORVANE_REFRESH_AGENT_DELEGATE_METHOD, params);
  expect(result).toMatchObject({
    mcpServers: [{ name: "crm" }],
    coordinationRuntime: { model: "m", reasoningEffort: "high" },
  });
  // The member itself stays the same; the newer routing policy is enough to refuse it.
  resolveSquads.mockResolvedValue([{ ...squad, squadRouting: { ...squadRouting, routingPolicyVersion: 2 } }]);
  expect(details(await agent.ask(CORVANE_REFRESH_AGENT_DELEGATE_METHOD, params))).toBe(
    "WORKBENCH_AGENT_RUNTIME_BINDING_MISMATCH",
  );
});

test("no lease outlives a failed preparation", async () => {
  // The gateway denies the member "w", so whatever was opened for another worker has to be closed
  // again before the error is passed on.
  const host = { workspaceId: "workspace", readers: "user" as const, cwd: "/work", ...fakeGateway("w") };
  await expect(prepareCoordinationDelegates(host, [squad], [squad])).rejects.toThrow("MODEL_DENIED");
  expect(host.open).toEqual([]);
});

// The delegate's worker kind is "AGENT", so both methods must refuse it although its id belongs to
// the turn.
test.each([
  [CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD, { taskBrief: "Go" }, "WORKBENCH_EMPLOYEE_CONTEXT_SCOPE_DENIED"],
  [CORVANE_EMPLOYEE_REPLY_EVALUATION_METHOD, { action: "prepare" }, "EMPLOYEE_REPLY_EVALUATION_SCOPE_DENIED"],
])("%s serves only the turn's digital employees", async (method, params, code) => {
  const executor = { prepareDigitalEmployeeContext: vi.fn(), createEmployeeReplyGate: vi.fn() };
  const { agent } = await openTurn({ executor });
  const { error } = await agent.ask(method, { sessionId: "session-1", employeeId: "w", ...params });
  expect(JSON.stringify(error)).toContain(code);
});

// The worker asked about is the squad's execution target both times, but `leaderId` stays "l".
// Only when the two are the same does the leader's context come back.
test.each([
  ["l", { renderedContext: "Known" }],
  ["x", undefined],
])("a squad whose worker is %s knows what its leader knows, or nothing", async (employeeId, result) => {
  const executor = { prepareDigitalEmployeeContext: async () => "Known" };
  const team: AgentDelegate = {
    ...writer,
    id: "s",
    participantType: "SQUAD",
    workerKind: "DIGITAL_EMPLOYEE",
    executionTargetId: employeeId,
    squadRouting,
  };
  const { agent } = await openTurn({ executor }, team);
  const params = { sessionId: "session-1", employeeId, taskBrief: "Go" };
  expect((await agent.ask(CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD, params)).result).toEqual(result);
});

/**
 * Reduces an event to one string. The last character of the message id is its segment number,
 * which works below ten segments; an event that only closes a message has empty text and leaves a
 * trailing space.
 */
const summary = (event: SessionUpdate) =>
  "toolCall" in event
    ? `${event.toolCall.name} ${event.toolCall.status}`
    : "text" in event &&
      `${event.messageId?.at(-1)} ${"messagePhase" in event ? event.messagePhase : "thought"} ${event.text}`;

const text = (content: string) => message("TEXT", content);
/**
 * The content must not be blank, since a blank call is never opened and its result would find
 * nothing to end.
 */
const call = message("TOOL_CALL", '{"path":"a"}', "read_file");

// Each row gives the messages, the final output and the expected events; without an output the run
// is discarded. In the first row "<!-- CORVA" is held back until the next chunk completes the
// marker, and the result line is cut in the same way. In the second the later result "x" leaves no
// event, because the first has already taken the only open call. In the last the text is withdrawn
// before the open tool is failed.
test.each<[string, ExecutionMessage[], string | undefined, string[]]>([
  [
    "markers split across chunks never show, and the streamed answer is promoted",
    [
      text(`Looking.${BOUNDARY.slice(0, 10)}`),
      text(`${BOUNDARY.slice(10)}\nIt is 4.\nCORVANE_RES`),
      text("ULT: SUCCEEDED"),
    ],
    "It is 4.",
    ["1 candidate Looking.", "1 commentary ", "2 candidate It is 4.", "2 final_answer "],
  ],
  [
    "held-back text that is no marker shows before the next call",
    [
      text("<!-- CO"),
      call,
      message("TOOL_RESULT", '{"status":"failed"}', "read_file"),
      message("TOOL_RESULT", "x", "read_file"),
    ],
    "",
    ["1 candidate <!-- CO", "1 commentary ", "read_file in_progress", "read_file failed"],
  ],
  [
    "an answer that differs replaces the streamed text",
    [text("Draft")],
    "Final",
    ["1 candidate Draft", "1 discarded ", "2 final_answer Final"],
  ],
  [
    "a failure closes what is open",
    [message("THINKING", BOUNDARY), call, text("Half")],
    undefined,
    ["read_file in_progress", "1 candidate Half", "1 discarded ", "read_file failed"],
  ],
])("%s", async (_name, messages, output, expected) => {
  const events: SessionUpdate[] = [];
  const run = new ProjectedAgentRun({ cwd: "/work" }, "a1", { id: "w", name: "W", type: "AGENT" }, (event) =>
    events.push(event),
  );
  // One at a time, because ending a tool awaits, and a later message could otherwise overtake its
  // update.
  for (const each of messages) await run.project(each, 1);
  if (output === undefined) run.discard();
  else run.finalize(output);
  expect(events.map(summary)).toEqual(expected);
});
