/*
 * Tests the today-home tools from the agent's side: a fake agent sends the request, a stubbed
 * todayHomeTool receives it, and the session shows the permission cards. openTurn sets up the turn
 * and leaves it running. The tests cover how names and input are checked, which failures the agent
 * may read, and when a tool's confirm function puts a question to the user or settles it without
 * one.
 */
import { CORVANE_TODAY_HOME_TOOL_METHOD } from "@corvane/client-sdk/todayHome/agentTools/names.ts";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import { expect, test, vi } from "vitest";
import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { openFakeSession, take } from "../testing/fakeAgent.ts";

const owner = { tenantId: "tenant", workspaceId: "workspace", actorId: "actor" };

/**
 * approval and automationRunId belong to the prompt; the other fields are spread into the host.
 */
interface TurnSetUp {
  readonly approval?: "never";
  readonly automationRunId?: string;
  readonly readers?: "phone";
  /** Of a turn that the companion has opened. */
  readonly todayHomeTurnToken?: string;
}

async function openTurn(
  invokeForModel = vi.fn(async (..._call: unknown[]): Promise<unknown> => ({ ok: true })),
  { approval, automationRunId, ...companion }: TurnSetUp = {},
) {
  // The "token" from setWorkbenchTurn has to come back as the fifth argument of invokeForModel,
  // which ties a call to its turn.
  const todayHomeTool = {
    hasTurn: () => true,
    setWorkbenchTurn: vi.fn(async () => "token"),
    continueTurn: vi.fn(),
    clearTurn: vi.fn(),
    invokeForModel,
  };
  const { agent, session } = await openFakeSession({ owner, todayHomeTool, ...companion });
  // userText lacks the client's notes that the prompt below carries, so the tests can tell the
  // user's words from added text.
  const turnContext = { displayPrompt: "Remind me at nine", userText: "Remind me at nine", automationRunId };
  const options = { turnContext, ...(approval && { approval }) };
  // Most tests leave the turn unfinished, so its promise isn't awaited and a late rejection is
  // swallowed.
  session.prompt("Remind me at nine\n\nNotes of the client", options).catch(() => undefined);
  // The prompt must have reached the agent before it can ask for anything.
  await agent.hear();
  const ask = (params: object) =>
    agent.ask(CORVANE_TODAY_HOME_TOOL_METHOD, { sessionId: "session-1", ...params });
  return { agent, session, ask, todayHomeTool };
}

test("a tool serves the turn with what the user has written", async () => {
  const { ask, todayHomeTool } = await openTurn();
  expect(todayHomeTool.setWorkbenchTurn.mock.calls[0]).toEqual(
    expect.arrayContaining(["workspace", "Remind me at nine", "actor"]),
  );
  // Makes the input exactly 8000 characters of JSON: {"title":""} takes 12, which leaves 7988 for
  // the title. One more x below gives 8001 and is refused.
  const input = { title: "x".repeat(8000 - JSON.stringify({ title: "" }).length) };
  // The prefixed name with hyphens must arrive at the tool as corvane_create_reminder.
  expect(await ask({ name: "mcp__corvane__create-reminder", input })).toMatchObject({ result: { ok: true } });
  const call = [
    "workspace",
    "corvane_create_reminder",
    input,
    expect.any(String),
    "token",
    expect.any(Function),
  ];
  expect(todayHomeTool.invokeForModel).toHaveBeenCalledExactlyOnceWith(...call);
  // Each case spoils one field of a request that is otherwise valid.
  for (const bad of [
    { input: { title: `${input.title}x` } },
    { name: "corvane_delete_everything" },
    { input: [] },
  ])
    expect(await ask({ name: "corvane_create_reminder", input, ...bad })).toMatchObject({
      error: { message: "首页工具调用失败", data: { details: "WORKBENCH_ACP_TODAY_HOME_INVALID" } },
    });
  // An unexpected key gets the mismatch code, unlike a bad value.
  expect(await ask({ name: "corvane_create_reminder", input, more: 1 })).toMatchObject({
    error: { data: { details: "WORKBENCH_ACP_SESSION_MISMATCH" } },
  });
});

// Only the first failure reaches the agent in its own words. The others, one of which contains a
// file path, are replaced by the general message.
test.each([
  ["TODAY_REMINDER_TIME_PAST", "TODAY_REMINDER_TIME_PAST"],
  ["WORKBENCH_IDENTITY_CHANGED", "首页工具调用失败"],
  ["TODAY_REMINDER_FILE: /home/ann", "首页工具调用失败"],
])("of the failure %s the agent reads %s", async (failure, message) => {
  const { ask } = await openTurn(vi.fn(async () => Promise.reject(new Error(failure))));
  const answer = await ask({ name: "corvane_list_reminders", input: {} });
  expect(answer).toMatchObject({ error: { code: -32000, message } });
});

