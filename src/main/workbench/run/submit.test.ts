/*
 * Drives the workbench from submission to stored record, with a fake store, runtime and inbox
 * supplied by createWorkbench. A test submits or sends a message, takes the resulting turn from
 * the prompts queue, emits runtime events and ends the turn, then waits for the session state.
 * Assertions look at what the runtime was given and at what was saved. The order matters: a turn
 * has to be ended and its state awaited before an ordinary message can follow, except where a test
 * is about that very moment.
 */
import { describe, expect, test, vi } from "vitest";
import { SHARED_ANSWER } from "@corvane/client-sdk/agents/sharedAnswers.ts";
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { roomConversationId } from "@corvane/client-sdk/workbench/sessions.ts";
import { conversation } from "../../../shared/testing/conversations.ts";
import {
  isWorkbenchChangeNotification,
  isWorkbenchHistoryDeltaNotification,
} from "../../../shared/workbench/notifications.ts";
import type { AgentDelegate } from "../../agentRuntime/delegates.ts";
import type { WorkbenchRequest } from "../ports.ts";
import { asOwner, chunk, createWorkbench, lines, owner, place } from "../testing/workbench.ts";

const model = { provider: "KIMI", model: "k1" } as const;

test("a prompt runs end to end, and the next one continues on the same runtime session", async () => {
  const w = createWorkbench();
  w.workbench.setSessionTitleGenerator({ generate: async () => "“Greeting”" });
  const turn = await w.start({
    prompt: " hello ",
    trustedContextTask: Promise.resolve("persona"),
    trustedContext: "rules",
  });
  // The awaited persona comes before the fixed rules, and both stand above the separator. The
  // prompt's outer spaces are gone.
  expect(turn.text).toBe("persona\n\nrules\n\n--- 当前用户消息 ---\nhello");
  // The runtime repeats the user's message under its own id, and the history below must still show
  // it once. The two chunks must merge into a single answer.
  turn.agent.emit({ kind: "user-message", messageId: "echo", text: turn.text }, chunk("Hi "), chunk("there"));
  turn.end();
  await w.until("completed");
  // The generator returned the title in curly quotation marks, which are stripped before it is
  // saved.
  expect(w.saved.get("s1")).toMatchObject({
    state: "completed",
    title: "Greeting",
    titleStatus: "generated",
    ownerScope: owner,
  });
  expect(lines(w.saved.get("s1")?.history ?? [])).toEqual([
    "status 正在启动 CLI",
    "user-message hello",
    "status CLI 已启动",
    "agent-message Hi there",
    "status CLI 已完成",
  ]);
  expect(w.inbox).toEqual([
    { sessionId: "s1", kind: "COMPLETION", eventKey: "2", state: "COMPLETED", sessionTitle: "Greeting" },
  ]);

  await w.send("again");
  // Already on disk, although the session is running.
  expect(lines(w.saved.get("s1")?.history ?? []).slice(-2)).toEqual([
    "status 正在继续会话",
    "user-message again",
  ]);
  // The same agent object shows that the second message did not launch another runtime.
  expect((await w.prompts.next()).agent).toBe(turn.agent);
  // Change and history-delta notifications are expected during a run, so they are filtered out;
  // one of another kind fails the test.
  expect(
    w.notifications.filter(
      (each) => !isWorkbenchChangeNotification(each) && !isWorkbenchHistoryDeltaNotification(each),
    ),
  ).toEqual([]);
});

// The request carries the placeholder model. The resolver's choice must replace it both in the
// launch request and in the saved record, or a later resume would start from the placeholder.
test("a page that doesn't know the workspace's first model yet reaches it", async () => {
  const w = createWorkbench();
  w.workbench.setModelResolver(async () => model);
  await w.start({ model: { provider: "CUSTOM", model: OFFLINE_ASSISTANT_MODEL } });
  expect(w.agents[0]?.request).toMatchObject({ model });
  expect(w.saved.get("s1")).toMatchObject({ model });
});

