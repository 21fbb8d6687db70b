/*
 * Runs a session against a fake agent whose every answer the test gives by hand, from opening
 * through prompts to closing. Most tests start a call without awaiting it, let the agent hear and
 * answer, and await the call afterwards, since it can't settle before the agent has spoken. Some
 * tests use connect for a session that is still to be opened, the others openFakeSession for one
 * that takes prompts at once.
 */
import { expect, test, vi } from "vitest";
import {
  agentCapabilities,
  FakeAgent,
  openFakeSession,
  options,
  stopClock,
  take,
  TestSession,
} from "./testing/fakeAgent.ts";

const connect = () => {
  const agent = new FakeAgent();
  return { agent, session: new TestSession(agent, () => undefined, undefined, options) };
};

test("a session is opened with its settings, and what it says before it has a name counts", async () => {
  const { agent, session } = connect();
  // The second argument is the id of a session to load; undefined asks for a new one.
  const opening = session.initialize("/work", undefined, [{ name: "files" }], { CORVANE_AGENT_MODEL: "m" });
  expect(await agent.answer("initialize", agentCapabilities({ supportedRunModes: ["PLAN"] }))).toEqual({
    protocolVersion: 1,
    clientCapabilities: {
      sessionCapabilities: { configOptions: {} },
      _meta: { corvane: { workbenchUi: { version: 1 } } },
    },
    clientInfo: { name: "Corvane Desktop", version: "1.2.3" },
  });
  // Sent before session/new is answered, so the session has no id yet to compare with. The update
  // must be kept until the events are read.
  agent.tell("early");
  expect(await agent.answer("session/new", { sessionId: "session-1" })).toEqual({
    cwd: "/work",
    mcpServers: [{ name: "files" }],
    _meta: { corvane: { runtimeEnvironment: { CORVANE_AGENT_MODEL: "m" } } },
  });
  await opening;
  expect(session.sessionId).toBe("session-1");
  expect(session.runtimeCapabilities).toEqual({ supportedRunModes: ["PLAN"] });
  expect(await take(session, 1)).toEqual([{ kind: "agent-message", text: "early" }]);
});

test.each([
  ["WORKBENCH_ACP_INITIALIZE_INVALID", undefined, "yes", undefined],
  ["WORKBENCH_ACP_PROTOCOL_MISMATCH", undefined, { ...agentCapabilities(), protocolVersion: 2 }, undefined],
  ["WORKBENCH_ACP_CLOSE_UNSUPPORTED", undefined, { protocolVersion: 1, agentCapabilities: {} }, undefined],
  ["WORKBENCH_ACP_LOAD_UNSUPPORTED", "old", agentCapabilities({}, false), undefined],
  ["WORKBENCH_ACP_SESSION_INVALID", undefined, agentCapabilities(), { sessionId: "a.b" }],
])("%s: such an agent is not worked with", async (code, loadSessionId, initialized, opened) => {
  const { agent, session } = connect();
  // The expectation is attached before the agent answers, or the rejection could come while nobody
  // handles it.
  const opening = expect(session.initialize("/work", loadSessionId)).rejects.toThrow(code);
  await agent.answer("initialize", initialized);
  // Only the last agent gets this far. The others are refused for what they said to initialize, so
  // there is no session/new to answer.
  if (opened) await agent.answer("session/new", opened);
  await opening;
});

test("all requests that open a session share one budget, and a late response is ignored", async () => {
  stopClock();
  const { agent, session } = connect();
  const opening = session.initialize("/work");
  const { id } = await agent.hear();
  // The budget is 30 seconds: 20,000 ms go by before initialize is answered and 9,999 before the
  // check below. The single millisecond after that fails session/new, which alone has waited only
  // 10,000.
  vi.advanceTimersByTime(20_000);
  agent.say({ id, result: agentCapabilities() });
  const opened = await agent.hear();
  vi.advanceTimersByTime(9999);
  // Shows that the session still works one millisecond before the limit.
  agent.tell("still there");
  await take(session, 1);
  const failed = expect(opening).rejects.toThrow("WORKBENCH_ACP_STARTUP_TIMEOUT: method=session/new");
  vi.advanceTimersByTime(1);
  await failed;
  // The request has already failed. Its response must neither open the session nor end the
  // connection, as the next update shows.
  agent.say({ id: opened["id"], result: { sessionId: "session-1" } });
  agent.tell("and still");
  expect(await take(session, 1)).toEqual([{ kind: "agent-message", text: "and still" }]);
});

