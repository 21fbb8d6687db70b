/** What the agent runtime adds to an MCP tool call, with its log and its reports, against the official client. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { everythingOverStdio } from "@corvane/mcp/testing/servers.ts";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { Connection } from "../platform/agent-runtime/protocol/connection.ts";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { median, report } from "./report.ts";

/**
 * Compares the time of an echo tool call made through the agent runtime with the same call made by
 * the official MCP client. The runtime is a child process spoken to over its stdin and stdout, and
 * a scripted model in this process tells it which tools to call. The model's handler also keeps
 * the time, from its request for the calls until the results come back to it. Each client has its
 * own server process, started from the same command.
 */
const CALLS = 50;
const ROUNDS = 11;
const MAX_ADDED_MS = 5;

const server = everythingOverStdio();
const inputs = Array.from({ length: CALLS }, (_, index) => ({ message: `hello ${index}` }));

// One response requests all calls, so that the model's own round trip counts once.
let [askedAt, elapsed] = [0, 0];
// Called twice per prompt: first with the user's text, which it answers with all 50 calls, then
// with their results, which ends the turn.
using provider = await startScriptedProvider(({ messages }) => {
  const last = messages.at(-1);
  if (last?.role === "tool") {
    // An error that came back as a tool result would otherwise be timed like a real echo.
    if (!last.content.startsWith("Echo: ")) throw new Error(last.content);
    elapsed = performance.now() - askedAt;
    return "Done.";
  }
  askedAt = performance.now();
  return inputs.map((input) => ({ tool: "mcp__everything__echo", input }));
});

await using folder = await mkdtempDisposable(path.join(tmpdir(), "corvane-bench-"));
const program = path.join(import.meta.dirname, "../dist/agentic-cli/dist/index.js");
const child = spawn(process.execPath, [program, "acp"], { stdio: ["pipe", "pipe", "inherit"] });
const connection = new Connection(child.stdout, child.stdin, {
  // Whatever the runtime asks of its client gets an empty object as the answer, and its
  // notifications are dropped.
  request: async () => ({}),
  notify: () => undefined,
});
/**
 * The signal belongs to a controller that nobody keeps, so these requests are never aborted.
 */
const request = (method: string, params: Record<string, unknown>) =>
  connection.request(method, params, new AbortController().signal);
const runtimeEnvironment = {
  CORVANE_SESSION_HOME: folder.path,
  CORVANE_WORKSPACE_MODEL_BASE_URL: provider.baseUrl,
  CORVANE_WORKSPACE_MODEL_ID: "scripted",
};
/**
 * The model settings point the runtime to the scripted provider, and its session files go into the
 * temporary folder.
 */
const session = await request("session/new", {
  cwd: folder.path,
  mcpServers: [{ ...server, _meta: { "corvane/autoApprove": ["echo"] } }],
  _meta: { corvane: { runtimeEnvironment } },
});

const official = new Client({ name: "bench", version: "1" });
await official.connect(
  new StdioClientTransport({ command: server.command, args: [...server.args], stderr: "ignore" }),
);

const ours: number[] = [];
const theirs: number[] = [];
// In turns, so that the machine's load weighs on both alike.
for (let round = 0; round < ROUNDS; round += 1) {
  // If the tool results never reached the model, this round would count as NaN and not repeat the
  // time of the round before.
  elapsed = Number.NaN;
  await request("session/prompt", {
    sessionId: valueAt(session, "sessionId"),
    prompt: [{ type: "text", text: "Echo" }],
  });
  // The time of the whole batch shared among its calls: 100 ms for 50 calls is 2 ms each.
  ours.push(elapsed / CALLS);
  const start = performance.now();
  for (const input of inputs) await official.callTool({ name: "echo", arguments: input });
  theirs.push((performance.now() - start) / CALLS);
}
// The end of its input is the sign for the runtime to quit. The exit listener is added in the same
// turn of the event loop, so the exit can't slip by before it.
child.stdin.end();
await Promise.all([once(child, "exit"), official.close()]);
report(
  "an MCP tool call through the agent runtime, beyond the official client's",
  median(ours) - median(theirs),
  "ms",
  MAX_ADDED_MS,
);
