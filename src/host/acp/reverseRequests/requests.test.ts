/*
 * Sends requests from a fake agent to the host and checks the responses, and how they relate to
 * cancels and to the end of the turn. Some tests call the real tools with parts of the turn's
 * context mocked; others register a tool of their own with `addTool`, wait until it has begun, and
 * then end the turn, cancel or let it finish. Its place in the shared `reverseRequests` map is
 * taken over by the next `addTool`. The last test checks on its own how the text of a failure is
 * cut and cleared of secrets.
 */
import { OWN_LOGINS_METHOD } from "@corvane/client-sdk/toolCalls/ownLogins.ts";
import { expect, test, vi } from "vitest";
import type { PromptTurnContext } from "../../../main/agentRuntime/agentSession.ts";
import { currentWorkbenchAccess, runWithWorkbenchAccess } from "../../../main/identity/ownerAccess.ts";
import { openFakeSession, take } from "../testing/fakeAgent.ts";
import { boundedAgentRunError } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";
import { reverseRequests } from "./table.ts";

const end = { stopReason: "end_turn" };
const command = { action: "open", target: "outputs" };
const unavailable = { result: { status: "unavailable", components: [] } };

type WorkbenchUi = NonNullable<PromptTurnContext["workbenchUi"]>;

/**
 * The prompt's id is kept because answering it is what ends the turn: until `endTurn` is called,
 * requests find the turn running.
 */
async function openTurn(context: Partial<PromptTurnContext> = {}) {
  const fake = await openFakeSession({});
  const turn = fake.session.prompt("Go", { turnContext: { userText: "Go", ...context } });
  const { id } = await fake.agent.hear();
  return { ...fake, turn, endTurn: () => fake.agent.say({ id, result: end }) };
}

// The context holds nothing but the user's text, so the known methods fail with their own codes.
// Only the unknown one gets the JSON-RPC code for a missing method.
test.each([
  ["corvane/session/unheard_of", { code: -32601, message: "Desktop 不支持该 ACP 客户端方法" }],
  [
    "corvane/session/run_agent",
    {
      code: -32000,
      message: "绑定运行时执行失败",
      data: { details: "WORKBENCH_AGENT_RUNTIME_BRIDGE_UNAVAILABLE" },
    },
  ],
  ["corvane/session/knowledge_tool", { code: -32000, message: "KNOWLEDGE_QUERY_FAILED" }],
  [
    "corvane/session/employee_reply_evaluation",
    {
      code: -32000,
      message: "EMPLOYEE_REPLY_EVALUATION_SERVICE_UNAVAILABLE",
      data: {
        replyEvaluation: {
          status: "UNAVAILABLE",
          code: "EMPLOYEE_REPLY_EVALUATION_SERVICE_UNAVAILABLE",
          failedDimensions: [],
        },
      },
    },
  ],
])("%s gets an accurate response, and the turn goes on", async (method, error) => {
  const { agent, turn, endTurn } = await openTurn();
  expect(await agent.ask(method, { sessionId: "session-1" })).toEqual({ jsonrpc: "2.0", id: "ask", error });
  endTurn();
  expect(await turn).toMatchObject(end);
});

test("the screen responds to a screen command", async () => {
  const workbenchUi = vi.fn<WorkbenchUi>(() => Promise.resolve({ status: "applied" }));
  const { agent } = await openTurn({ workbenchUi });
  const ask = (params: object) => agent.ask("corvane/session/workbench_ui", params);
  expect(await ask({ sessionId: "session-1", command })).toMatchObject({ result: { status: "applied" } });
  expect(workbenchUi).toHaveBeenCalledExactlyOnceWith(command, expect.any(AbortSignal));
  // Another session, an extra key and an empty command come back as a result with the status
  // `unavailable`, not as an error.
  expect(await ask({ sessionId: "session-2", command })).toMatchObject(unavailable);
  expect(await ask({ sessionId: "session-1", command, more: 1 })).toMatchObject(unavailable);
  expect(await ask({ sessionId: "session-1", command: {} })).toMatchObject(unavailable);
});