test("messages are read whole wherever they are cut", async () => {
  const { agent, session } = await openFakeSession();
  const update = { sessionUpdate: "agent_message_chunk", content: { type: "text", text: "二😀" } };
  const line = JSON.stringify({
    jsonrpc: "2.0",
    method: "session/update",
    params: { sessionId: "session-1", update },
  });
  // Byte by byte, so characters are cut as well: 二 has three bytes in UTF-8 and 😀 has four. The
  // blank lines in front must be skipped, and a line may end with or without a carriage return.
  for (const byte of Buffer.from(`\r\n  \n${line}\r\n${line}\n`)) agent.write(Uint8Array.of(byte));
  const event = { kind: "agent-message", text: "二😀" };
  expect(await take(session, 2)).toEqual([event, event]);
});

/**
 * A valid update, so in the row with the session "other" only the id is wrong.
 */
const update = { sessionUpdate: "plan", entries: [] };

test.each([
  ["WORKBENCH_ACP_JSON_INVALID", "{"],
  ["WORKBENCH_ACP_MESSAGE_INVALID", { jsonrpc: "1.0", id: 1, result: 1 }],
  ["WORKBENCH_ACP_MESSAGE_INVALID", { id: 3 }],
  ["WORKBENCH_ACP_MESSAGE_INVALID", { id: 3, result: 1, error: {} }],
  ["WORKBENCH_ACP_ERROR_INVALID", { id: 3, error: "no" }],
  ["WORKBENCH_ACP_REQUEST_ID_INVALID", { id: null, method: "session/anything" }],
  ["WORKBENCH_ACP_REQUEST_ID_INVALID", { method: "$/cancel_request", params: { requestId: 1.5 } }],
  ["WORKBENCH_ACP_SESSION_MISMATCH", { method: "session/update", params: { sessionId: "other", update } }],
  ["WORKBENCH_ACP_UPDATE_INVALID", { method: "session/update", params: { sessionId: "session-1" } }],
])("%s ends the connection: %j", async (code, message) => {
  const { agent, session, ended } = await openFakeSession();
  const turn = expect(session.prompt("Hello")).rejects.toThrow(code);
  await agent.hear();
  // Text is written raw, because it stands for a line that isn't JSON.
  if (typeof message === "string") agent.write(`${message}\n`);
  else agent.say(message);
  await turn;
  await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce());
  expect(agent.corvaneTerminateRuntime).toHaveBeenCalledOnce();
  // Later prompts get the code for a closed connection and not the one that closed it.
  await expect(session.prompt("Hello?")).rejects.toThrow("WORKBENCH_ACP_CONNECTION_CLOSED");
});

test("a request that fails fails alone, for the reason that the agent gives", async () => {
  const { agent, session } = await openFakeSession();
  const turn = expect(session.prompt("Hello")).rejects.toThrow("WORKBENCH_ACP_REMOTE: No model");
  const { id } = await agent.hear();
  // The id as text isn't the id that was sent. If this response were accepted, the turn would
  // succeed instead of failing with the error that follows.
  agent.say({ id: String(id), result: { stopReason: "end_turn" } });
  // The details go before the general message: the turn fails with "No model" and not with
  // "Internal error".
  agent.say({ id, error: { code: -32603, message: "Internal error", data: { details: "No model" } } });
  await turn;
  const next = session.prompt("Hello again");
  await agent.answer("session/prompt", { stopReason: "end_turn" });
  expect(await next).toMatchObject({ stopReason: "end_turn" });
});

