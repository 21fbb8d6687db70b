/*
 * Drives a real runtime process through sessions that end, are killed, closed or loaded again,
 * against a model whose replies are scripted. The replies are used up in order, one for each model
 * request, and a second runtime that gets the same `settings` goes on with the same list. The
 * restart tests share one path: start a conversation, stop its process, perhaps edit the session's
 * log on disk, then call `session/load` in a new process and look at what the model is sent. The
 * log has to be complete on disk before the next runtime loads it, so these tests wait for the
 * process to close or for the awaited text to appear.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { appendFile, mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { expect, test, vi } from "vitest";
import { permit, startConversation } from "../testing/conversation.ts";
import { MAIN, startRuntime, temporaryFolder } from "../testing/runtime.ts";

/**
 * Works out the log's path just as the runtime does: the first 24 hex digits of the folder's
 * SHA-256 name the directory, and the session's id names the file. On Windows the folder is
 * lowercased first, so that two spellings of one path share a log. If the runtime's layout
 * changes, this must change with it, or the tests read and write files that no runtime opens.
 */
function logOf(home: string, cwd: string, id: string): string {
  const named = process.platform === "win32" ? cwd.toLowerCase() : cwd;
  const bucket = createHash("sha256").update(named).digest("hex").slice(0, 24);
  return path.join(home, "sessions", bucket, `${id}.jsonl`);
}

/**
 * `runtimeEnvironment` carries the settings of the first conversation, so that the loaded session
 * asks the same scripted model.
 */
const load = (sessionId: string, cwd: string, runtimeEnvironment: ValueRecord) => ({
  sessionId,
  cwd,
  mcpServers: [],
  _meta: { corvane: { runtimeEnvironment } },
});

// With `takesUpCalls` the two commands run after the restart, and their output "first" and
// "second" comes back. Without it both calls get the same notice instead, so that no call is left
// without a result.
test.each([
  { takesUpCalls: true, results: ["first", "second"] },
  { takesUpCalls: false, results: Array(2).fill("This step waited for permission, and hasn't been taken.") },
])(
  "a step that waited for permission when its runtime ended has done nothing, and can be taken up: $takesUpCalls",
  async ({ takesUpCalls, results }) => {
    const run = (text: string) => ({ tool: "run_command", input: { command: `sh -c 'echo ${text}'` } });
    // The promise never resolves, so the permission stays open and neither command can have
    // started when the runtime ends.
    const first = await startConversation([[run("first"), run("second")], "Done."], {
      answer: () => new Promise(() => {}),
    });
    const { cwd, session, settings, model } = first;
    // This prompt can't finish, because its runtime goes away. The empty handler keeps its failure
    // from surfacing as an unhandled rejection.
    void first.prompt("Greet").catch(() => undefined);
    await first.runtime.until(() => first.runtime.requests.length > 0);
    first.runtime.child.stdin?.end();
    await once(first.runtime.child, "close");

    const runtime = await startRuntime({ answer: permit("allow_once") });
    await runtime.call("session/load", load(session, cwd, settings));
    await runtime.prompt(session, "Go on", { takesUpCalls });
    // The first request brought forth the two calls, and the second follows "Go on". The last
    // three messages are therefore both results, in the order of the calls, and then the new
    // prompt.
    expect(model.requests).toHaveLength(2);
    expect(model.requests[1]?.messages.slice(-3).map(({ content }) => content)).toEqual([
      ...results.map((text) => expect.stringContaining(text)),
      "Go on",
    ]);
  },
);

