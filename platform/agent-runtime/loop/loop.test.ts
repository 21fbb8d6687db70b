import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { withRecalledFacts } from "@corvane/client-sdk/digitalCompanion/recalledFacts.ts";
import { earlierLine } from "@corvane/client-sdk/text/earlierTexts.ts";
import { withEarlierMessages } from "@corvane/client-sdk/workbench/earlierMessages.ts";
import { USER_MESSAGE_MARKER } from "@corvane/client-sdk/workbench/promptContext.ts";
import { valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ModelWait } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { expect, test } from "vitest";
import { permit, startConversation } from "../testing/conversation.ts";
import { END_OF_ANSWER, streamHeaders, words, type Reply } from "../testing/model.ts";
import { sleepEnvironment, sleepOvernight } from "../testing/runtime.ts";
import { shorten, tokensOfText } from "./tokens.ts";

/** Sends one chunk and then stalls until the connection is closed. */
const hanging =
  (text: string): Reply =>
  (response) =>
    response.writeHead(200, streamHeaders).write(words(text));

const userMessages = (request: { messages: readonly { role: string; content: string }[] } | undefined) =>
  request?.messages.filter(({ role }) => role === "user").map(({ content }) => content);

const steer = (sessionId: string, expectedTurnId: string, text: string) => ({
  sessionId,
  expectedTurnId,
  prompt: [{ type: "text", text }],
});

test("a message reaches the running turn, and no other", async () => {
  const { runtime, session, prompt, model } = await startConversation([
    hanging("I will paint it r"),
    "Green it is.",
  ]);
  const working = prompt("Paint it red", { turnId: "turn-1" });
  await runtime.until(() => runtime.said().length > 0);
  const late = { stopReason: "end_turn", _meta: { corvane: { steeringDeferred: true } } };
  expect(await runtime.call("corvane/session/steer", steer(session, "turn-0", "Blue"))).toEqual(late);
  const taken = await runtime.call("corvane/session/steer", steer(session, "turn-1", "No, green"));
  expect(taken).toEqual({ stopReason: "end_turn" });
  expect(await working).toEqual({ stopReason: "end_turn" });
  expect(runtime.said()).toBe("I will paint it rGreen it is.");
  expect(userMessages(model.requests.at(-1))).toEqual(["Paint it red", "No, green"]);
  expect(await runtime.call("corvane/session/steer", steer(session, "turn-1", "Blue"))).toEqual(late);
});

test("a file shows and grows while the model still writes it, behind the steps before it", async () => {
  const written = Promise.withResolvers<void>();
  const long = "one ".repeat(200);
  const piece = (text: string, name = "write_file") => {
    const call = { index: Number(name === "write_file"), function: { name, arguments: text } };
    return `data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [call] } }] })}\n\n`;
  };
  const { cwd, runtime, prompt } = await startConversation([
    async (response) => {
      response.writeHead(200, streamHeaders).write(piece("{}", "list_files"));
      response.write(piece('{"path":"report.md","con'));
      response.write(piece(`tent":"${long}\\ntwo\\`));
      await written.promise;
      response.end(`${piece('nthree"}')}${END_OF_ANSWER}`);
    },
    "Done.",
  ]);
  const working = prompt("Write");
  await runtime.until(() => JSON.stringify(runtime.updates).includes('"writtenLines":2'));
  expect(runtime.toolCalls).toMatchObject([
    { name: "list_files", status: "pending" },
    { name: "write_file", kind: "edit", status: "in_progress", input: { path: "report.md" } },
  ]);
  written.resolve();
  await working;
  expect(runtime.toolCalls).toMatchObject([
    { status: "completed" },
    { status: "completed", input: { path: "report.md", content: `${long}\ntwo\nthree` } },
  ]);
  expect(await readFile(path.join(cwd, "report.md"), "utf8")).toBe(`${long}\ntwo\nthree`);
});

test("a cancelled answer ends at once", async () => {
  const { runtime, session, prompt } = await startConversation([hanging("So")]);
  const working = prompt("Talk");
  await runtime.until(() => runtime.said() === "So");
  runtime.notify("session/cancel", { sessionId: session });
  expect(await working).toEqual({ stopReason: "cancelled" });
});

test("no further tool calls of a cancelled response are run", async () => {
  const files = Array.from({ length: 300 }, (_, index) => ({
    tool: "write_file",
    input: { path: `${index}`, content: "" },
  }));
  const { cwd, runtime, session, prompt } = await startConversation([files, "Stopped."]);
  const working = prompt("Write");
  await runtime.until(() => runtime.updates.some(({ status }) => status === "completed"));
  runtime.notify("session/cancel", { sessionId: session });
  expect(await working).toEqual({ stopReason: "cancelled" });
  expect((await readdir(cwd)).length).toBeLessThan(files.length);
});

