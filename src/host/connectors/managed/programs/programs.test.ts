/*
 * Runs the two bridges and the wrapper as real child processes against a fixture that installs
 * connectors and can swap the tool for a shell script. The bridges are driven by the official MCP
 * client where it suffices, and by raw lines on standard input where a test needs malformed,
 * repeated or cancelled messages. Many steps change the connection's files while a bridge is
 * running, to show that it checks them again for each request. Within such a test the steps build
 * on each other, so their order can't be changed freely.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFile, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { createInterface } from "node:readline";
import type { StdioMcpServer } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, onTestFinished, test } from "vitest";
import { ZSXQ_CONNECTOR } from "../../../../main/connectors/localCliToolSettings.ts";
import { executeFile } from "../../../processes/programs.ts";
import { eventually, managedConnectorsFixture, owner } from "../testing/managedConnectors.ts";

const startConnectors = managedConnectorsFixture();
const code = (name: string) => `RUDUZOROR_MCP_${name}`;
/**
 * The shape of a tool result. A refusal outside the tool call rejects in the client instead, and
 * the tests keep the two apart.
 */
const result = (text: unknown, isError: boolean) => ({ content: [{ type: "text", text }], isError });

async function connected(provider: "wecom-mcp" | "zsxq-cli") {
  const fixture = await startConnectors();
  const { id } = await fixture.install(provider);
  const resolve = provider === "wecom-mcp" ? "resolveWecom" : "resolveZsxq";
  return { ...fixture, id, server: (await fixture.connectors[resolve](owner, id))! };
}

async function officialClient({ command, args, env }: StdioMcpServer) {
  const client = new Client({ name: "test", version: "1" });
  // HOST_SECRET stands for a variable of the host that must not reach the tool.
  const variables = { ...Object.fromEntries(env.map(({ name, value }) => [name, value])), HOST_SECRET: "1" };
  await client.connect(new StdioClientTransport({ command, args: [...args], env: variables }));
  onTestFinished(() => client.close());
  return client;
}

/** For what the official client never sends, or doesn't wait for. */
function rawClient({ command, args }: StdioMcpServer) {
  const child = spawn(command, args);
  onTestFinished(() => void child.kill());
  // Writing to a bridge that has already exited emits an error here, which would fail the run if
  // nobody listened.
  child.stdin.on("error", () => undefined);
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  // A string is sent as it is, an object gets its `jsonrpc` member. The response is simply the
  // next line, not matched by id, so a caller must know which response is due.
  async function exchange(message: object | string) {
    const line = typeof message === "string" ? message : JSON.stringify({ jsonrpc: "2.0", ...message });
    child.stdin.write(`${line}\n`);
    return JSON.parse((await lines.next()).value!);
  }
  return { child, exchange };
}

test("the WeCom bridge serves the official client", async () => {
  const { connectors, id, server, replaceTool, filesOf } = await connected("wecom-mcp");
  const client = await officialClient(server);
  expect((await client.listTools()).tools).toMatchObject([
    { name: "todo.create", inputSchema: { required: ["title"], $defs: { Title: { type: "string" } } } },
    { name: "todo.list" },
  ]);
  expect([await client.listResources(), await client.listPrompts(), await client.ping()]).toEqual([
    { resources: [] },
    { prompts: [] },
    {},
  ]);
  // The title looks like an option on purpose. It has to come back from the list as plain text.
  await client.callTool({ name: "todo.create", arguments: { title: "--profile 牛奶" } });
  const list = () => client.callTool({ name: "todo.list" });
  expect(await list()).toEqual(result(expect.stringContaining('["--profile 牛奶"]'), false));
  // A name outside the catalog is rejected as a request, not returned as a failed tool result.
  await expect(client.callTool({ name: "auth.init" })).rejects.toThrow(code("INVALID"));

  // The first script prints its arguments and HOST_SECRET: the trailing space with nothing after
  // it shows that the variable was absent. An empty script succeeds without output, which becomes
  // "{}". The third writes a path to standard error, and only a code comes back. `yes` never stops
  // by itself, so the output limit has to end it.
  for (const [commands, expected] of [
    ['printf %s "$* $HOST_SECRET"', result("todo list --json {} ", false)],
    ["", result("{}", false)],
    ["echo /home/ann >&2; exit 3", result(code("OPERATION_FAILED"), true)],
    ["exec yes", result(code("RESPONSE_TOO_LARGE"), true)],
  ] as const) {
    await replaceTool("wecom-mcp", commands);
    expect(await list()).toEqual(expected);
  }
  // The client stays connected, so the bridge must notice the change in the state. A call turns
  // the failure into a result, while a listing rejects.
  await connectors.disconnect(owner, id);
  expect(await list()).toEqual(result(code("AUTH_REQUIRED"), true));
  await expect(client.listTools()).rejects.toThrow(code("AUTH_REQUIRED"));
  // One more byte changes the digest. It shows only on a new start, since a running bridge keeps
  // the catalog it has read.
  await appendFile(filesOf("wecom-mcp").toolCatalog, " ");
  await expect(executeFile(server.command, server.args)).rejects.toMatchObject({
    code: 1,
    stderr: `${code("INSTALL_INTEGRITY")}\n`,
  });
});