test("what was found out on an earlier day says so where the history is searched", async () => {
  const find = { tool: "search_history", input: { query: "pallet costs" } };
  // The first reply is given before the restart. "Look again" gets the second, and "How much is
  // it?" gets the search call and then "120.".
  const replies = ["A pallet costs 100.", "A pallet costs 120.", find, "120."];
  const { cwd, home, session, settings, prompt, runtime, toolResults } = await startConversation(replies);
  await prompt("What is the price?");
  runtime.child.stdin?.end();
  await once(runtime.child, "close");
  const log = logOf(home, cwd, session);
  // This date is a Monday, which the expected heading names.
  const old = '"at":"2026-05-04T12:00:00.000Z"';
  // Today's summary repeats what was said then, as does that of an agent that was called in.
  const data = { summary: "A pallet costs 100.", retainedHistory: ["A pallet costs 100?"], keptMessages: 9 };
  const summary = { type: "conversation.compacted", at: new Date().toISOString(), data };
  // The inner event sits in `data` beside the agent's id, the shape in which `spawn` writes a
  // sub-agent's events.
  const delegates = { ...summary, type: "delegate.event", data: { ...summary, agentId: "ada" } };
  const summaries = [summary, delegates].map((event) => `${JSON.stringify(event)}\n`).join("");
  // The summaries are added after the dates are replaced, so they keep today's. Were they searched
  // too, the price of 100 would turn up under today as well, and the anchored pattern below would
  // fail.
  await writeFile(log, (await readFile(log, "utf8")).replaceAll(/"at":"[^"]+"/g, old) + summaries);

  const next = await startRuntime();
  await next.call("session/load", load(session, cwd, settings));
  for (const question of ["Look again", "How much is it?"]) await next.prompt(session, question);
  expect(toolResults()).toEqual([
    expect.stringMatching(
      /^On Monday, 2026-05-04:\n\nA pallet costs 100\.\n\nOn \w+, [\d-]+:\n\nA pallet costs 120\.$/,
    ),
  ]);
});

test("a correction that no model had read yet outlives a kill, and the order that it corrects", async () => {
  // The long sleep keeps the turn running, so that the correction arrives while no model is being
  // asked.
  const work = { tool: "run_command", input: { command: "sleep 600" } };
  const first = await startConversation([work, "Written to Meier.", "Gladly."], {
    answer: permit("allow_once"),
  });
  const { cwd, home, session, settings, model } = first;
  const order = "Write to Zhao";
  void first.prompt(order).catch(() => undefined);
  await first.runtime.until(() => first.runtime.updates.some(({ status }) => status === "in_progress"));
  await first.prompt("No, to Meier", { delivery: "steer" });
  const log = logOf(home, cwd, session);
  // The steering call may return before its message is on disk, and a kill before then would lose
  // it.
  await vi.waitFor(async () => expect(await readFile(log, "utf8")).toContain("Meier"));
  first.runtime.child.kill("SIGKILL");

  const runtime = await startRuntime();
  await runtime.call("session/load", load(session, cwd, settings));
  // Looks at the latest request each time it is called, and leaves out everything but the user's
  // messages.
  const said = () =>
    model.requests.at(-1)?.messages.flatMap(({ role, content }) => (role === "user" ? [content] : []));
  await runtime.prompt(session, order);
  const holds = expect.stringContaining("What the user has written since then still holds");
  // The correction is recorded before the new turn starts, so it follows the first order. The
  // notice stands before the repeated order, which would otherwise seem to overrule it.
  expect(said()).toEqual([order, "No, to Meier", holds, order]);
  await runtime.prompt(session, "Thanks");
  // The notice is given once: a further prompt adds only itself to the four messages.
  expect(said()?.slice(4)).toEqual(["Thanks"]);
});

test("a killed runtime resumes where it stopped, and repeats nothing", async () => {
  const first = await startConversation(
    [
      "Blue, then.",
      { tool: "write_file", input: { path: "colour", content: "blue" } },
      { tool: "run_command", input: { command: "sleep 600" } },
      "It was blue.",
    ],
    { answer: permit("allow_once") },
  );
  const { cwd, home, session, settings, model } = first;
  await first.prompt("My colour is blue");
  void first.prompt("Note it down").catch(() => undefined);
  // By then it was allowed.
  await first.runtime.until(() =>
    first.runtime.updates.some(
      ({ sessionUpdate, status }) => sessionUpdate === "tool_call_update" && status === "in_progress",
    ),
  );
  first.runtime.child.kill("SIGKILL");
  const log = logOf(home, cwd, session);
  // A kill in the middle of a write leaves half a line without a line break. Loading must cope
  // with such an end.
  await appendFile(log, '{"type":"torn');

  const runtime = await startRuntime();
  await runtime.call("session/load", load(session, cwd, settings));
  expect(await runtime.prompt(session, "Which was it?")).toEqual({ stopReason: "end_turn" });
  expect(runtime.said()).toBe("It was blue.");
  expect(
    model.requests
      .at(-1)
      ?.messages.slice(1)
      .map(({ role, content }) => `${role}: ${content}`),
  ).toEqual([
    "user: My colour is blue",
    "assistant: Blue, then.",
    "user: Note it down",
    "assistant: ",
    "tool: colour is written.",
    "assistant: ",
    expect.stringMatching("tool: .*interrupted"),
    "user: Which was it?",
  ]);
  const lines = (await readFile(log, "utf8")).trimEnd().split("\n");
  // Parsing each line also proves that the torn end is gone, and that the new events weren't
  // appended to it.
  const events = lines.map((line) => JSON.parse(line) as { type: string; at: string; data: ValueRecord });
  expect(events[0]).toEqual({
    type: "session.created",
    at: expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:.]+Z$/),
    data: { sessionId: session, cwd },
  });
  // One for each prompt. Loading the session starts no turn by itself.
  expect(events.filter(({ type }) => type === "turn.started")).toHaveLength(3);
});