test("what a model has written badly isn't sent back to it", async () => {
  const { prompt, model } = await startConversation([
    { tool: "read a file!", input: '{"path": "x' },
    (response) => response.writeHead(200, streamHeaders).end(`${words("\ud83d")}data: [DONE]\n\n`),
    "Well.",
  ]);
  await prompt("Go");
  await prompt("On");
  expect(model.requests.at(-1)?.messages.slice(2, -1)).toMatchObject([
    { tool_calls: [{ function: { name: "read_a_file_", arguments: "{}" } }] },
    { role: "tool" },
    { content: "\ufffd" },
  ]);
});

test("a tool call that a model writes as text is no answer", async () => {
  const written = '<tool_call>\n{"name": "list_files", "arguments": {}}\n</tool_call>';
  const { prompt, model } = await startConversation([`I look.\n${written}`, "Nothing is there."]);
  expect(await prompt("Look")).toEqual({ stopReason: "end_turn" });
  expect(model.requests[1]?.messages.at(-1)?.content).toContain("as text");
  const unknown = written.replace("list_files", "order_pizza");
  const example = await startConversation([unknown]);
  await example.prompt("How do models call tools?");
  expect(example.model.requests).toHaveLength(1);
});

test("a question ends the turn, and the next message answers it", async () => {
  const questions = [{ question: "Which colour?", options: [{ label: "Red" }] }];
  const { runtime, prompt, model } = await startConversation([
    { tool: "request_user_input", input: { questions } },
    "Red it is.",
  ]);
  expect(await prompt("Paint it")).toEqual({
    stopReason: "end_turn",
    _meta: { corvane: { awaitingUserInput: true } },
  });
  expect(runtime.updates).toContainEqual(
    expect.objectContaining({
      status: "completed",
      rawInput: {
        questions: [
          {
            id: "question-1",
            question: "Which colour?",
            options: [{ label: "Red", value: "Red" }],
            allowCustom: true,
            multiple: false,
          },
        ],
      },
      _meta: { corvane: { awaitingUserInput: true } },
    }),
  );
  await prompt("Red");
  expect(model.requests.at(-1)?.messages.map(({ role }) => role)).toEqual([
    "system",
    "user",
    "assistant",
    "tool",
    "user",
  ]);
});

const ended =
  (text: string, finish_reason: string): Reply =>
  (response) => {
    const end = { choices: [{ index: 0, delta: {}, finish_reason }] };
    response
      .writeHead(200, streamHeaders)
      .end(`${words(text)}data: ${JSON.stringify(end)}\n\ndata: [DONE]\n\n`);
  };
const cut = ended("So", "length");

test.each<[string, Reply, number]>([
  ["max_turn_requests", { tool: "list_files", input: {} }, 4],
  ["max_tokens", cut, 4],
])("a turn that ends with %s asks whether to go on, and does", async (stopReason, reply, count) => {
  const { runtime, prompt } = await startConversation([...Array<Reply>(count).fill(reply), "Done."], {
    sessionSettings: { CORVANE_AGENT_RUNTIME_STEP_POLICY: '{"maxSteps":{"workbenchPrimary":4}}' },
  });
  const paused = { stopReason, _meta: { corvane: { awaitingUserInput: true } } };
  expect(await prompt("Count")).toEqual(paused);
  const question = { options: [{ label: "继续" }] };
  expect(runtime.toolCalls.at(-1)).toMatchObject({
    name: "request_user_input",
    input: { questions: [question] },
  });
  expect(await prompt("继续")).toEqual({ stopReason: "end_turn" });
});

test("an answer that is cut off goes on in the same message, also after its rest has broken off", async () => {
  const { runtime, prompt } = await startConversation([
    ended("It is long, ", "length"),
    ended("but", "insufficient_system_resource"),
    ended("and long, ", "length"),
    "and it ends.",
  ]);
  await prompt("Well?");
  const messages = new Map<unknown, { text: string; phase: unknown }>();
  for (const update of runtime.updates) {
    if (update.sessionUpdate !== "agent_message_chunk") continue;
    const { text, phase } = messages.get(update.messageId) ?? { text: "", phase: undefined };
    messages.set(update.messageId, {
      text: text + String(valueAt(update, "content", "text")),
      phase: valueAt(update, "_meta", "corvane", "messagePhase") ?? phase,
    });
  }
  expect([...messages.values()].filter(({ text }) => text)).toEqual([
    { text: "It is long, but", phase: "discarded" },
    { text: "It is long, and long, and it ends.", phase: "final_answer" },
  ]);
});

test("a plan changes nothing", async () => {
  const { prompt, runtime, model } = await startConversation([
    { tool: "write_file", input: { path: "x", content: "" } },
    { tool: "update_plan", input: { steps: [{ content: "Write x", status: "pending" }] } },
    "That is the plan.",
  ]);
  await prompt("Plan it", { mode: "PLAN" });
  expect(model.requests[1]?.messages.at(-1)?.content).toContain("write_file can't be used now");
  expect(runtime.updates).toContainEqual({
    sessionUpdate: "plan",
    entries: [{ content: "Write x", priority: "medium", status: "pending" }],
  });
});