// The bell character and the line break are dropped from the error output. An exit code of null is
// reported as 1, and half a message is an error even when the agent exits with 0.
test.each([
  ["WORKBENCH_ACP_PROCESS_EXIT_2: 坏了", "坏了\u0007\n", "", 2],
  ["WORKBENCH_ACP_PROCESS_EXIT_1", "", "", null],
  ["WORKBENCH_ACP_TRUNCATED_MESSAGE", "", '{"jsonrpc"', 0],
])("%s: the end of the agent is the end of its turn", async (code, errorOutput, rest, exitCode) => {
  const { agent, session, ended } = await openFakeSession();
  // An Error object makes toThrow compare the whole message, where a string would also match a
  // part of it.
  const turn = expect(session.prompt("Hello")).rejects.toThrow(new Error(code));
  await agent.hear();
  agent.tell("last words");
  if (errorOutput) agent.stderr.write(errorOutput);
  if (rest) agent.write(rest);
  // Error output arrives as an event of its own, so there are two to wait for before the agent
  // ends.
  await take(session, errorOutput ? 2 : 1);
  agent.end(exitCode);
  await turn;
  // The loop must end by itself; an event that still came would fail the comparison.
  for await (const event of session.events) expect(event).toBe("nothing after the end");
  expect(ended).toHaveBeenCalledOnce();
});

test("everything an agent sent before it exited is received, including the response", async () => {
  const { agent, session } = await openFakeSession();
  const turn = session.prompt("Hello");
  const { id } = await agent.hear();
  agent.tell("Bye");
  agent.say({ id, result: { stopReason: "end_turn" } });
  // The exit follows at once, before the session has been given time to read, so it must not
  // overtake what is still in the stream.
  agent.end(0);
  expect(await turn).toEqual({ stopReason: "end_turn", updatesThrough: 1 });
  expect(await take(session, 1)).toEqual([{ kind: "agent-message", text: "Bye" }]);
});

test("closing sends the agent one request, and leaves the shared runtime alone", async () => {
  const { agent, session, ended } = await openFakeSession();
  // Both calls are made before the agent answers and must settle with its one response. The third,
  // made after the end, must send nothing.
  const closings = [session.close(), session.close()];
  expect(await agent.answer("session/close", {})).toEqual({ sessionId: "session-1" });
  await Promise.all(closings);
  await session.close();
  expect(agent.corvaneCloseChannel).toHaveBeenCalledOnce();
  expect(agent.corvaneTerminateRuntime).not.toHaveBeenCalled();
  expect(ended).toHaveBeenCalledOnce();
});

test.each([
  ["closed", 0, null],
  ["killed", null, "SIGKILL"],
] as const)(
  "whatever was said before a channel was %s leaves the next runtime alone",
  async (_how, code, signal) => {
    const { agent, ended } = await openFakeSession();
    // From a connected agent such a line would end in terminating the runtime, as the table of
    // invalid messages shows. Here the channel ends right behind it, and a runtime started since
    // then must not be hit.
    agent.write("no message\n");
    agent.end(code, signal);
    await vi.waitFor(() => expect(ended).toHaveBeenCalledOnce());
    expect(agent.corvaneTerminateRuntime).not.toHaveBeenCalled();
  },
);

test("an unresponsive agent that won't exit is abandoned after a timeout", async () => {
  stopClock();
  const { agent, session, ended } = await openFakeSession();
  // Both ways of ending the agent now do nothing, so no exit is ever reported and only the
  // timeouts can finish the closing.
  agent.corvaneCloseChannel.mockReturnValue(undefined);
  agent.corvaneTerminateRuntime.mockReturnValue(undefined);
  const turn = expect(session.prompt("Hello")).rejects.toThrow("WORKBENCH_ACP_PROCESS_EXIT_1");
  const closed = session.close();
  // The session is given up after 1000, 2000 and 4000 ms, 7 seconds in all, and not before the
  // last wait is over. The open turn then fails as if the agent had exited without a code.
  for (const milliseconds of [1000, 2000, 4000]) {
    expect(ended).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(milliseconds);
  }
  await Promise.all([closed, turn]);
  expect(ended).toHaveBeenCalledOnce();
});