// Rows with two faults pin the order of the checks: a bad workspace id is reported before the bad
// mode, and the bad mode before the empty prompt. The prompt " \0" becomes empty once the NUL is
// removed and the rest trimmed. A context that arrives through a promise meets the same check as
// one given directly.
test.each<[string, Record<string, unknown>]>([
  ["WORKBENCH_WORKSPACE_ID_INVALID", { workspaceId: ".w", mode: "goal" }],
  ["WORKBENCH_DIRECTORY_BINDING_INVALID", { directoryBinding: "x" }],
  ["WORKBENCH_TRUSTED_CONTEXT_INVALID", { trustedContext: " " }],
  ["WORKBENCH_TRUSTED_CONTEXT_INVALID", { trustedContextTask: Promise.resolve(" ") }],
  ["WORKBENCH_RUN_MODE_INVALID", { mode: "goal", prompt: "" }],
  ["WORKBENCH_MODEL_INVALID", { model: { provider: "other", model: "m" } }],
  ["WORKBENCH_MCP_SELECTION_INVALID", { mcpServerIds: ["x"] }],
  ["WORKBENCH_PROMPT_INVALID", { prompt: "  " }],
  ["WORKBENCH_PROMPT_INVALID", { prompt: " \0" }],
  ["WORKBENCH_PROMPT_SECRET_DENIED", { prompt: "password: hunter2" }],
  ["WORKBENCH_SESSION_ID_INVALID", { sessionId: "a", resumeSessionId: "b" }],
  ["DIRECTORY_SCOPE_DENIED", { directory: "/etc" }],
  ["WORKBENCH_ATTACHMENT_INVALID", { attachmentIds: ["x"] }],
  ["WORKBENCH_AGENT_DELEGATION_UNAVAILABLE", { prompt: "[@A](mention://agent/a) go" }],
  ["WORKBENCH_RESUME_SCOPE_DENIED", { resumeSessionId: "unknown" }],
])("refuses with %s and stores nothing", async (code, request) => {
  const w = createWorkbench();
  await expect(w.submit(request as Partial<WorkbenchRequest>)).rejects.toThrow(code);
  expect(w.saved.size).toBe(0);
});

test("an existing session is neither overwritten, resumed as something else, nor reached by another account", async () => {
  const w = createWorkbench();
  // Deliberately not awaited: the id must be reserved while the first submission is still under
  // way, so the second one is refused instead of racing it.
  const first = w.submit({ sessionId: "s1", automationRunId: "r1" });
  await expect(w.submit({ sessionId: "s1" })).rejects.toThrow("WORKBENCH_SESSION_RUNNING");
  await first;
  await expect(w.send("more")).rejects.toThrow("WORKBENCH_SESSION_RUNNING");
  (await w.prompts.next()).end();
  const done = await w.until("completed");
  await expect(w.submit({ sessionId: "s1" })).rejects.toThrow("WORKBENCH_SESSION_ID_CONFLICT");
  // The same automation run submitted again gets the finished session back, so a repeated delivery
  // does no work twice. Without the run id, the line above gets a conflict.
  expect(await w.submit({ sessionId: "s1", automationRunId: "r1" })).toEqual(done);
  // Each of these differs from the session in one respect, and one is enough to refuse the
  // resumption.
  for (const other of [
    { directoryBinding: "conversation" },
    { executionLocation: "cloud" },
    { experience: "digital-companion" },
  ] as const) {
    await expect(w.send("more", other)).rejects.toThrow("WORKBENCH_RESUME_SCOPE_DENIED");
  }
  // Run as account "a2". Access is answered with "not found", so the reply doesn't reveal that the
  // id exists.
  await asOwner(async () => {
    await expect(w.workbench.assertSessionAccess("s1")).rejects.toThrow("WORKBENCH_SESSION_NOT_FOUND");
    await expect(
      w.workbench.createSession({ ...place, prompt: "mine", userText: "mine", sessionId: "s1" }),
    ).rejects.toThrow();
    expect(await w.workbench.listSessions("w1")).toEqual([]);
  }, "a2");
  expect(await w.workbench.getSession("s1")).toEqual(done);
});