test("a goal continues until it is reached; it can be changed and paused meanwhile", async () => {
  const { prompt, runtime, model } = await startConversation([
    "Half done.",
    hanging("Going"),
    hanging(" on"),
    { tool: "finish", input: { outcome: "reached", summary: "All done." } },
  ]);
  const control = (value: ValueRecord) => prompt("目标控制", { mode: "GOAL", control: value });
  const working = prompt("Count to three", { mode: "GOAL" });
  await runtime.until(() => runtime.said().endsWith("Going"));
  expect((await control({ action: "edit", objective: "Count to five" }))._meta).toEqual({
    corvane: { goalDisposition: "continuing" },
  });
  await runtime.until(() => runtime.said().endsWith(" on"));
  await control({ action: "pause" });
  expect(await working).toEqual({
    stopReason: "cancelled",
    _meta: { corvane: { goalDisposition: "paused" } },
  });

  expect(await prompt("Go on", { mode: "GOAL" })).toEqual({
    stopReason: "end_turn",
    _meta: { corvane: { goalDisposition: "complete" } },
  });
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain("目标：Count to five");
  expect(runtime.said()).toMatch(/All done\.$/);
});

test("a transient model failure is retried, and the partial answer is discarded", async () => {
  const { prompt, runtime, model } = await startConversation([
    (response) => response.writeHead(429, { "retry-after": "0.01" }).end("{}"),
    (response) => response.writeHead(200, streamHeaders).end(words("Hal")),
    "Whole.",
  ]);
  expect(await prompt("Hello")).toEqual({ stopReason: "end_turn" });
  expect(model.requests).toHaveLength(3);
  const phases = runtime.updates.flatMap(({ _meta: meta }) => {
    const { messagePhase } = (meta as { corvane: ValueRecord } | undefined)?.corvane ?? {};
    return messagePhase ? [messagePhase] : [];
  });
  expect(phases).toEqual(["discarded", "final_answer"]);
  const reconnecting = runtime.updates.filter(({ title }) => title === "正在重新连接模型");
  expect(reconnecting).toHaveLength(1);
});

const answers = (request: { messages: readonly { role: string; content: string }[] } | undefined) =>
  request?.messages.filter(({ role }) => role === "assistant").map(({ content }) => content);

test("after a stop the model knows what the user has read of its answer", async () => {
  const { prompt, runtime, session, model } = await startConversation([hanging("One, two, "), "three."]);
  const working = prompt("Count");
  await runtime.until(() => runtime.said() !== "");
  runtime.notify("session/cancel", { sessionId: session });
  expect(await working).toEqual({ stopReason: "cancelled" });
  await prompt("Go on where you stopped");
  expect(answers(model.requests.at(-1))).toEqual(["One, two, "]);
});

test("an answer that breaks off three times stays, and nobody pays for a fourth without being asked", async () => {
  const broken = ["One", "One, two", "One, two, three"].map(
    (text): Reply =>
      (response) =>
        response.writeHead(200, streamHeaders).end(words(text)),
  );
  const { prompt, runtime, model } = await startConversation([...broken, "Four.", ...broken]);
  expect(await prompt("Count")).toMatchObject({ _meta: { corvane: { awaitingUserInput: true } } });
  expect(model.requests).toHaveLength(3);
  expect(runtime.toolCalls.at(-1)).toMatchObject({ name: "request_user_input" });
  await prompt("Go on");
  expect(answers(model.requests.at(-1))).toEqual(["One, two, three"]);
  await expect(prompt("Again", { unwatched: true })).rejects.toThrow("MODEL_ANSWER_BROKEN_OFF");
  expect(model.requests).toHaveLength(7);
});

test("a model that stays silent three times is not paid a fourth time", async () => {
  const silent: readonly Reply[] = [
    () => undefined,
    (response) => response.writeHead(200, streamHeaders).flushHeaders(),
    () => undefined,
  ];
  const { prompt, model } = await startConversation([...silent, "Late."], {
    sessionSettings: { CORVANE_WORKSPACE_MODEL_STREAM_IDLE_TIMEOUT_MS: "200" },
  });
  expect(await prompt("Think")).toMatchObject({ _meta: { corvane: { awaitingUserInput: true } } });
  expect(model.requests).toHaveLength(3);
});

const refusal =
  (status: number, message: string, headers = {}): Reply =>
  (response) =>
    response.writeHead(status, headers).end(JSON.stringify({ error: { message } }));

test("a refused request says first what to do, and has the phrase that the client knows", async () => {
  const { prompt } = await startConversation([refusal(401, "Unauthorized")]);
  await expect(prompt("Hello", { requester: { locale: "en-US" } })).rejects.toThrow(
    /^Enter a valid API key.*\(MODEL_KEY_REFUSED, model or permission denied: HTTP 401 Unauthorized\)$/,
  );
});

test("a busy provider is left alone for as long as it asks, which is shown and can be stopped", async () => {
  const { prompt, runtime, session, model } = await startConversation([
    refusal(429, "Rate limit reached", { "retry-after": "600" }),
  ]);
  const working = prompt("Hello");
  await runtime.until(() => runtime.toolCalls.length > 0);
  const [{ name, status, input }] = runtime.toolCalls as [AcpToolCall];
  expect({ name, status, input }).toEqual({
    name: "model_reconnect",
    status: "in_progress",
    input: { code: "MODEL_RATE_LIMITED", retryAt: expect.any(Number) },
  });
  expect((input as ModelWait).retryAt - Date.now()).toBeGreaterThan(500_000);
  runtime.notify("session/cancel", { sessionId: session });
  expect(await working).toEqual({ stopReason: "cancelled" });
  expect(model.requests).toHaveLength(1);
});

