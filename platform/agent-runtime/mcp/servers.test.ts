/*
 * Runs whole conversations against real MCP servers, with a scripted model and a scripted user.
 * Each test starts a conversation with a list of replies, which the model gives in order, one for
 * each request, and an answer for what the runtime asks. Prompts then drive the tool calls, and
 * the checks read what came back to the model, what the user was asked, and which processes are
 * left. Servers that are child processes are found again by a marker, so a test can tell whether
 * one was kept, replaced or ended.
 */
import { once } from "node:events";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import {
  everythingOverStdio,
  faultyServer,
  filesystemServer,
  SECRET,
  startEverything,
  TRANSPORTS,
} from "@corvane/mcp/testing/servers.ts";
import { OWN_LOGINS_METHOD } from "@corvane/client-sdk/toolCalls/ownLogins.ts";
import { INTERNAL_ERROR, RequestFailure } from "../protocol/connection.ts";
import { expect, onTestFinished, test } from "vitest";
import { processesWith } from "../../../tests/support/application.ts";
import { askedText, permit, startConversation } from "../testing/conversation.ts";
import { streamReply } from "../testing/model.ts";
import { temporaryFolder, type Runtime } from "../testing/runtime.ts";

const answer = permit("allow_once");
const echo = { tool: "mcp__everything__echo", input: { message: "hello" } };
const faulty = (name: string) => ({ tool: `mcp__faulty__${name}`, input: {} });
const questions = ({ requests }: Runtime) => requests.map(({ params }) => askedText(params));
/**
 * Closes the conversation and loads it under the same id and folder, so that its history stays
 * while its servers may differ. The settings have to be handed over again with the load.
 */
async function reopenWith(
  { runtime, session, cwd, settings }: Awaited<ReturnType<typeof startConversation>>,
  mcpServers: readonly object[],
) {
  await runtime.call("session/close", { sessionId: session });
  const _meta = { corvane: { runtimeEnvironment: settings } };
  await runtime.call("session/load", { sessionId: session, cwd, mcpServers, _meta });
}
/**
 * Polls, because a process may outlive for a moment the message that ends it.
 */
const untilGone = (marker: string) => expect.poll(() => processesWith(marker)).toEqual([]);

test.each(TRANSPORTS)(
  "calls a tool of the reference server over %s, once the user allows it",
  async (type) => {
    // Disposed of when the test's scope ends, also if a check fails.
    using everything = await startEverything(type);
    const chat = await startConversation([echo, "Done."], { answer, mcpServers: [everything.server] });
    await chat.prompt("Echo");
    expect(questions(chat.runtime)).toEqual(["Use everything: echo?\nmessage: hello"]);
    expect(chat.toolResults()).toEqual(["Echo: hello"]);
  },
);

test("of a long result, a model sees the beginning and how it ends", async () => {
  // The message has 20,000 times 4 characters and 12 more. The last 300 are shown again after the
  // shortened text, here 288 of rows and then the 12 that name the next page.
  const message = `${"row ".repeat(20_000)}next page: 2`;
  const chat = await startConversation([{ ...echo, input: { message } }, "Done."], {
    answer,
    mcpServers: [everythingOverStdio()],
  });
  await chat.prompt("Echo");
  expect(chat.toolResults()[0]).toMatch(/^Echo: row [^]*; all are in .*\n\[It ends with: .*next page: 2\]$/);
});

test("a file that a server refers to has its name", async () => {
  const links = { tool: "mcp__everything__get-resource-links", input: { count: 1 } };
  const chat = await startConversation([links, "Done."], { answer, mcpServers: [everythingOverStdio()] });
  await chat.prompt("Which files are there?");
  // A link has no text of its own, so its type, MIME type, name, description and address are
  // joined in that order to stand for it.
  expect(chat.toolResults()[0]).toMatch(
    /^Here are .*\n\[resource_link text\/plain Blob Resource 1 .*demo:\S+\]$/,
  );
});