test("after a crash the session counts as cut off, once, and resumes with its stored grant and context", async () => {
  const crashed = createWorkbench();
  await crashed.start({ model, reasoningEffort: "high" });
  // The second workbench starts from a copy of the first one's records, taken while the turn was
  // running, which is how a crash leaves them.
  const w = createWorkbench(new Map(crashed.saved), new Set());
  // Listing and then opening the session must leave one error entry, not one for each read.
  await w.workbench.listSessions("w1");
  expect(lines((await w.workbench.getSession("s1")).history).slice(-2)).toEqual([
    "user-message hello",
    "error 应用已关闭，回答未完成",
  ]);
  // A bookmark supplied by the caller is refused. The next message brings none and goes through on
  // the grant stored with the session.
  await expect(w.send("go on", { directoryBookmark: "forged" })).rejects.toThrow("DIRECTORY_SCOPE_DENIED");
  await w.send("go on");
  // The message named neither model nor effort, so both come from the record, as does the runtime
  // session to load.
  expect(w.agents[0]?.request).toMatchObject({ loadSessionId: "agent-1", model, reasoningEffort: "high" });
});

// The first two reasons are kept behind a code, and the code in history tells a missing model
// configuration from other launch failures. The third is replaced altogether by a request for
// context recovery.
test.each([
  ["spawn failed", "WORKBENCH_LAUNCH_FAILED: spawn failed", "launch"],
  ["missing API key", "WORKBENCH_MODEL_CONFIGURATION_REQUIRED: missing API key", "model_configuration"],
  ["AGENTIC_SESSION_UNAVAILABLE: gone", "WORKBENCH_CONTEXT_RECOVERY_REQUIRED", "launch"],
])(
  "a launch that fails with “%s” keeps the message, which a recovery reuses",
  async (reason, message, code) => {
    const w = createWorkbench();
    // Fails the next launch alone. The same is done again before the first recovery, so that
    // recovery fails too and the second one succeeds.
    vi.spyOn(w.cli, "open").mockRejectedValueOnce(new Error(reason));
    await expect(w.start()).rejects.toThrow(message);
    expect(w.saved.get("s1")).toMatchObject({
      state: "failed",
      history: [{}, { text: "hello" }, { kind: "error", code }],
    });
    expect(w.reports).toHaveLength(1);
    const recover = () => asOwner(() => w.workbench.recover({ ...place, sessionId: "s1" }));
    vi.spyOn(w.cli, "open").mockRejectedValueOnce(new Error(reason));
    await expect(recover()).rejects.toThrow(message);
    const recovered = await recover();
    expect(recovered.state).toBe("running");
    // Two attempts at recovery have followed the failed launch, and the message is still in
    // history once: a recovery runs the stored entry again.
    expect(recovered.history.filter(({ kind }) => kind === "user-message")).toHaveLength(1);
  },
);

test("who has chosen another model after a failure, and tries again, gets that one", async () => {
  const w = createWorkbench();
  vi.spyOn(w.cli, "open").mockRejectedValueOnce(new Error("spawn failed"));
  await expect(w.submit({ sessionId: "s1", model, reasoningEffort: "high" })).rejects.toThrow("spawn failed");
  const other = { provider: "OPENAI", model: "o1" } as const;
  await asOwner(() => w.workbench.recover({ ...place, sessionId: "s1", model: other }));
  expect(w.agents[0]?.request).toMatchObject({ model: other });
  // The high effort was chosen along with the old model. A recovery that names another model
  // without an effort must not carry it over.
  expect(w.agents[0]?.request.reasoningEffort).toBeUndefined();
});

test("who goes back from high to automatic effort gets that, also with the same model", async () => {
  const w = createWorkbench();
  const turn = await w.start({ model, reasoningEffort: "high" });
  turn.end();
  await w.until("completed");
  // An unattended message that leaves out the effort keeps the stored "high", because nobody has
  // made a new choice.
  await w.send("every Monday", { model, isUnattended: true });
  expect(w.saved.get("s1")?.reasoningEffort).toBe("high");
  (await w.prompts.next()).end();
  await w.until("completed");
  // The same request from an attended page means automatic effort, so the stored value is cleared
  // although the model is unchanged.
  await w.send("go on", { model });
  expect(w.saved.get("s1")?.reasoningEffort).toBeUndefined();
});

