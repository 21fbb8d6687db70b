import { expect, test, vi } from "vitest";
import type { PromptAttachment, PromptTurnContext } from "../../../main/agentRuntime/agentSession.ts";
import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import { openFakeSession, stopClock, take } from "../testing/fakeAgent.ts";

const end = { stopReason: "end_turn" };
const owner = { tenantId: "tenant", workspaceId: "workspace", actorId: "actor" };

const attachment = (id: string): PromptAttachment => ({
  id,
  name: `${id}.txt`,
  relativePath: `notes/${id}.txt`,
  uri: `file:///files/${id}.txt`,
  mediaType: "text/plain",
  size: 5,
});

const corvane = (params: Record<string, unknown>) =>
  (params["_meta"] as { corvane: Record<string, unknown> }).corvane;

test("a prompt carries what the agent has to know, and ends with what it said", async () => {
  const { agent, session } = await openFakeSession(
    {},
    {
      supportedRunModes: ["GRAPH"],
      graph: { maxParallelNodes: 2, maxNodes: 5 },
      displayPrompt: true,
      assistantConversation: true,
    },
  );
  const requesterContext = { locale: "zh-CN", displayName: "李雷", aboutMe: "", enterpriseContext: "" };
  const turn = session.prompt("Read it", {
    mode: "GRAPH",
    approval: "always",
    attachments: [{ ...attachment("a"), sourceUri: "file:///project/a.txt" }],
    requesterContext,
    turnContext: { displayPrompt: "Read", userText: "Read", assistantConversation: true },
  });
  agent.tell("Reading");
  const params = await agent.answer("session/prompt", {
    stopReason: "max_tokens",
    _meta: { corvane: { awaitingUserInput: true, completedDegraded: false, goalDisposition: "waiting" } },
  });
  expect(params).toEqual({
    sessionId: "session-1",
    prompt: [
      { type: "text", text: "Read it" },
      {
        type: "resource_link",
        name: "a.txt",
        title: "notes/a.txt",
        uri: "file:///files/a.txt",
        mimeType: "text/plain",
        size: 5,
        description: "用户为本轮对话上传的文件",
        _meta: { corvane: { sourceUri: "file:///project/a.txt" } },
      },
    ],
    _meta: {
      corvane: {
        mode: "GRAPH",
        approval: "always",
        requester: requesterContext,
        graph: { maxParallelNodes: 2 },
        displayPrompt: "Read",
        userText: "Read",
        assistantConversation: true,
      },
    },
  });
  expect(await turn).toEqual({
    stopReason: "max_tokens",
    updatesThrough: 1,
    awaitingUserInput: true,
    goalDisposition: "waiting",
  });
});

test.each([
  {},
  { stopReason: "tired" },
  { ...end, _meta: { corvane: { awaitingUserInput: "yes" } } },
  { ...end, _meta: { corvane: { recoveryDisposition: "waiting" } } },
  { ...end, _meta: { corvane: { goalDisposition: "done" } } },
])("an invalid response fails only the turn: %j", async (answer) => {
  const { agent, session } = await openFakeSession();
  const turn = expect(session.prompt("Hello")).rejects.toThrow("WORKBENCH_ACP_PROMPT_INVALID");
  await agent.answer("session/prompt", answer);
  await turn;
  const next = session.prompt("Hello");
  await agent.answer("session/prompt", end);
  expect(await next).toEqual({ ...end, updatesThrough: 0 });
});

test("a message is put into the turn that runs, and is deferred where none does", async () => {
  const { agent, session } = await openFakeSession({}, { steering: { version: 2 } });
  const deferred = { ...end, updatesThrough: 0, steeringDeferred: true };
  expect(await session.prompt("Faster", { delivery: "steer" })).toEqual(deferred);
  const turn = session.prompt("Walk");
  const begun = await agent.hear();
  const steering = session.prompt("Faster", { delivery: "steer", approval: "always" });
  const params = await agent.answer("corvane/session/steer", {
    ...end,
    _meta: { corvane: { steeringDeferred: true } },
  });
  expect(params["expectedTurnId"]).toBe(corvane(begun["params"] as Record<string, unknown>)["turnId"]);
  expect(corvane(params)).toEqual({ mode: "DEFAULT", approval: "on-request", userText: "Faster" });
  expect(await steering).toEqual(deferred);
  agent.say({ id: begun["id"], result: end });
  expect(await turn).toEqual({ ...end, updatesThrough: 0 });
});