test("a provider that asks for more than a while ends the turn, which can be continued", async () => {
  const { prompt, runtime } = await startConversation([refusal(429, "Try again in 5h12m."), "Done."]);
  expect(await prompt("Hello", { requester: { locale: "en-US" } })).toEqual({
    stopReason: "end_turn",
    _meta: { corvane: { recoveryDisposition: "waiting_external" } },
  });
  expect(runtime.said()).toMatch(/^Try again a little later.* wait until /);
  expect(await prompt("Go on")).toEqual({ stopReason: "end_turn" });
});

test("once a model has answered, a broken connection ends no work", async () => {
  const broken = Array.from({ length: 6 }, () => refusal(408, "", { "retry-after": "0.01" }));
  const { prompt, runtime, model } = await startConversation([...broken, "Hello.", ...broken, "Done."]);
  expect(await prompt("Hello")).toMatchObject({
    _meta: { corvane: { recoveryDisposition: "waiting_external" } },
  });
  await prompt("Hello?");
  expect(await prompt("Go")).toEqual({ stopReason: "end_turn" });
  expect(runtime.said()).toMatch(/Done\.$/);
  expect(model.requests).toHaveLength(14);
});

test("work that nobody watches waits for its model up to its time limit, and then fails with the model's code", async () => {
  const away = refusal(408, "", { "retry-after": "0.01" });
  const { prompt, runtime, model } = await startConversation([
    ...Array.from({ length: 8 }, () => away),
    "Done.",
    away,
  ]);
  const limited = (timeLimitMs: number) => prompt("Go", { unwatched: true, timeLimitMs });
  expect(await limited(600_000)).toEqual({ stopReason: "end_turn" });
  expect(runtime.said()).toBe("Done.");
  await expect(limited(1_000)).rejects.toThrow(/\(MODEL_UNREACHABLE: HTTP 408\)/);
  expect(model.requests).toHaveLength(10);
});

test("a model that has begun its first answer is waited for", async () => {
  const begun: Reply = (response) => response.writeHead(200, streamHeaders).end(words("So"));
  const away = Array.from({ length: 6 }, () => refusal(408, "", { "retry-after": "0.01" }));
  const { prompt, model } = await startConversation([begun, ...away, "Done."]);
  expect(await prompt("Talk")).toEqual({ stopReason: "end_turn" });
  expect(model.requests).toHaveLength(8);
});

test("nights with the lid closed are taken off no time limit, and don't count as broken answers", async () => {
  const cutOff: Reply = async (response) => {
    response.writeHead(200, streamHeaders).write(words("So"));
    await sleepOvernight(runtime);
    response.destroy();
  };
  const { prompt, runtime } = await startConversation([cutOff, cutOff, cutOff, "Done."], {
    environment: sleepEnvironment,
  });
  expect(await prompt("Go", { unwatched: true, timeLimitMs: 600_000 })).toEqual({ stopReason: "end_turn" });
});

test("the wait for a model is over with its answer's first piece", async () => {
  const away = refusal(408, "", { "retry-after": "0.01" });
  const { prompt, runtime, session } = await startConversation([away, away, hanging("So")]);
  const working = prompt("Talk");
  await runtime.until(() => runtime.said() === "So");
  expect(runtime.toolCalls).toMatchObject([{ name: "model_reconnect", status: "completed" }]);
  runtime.notify("session/cancel", { sessionId: session });
  await working;
});

test("work that was interrupted and is given again goes on from what is done", async () => {
  const write = { tool: "write_file", input: { path: "a", content: "a" } };
  const { prompt, model } = await startConversation([write, refusal(401, "Unauthorized"), "Done.", "Again."]);
  const order = { displayPrompt: "Write a and b" };
  await expect(prompt("At nine: write a and b", order)).rejects.toThrow("MODEL_KEY_REFUSED");
  const messages = () => userMessages(model.requests.at(-1))?.slice(1);
  await prompt("At ten: write a and b", order);
  expect(messages()).toEqual([expect.stringContaining("What is done stays done"), "At ten: write a and b"]);
  await prompt("At noon: write a and b", order);
  expect(messages()?.slice(2)).toEqual(["At noon: write a and b"]);
});

test("an automation's next run is a new order, though the one before was interrupted", async () => {
  const order = { tool: "write_file", input: { path: "order", content: "bread" } };
  const away = refusal(401, "Unauthorized");
  const { prompt, model } = await startConversation([order, away, away, "Done."]);
  const resumptions = async (automationRun: string) => {
    await prompt("Order bread", { automationRun }).catch(() => undefined);
    const texts = userMessages(model.requests.at(-1)) ?? [];
    return texts.filter((text) => text.includes("What is done stays done")).length;
  };
  expect(await resumptions("monday")).toBe(0);
  expect(await resumptions("monday")).toBe(1);
  expect(await resumptions("tuesday")).toBe(1);
});