test("the Zsxq bridge serves the official client", async () => {
  const { connectors, id, server, filesOf, stateOf, invoke } = await connected("zsxq-cli");
  const files = filesOf("zsxq-cli");
  const client = await officialClient(server);
  const call = (name: string, ...args: unknown[]) => client.callTool({ name, arguments: { args } });
  await call("note", "+create", "--text", "milk");
  expect(await call("note", "+list")).toEqual(result(expect.stringContaining('["milk"]'), false));
  // The bridge lets this argument through. The wrapper refuses it, so the code arrives in a
  // result.
  expect(await call("note", "--profile=x")).toEqual(result(code("ACCESS_DENIED"), true));
  // A line break, a number and an unoffered group are all refused by the bridge itself, before the
  // wrapper is started.
  for (const [name, argument] of [
    ["note", "a\nb"],
    ["note", 1],
    ["auth", "login"],
  ] as const)
    await expect(call(name, argument)).rejects.toThrow(code("CONFIGURATION_INVALID"));

  await connectors.saveToolSettings(
    owner,
    { ...ZSXQ_CONNECTOR, disabledTools: ["note"] },
    { id, version: 0 },
  );
  // The same client sees the shorter list without reconnecting.
  expect((await client.listTools()).tools.map(({ name }) => name)).toEqual(["group", "topic", "user", "api"]);
  await expect(call("note", "+list")).rejects.toThrow(code("TOOL_DISABLED"));
  // Called directly, past the bridge, the wrapper has to refuse the disabled group by itself.
  expect(await invoke("zsxq-cli", "note", "+list")).toBe(code("TOOL_DISABLED"));

  // The bridge compares the copied wrapper with the packaged one at each request. Once resolveZsxq
  // has run, the same bridge accepts calls again.
  await appendFile(files.wrapper, " ");
  await expect(call("user", "+info")).rejects.toThrow(code("AUTH_REQUIRED"));
  await connectors.resolveZsxq(owner, id);
  expect(await call("user", "+info")).toMatchObject({ isError: false });
  // Only the wrapper checks the executable, so this failure comes back as a result and not as a
  // rejection.
  await appendFile((await stateOf("zsxq-cli")).executable!, " ");
  expect(await call("user", "+info")).toEqual(result(code("INSTALL_INTEGRITY"), true));
  // The profile now names another user than the one the connection was bound to. Bridge and
  // wrapper must each notice it.
  await writeFile(path.join(files.profile, "config.json"), '{"users":[{"userId":"7"}]}');
  await expect(call("user", "+info")).rejects.toThrow(code("AUTH_REQUIRED"));
  expect(await invoke("zsxq-cli", "user", "+info")).toBe(code("AUTH_REQUIRED"));
});