test("an agent without steering of its own is steered by a prompt that says so; so is a goal controlled", async () => {
  const { agent, session } = await openFakeSession();
  const turn = session.prompt("Walk", { mode: "GOAL" });
  const { id } = await agent.hear();
  const steering = session.prompt("Faster", { delivery: "steer" });
  expect(corvane(await agent.answer("session/prompt", end))).toMatchObject({ delivery: "steer" });
  await steering;
  const control = session.prompt("目标控制", {
    mode: "GOAL",
    goalControl: { action: "pause" },
    turnContext: { userText: "" },
  });
  expect(corvane(await agent.answer("session/prompt", end))).toEqual({
    mode: "GOAL",
    approval: "on-request",
    control: { action: "pause" },
    userText: "",
  });
  await control;
  agent.say({ id, result: end });
  await turn;
});

test("a cancelled turn that ends leaves its connection alone", async () => {
  stopClock();
  const { agent, session } = await openFakeSession();
  const turn = session.prompt("Walk");
  const { id } = await agent.hear();
  await session.cancel();
  expect(await agent.hear()).toMatchObject({ method: "session/cancel", params: { sessionId: "session-1" } });
  agent.say({ id, result: { stopReason: "cancelled" } });
  expect(await turn).toMatchObject({ stopReason: "cancelled" });
  // Nothing runs that this could stop.
  await session.cancel();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(agent.corvaneTerminateRuntime).not.toHaveBeenCalled();
});

test("a turn that won't be cancelled ends with its connection", async () => {
  stopClock();
  const { agent, session } = await openFakeSession();
  const turn = expect(session.prompt("Walk")).rejects.toThrow("WORKBENCH_ACP_PROCESS_EXIT_1");
  await agent.hear();
  await session.cancel();
  await vi.advanceTimersByTimeAsync(2000);
  await session.cancel();
  await vi.advanceTimersByTimeAsync(999);
  expect(agent.corvaneTerminateRuntime).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  await turn;
});

test("a prompt that is cancelled before it is sent never is", async () => {
  const ready = Promise.withResolvers<void>();
  const cloudSandbox = { workingDirectory: "/cloud", ensureReady: () => ready.promise };
  const { agent, session } = await openFakeSession({ cloudSandbox });
  const turn = session.prompt("Walk");
  await session.cancel();
  ready.resolve();
  expect(await turn).toEqual({ stopReason: "cancelled", updatesThrough: 0 });
  const closing = session.close();
  expect((await agent.hear())["method"]).toBe("session/cancel");
  await agent.answer("session/close", {});
  await closing;
});

test("people see their own words when an agent in the cloud repeats its prompt", async () => {
  const cloudSandbox = { workingDirectory: "/cloud", ensureReady: () => Promise.resolve() };
  const { agent, session } = await openFakeSession({ cloudSandbox });
  const turn = session.prompt("Walk");
  const { prompt } = await agent.answer("session/prompt", end);
  await turn;
  const [{ text }] = prompt as [{ text: string }];
  expect(text).toContain("/cloud");
  const echo = (part: string, messageId?: string) =>
    agent.update({ sessionUpdate: "user_message_chunk", messageId, content: { type: "text", text: part } });
  echo(text.slice(0, 20), "1");
  echo(text.slice(20), "1");
  echo(text);
  echo("Something else");
  expect(await take(session, 2)).toEqual([
    { kind: "user-message", messageId: "1", text: "Walk" },
    { kind: "user-message", text: "Something else" },
  ]);
});

test("a turn of the home page lasts until its question is answered", async () => {
  const clearTurn = vi.fn();
  const continueTurn = vi.fn();
  const todayHomeTool = {
    hasTurn: (_workspace: string, _directory: string, token: string) => token === "token",
    setWorkbenchTurn: vi.fn(() => Promise.resolve("token")),
    continueTurn,
    clearTurn,
  };
  const { agent, session } = await openFakeSession({ owner, todayHomeTool });
  const asking = session.prompt("Plan my day");
  await agent.answer("session/prompt", { ...end, _meta: { corvane: { awaitingUserInput: true } } });
  await asking;
  expect(todayHomeTool.setWorkbenchTurn).toHaveBeenCalledWith(
    "workspace",
    "Plan my day",
    "/work",
    "actor",
    undefined,
  );
  expect(clearTurn).not.toHaveBeenCalled();
  const answering = session.prompt("At nine");
  await agent.answer("session/prompt", end);
  await answering;
  expect(continueTurn).toHaveBeenCalledWith("workspace", "/work", "token", "At nine", []);
  expect(clearTurn).toHaveBeenCalledExactlyOnceWith("workspace", "token");
  expect([session.setTodayHomeTurnToken("other"), session.setTodayHomeTurnToken("token")]).toEqual([
    false,
    true,
  ]);
});