test("a correction still holds when the work that it corrects is given again", async () => {
  const unauthorized = refusal(401, "Unauthorized");
  const { runtime, session, prompt, model } = await startConversation([
    hanging("Dear Mr Zhao"),
    unauthorized,
    "Written to Meier.",
    hanging("Dear Mr Zhao"),
  ]);
  const order = "Write to Zhao";
  const working = prompt(order);
  await runtime.until(() => runtime.said() !== "");
  await prompt("No, to Meier", { delivery: "steer" });
  await expect(working).rejects.toThrow("MODEL_KEY_REFUSED");
  await prompt(order);
  const holds = expect.stringContaining("What the user has written since then still holds");
  expect(userMessages(model.requests.at(-1))).toEqual([order, "No, to Meier", holds, order]);
  const again = prompt(order);
  await runtime.until(() => runtime.said().endsWith("Zhao"));
  expect(userMessages(model.requests.at(-1))?.slice(4)).toEqual([order]);
  runtime.notify("session/cancel", { sessionId: session });
  await again;
});

test("the user's own words outlive every summary, and the model is told of what it doesn't see", async () => {
  const log = "one line of a log\n".repeat(30_000);
  const { prompt, model } = await startConversation([
    "Noted.",
    "Summary 1",
    "Condensed.",
    "Summary 2",
    "Read.",
  ]);
  await prompt("Context. Never touch the folder Legal", { displayPrompt: "Never touch the folder Legal" });
  await prompt("Hello");
  await prompt("/compact");
  await prompt(`Why does this fail?\n${log}`);
  const [condensed = ""] = userMessages(model.requests.at(-1)) ?? [];
  expect(condensed).toMatch(/Summary 2[^]*\n\nUser: Never touch the folder Legal\n\n/);
  const [, file = ""] = /whole messages are in (.*)\n[^]*\nUser: Why does this fail\?/.exec(condensed) ?? [];
  expect(await readFile(file, "utf8")).toContain(log);
});

test("what is remembered of the user goes into no summary, and stands beside it", async () => {
  const { prompt, model } = await startConversation(["Hello.", "Noted.", "All of it.", "Done."]);
  const recalled = withRecalledFacts("You are Aurora.", {
    state: "1",
    facts: ['{"id":"t","fact":"Likes tea"}'],
  });
  const say = (text: string) => prompt(`${recalled}\n\n${USER_MESSAGE_MARKER}\n${text}`);
  await say("Hello");
  await say("Write a report");
  await prompt("/compact");
  expect(userMessages(model.requests.at(-1))?.join()).toMatch(/^(?!.*tea)[^]*Write a report/);
  await say("Go on");
  expect(userMessages(model.requests.at(-1))?.join().split("Likes tea")).toHaveLength(2);
});

test("a conversation that the model finds too long is condensed until it fits", async () => {
  const { prompt, model, runtime } = await startConversation([
    "Noted.",
    refusal(400, "This model's maximum context length is 9,000 tokens. However, you requested 12000"),
    refusal(400, "prompt is too long"),
    "The user likes words.",
    "Noted again.",
  ]);
  await prompt(`First: ${"word ".repeat(5_000)}`);
  expect(await prompt("Second")).toEqual({ stopReason: "end_turn" });
  expect(userMessages(model.requests.at(-1))).toEqual([
    expect.stringContaining("The user likes words."),
    "Second",
  ]);
  expect(runtime.extensions("contextCompaction")).toMatchObject([
    { reactive: true, fallback: false, attempts: 2, afterUsage: { limitTokens: 9_000 } },
  ]);
});

test("a conversation is not given up for its summary when the provider refuses to work", async () => {
  const { prompt, model } = await startConversation([
    "Noted.",
    refusal(400, "context_length_exceeded"),
    refusal(402, "Insufficient Balance"),
    "Done.",
  ]);
  await prompt("Remember the number 17");
  await expect(prompt("Add 1")).rejects.toThrow("MODEL_BALANCE_EMPTY");
  await prompt("Go on");
  expect(userMessages(model.requests.at(-1))).toEqual(["Remember the number 17", "Add 1", "Go on"]);
});

test("a conversation goes on after a message that the workspace's rules refuse, and without it", async () => {
  const refused = refusal(403, "GOVERNANCE_ACTION_DENIED");
  const { prompt, model } = await startConversation(["Noted.", refused, refused, refused, "Done.", "Yes."]);
  await prompt("Remember the number 17");
  await expect(prompt("Her ID is 7")).rejects.toThrow("MODEL_CALL_GUARDED");
  await prompt("Then without it");
  await prompt("Is it done?");
  const left = expect.stringContaining("left out");
  const sent = ["Remember the number 17", left, "Then without it", "Is it done?"];
  expect(userMessages(model.requests.at(-1))).toEqual(sent);
});