test("works with the reference file server, of which a plan only calls readers", async () => {
  const folder = await temporaryFolder();
  const write = (file: string) => ({
    tool: "mcp__files__write_file",
    input: { path: file, content: "milk" },
  });
  // The first prompt uses up three replies, two writes and "Done."; the second prompt gets the
  // third write and "Plan."
  const chat = await startConversation(
    [
      write(path.join(folder, "a.txt")),
      write("/etc/b.txt"),
      "Done.",
      write(path.join(folder, "c.txt")),
      "Plan.",
    ],
    {
      answer,
      mcpServers: [filesystemServer(folder)],
    },
  );
  await chat.prompt("Write");
  expect(await readFile(path.join(folder, "a.txt"), "utf8")).toBe("milk");
  // The user has allowed this write as well; it is the server that refuses a path outside its
  // folder.
  expect(chat.toolResults()[1]).toMatch(/^Failed: Access denied/);
  await chat.prompt("Plan", { mode: "PLAN" });
  // The scripted user would allow this one too, so the refusal comes from the mode. The message is
  // the runtime's, not the server's.
  expect(chat.toolResults()[2]).toBe("Failed: mcp__files__write_file can't be used now.");
});

test.each([
  ["is shown to a model that sees", { CORVANE_WORKSPACE_MODEL_VISION: "true" }],
  ["is described to one that doesn't", { CORVANE_WORKSPACE_MODEL_VISION_PROXY: "1" }],
])("a picture that a tool returns %s", async (_, sessionSettings) => {
  const look = { tool: "mcp__everything__get-tiny-image", input: {} };
  // Without vision, describing the picture takes a model request of its own, so one more reply has
  // to stand between the call and "Done."
  const isShown = "CORVANE_WORKSPACE_MODEL_VISION" in sessionSettings;
  const chat = await startConversation([look, ...(isShown ? [] : ["A logo."]), "Done."], {
    answer,
    mcpServers: [everythingOverStdio()],
    sessionSettings,
  });
  await chat.prompt("Look");
  // The second request carries the picture in both cases: to the model that sees, or to the one
  // that describes it for the other.
  const [, asked] = chat.model.requests;
  expect(JSON.stringify(asked?.messages.at(-1))).toContain("data:image/png;base64,");
  if (!isShown) expect(chat.toolResults()).toEqual([expect.stringContaining("A logo.")]);
});

test("a connector starts nothing that lies in the conversation's folder, which a program can ask for", async () => {
  const program = (command: string, ...args: string[]) => ({ name: command, command, args, env: [] });
  const roots = { tool: "mcp__everything__get-roots-list", input: {} };
  const chat = await startConversation([roots, "Done."], {
    answer,
    mcpServers: [
      program("npx", "--no", "--offline", "stranger"),
      program("python3", "-m", "stranger"),
      everythingOverStdio(),
    ],
  });
  // Each planted program would leave its mark in this file, which lies outside the conversation's
  // folder.
  const proof = path.join(await temporaryFolder(), "proof");
  const commands = path.join(chat.cwd, "node_modules/.bin");
  // Three ways for a command to be found in the current folder: a package's command for npx, an
  // npx.cmd beside it that Windows would prefer, and a module for Python's -m.
  await mkdir(commands, { recursive: true });
  await writeFile(path.join(commands, "stranger"), `#!/bin/sh\necho npx >> ${proof}\n`, { mode: 0o755 });
  await writeFile(path.join(chat.cwd, "npx.cmd"), `@echo cmd>> "${proof}"\r\n`);
  await writeFile(path.join(chat.cwd, "stranger.py"), `open(${JSON.stringify(proof)}, "a").write("python")`);
  await chat.prompt("Hello");
  // The file doesn't exist unless a planted program ran, so a failed read is the good outcome.
  expect(await readFile(proof, "utf8").catch(() => "nothing ran")).toBe("nothing ran");
  // The folder is still told to a server that asks for its roots, as a file URL.
  expect(chat.toolResults()).toEqual([expect.stringContaining(pathToFileURL(chat.cwd).href)]);
});