test("a step that nobody watches is checked by all that it will do", async () => {
  const checkStep = vi.fn(async () => ({ isAllowed: false, reason: "No." }));
  const rawInput = { path: "notes.txt", content: "All of it" };
  const toolCall = {
    toolCallId: "1",
    title: "Write notes.txt",
    kind: "edit",
    rawInput,
    _meta: { corvane: { toolName: "write_file" } },
  };
  const { agent } = await openTurn({ checkStep });
  const params = { sessionId: "session-1", toolCall };
  // A step that isn't allowed is a normal result with its reason, not an error.
  expect(await agent.ask("corvane/session/check_step", params)).toMatchObject({ result: { reason: "No." } });
  // The pattern `[^]*` also spans line breaks, so the target must hold the path and, somewhere
  // after it, the whole content.
  expect(checkStep).toHaveBeenCalledExactlyOnceWith({
    action: "write_file",
    target: expect.stringMatching(/notes\.txt[^]*All of it/),
  });
});

test("in a room the user is asked once a turn before their own key is used, unless they allow each call", async () => {
  const open = async (readers: "user" | "room") => {
    const { agent, session } = await openFakeSession({ readers, workspaceId: "w", cwd: "/" });
    session.prompt("Go", { turnContext: { userText: "Go" } }).catch(() => undefined);
    await agent.hear();
    const use = (isAllowed: boolean) => agent.ask(OWN_LOGINS_METHOD, { sessionId: "session-1", isAllowed });
    return { session, use };
  };
  // Where the user is the only reader, the call goes through with no question to answer.
  expect(await (await open("user")).use(false)).toMatchObject({ result: {} });
  const { session, use } = await open("room");
  expect(await use(true)).toMatchObject({ result: {} });
  // This isn't awaited yet: it can't finish until the question taken from the session below has
  // been answered.
  const first = use(false);
  const [event] = await take(session, 1);
  if (event?.kind !== "permission-request") throw new Error("Nobody was asked.");
  await session.resolvePermission(event.request.requestId, "reject_once");
  // The second call starts after the first was denied and is denied too, with no second answer
  // given: one refusal holds for the rest of the turn.
  expect([await first, await use(false)]).toMatchObject(
    Array(2).fill({ error: { message: "TOOL_PERMISSION_DENIED" } }),
  );
});

test.each(["cancel", "end of the turn"])("a %s withdraws a screen command", async (how) => {
  const requested = Promise.withResolvers<void>();
  const workbenchUi: WorkbenchUi = (_command, signal) => {
    requested.resolve();
    // The screen never answers by itself, so a response can only come from the aborted signal.
    return new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
  };
  const { agent, session, endTurn } = await openTurn({ workbenchUi });
  const response = agent.ask("corvane/session/workbench_ui", { sessionId: "session-1", command });
  await requested.promise;
  // The agent itself can't take it back.
  agent.say({ method: "$/cancel_request", params: { requestId: "ask" } });
  if (how === "cancel") await session.cancel();
  else endTurn();
  // On a cancel the agent also hears of the cancel itself, and `ask` returns whichever message
  // comes first. Both are collected, so their order doesn't matter.
  const received = how === "cancel" ? [await response, await agent.hear()] : [await response];
  expect(received).toContainEqual({ jsonrpc: "2.0", id: "ask", ...unavailable });
});

/** A tool that works until it is told to stop or to go on. */
function addTool(more: Partial<ReverseRequest>) {
  const work = Promise.withResolvers<unknown>();
  const begun = Promise.withResolvers<AbortSignal>();
  const tool: ReverseRequest = {
    method: "test/tool",
    usersOwn: { tells: "nothing", changes: false },
    refusals: { invalid: "INVALID", foreign: "FOREIGN", late: "LATE" },
    serve({ signal }) {
      begun.resolve(signal);
      // An abort ends the work with a normal value, which `handleRequest` drops because it checks
      // the signal before it writes the result.
      signal.addEventListener("abort", () => work.resolve("too late"));
      return work.promise;
    },
    failure: (failure) => ({ error: { code: 1, message: (failure as Error).message } }),
    ...more,
  };
  // The map is typed as read-only for its users, hence the cast. Setting the same method again
  // replaces an earlier test's tool.
  (reverseRequests as Map<string, ReverseRequest>).set(tool.method, tool);
  return { begun: begun.promise, finish: work.resolve };
}

test("a turn ends after the requests that belong to it", async () => {
  const { agent, session, turn, endTurn } = await openTurn();
  const tool = addTool({ kind: "run", holdsTurn: true });
  const response = agent.ask("test/tool", { sessionId: "session-1" });
  await tool.begun;
  endTurn();
  // The agent has already answered the prompt, yet this update still arrives because `holdsTurn`
  // keeps the turn open until the tool's response is sent.
  agent.tell("while it works");
  await take(session, 1);
  tool.finish("done");
  expect(await response).toMatchObject({ result: "done" });
  expect(await turn).toEqual({ ...end, updatesThrough: 1 });
});