test("a log that the client has rebuilt is continued; a damaged or foreign one is refused", async () => {
  const { cwd, home, runtime, settings, model } = await startConversation(["Go on, then."]);
  const rebuilt = [
    { type: "session.created", data: { sessionId: "recovered-1", cwd } },
    { type: "workbench.context.recovered", data: { version: 1, throughSequence: 2 } },
    { type: "turn.started", data: { task: "Hello", recoverySourceSequence: 1 } },
    { type: "turn.finished", data: { message: "Hi", recoverySourceSequence: 2 } },
    { type: "workbench.history.evidence", data: { entry: {} } },
    {
      type: "conversation.compacted",
      data: {
        summary: "Recovered.",
        retainedHistory: ["User: Hello", "Assistant: Hi"],
        retainedObservations: [],
        retainedObservationSteps: [],
      },
    },
    { type: "workbench.context.recovery_ready", data: { sha256: "" } },
  ].map((event) => JSON.stringify({ at: new Date().toISOString(), ...event }));
  // Only the directory matters here, so any id will do.
  const folder = path.dirname(logOf(home, cwd, "x"));
  await mkdir(folder, { recursive: true });
  const write = (id: string, lines: string[]) =>
    writeFile(path.join(folder, `${id}.jsonl`), `${lines.join("\n")}\n`);
  await write("recovered-1", rebuilt);
  // The broken line stands fourth, with whole events after it. Unlike a torn last line, it can't
  // come from an interrupted write, and the log is refused.
  await write("damaged", [...rebuilt.slice(0, 3), "{", ...rebuilt.slice(3)]);
  // The content is sound, but its first event names "recovered-1" while the file is called
  // "foreign".
  await write("foreign", rebuilt);

  await runtime.call("session/load", load("recovered-1", cwd, settings));
  await runtime.prompt("recovered-1", "And now?");
  // The summary takes the place of the turns before it: "Hello" and "Hi" reach the model only
  // inside the summary's message, not as messages of their own.
  expect(model.requests.at(-1)?.messages.slice(1)).toEqual([
    {
      role: "user",
      content: expect.stringMatching(/^Recovered\.\n\nOn .*:\n\nUser: Hello\n\nAssistant: Hi$/),
    },
    { role: "user", content: "And now?" },
  ]);
  for (const id of ["damaged", "foreign", "missing"]) {
    await expect(runtime.call("session/load", load(id, cwd, settings))).rejects.toThrow(
      "AGENTIC_SESSION_UNAVAILABLE",
    );
  }
});

test("what the user has attached may be read without asking, also after a restart", async () => {
  // The file lies in a temporary folder of its own, so it is the attachment that permits the
  // reading.
  const file = path.join(await temporaryFolder(), "list.txt");
  await writeFile(file, "milk");
  const { cwd, runtime, session, settings, toolResults } = await startConversation([
    "Thanks.",
    { tool: "read_file", input: { path: file } },
    "Milk.",
  ]);
  // The prompt is sent as a raw call, because it carries a link beside its text.
  const link = { type: "resource_link", name: "list.txt", uri: pathToFileURL(file).href };
  await runtime.call("session/prompt", {
    sessionId: session,
    prompt: [{ type: "text", text: "Here" }, link],
  });
  await runtime.call("session/load", load(session, cwd, settings));
  await runtime.prompt(session, "What is in it?");
  expect(toolResults()).toEqual(["1\tmilk"]);
});

test("sessions of one connection work side by side, and a closed one is silent", async () => {
  const { cwd, runtime, session, settings, prompt } = await startConversation([
    (response) => response.writeHead(200, { "content-type": "text/event-stream" }).write(": wait\n\n"),
    "From the other.",
  ]);
  const other = await runtime.open(cwd, settings);
  const first = prompt("Wait");
  // The first turn must be under way before the other session asks, or the two might get each
  // other's replies.
  await runtime.until(() => runtime.updates.length > 2);
  await runtime.prompt(other, "Answer");
  expect(runtime.said()).toBe("From the other.");
  // Closing cancels the running turn and waits briefly for its end, which is why the first prompt
  // still resolves, as cancelled.
  expect(await runtime.call("session/close", { sessionId: session })).toEqual({});
  expect(await first).toEqual({ stopReason: "cancelled" });
  const received = runtime.updates.length;
  await expect(prompt("Still there?")).rejects.toThrow("AGENTIC_SESSION_UNKNOWN");
  expect(runtime.updates).toHaveLength(received);
});

test("the approval policy is confirmed as the client wants it", async () => {
  const { runtime, session } = await startConversation([]);
  // A new session starts with "on-request", so "never" can come back only if the change was taken
  // over.
  const params = { sessionId: session, configId: "_corvane_approval", value: "never" };
  expect(await runtime.call("session/set_config_option", params)).toEqual({
    configOptions: [
      expect.objectContaining({ id: "_corvane_approval", type: "select", currentValue: "never" }),
    ],
  });
});

test("a general failure is an internal error with its reason in the details", async () => {
  const { cwd, runtime, settings } = await startConversation([]);
  // -32603 is JSON-RPC's code for an internal error. The message stays general, and the reason is
  // found in `details`.
  await expect(runtime.call("session/load", load("missing", cwd, settings))).rejects.toMatchObject({
    cause: { code: -32603, message: "Internal error", data: { details: "AGENTIC_SESSION_UNAVAILABLE" } },
  });
});

test("the setup command that the host starts says where models are configured", () => {
  // The expected sentence is English, so the language mustn't depend on the machine that runs the
  // test.
  const env = { ...process.env, LC_ALL: "en_US.UTF-8" };
  const output = execFileSync(process.execPath, [MAIN, "setup", "--cwd", "."], { env, encoding: "utf8" });
  expect(output).toContain("Add a model provider");
});
