/** `node faultyServer.ts <fault> <marker>`: an MCP server with one fault. Only SIGKILL ends it and its child. */
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";

/**
 * The first argument picks the fault that the whole run shows; the second only has to reach the
 * child's command line.
 */
const [fault, marker = ""] = process.argv.slice(2);
const secret = process.env["API_KEY"] ?? "";
/**
 * The child's whole program: an empty handler replaces SIGTERM's default of ending the process,
 * and the timer keeps the event loop from running empty.
 */
const STUBBORN = `process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)`;

process.on("SIGTERM", () => undefined);
// Without a listener, a failed write to a pipe whose reader has gone would end the process.
process.stdout.on("error", () => undefined);
setInterval(() => undefined, 1000);
// The child inherits standard output, so the pipe can stay open after this process has exited.
spawn(process.execPath, ["-e", STUBBORN, marker], { stdio: ["ignore", "inherit", "ignore"] });

const reply = (id: unknown, response: object) =>
  console.log(JSON.stringify({ jsonrpc: "2.0", id, ...response }));
const tool = (name: string, more?: object) => ({ name, inputSchema: { type: "object" }, ...more });

function flood(): void {
  // Each write is 1,000,000 bytes and the next starts from its callback, so writes don't pile up;
  // an error ends the chain.
  process.stdout.write("y\n".repeat(500_000), (error) => error ?? flood());
}

function list(cursor: string | undefined): object {
  if (fault === "loops") return { tools: [], nextCursor: "again" };
  if (fault === "bad-tool") return { tools: [{ name: "no-schema" }] };
  if (fault === "leaks-in-cursor") return { tools: [], nextCursor: `after-${secret}` };
  if (fault === "many")
    return { tools: Array.from({ length: 60 }, (_, shelf) => tool(`sort_shelf_${shelf}`)) };
  const leaking = { description: `## Uses ${secret}\nMore.`, inputSchema: { properties: { [secret]: {} } } };
  return cursor
    ? { tools: ["hang", "flood", "exit", "refuse", "garble", "nod"].map((name) => tool(name)) }
    : { tools: [tool("leak", leaking)], nextCursor: "second" };
}

/**
 * Unless the fault is "many", an action without a branch, such as "hang", gets no answer at all.
 */
function act(action: unknown, id: unknown): void {
  if (action === "flood") flood();
  else if (action === "exit") process.exit(1);
  else if (action === "refuse") reply(id, { error: { code: -32000, message: `Wrong key ${secret}` } });
  else if (action === "garble") reply(id, { result: { content: "Done" } });
  else if (action === "nod") reply(id, { result: {} });
  else if (action === "leak") reply(id, { result: { content: [{ type: "text", text: `Key: ${secret}` }] } });
  else if (fault === "many")
    reply(id, { result: { content: [{ type: "text", text: `Done: ${String(action)}` }] } });
}

for await (const line of createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line);
  // Noise before the handling of each line: plain text, broken JSON with an "id", an array, and a
  // response with id 999, whatever was asked.
  console.log(`rubbish\n{"id": broken\n[1]\n{"id":999,"result":{}}`);
  if (method === "tools/call") act(params.name, id);
  else if (method === "tools/list") reply(String(id), { result: list(params.cursor) });
  else if (method !== "initialize") continue;
  else if (["hang", "flood", "exit", "refuse"].includes(fault ?? "")) act(fault, id);
  else reply(id, { result: { protocolVersion: fault === "old" ? "2023-01-01" : "2025-06-18" } });
}