test("a request that can't even be refused ends the connection instead of keeping the agent waiting", async () => {
  const { agent, turn } = await openTurn();
  const failure = () => {
    // oxlint-disable-next-line no-throw-literal
    throw "no error";
  };
  addTool({ unanswered: "WORKBENCH_AGENT_RUN_FAILED", failure });
  // Without a session the request fails, and the mapper that should make the error response throws
  // as well. `say` is used since no response will come to wait for.
  agent.say({ id: 1, method: "test/tool", params: {} });
  await expect(turn).rejects.toThrow("WORKBENCH_AGENT_RUN_FAILED");
});

test("a turn's requests don't leak into the next one", async () => {
  const { agent, session, turn, endTurn } = await openTurn();
  // It has no `kind`, so the end of the turn doesn't abort it and it can finish during the next
  // one.
  const tool = addTool({});
  const response = agent.ask("test/tool", { sessionId: "session-1" });
  await tool.begun;
  endTurn();
  await turn;
  const next = session.prompt("Go on");
  tool.finish("secret");
  // `handleRequest` finds another turn than the one it started with and sends `LATE` in place of
  // `secret`. The next prompt also goes to the agent, so two messages are collected.
  expect([await response, await agent.hear()]).toContainEqual({
    jsonrpc: "2.0",
    id: "ask",
    error: { code: 1, message: "LATE" },
  });
  // The second prompt is never answered; ending the process settles it.
  agent.end(0);
  await expect(next).rejects.toThrow("WORKBENCH_ACP_PROCESS_EXIT_0");
});

test("the agent takes back a request of its own, and no other", async () => {
  const { agent } = await openTurn();
  const tool = addTool({ kind: "run" });
  agent.say({ id: 7, method: "test/tool", params: { sessionId: "session-1" } });
  const signal = await tool.begun;
  // Ids keep their type: the text `"7"` isn't the number 7 that the request was sent with.
  agent.say({ method: "$/cancel_request", params: { requestId: "7" } });
  // A later request that has been answered shows that the cancel before it was read too, so the
  // signal can be checked now.
  expect(await agent.ask("unheard/of", {})).toMatchObject({ id: "ask" });
  expect(signal.aborted).toBe(false);
  agent.say({ method: "$/cancel_request", params: { requestId: 7 } });
  expect(await agent.hear()).toMatchObject({ id: 7, error: { message: "数字员工执行已收到新的引导。" } });
});

test("tools run as their session's owner, whichever context reads the runtime's output", async () => {
  const access = (actorId: string) => ({
    owner: { tenantId: "tenant", workspaceId: "workspace", actorId },
    loginSessionId: "login",
  });
  const workbenchUi: WorkbenchUi = async () => currentWorkbenchAccess()?.owner.actorId;
  // The session is opened as `owner` and the request arrives as somebody else; the tool returns
  // the actor it runs as, which must be the first.
  const { agent } = await runWithWorkbenchAccess(access("owner"), () => openTurn({ workbenchUi }));
  const response = runWithWorkbenchAccess(access("somebody else"), () =>
    agent.ask("corvane/session/workbench_ui", { sessionId: "session-1", command }),
  );
  expect(await response).toMatchObject({ result: "owner" });
});

// Only the secret is replaced, up to the `;` or space after it. Thrown strings and plain objects
// are read as well: a code is joined with its title, but not with a detail that repeats it. If
// nothing readable is left, a fixed code stands in, and 3000 characters are cut to 2000.
test.each([
  [new Error("Wrong token=abc; try again"), "Wrong token=[REDACTED]; try again"],
  [new Error("Authorization: Bearer abc.def said no"), "Authorization: [REDACTED] said no"],
  ["Sent Bearer abc.def and failed", "Sent [REDACTED] and failed"],
  [{ code: "DENIED", title: "Not yours" }, "DENIED: Not yours"],
  [{ code: "DENIED", detail: "DENIED" }, "DENIED"],
  [{}, "WORKBENCH_AGENT_RUNTIME_EXECUTION_FAILED"],
  [new Error("\u0000"), "WORKBENCH_AGENT_RUNTIME_EXECUTION_FAILED"],
  [new Error("x".repeat(3000)), "x".repeat(2000)],
])("an agent learns no secret of a failure", (failure, details) => {
  expect(boundedAgentRunError(failure)).toBe(details);
});