test("an automation's turn that is run again is still the automation's", async () => {
  const w = createWorkbench();
  vi.spyOn(w.cli, "open").mockRejectedValueOnce(new Error("spawn failed"));
  await expect(w.submit({ sessionId: "s1", automationRunId: "r1" })).rejects.toThrow("spawn failed");
  // The recovery doesn't mention the run, so "r1" can come only from what was stored with the
  // failed message.
  await asOwner(() => w.workbench.recover({ ...place, sessionId: "s1" }));
  const turn = await w.prompts.next();
  expect(turn.options.turnContext?.automationRunId).toBe("r1");
  turn.end();
  await w.until("completed");
  await w.send("Thanks");
  // The run id belongs to its turn, not to the session: a person's later message must not count as
  // the automation's.
  expect((await w.prompts.next()).options.turnContext?.automationRunId).toBeUndefined();
});

test("a room's message of an older version, which holds others' words too, permits nothing when it is run again", async () => {
  const w = createWorkbench();
  const sessionId = roomConversationId("r1");
  vi.spyOn(w.cli, "open").mockRejectedValueOnce(new Error("spawn failed"));
  await expect(w.submit({ sessionId, prompt: "open https://x.example" })).rejects.toThrow("spawn failed");
  await asOwner(() => w.workbench.recover({ ...place, sessionId }));
  // The stored text may mix several people's words, so none of it is passed on as the user's own.
  // The link in the prompt therefore doesn't count as something the user asked for.
  expect((await w.prompts.next()).options.turnContext?.userText).toBe("");
});

test("whoever answers where others read says why it finds nothing, and a direct chat is its member's alone", async () => {
  const w = createWorkbench();
  w.workbench.setAgentDelegateResolver({
    resolve: async (_, ids) =>
      ids.map((id) => ({ id, name: id, workerKind: "AGENT", instructions: "Be brief." })),
  });
  // Runs one turn and returns who can read the answer, then whether the note on shared answers
  // appears in the agent's prompt and in the delegate's instructions.
  const told = async (sessionId: string, kind: object = {}) => {
    await w.submit({ sessionId, routedTargets: [{ id: "a", type: "AGENT" }], ...kind });
    const turn = await w.prompts.next();
    turn.end();
    const notes = [turn.text, turn.options.delegates?.[0]?.instructions];
    return [turn.agent.request.readers, ...notes.map((text) => text?.includes(SHARED_ANSWER))];
  };
  // A room gets the note in both places. The same kind of id marked as the member's own chat is
  // treated like a private session, and an assistant conversation has the phone as its reader.
  expect([
    await told(roomConversationId("r1")),
    await told(roomConversationId("r2"), { isOwnChat: true }),
    await told("s1", { isOwnChat: true }),
    await told("s2", { assistantConversation: true }),
  ]).toEqual([
    ["room", true, true],
    ["user", false, false],
    ["user", false, false],
    ["phone", false, false],
  ]);
});

test("a message sent the moment a turn's end is announced starts the next turn", async () => {
  const w = createWorkbench();
  const turn = await w.start();
  // Holds back the save at the end of the turn, so the answer below arrives after the end is under
  // way but before it is on disk.
  const saving = Promise.withResolvers<void>();
  const save = vi.spyOn(w.store, "save").mockReturnValueOnce(saving.promise);
  turn.end({ awaitingUserInput: true });
  await vi.waitFor(() => expect(save).toHaveBeenCalled());
  const answer = w.send("blue");
  // Gives the early message time to be refused wrongly. Without this wait the save could finish
  // first and the test would pass without meeting that moment.
  await w.settle();
  saving.resolve();
  expect((await answer).state).toBe("running");
});