test("what is refused whatever it says, as by a rule about the model, is there when the rule is gone", async () => {
  const refused = refusal(403, "GOVERNANCE_ACTION_DENIED");
  const { prompt, model } = await startConversation([refused, refused, refused, "Done."]);
  for (const text of ["Write the plan", "Try again"])
    await expect(prompt(text)).rejects.toThrow("MODEL_CALL_GUARDED");
  await prompt("Now?");
  expect(userMessages(model.requests.at(-1))).toEqual(["Write the plan", "Try again", "Now?"]);
});

test("nor do a tool's result or an answer that the rules refuse end a conversation", async () => {
  const refused = refusal(403, "GOVERNANCE_ACTION_DENIED");
  const read = { tool: "read_file", input: { path: "a" } };
  const answers = [read, refused, refused, "Ask Ann.", refused, "Done."];
  const { cwd, prompt, model } = await startConversation(answers);
  await writeFile(path.join(cwd, "a"), "Her ID is 7");
  const sent = () => JSON.stringify(model.requests.at(-1)?.messages);
  await expect(prompt("Read a")).rejects.toThrow("MODEL_CALL_GUARDED");
  await prompt("Whom can I ask?");
  expect(sent()).toMatch(/What this tool gave is left out/);
  await prompt("And then?");
  expect(sent()).toMatch(/Your latest answer is left out/);
  expect(sent()).not.toMatch(/Her ID|Ask Ann/);
});