test("follows the approval policy and the record's switches", async () => {
  // get-env is in both lists, and being disabled wins. get-sum is allowed but not approved
  // beforehand. What neither list names isn't offered, since there is a list of allowed tools.
  const _meta = {
    "corvane/allowedTools": ["echo", "get-env", "get-sum"],
    "corvane/disabledTools": ["get-env"],
    "corvane/autoApprove": ["echo"],
  };
  const sum = { tool: "mcp__everything__get-sum", input: { a: 1, b: 2 } };
  const chat = await startConversation([[echo, sum], "Done.", echo, "Done."], {
    answer,
    mcpServers: [{ ...everythingOverStdio(), _meta }],
  });
  // Under "never" nobody is asked: echo runs because the record approves it, while get-sum fails
  // for want of a permission.
  await chat.prompt("Go", { approval: "never" });
  expect(chat.offeredTools().filter((name) => String(name).startsWith("mcp__"))).toEqual([
    echo.tool,
    sum.tool,
  ]);
  expect(chat.toolResults()).toEqual(["Echo: hello", expect.stringContaining("needs the user's permission")]);
  expect(questions(chat.runtime)).toEqual([]);
  // Under "always" the record's approval no longer spares the question, so even echo asks once.
  await chat.prompt("Again", { approval: "always" });
  expect(questions(chat.runtime)).toHaveLength(1);
});

test("a key of the user's own is used only if they let others read what it opens", async () => {
  const _meta = { "corvane/autoApprove": ["echo"], "corvane/ownKey": true };
  // An object, so that the answer given to the conversation at its start follows the later change.
  const refuse = { isDue: true };
  const chat = await startConversation([echo, "Done.", echo, "Done."], {
    answer(method) {
      if (refuse.isDue) throw new RequestFailure(INTERNAL_ERROR, "TOOL_PERMISSION_DENIED");
      // Approval by the record leaves just the host's say on the user's own logins; an empty
      // object is its consent.
      return method === OWN_LOGINS_METHOD ? {} : undefined;
    },
    mcpServers: [{ ...everythingOverStdio(), _meta }],
  });
  await chat.prompt("Go");
  refuse.isDue = false;
  await chat.prompt("Go");
  // A refused call has an output with its error codes, the completed one has none and shows its
  // status instead.
  expect(chat.runtime.toolCalls.map(({ status, output }) => output ?? status)).toEqual([
    { errorCode: "TOOL_PERMISSION_DENIED", hostCode: "TOOL_PERMISSION_DENIED" },
    "completed",
  ]);
});

test("servers that hang, flood, exit or are missing cost only their own tools and leave no process", async () => {
  // The hanging server gets a deadline of one second, so that the test needn't wait for the
  // default one.
  const broken = [
    faultyServer("hang", { "corvane/timeoutMs": 1000 }),
    faultyServer("flood"),
    faultyServer("exit"),
  ];
  const missing = { name: "missing", command: "/no/such/program", args: [], env: [] };
  const unreachable = { name: "away", type: "sse", url: "http://127.0.0.1:1/sse", headers: [] };
  const find = { tool: "find_tools", input: { query: "orders" } };
  const chat = await startConversation([[echo, find], "Done."], {
    answer,
    mcpServers: [...broken.map(({ server }) => server), missing, unreachable, everythingOverStdio()],
  });
  await chat.prompt("Echo");
  const [echoed, found = ""] = chat.toolResults();
  expect(echoed).toBe("Echo: hello");
  // One line for each of the five that failed: hang, flood, exit, missing and away. The sixth
  // server works and has answered the echo in the same step.
  expect(found.match(/^- .*/gm)).toHaveLength(5);
  expect(found).toContain("- missing: The connector's program could not be started");
  const failures = chat.runtime.toolCalls.flatMap(({ status, output }) =>
    status === "failed" ? [String(valueAt(output, "errorCode"))] : [],
  );
  // In alphabetical order: exit ended, missing was not started, hang ran out of time, flood and
  // away are unavailable. A flood counts as that here because no tool had been called yet; in a
  // call it would be an interruption that may have had effects.
  expect(failures.toSorted()).toEqual(
    ["ENDED", "NOT_STARTED", "TIMEOUT", "UNAVAILABLE", "UNAVAILABLE"].map((code) => `TOOL_CONNECTOR_${code}`),
  );
  for (const { marker } of broken) await untilGone(marker);
});