const delegate = (id: string, more?: Partial<AgentDelegate>): AgentDelegate => ({
  id,
  name: id,
  workerKind: "AGENT",
  ...more,
});

test("a delegate's commands get what this computer has, and the delegate knows what they lack", async () => {
  const { agent, session } = await openFakeSession({ environment: { REGION: "north" } });
  const commandVariables = { REGION: "env-ref://REGION", TOKEN: "" };
  const settings = { reasoningEffort: undefined, commandVariables };
  const turn = session.prompt("Delegate", { delegates: [delegate("a1", { settings })] });
  const params = await agent.answer("session/prompt", end);
  const lacks = expect.stringContaining("variables: TOKEN.") as string;
  expect(corvane(params)["delegates"]).toEqual([
    {
      id: "a1",
      name: "a1",
      workerKind: "AGENT",
      commandEnvironment: { REGION: "north" },
      instructions: lacks,
    },
  ]);
  await turn;
});

test("delegates travel without what only the host knows, and their work bears their kind", async () => {
  const { agent, session } = await openFakeSession({});
  const employee = delegate("b1", { workerKind: "DIGITAL_EMPLOYEE", mcpServerIds: [] });
  const boss = delegate("a1", {
    directReports: [employee],
    employeeInvocation: { rootWorkerId: "r", rootVersion: 1 },
  });
  const earlier = [delegate("A1"), ...["c", "d", "e"].map((id) => delegate(id))];
  const turn = session.prompt("Delegate", { delegates: [boss], participants: earlier });
  const { id, params } = await agent.hear();
  const { delegates, participants } = corvane(params as Record<string, unknown>);
  const reports = [{ id: "b1", name: "b1", workerKind: "DIGITAL_EMPLOYEE", mcpServers: [] }];
  expect(delegates).toEqual([{ id: "a1", name: "a1", workerKind: "AGENT", directReports: reports }]);
  expect((participants as AgentDelegate[]).map((participant) => participant.id)).toEqual([
    "a1",
    "c",
    "d",
    "e",
  ]);
  agent.update({
    sessionUpdate: "agent_message_chunk",
    content: { type: "text", text: "Done" },
    _meta: { corvane: { actor: { id: "B1", name: "Bo", type: "AGENT" } } },
  });
  expect(await take(session, 1)).toMatchObject([{ actor: { id: "B1", workerKind: "DIGITAL_EMPLOYEE" } }]);
  agent.say({ id, result: end });
  await turn;
  const model = { provider: "OPENAI", model: "m" };
  await expect(
    session.prompt("Delegate", { delegates: [delegate("m", { coordinationModel: model })] }),
  ).rejects.toThrow("WORKBENCH_MODEL_GATEWAY_UNAVAILABLE");
});

test("an agent may use the last twenty files that it was given", async () => {
  const { agent, session } = await openFakeSession({});
  const transcribeAudio = vi.fn<NonNullable<PromptTurnContext["transcribeAudio"]>>(() =>
    Promise.resolve("Hello"),
  );
  const ids = Array.from({ length: 21 }, (_, index) => String(index));
  const first = session.prompt("Keep", { attachments: ids.slice(0, 20).map(attachment) });
  await agent.answer("session/prompt", end);
  await first;
  const attachments = [attachment("0"), attachment("20")];
  const turn = session.prompt("Listen", {
    attachments,
    turnContext: { userText: "Listen", transcribeAudio },
  });
  const { id } = await agent.hear();
  const transcribe = (attachmentId: string) =>
    agent.ask("corvane/session/transcribe_audio", { sessionId: "session-1", attachmentId });
  expect(await transcribe("1")).toMatchObject({ error: { message: "WORKBENCH_ATTACHMENT_UNAVAILABLE" } });
  expect(await transcribe("0")).toMatchObject({ result: "Hello" });
  transcribeAudio.mockRejectedValue(new Error("No SPEECH_FILE_TOO_LONG: 3 h"));
  expect(await transcribe("20")).toMatchObject({ error: { code: -32000, message: "SPEECH_FILE_TOO_LONG" } });
  transcribeAudio.mockRejectedValue(new Error("DESKTOP_AGENT_TEST_ATTACHMENT_UNAVAILABLE"));
  expect(await transcribe("20")).toMatchObject({ error: { message: "WORKBENCH_ATTACHMENT_UNAVAILABLE" } });
  agent.say({ id, result: end });
  await turn;
});