// The codes differ because the WeCom bridge reports the problem that runTool names, while the Zsxq
// bridge looks for a code on the wrapper's standard error and, finding none after a cancellation,
// falls back to the general one.
test.each([
  ["wecom-mcp", { name: "todo.list" }, "CANCELLED"],
  ["zsxq-cli", { name: "note", arguments: { args: [] } }, "OPERATION_FAILED"],
] as const)(
  "%s ends the tool itself on a cancellation and on flooded input",
  async (provider, params, expected) => {
    const { server, replaceTool, filesOf } = await connected(provider);
    const { child, exchange } = rawClient(server);
    async function startCall(id: number): Promise<number> {
      const pidFile = path.join(filesOf(provider).profile, `${id}.pid`);
      // `exec` keeps the process id, so the number written by the shell is that of the sleeping
      // tool.
      await replaceTool(provider, `echo $$ > "${pidFile}"; exec sleep 100`);
      child.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", id, method: "tools/call", params })}\n`);
      // Retried until the file holds a whole line. The pattern asks for the newline, so that a
      // half-written number isn't taken.
      return eventually(async () => Number(/^(\d+)\n/.exec(await readFile(pidFile, "utf8"))![1]));
    }

    const cancelled = await startCall(1);
    // The same id is sent again while the first call is still running. The refusal is the next
    // line, as the first call has not responded yet.
    if (provider === "zsxq-cli")
      expect((await exchange({ id: 1, method: "tools/call", params })).error.message).toBe(code("CANCELLED"));
    // A notification gets no response of its own, so the line read here is the response to the
    // cancelled call.
    const response = await exchange({ method: "notifications/cancelled", params: { requestId: 1 } });
    expect(response).toMatchObject({ id: 1, result: result(code(expected), true) });
    // Signal 0 only asks whether the process exists, and ESRCH says that it is gone.
    expect(() => process.kill(cancelled, 0)).toThrow("ESRCH");

    const abandoned = await startCall(2);
    // Nine mebibytes without a line break. The bridge must exit with code 1, not by a signal, and
    // take its running tool along.
    child.stdin.write("x".repeat(9 * 1024 * 1024));
    expect(await once(child, "exit")).toEqual([1, null]);
    expect(() => process.kill(abandoned, 0)).toThrow("ESRCH");
  },
);

test("a bridge responds to malformed messages and goes on", async () => {
  const { exchange } = rawClient((await connected("wecom-mcp")).server);
  // In turn: no JSON at all, a message without `jsonrpc`, a null id, an unknown method, and a
  // protocol version that the bridge answers with one of its own. All go to the same process, so
  // each response also shows that it survived the message before.
  for (const [message, expected] of [
    ["rubbish", { id: null, error: { code: -32700 } }],
    ['{"id":1,"method":"ping"}', { id: null, error: { code: -32600 } }],
    [
      { id: null, method: "ping" },
      { id: null, error: { code: -32600 } },
    ],
    [
      { id: "a", method: "logging/setLevel" },
      { id: "a", error: { code: -32601 } },
    ],
    [
      { id: 2, method: "initialize", params: { protocolVersion: "1" } },
      { result: { protocolVersion: "2024-11-05" } },
    ],
  ] as const)
    expect(await exchange(message)).toMatchObject(expected);
});

test.each([
  [
    "feishu-cli",
    { "docs get": /^--profile cvn-\w{24} --as user docs get$/, "skills list": /^--profile \S+ skills list$/ },
    ["auth login", "docs --as=bot", "docs --profile x"],
  ],
  [
    "wecom-mcp",
    { "schema list": /^schema list$/, "--version": /^--version$/ },
    ["auth init", "schema set", "--version x", "todo list --base-url=x"],
  ],
  ["zsxq-cli", { "--help note": /^--help note$/ }, ["auth status", "api --header x", ""]],
] as const)("the wrapper of %s runs only business commands", async (provider, admitted, refused) => {
  const { install, replaceTool, invoke } = await startConnectors();
  await install(provider);
  // The tool prints the arguments it was given, so the patterns also show what the wrapper put in
  // front.
  await replaceTool(provider, 'printf %s "$*"');
  for (const [line, expected] of Object.entries(admitted))
    expect(await invoke(provider, ...line.split(" "))).toMatch(expected);
  // Splitting "" gives one empty argument, not none, so that case tests an empty group name.
  for (const line of refused) expect(await invoke(provider, ...line.split(" "))).toBe(code("ACCESS_DENIED"));
});