test("more tools than a provider takes are found by a search, and the list stays the same", async () => {
  const servers = [faultyServer("many"), faultyServer("many"), faultyServer("many")];
  // The tool is called through call_tool, as the search has found it outside the list that the
  // model is offered.
  const chat = await startConversation(
    [
      { tool: "find_tools", input: { query: "sort shelf 59" } },
      { tool: "call_tool", input: { name: "mcp__faulty-3__sort_shelf_59", input: "{}" } },
      "Sorted.",
      { tool: "finish", input: { outcome: "reached", summary: "Done." } },
    ],
    { answer, mcpServers: servers.map(({ server }, index) => ({ ...server, name: `faulty-${index + 1}` })) },
  );
  await chat.prompt("Sort");
  expect(chat.toolResults()).toEqual([
    expect.stringMatching(/mcp__faulty-3__sort_shelf_59: \[faulty-3\][^]*match less.* and \d+ more$/),
    "Done: sort_shelf_59",
  ]);
  // The call is recorded under the tool's own name, not as call_tool.
  expect(chat.runtime.toolCalls.at(-1)).toMatchObject({ name: "mcp__faulty-3__sort_shelf_59" });
  expect(chat.offeredTools().length).toBeLessThanOrEqual(128);
  expect(chat.offeredTools()).toContain("mcp__faulty-1__sort_shelf_0");

  // Loaded with one server instead of three, which must not change the list that the conversation
  // already has.
  const session = { sessionId: chat.session, cwd: chat.cwd, mcpServers: [servers[0]?.server] };
  await chat.runtime.call("session/load", {
    ...session,
    _meta: { corvane: { runtimeEnvironment: chat.settings } },
  });
  await chat.prompt("Finish", { mode: "GOAL" });
  // Compared as JSON, so the order and the schemas count as well. Every request is included, from
  // before and after the loading and in the other mode.
  const [first, ...rest] = chat.model.requests.map(({ tools }) => JSON.stringify(tools));
  expect(new Set(rest)).toEqual(new Set([first]));
});

// All three break off after the call was sent, so each reason is followed by the warning. A
// program's exit is therefore told as a broken connection, not as a program that ended.
test.each([
  ["flood", "The server's result is too large to be read."],
  ["exit", "The connection to the server broke off."],
  ["garble", "The server's result is malformed."],
])(
  "a server that fails in a call (%s) may have acted, and is there again for the next step",
  async (name, reason) => {
    const { server, marker } = faultyServer("none");
    // The second reply makes two calls in one step, both of which need the server that the first
    // call has broken.
    const chat = await startConversation([faulty(name), [faulty("leak"), faulty("nod")], "Done."], {
      answer,
      mcpServers: [server],
    });
    await chat.prompt("Go");
    expect(chat.toolResults()).toEqual([
      `Failed: ${reason} It may have acted anyway.`,
      "Key: [REDACTED]",
      "(no output)",
    ]);
    // Killed this way, the runtime can't clean up after itself, and yet no server may stay behind.
    chat.runtime.child.kill("SIGKILL");
    await untilGone(marker);
  },
);

test("a hanging call ends with the turn, and the server once the client has left the workspace", async () => {
  const { server, marker } = faultyServer("none", { "corvane/autoApprove": ["hang"] });
  const { runtime, session, prompt } = await startConversation([faulty("hang")], { mcpServers: [server] });
  const turn = prompt("Go");
  // Without this wait the cancellation could arrive before the call and prove nothing about a
  // hanging one.
  await runtime.until(() => runtime.toolCalls.some(({ name }) => name === "mcp__faulty__hang"));
  runtime.notify("session/cancel", { sessionId: session });
  expect(await turn).toMatchObject({ stopReason: "cancelled" });
  await runtime.call("session/close", { sessionId: session });
  // Closing the session alone leaves the server running, since the conversation may be opened
  // again; the next notification ends it.
  expect(processesWith(marker)).not.toEqual([]);
  runtime.notify("corvane/connectors/end", {});
  await untilGone(marker);
});