test("participants come from this and earlier mentions; one that is gone drops out", async () => {
  const w = createWorkbench();
  const archived = new Set<string>();
  w.workbench.setAgentDelegateResolver({
    resolve: async (_, ids) =>
      ids.map((id): AgentDelegate => {
        // The check is for "a" although the first message mentions "A", so the test also relies on
        // ids being lowercased before they are resolved.
        if (archived.has(id)) throw new Error("DESKTOP_AGENT_DELEGATION_SCOPE_DENIED");
        return { id, name: id, workerKind: "AGENT" };
      }),
  });
  (await w.start({ model, prompt: "[@A](mention://agent/A) [@B](mention://digital_employee/b)" })).end();
  await w.until("completed");
  archived.add("a");
  // Somebody gone is an error when this message names them. When just an earlier message did, as
  // with the next one, they are left out and "b" must survive.
  await expect(w.send("[@A](mention://agent/a)")).rejects.toThrow("WORKBENCH_AGENT_DELEGATION_SCOPE_DENIED");
  await w.send("[@C](mention://agent/c)");
  // Delegates are those named now, with the session's model as their fallback. Participants begin
  // with them and go on with those of earlier messages.
  expect((await w.prompts.next()).options).toMatchObject({
    delegates: [{ id: "c", modelFallback: model }],
    participants: [{ id: "c" }, { id: "b" }],
  });
});

test("employees who were only named stay for the answer to a question, but nobody does whom a refused call names", async () => {
  const w = createWorkbench();
  const mia: AgentDelegate = { id: "mia", name: "Mia", workerKind: "DIGITAL_EMPLOYEE" };
  w.workbench.setAgentDelegateResolver({
    resolve: async (_, ids) => ids.map((id) => ({ ...mia, id })),
    resolveNamedDigitalEmployees: async (_, names) =>
      names.map((name) => ({ ...mia, id: name.toLowerCase() })),
  });
  const turn = await w.start({ prompt: "@Mia and @Noa Find a hotel each" });
  const call = { name: "agent_run", title: "Ask", kind: "think" } as const;
  const asked = { ...call, id: "r1", status: "completed", input: { agentId: "mia" } } as const;
  const refused = { ...call, id: "r2", status: "failed", input: { agentId: "leo" } } as const;
  // One call completed and one failed. "leo" appears in the failed call alone, so he must not be
  // among the participants afterwards.
  for (const toolCall of [asked, refused]) turn.agent.emit({ kind: "tool-call", toolCall });
  turn.end({ awaitingUserInput: true });
  await w.until("waiting_input");
  await w.send("The second one");
  const participants = [{ id: "mia" }, { id: "noa" }];
  // The answer names nobody, hence no delegates, yet both employees from the question's turn can
  // still be reached.
  expect((await w.prompts.next()).options).toMatchObject({ delegates: [], participants });
});

test("somebody whom only an earlier message has named neither stands for others nor refuses a message", async () => {
  const w = createWorkbench();
  let isGone = false;
  w.workbench.setAgentDelegateResolver({
    resolve: async () => [],
    resolveNamedDigitalEmployees: async (_, names, text = "") => {
      // Throws only if the text handed over contains the earlier name. The second message would be
      // refused if old text were resolved together with the new.
      if (isGone && text.includes("@Ada Park")) throw new Error("WORKBENCH_AGENT_SKILL_UNAVAILABLE");
      return names.map((name) => ({ id: name, name, workerKind: "DIGITAL_EMPLOYEE" }));
    },
  });
  const turn = await w.start({ prompt: "@Ada Park Find a hotel" });
  turn.end();
  await w.until("completed");
  isGone = true;
  await w.send("@Ada Book it");
  // An array has to match in length too, so the earlier employee may neither replace "Ada" nor
  // appear beside her.
  expect((await w.prompts.next()).options).toMatchObject({ participants: [{ id: "Ada" }] });
});

test("whom an agent's text names isn't called in, only whom the user or the host names", async () => {
  const w = createWorkbench();
  w.workbench.setAgentDelegateResolver({
    resolve: async (_, ids) => ids.map((id): AgentDelegate => ({ id, name: id, workerKind: "AGENT" })),
  });
  const question = "Shall I ask [@A](mention://agent/a)?";
  // The prompt quotes the agent's question with its mention, while userText holds what the person
  // typed. Calling in is decided by the latter, so "a" stays out.
  const answer = await w.start({ prompt: `${question}\nNo`, userText: "No" });
  expect(answer.options).toMatchObject({ delegates: [], participants: [], turnContext: { userText: "No" } });
  answer.end();
  await w.until("completed");
  await w.send("Go", { routedTargets: [{ type: "AGENT", id: "b" }] });
  const called = await w.prompts.next();
  expect(called.options).toMatchObject({ delegates: [{ id: "b" }], participants: [{ id: "b" }] });
  called.end();
  await w.until("completed");
  await w.send("Again");
  // Being routed to "b" once makes it a lasting participant, but a delegate for that one message
  // only.
  expect((await w.prompts.next()).options).toMatchObject({ delegates: [], participants: [{ id: "b" }] });
});