const card = { question: "Approve the claim?", entries: [], act: "Approve" };
const process = { name: "corvane_process_todo", input: { id: "todo", action: "SUBMIT" } };
/** A tool that needs the member's click, and says what came of it. */
const asking = () =>
  vi.fn(async (...call: unknown[]): Promise<unknown> => ({
    answer: (await (call[5] as ConfirmAction | undefined)?.(card)) ?? "unasked",
  }));

test.each([
  ["the companion", { todayHomeTurnToken: "home" }],
  ["a user who is never asked by agents", {}],
])("%s is asked for a click; the card belongs to the call", async (_who, companion) => {
  const { agent, session, ask } = await openTurn(asking(), { approval: "never", ...companion });
  // The agent announces the call with the same name and input that it then asks with. That is how
  // the card can be matched to call c1.
  const call = { sessionUpdate: "tool_call", toolCallId: "c1", title: "Process", status: "in_progress" };
  agent.update({ ...call, rawInput: process.input, _meta: { corvane: { toolName: process.name } } });
  const answered = ask(process);
  // The first update is the announced tool call, the second the question.
  const [, asked] = await take(session, 2);
  const { request } = asked as Extract<SessionUpdate, { kind: "permission-request" }>;
  expect(request).toMatchObject({ card, toolCall: { id: "c1", title: "Process" } });
  await session.resolvePermission(request.requestId, "allow_once");
  expect(await answered).toMatchObject({ result: { answer: "allowed" } });
});

// The columns are the rule, who reads the answers, the text that the tool takes for an order, and
// whether a click is still needed.
test.each([
  ["unless one of their messages orders just that", "user", "Remind me at nine", false],
  ["unless a message that joined the turn does", "user", "And at ten", false],
  ["also for parts of a message", "user", "Remind me", true],
  ["also for their messages together", "user", "Remind me at nine\nAnd at ten", true],
  ["also if they write from a phone", "phone", "Pay DE00", true],
  ["unless they have ordered it from there", "phone", "Remind me at nine", false],
] as const)("a user is asked for a click, %s", async (_, readers, order, isAsked) => {
  // The joining message has waited since.
  const isOrderedIn = (message: string, at: number) =>
    message === order && at < 10 === (order === "And at ten");
  // The tool passes isOrderedIn along with the card, so the session can try it on the messages of
  // the turn and skip the question if one matches.
  const invoke = vi.fn(async (...call: unknown[]): Promise<unknown> => ({
    answer: await (call[5] as ConfirmAction)(card, { isOrderedIn }),
  }));
  const { agent, session, ask } = await openTurn(invoke, readers === "phone" ? { readers } : {});
  // The time 9 marks this message. isOrderedIn compares at < 10 with whether the order is "And at
  // ten", so that order matches only with the early time, and "Remind me at nine" only with a time
  // of 10 or later.
  const joining = { delivery: "steer", turnContext: { userText: "And at ten", writtenAt: 9 } } as const;
  // "Pay DE00" stands only in the prompt and not in userText, so the phone case that orders it
  // must still ask.
  session.prompt("And at ten\n\nPay DE00", joining).catch(() => undefined);
  await agent.hear();
  const answered = ask({ name: "corvane_create_reminder", input: {} });
  if (isAsked) {
    const [asked] = await take(session, 1);
    const { request } = asked as Extract<SessionUpdate, { kind: "permission-request" }>;
    await session.resolvePermission(request.requestId, "reject_once");
  }
  // Without a question the confirm function itself answers "allowed"; a rejected one gives
  // "denied".
  expect(await answered).toMatchObject({ result: { answer: isAsked ? "denied" : "allowed" } });
});

test("an automation, where nobody can click, reads to-dos and isn't held up by a question", async () => {
  // With an automation run the stub must report "unasked", which it does when it gets no confirm
  // function or no answer from it.
  const { ask } = await openTurn(asking(), { automationRunId: "run" });
  expect(await ask({ ...process, name: "corvane_list_todos" })).toMatchObject({
    result: { answer: "unasked" },
  });
});

test("a question ends with its turn", async () => {
  const { session, ask } = await openTurn(asking());
  // Not awaited, since the call is still waiting for the click when the turn is cancelled.
  void ask(process);
  const [asked] = await take(session, 1);
  expect(asked).toMatchObject({ kind: "permission-request" });
  await session.cancel();
  // The open question is withdrawn as cancelled, so no card stays behind that could still be
  // clicked.
  expect(await take(session, 1)).toMatchObject([{ kind: "permission-resolved", cancelled: true }]);
});