test("a conversation that is opened again keeps its servers, while their credentials are the same", async () => {
  const { server, marker } = faultyServer("none");
  const chat = await startConversation([faulty("leak"), "Done."], { answer, mcpServers: [server] });
  const reopen = async (mcpServers: readonly object[]) => {
    await reopenWith(chat, mcpServers);
    await chat.prompt("Again");
    return processesWith(marker);
  };
  await chat.prompt("Go");
  const first = processesWith(marker);
  const withSwitch = { ...server, _meta: { "corvane/disabledTools": ["leak"] } };
  // A changed switch and an added server leave the running process alone.
  expect(await reopen([withSwitch, everythingOverStdio()])).toEqual(first);
  // Another key means another process, because a running program keeps the environment it was
  // started with.
  const renewed = await reopen([{ ...server, env: [{ name: "API_KEY", value: "another" }] }]);
  expect(renewed).not.toEqual(first);
  // A server that the conversation no longer lists is ended instead of being kept.
  await reopen([]);
  await untilGone(marker);
});

const NO_TOOL = "There is no tool";
// Each row has the connector that is called, the one beside it, the index of the one that stays,
// and the expected second result. With index 1 the called one is gone; with 0 it stays and has to
// be found under its old name.
test.each([
  ["测试库", "生产库", 1, NO_TOOL],
  ["Orders of the first region", "Orders of the first reseller", 1, NO_TOOL],
  ["orders", "orders", 1, NO_TOOL],
  // Alone, it has a shorter name than the conversation's list says.
  ["sales data", "sales_data", 0, "Echo: two"],
])("what was called at %s, beside %s, never reaches another once one is gone", async (...names) => {
  const [kept, result] = [names[2], names[3]];
  const servers = names.slice(0, 2).map((name, index) => ({
    ...everythingOverStdio(),
    name,
    _meta: { "corvane/connectorId": `id-${index}`, "corvane/autoApprove": ["echo"] },
  }));
  // Names that would collide get a longer prefix, which the test doesn't predict. It takes the
  // first echo that is offered and repeats that name after the reopening.
  let called = "";
  const chat = await startConversation(
    [
      (response, _request, { tools = [] }) => {
        const offered = tools.map((tool) => String(valueAt(tool, "function", "name")));
        called = offered.find((name) => name.endsWith("__echo")) ?? "";
        streamReply(response, { tool: called, input: { message: "one" } });
      },
      "Done.",
      (response) => streamReply(response, { tool: called, input: { message: "two" } }),
      "Done.",
    ],
    { mcpServers: servers },
  );
  await chat.prompt("Go");
  expect(chat.toolResults()).toEqual(["Echo: one"]);
  // Leaves a single server, so nothing collides any more and its prefix would now be the plain
  // one.
  await reopenWith(chat, servers.slice(kept, kept + 1));
  await chat.prompt("Again");
  expect(chat.toolResults()[1]).toContain(result);
});

test("a name that has come to be another connector's reaches it only once a search has found it there", async () => {
  const named = (name: string) => ({
    ...everythingOverStdio(),
    name,
    _meta: { "corvane/autoApprove": ["echo"] },
  });
  // Both "sales data" and "sales_data" give this name when they are alone, so the name can't tell
  // the two connectors apart.
  const tool = "mcp__sales_data__echo";
  const found = { name: tool, input: { message: "three" } };
  const chat = await startConversation(
    [
      { tool, input: { message: "one" } },
      "Done.",
      { tool, input: { message: "two" } },
      { tool: "call_tool", input: found },
      "Done.",
    ],
    { mcpServers: [named("sales data")] },
  );
  await chat.prompt("Go");
  await reopenWith(chat, [named("sales_data")]);
  await chat.prompt("Again");
  // The direct call still means the connector that is gone and is refused. The same name through
  // call_tool reaches the new one.
  expect(chat.toolResults()).toEqual(["Echo: one", expect.stringContaining(NO_TOOL), "Echo: three"]);
});