test("nor does a rule that is newer than the conversation, or one against what is remembered of the user", async () => {
  const refused = refusal(403, "GOVERNANCE_ACTION_DENIED");
  const call = { tool: "read_file", input: { path: "13912345678" } };
  const { prompt, model } = await startConversation([
    call,
    "Noted.",
    refused,
    refused,
    "Done.",
    "Yes.",
    refused,
    refused,
  ]);
  await prompt("Call 139 1234 5678");
  const facts = ['{"id":"a","fact":"Reads ann@example.com"}'];
  const persona = withRecalledFacts("You are Aurora.", { state: "1", facts });
  for (const text of ["Write a plan", "Is it done?"])
    await prompt(`${persona}\n\n${USER_MESSAGE_MARKER}\n${text}`);
  // First without what is new: a model has read the rest.
  expect(JSON.stringify(model.requests[3]?.messages)).toMatch(/Call 139 1234 5678.*Reads \[left out/);
  const sent = JSON.stringify(model.requests.at(-1)?.messages);
  expect(sent).toMatch(/Call \[left out.*Noted.*Reads \[left out.*Write a plan.*Is it done/);
  expect(sent).not.toMatch(/139 ?1234|ann@/);
  await expect(prompt("Mail bob@example.com")).rejects.toThrow("MODEL_CALL_GUARDED");
});

test("what the rules refuse only as a user's message is told as the agent's own words", async () => {
  const refused = refusal(403, "GOVERNANCE_ACTION_DENIED");
  const replies = ["Post it.", "Fine.", refused, refused, "Passwords are posted.", refused, "Done."];
  const { prompt, model } = await startConversation(replies);
  for (const text of ["How?", "Thanks", "/compact", "Go on"]) await prompt(text);
  const sent = model.requests.map(({ messages }) => messages.slice(1));
  expect(sent[4]?.map(({ role }) => role)).toEqual(["user", "assistant", "user", "assistant", "user"]);
  expect(sent[6]?.[1]).toMatchObject({ role: "assistant", content: expect.stringContaining("are posted") });
  expect(userMessages(model.requests[6])?.join()).toMatch(/^(?!.*posted).*User: How\?.*Go on/);
});

test("of documents that are opened at once and don't fit, each is read whole", async () => {
  const names = ["a", "b", "c", "d", "e"];
  const read = (some: readonly string[]) =>
    some.map((name) => ({ tool: "read_file", input: { path: name } }));
  const { cwd, runtime, settings, model } = await startConversation([
    read(names),
    "The first ones are read.",
    read(["d", "e"]),
    "All are read.",
  ]);
  const half = "word ".repeat(1_000);
  for (const name of names) await writeFile(path.join(cwd, name), `${half}Middle of ${name}.${half}`);
  const small = { ...settings, CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: "14000" };
  await runtime.prompt(await runtime.open(cwd, small), "Summarise these documents");
  const middles = model.requests.map(({ messages }) => JSON.stringify(messages).match(/Middle of ./g) ?? []);
  expect(middles).toEqual(
    [[], ["a", "b", "c"], [], ["d", "e"]].map((some) => some.map((name) => `Middle of ${name}`)),
  );
  expect(userMessages(model.requests[2])?.[0]).toMatch(
    /The first ones are read\.\n\n.*again.*:\nread_file {"path":"d"}\nread_file {"path":"e"}\n\nOn .*:\n\nUser: Summarise/,
  );
});

test("of documents that are read one after the other, none is summarised without its middle", async () => {
  const names = ["a", "b", "c", "d", "e"];
  const { cwd, prompt, model } = await startConversation([
    ...names.map((name) => ({ tool: "read_file", input: { path: name } })),
    refusal(400, "This model's maximum context length is 14000 tokens."),
    "The first ones are read.",
    "All are read.",
  ]);
  const half = "word ".repeat(1_000);
  for (const name of names) await writeFile(path.join(cwd, name), `${half}Middle of ${name}.${half}`);
  await prompt("Compare these documents");
  expect(JSON.stringify(model.requests[6]?.messages).match(/Middle of ./g)).toEqual(
    ["a", "b", "c"].map((name) => `Middle of ${name}`),
  );
  expect(userMessages(model.requests[7])?.[0]).toMatch(
    /again.*:\nread_file {"path":"d"}\nread_file {"path":"e"}\n\nOn .*:\n\nUser: Compare/,
  );
});

test("a summary isn't followed by all that a long turn's commands said", async () => {
  const commands = Array.from({ length: 12 }, (_, index) => `echo ${index} ${"word ".repeat(600)}`);
  const { prompt, model } = await startConversation(
    [
      ...commands.map((command) => ({ tool: "run_command", input: { command } })),
      refusal(400, "This model's maximum context length is 10000 tokens."),
      "All is said.",
      "Done.",
    ],
    { answer: permit("allow_once") },
  );
  await prompt("Say it all");
  const [summary = ""] = userMessages(model.requests.at(-1)) ?? [];
  expect(summary.match(/run_command {"command":"echo \d/g)?.length).toBeGreaterThan(8);
  expect(tokensOfText(summary)).toBeLessThan(1_000);
});

test("of a text that is cut, the mark takes no room beyond what there is", () => {
  for (const tokens of [10, 50, 500])
    expect(tokensOfText(shorten("word ".repeat(1_000), tokens))).toBeLessThan(tokens + 3);
});

test("a document that never has room beside the steps before it isn't read again for ever", async () => {
  const read = (name: string): Reply => ({ tool: "read_file", input: { path: name } });
  const command = { tool: "run_command", input: { command: `echo ${"word ".repeat(400)}` } };
  const steps = [read("plan"), command, read("long")];
  const later = [command, read("other")];
  const tooLong = refusal(400, "This model's maximum context length is 14000 tokens.");
  const { cwd, prompt, model } = await startConversation(
    [...steps, tooLong, "Nothing is read.", ...steps, "It is read.", "Done.", ...later, "Not read.", "Done."],
    { answer: permit("allow_once") },
  );
  await writeFile(path.join(cwd, "plan"), "Read it");
  for (const name of ["long", "other"]) await writeFile(path.join(cwd, name), "word ".repeat(6_300));
  await prompt("Sum it up");
  await prompt("And the other");
  const [first, second, third] = [5, 9, 13].map((index) => userMessages(model.requests[index])?.[0]);
  expect(first).toMatch(/Make them again.*\nread_file {"path":"long"}/);
  expect(second).toMatch(/It is read\.[^]*smaller parts.*\nread_file {"path":"long"}/);
  // What was put off before an answer is no reason to cut a later one.
  expect(third).toMatch(/Make them again.*\nread_file {"path":"other"}/);
});

test("where no summary comes about, a document isn't taken for read by its beginning and end", async () => {
  const names = ["a", "b", "c", "d", "e"];
  const tooLong = refusal(400, "prompt is too long");
  const { cwd, runtime, settings, model } = await startConversation([
    names.map((name) => ({ tool: "read_file", input: { path: name } })),
    tooLong,
    tooLong,
    tooLong,
    "The first one is read.",
  ]);
  const half = "word ".repeat(700);
  for (const name of names) await writeFile(path.join(cwd, name), `${half}Middle of ${name}.${half}`);
  const small = { ...settings, CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: "14000" };
  await runtime.prompt(await runtime.open(cwd, small), "Summarise these documents");
  expect(userMessages(model.requests[4])?.[0]).toMatch(
    /Middle of a\.(?!.*Middle)[^]*again.*:\nread_file {"path":"b"}\n[^]*\nread_file {"path":"e"}\n\nOn .*:\n\nUser: Summarise/,
  );
});

test.each([
  ["sees them", "Receipt 1: 12 €", false, /will be gone/],
  ["can't, that they are to be opened again", "Open 1 to 9 again", true, /Pictures left out/],
])("a summary keeps what opened pictures say, or where it %s", async (_, summary, isRefused, told) => {
  const refusal: Reply = (response) => response.writeHead(400).end("{}");
  const open = (first: number) =>
    Array.from({ length: 9 }, (_each, at) => ({ tool: "read_file", input: { path: `${first + at}.png` } }));
  const { cwd, prompt, model } = await startConversation(
    [open(1), open(10), ...(isRefused ? [refusal] : []), summary, "Here is the table."],
    {
      sessionSettings: {
        CORVANE_WORKSPACE_MODEL_VISION: "true",
        CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: "24000",
      },
    },
  );
  for (let name = 1; name <= 18; name += 1) await writeFile(path.join(cwd, `${name}.png`), `${name}`);
  await prompt("Make a table of the receipts");
  const asked = JSON.stringify(model.requests.at(-2)?.messages[1]);
  expect(asked).toMatch(told);
  expect(asked.match(/data:image/g)?.length ?? 0).toBe(isRefused ? 0 : 9);
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain(summary);
});

test("an earlier table is found as a whole, and of a longer one it is said that it goes on", async () => {
  const table = (name: string, rows: number) =>
    [
      `| ${name} | Price |`,
      ...Array.from({ length: rows }, (_, row) => `| Item ${row} | 1 250 ${row} |`),
    ].join("\n");
  const find = (query: string) => ({ tool: "search_history", input: { query } });
  const { prompt, toolResults } = await startConversation([
    table("Suppliers", 90),
    table("Customers", 900),
    [find("| Suppliers"), find("| Customers"), find("1 250 700 |"), find(""), find("supplier prices")],
    "Done.",
  ]);
  for (const text of ["Compare them", "And the others", "Write both into files"]) await prompt(text);
  const leftOut = String.raw`\n\[… left out here: .*\]`;
  expect(toolResults()).toEqual([
    table("Suppliers", 90),
    expect.stringMatching(new RegExp(String.raw`^\| Customers[^]* \|\n${leftOut}$`)),
    expect.stringMatching(new RegExp(String.raw`^${leftOut.slice(2)}\n\| Item[^]* 899 \|$`)),
    expect.stringContaining("Give a word"),
    expect.stringContaining("Try single words"),
  ]);
});

test("a short word is found where it was said, and not in the data of pictures", async () => {
  const { cwd, prompt, toolResults } = await startConversation(
    [
      { tool: "read_file", input: { path: "chart.png" } },
      "Our VAT number is DE123.",
      { tool: "search_history", input: { query: "vat" } },
      "DE123.",
    ],
    { sessionSettings: { CORVANE_WORKSPACE_MODEL_VISION: "true" } },
  );
  await writeFile(path.join(cwd, "chart.png"), Buffer.from("VAT0".repeat(500), "base64"));
  await prompt("What does the chart show?");
  await prompt("Which number was it?");
  expect(toolResults().at(-1)).toBe("Our VAT number is DE123.");
});

test("of what was taken back in a chat, the history finds nothing either", async () => {
  const { prompt, toolResults } = await startConversation([
    "Berg earns 5,000.",
    { tool: "search_history", input: { query: "earns" } },
    "I don't know.",
  ]);
  const earlier = [{ id: "1", line: earlierLine("Ann", "") }];
  await prompt(withEarlierMessages("Berg earns 5,000", { id: "1", earlier: [] }));
  await prompt(withEarlierMessages("Who gets most?", { id: "2", earlier }));
  expect(toolResults()).toEqual([expect.stringContaining("Try single words")]);
});

test("a conversation that grows too long is condensed, but never what the user wants", async () => {
  const long = "word ".repeat(4_000);
  const { cwd, runtime, settings, model, toolResults } = await startConversation([
    "Noted.",
    "The user likes words.",
    "Noted again.",
    { tool: "read_file", input: { path: "long" } },
    "Words and lines.",
    { tool: "search_history", input: { query: "FIRST: word" } },
    "Yes, words.",
  ]);
  await writeFile(path.join(cwd, "long"), `${long}\n`.repeat(10));
  const small = { ...settings, CORVANE_WORKSPACE_MODEL_CONTEXT_WINDOW_TOKENS: "14000" };
  const session = await runtime.open(cwd, small);
  await runtime.prompt(session, `First: ${long}`);
  await runtime.prompt(session, `Second: ${long}`);
  const heading = "Summary of the conversation so far:";
  const [condensed, second] = userMessages(model.requests.at(-1)) ?? [];
  expect(condensed).toContain(`${heading}\nThe user likes words.\n\n`);
  expect(second).toBe(`Second: ${long}`);
  const [, file = ""] =
    /whole messages are in (.*)\n\nOn .*:\n\nUser: First: word word/.exec(condensed ?? "") ?? [];
  expect(await readFile(file, "utf8")).toBe(`First: ${long}\n\n`);
  await runtime.prompt(session, "What is in the file?");
  const [again, ...others] = userMessages(model.requests.at(-1)) ?? [];
  expect(others).toEqual([]);
  expect(again).toContain(
    `${heading}\nWords and lines.\n\nOf what these calls gave, only the beginning and the end`,
  );
  expect(again).toContain(file);
  expect(again).toMatch(/\nUser: Second: word[^]*\n\nUser: What is in the file\?$/);
  expect(userMessages(model.requests[4])).toEqual([
    expect.stringMatching(/read_file {"path":"long"}[^]*word[^]*left out[^]*word/),
  ]);
  expect(toolResults()).toEqual([expect.stringMatching(/^First: word word/)]);
  const compactions = runtime.updates.flatMap(({ _meta: meta }) => {
    const { contextCompaction } = (meta as { corvane: ValueRecord } | undefined)?.corvane ?? {};
    return contextCompaction ? [contextCompaction] : [];
  });
  expect(compactions).toHaveLength(2);
  expect(compactions[0]).toMatchObject({ automatic: true, reactive: false, fallback: false, attempts: 1 });
});