test("a channel's answer is taken only for the open batch of questions", async () => {
  const w = createWorkbench();
  const turn = await w.start({ assistantChannel: "WEIXIN", assistantSourceMessageId: "wx1" });
  turn.agent.emit({
    kind: "tool-call",
    toolCall: { id: "q1", name: "request_user_input", title: "Ask", kind: "other", status: "completed" },
  });
  turn.end({ awaitingUserInput: true });
  await w.until("waiting_input");
  // "q0" is not the open question, so an answer that comes late for another batch is refused
  // instead of being taken for this one.
  await expect(w.send("1A", { expectedClarificationId: "q0" })).rejects.toThrow(
    "WORKBENCH_SESSION_NOT_RUNNING",
  );
  const { history } = await w.send("1A", { expectedClarificationId: "q1" });
  // The id joins the source message "wx1" with the question's place in history, 4, and the context
  // stored with the answer points to the same entry.
  expect(history.at(-1)).toMatchObject({ messageId: "wx1:answer:4", clarificationContext: { sequence: 4 } });
  expect(w.inbox.map(({ kind, eventKey, state }) => `${kind} ${eventKey} ${state}`)).toEqual([
    "CLARIFICATION q1 PENDING",
    "CLARIFICATION q1 HANDLED",
  ]);
});

describe("a session that only the cloud holds", () => {
  function withRemote() {
    const remote = conversation({
      ownerScope: owner,
      remoteRecord: true,
      state: "completed",
      directory: "/cloud",
      executionLocation: "cloud",
    });
    const w = createWorkbench(new Map([["s1", remote]]));
    // Stands in for a successful claim: the remote mark is dropped, the directory becomes the
    // local path and the session is ready to start.
    w.store.claimRemoteSession = async ({ remoteRecord: _remote, ...session }, { path }) => ({
      ...session,
      directory: path,
      state: "starting",
    });
    // Releasing fails by default, so that a test can show this second error doesn't hide the
    // first.
    return {
      w,
      release: (w.store.releaseCloudSessionReservation = vi.fn(() => Promise.reject(new Error("offline")))),
    };
  }

  test("is claimed for a cloud turn, and written no more once another client takes it", async () => {
    const { w, release } = withRemote();
    // A message without a location doesn't count as a cloud turn, so it is refused and the session
    // stays unclaimed.
    await expect(w.send("go")).rejects.toThrow("WORKBENCH_RESUME_SCOPE_DENIED");
    await w.send("go", { executionLocation: "cloud" });
    const turn = await w.prompts.next();
    expect(turn.agent.request).toMatchObject({ cloudSessionId: "s1", cwd: "/work" });
    const before = w.saved.get("s1");
    await w.workbench.detachCloudSession("s1");
    await expect(w.workbench.renameSession("s1", "x")).rejects.toThrow(
      "WORKBENCH_CLOUD_SESSION_WRITE_CONFLICT",
    );
    await w.workbench.flushSessionPersistence();
    // Once detached, neither the rename nor the flush changes the record, and the agent is closed.
    // Nothing is released, because the claim now belongs to the other client.
    expect([w.saved.get("s1"), turn.agent.isClosed, release.mock.calls]).toEqual([before, true, []]);
  });

  test("is released when no turn comes of the claim, and the first failure is the one reported", async () => {
    const { w, release } = withRemote();
    // The missing CLI stops the run after the claim, so the reservation has to be given back once.
    // The caller sees the CLI error, not the "offline" from the release.
    vi.spyOn(w.cli, "detect").mockResolvedValue({ kind: "missing", message: "" });
    await expect(w.send("go", { executionLocation: "cloud" })).rejects.toThrow("WORKBENCH_CLI_MISSING");
    expect(release).toHaveBeenCalledOnce();
  });
});