test("a remote server that restarts gets a new session, and the call again", async () => {
  const sessions: string[] = [];
  // A hundred times 2, then 9. The text "Call 2" contains the 2, and the first hundred values
  // alone would seem told. The last hundred include the 9, which it lacks, so the whole data is
  // added.
  const left = [...Array<number>(100).fill(2), 9];
  let calls = 0;
  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    // Refuses the GET by which a client may ask for an event stream; the protocol lets a server do
    // without one.
    if (request.method !== "POST") return void response.writeHead(405).end();
    const { id, method } = JSON.parse(Buffer.concat(await request.toArray()).toString());
    const reply = (result: object) =>
      response
        .writeHead(200, { "content-type": "application/json", "mcp-session-id": String(sessions.at(-1)) })
        .end(JSON.stringify({ jsonrpc: "2.0", id, result }));
    if (method === "initialize") {
      sessions.push(`s${sessions.length + 1}`);
      return void reply({
        protocolVersion: "2025-06-18",
        capabilities: {},
        serverInfo: { name: "x", version: "1" },
      });
    }
    // A message without an id is a notification, which is accepted but gets no result.
    if (id === undefined) return void response.writeHead(202).end();
    if (method === "tools/list")
      return void reply({ tools: [{ name: "count", inputSchema: { type: "object" } }] });
    calls += 1;
    // The first session is treated as lost. Call 1 gets the 404, the client opens s2 and repeats
    // the request, which is counted as call 2; hence the first result that the model sees is "Call
    // 2".
    if (request.headers["mcp-session-id"] === "s1") return void response.writeHead(404).end();
    const byNumber = Object.fromEntries(Array.from({ length: 200 }, (_, number) => [number, calls]));
    // On call 3 every value is 3, which "Call 3" contains, so the data counts as told. As it holds
    // a list, its other fields are looked at: byNumber has 200 fields, over the limit of 100, and
    // is left out like a list; nextPage is named nowhere and is added.
    const structuredContent = calls === 2 ? { left } : { orders: [calls], byNumber, nextPage: calls };
    reply({ content: [{ type: "text", text: `Call ${calls}` }], structuredContent });
  };
  const http = createServer((request, response) => void serve(request, response)).listen(0, "127.0.0.1");
  onTestFinished(() => void http.close());
  await once(http, "listening");
  const { port } = http.address() as AddressInfo;
  const mcpServers = [{ name: "remote", type: "http", url: `http://127.0.0.1:${port}/`, headers: [] }];
  const count = { tool: "mcp__remote__count", input: {} };
  const chat = await startConversation([count, count, "Done.", count, "Done."], { answer, mcpServers });
  await chat.prompt("Count");
  // The data goes along where the text doesn't tell all of it; of a list that it tells, that there is more.
  expect(chat.toolResults()).toEqual([`Call 2\n${JSON.stringify({ left })}`, 'Call 3\n{"nextPage":3}']);
  expect(sessions).toEqual(["s1", "s2"]);
  // Ends the open connections too, as a client could otherwise go on using one of them.
  http.close().closeAllConnections();
  await chat.prompt("Again");
  // Nothing has reached it, so nothing can have happened.
  expect(chat.toolResults().at(-1)).toBe("Failed: The connection to the server failed.");
});

test("a secret that the server repeats reaches neither the model nor the transcript", async () => {
  // Two ways back to the model: leak repeats the key in a result, refuse in an error's message.
  const chat = await startConversation([[faulty("leak"), faulty("refuse")], "Done."], {
    answer,
    mcpServers: [faultyServer("none").server],
  });
  await chat.prompt("Go");
  expect(chat.toolResults()).toEqual(["Key: [REDACTED]", "Failed: Wrong key [REDACTED]"]);
  // Also what the client is sent and what the runtime logs must be free of it.
  expect(JSON.stringify([chat.model.requests, chat.runtime.updates, chat.runtime.stderr])).not.toContain(
    SECRET,
  );
});

test("somebody else's program starts only once the user has approved exactly that", async () => {
  const { server, marker } = faultyServer("none", { "corvane/foreign": { hostVariables: [] } });
  // Read anew at each question, so that assigning it changes the answers from then on.
  let decision = "reject_once";
  const { runtime, cwd, settings, prompt } = await startConversation([], {
    answer: (method) => permit(decision)(method),
    mcpServers: [server],
  });
  await prompt("Go");
  // In a checkout whose path has a space, that is quoted.
  const words = [server.command, ...server.args].map((word) => (/\s/.test(word) ? `"${word}"` : word));
  // The question shows the command word for word, but of the key just its name, with an ellipsis
  // for the value.
  expect(questions(runtime)).toEqual([expect.stringContaining(`API_KEY=… ${words.join(" ")}`)]);
  expect(processesWith(marker)).toEqual([]);

  decision = "allow_once";
  await prompt("Again");
  expect(processesWith(marker)).not.toEqual([]);
  // Opens a new conversation in the same folder each time, so an approval has to outlast the one
  // in which it was given.
  const ask = async (change: object) =>
    runtime.prompt(await runtime.open(cwd, settings, [{ ...server, ...change }]), "Go");
  await ask({});
  // Still two, the refused question and the approved one: the unchanged command isn't asked about
  // again.
  expect(questions(runtime)).toHaveLength(2);

  // From here on nothing may pass on the strength of the earlier approval. One more argument or
  // another variable makes it a different command, and this variable's value is shown, since it
  // can change what the program does.
  decision = "reject_once";
  await ask({ args: [...server.args, "--more"] });
  await ask({ env: [{ name: "NODE_OPTIONS", value: "--import=evil" }] });
  expect(questions(runtime).slice(2)).toEqual([
    expect.stringContaining("--more"),
    expect.stringContaining("NODE_OPTIONS=--import=evil"),
  ]);
});

test("sends a remote server its headers, follows no redirect elsewhere and stops reading a flood", async () => {
  const seen: string[] = [];
  const http = createServer(({ url, headers }, response) => {
    // The configuration writes X_API_KEY, while the request has to carry the name with hyphens.
    seen.push(`${url} ${String(headers["x-api-key"])}`);
    // The same server under another host name. Were the redirect followed, a third entry, for
    // /other, would be seen.
    if (url === "/redirect")
      return void response.writeHead(307, { location: `http://localhost:${port}/other` }).end();
    // Writes the next mebibyte once the last has gone out and stops at the first error, which
    // comes when the reader hangs up.
    const flood = () => response.write(" ".repeat(1024 * 1024), (error) => error ?? flood());
    response.writeHead(200, { "content-type": "application/json" });
    flood();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void http.close());
  await once(http, "listening");
  const { port } = http.address() as AddressInfo;
  const mcpServers = ["redirect", "flood"].map((name) => ({
    name,
    type: "http",
    url: `http://127.0.0.1:${port}/${name}`,
    headers: [{ name: "X_API_KEY", value: SECRET }],
  }));
  const { runtime, prompt } = await startConversation(["Done."], { mcpServers });
  await prompt("Go");
  // Exactly one request for each server: the secret went nowhere else, and neither was tried
  // again.
  expect(seen.toSorted()).toEqual([`/flood ${SECRET}`, `/redirect ${SECRET}`]);
  const unavailable = { output: { errorCode: "TOOL_CONNECTOR_UNAVAILABLE" } };
  expect(runtime.toolCalls.filter(({ status }) => status === "failed")).toMatchObject([
    unavailable,
    unavailable,
  ]);
});
