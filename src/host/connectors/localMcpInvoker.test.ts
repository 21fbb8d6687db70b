/*
 * Drives OrchestrationLocalMcpInvoker against child processes and local HTTP servers, and checks
 * which coded error each kind of failure ends in. Most cases go through callTool, which prepares a
 * session, calls one tool and disposes of the session. A table of bad configurations and faulty
 * servers covers the codes, the argument check is tested by itself, and the last test records the
 * requests that reach an HTTP server to follow the session id through them.
 */
import { tmpdir } from "node:os";
import path from "node:path";
import { json } from "node:stream/consumers";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { everythingOverStdio, faultyServer } from "@corvane/mcp/testing/servers.ts";
import { expect, test } from "vitest";
import { lazy } from "../../shared/async/lazy.ts";
import { hostProgramResources } from "../hostProgram/tokens.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { fakeShell } from "../testing/fakeShell.ts";
import { serve } from "../testing/httpServer.ts";
import { createLocalMcpPort } from "./createService.ts";
import { OrchestrationLocalMcpInvoker, validToolArguments } from "./localMcpInvoker.ts";

/**
 * The executable that runs the tests also runs the built-in servers. It and the entry must both
 * exist, or prepare fails with BUILTIN_UNAVAILABLE.
 */
const options = {
  nodeExecutable: process.execPath,
  builtinServerEntry: path.join(import.meta.dirname, "../../../platform/agent-runtime/mcp/builtin/main.ts"),
  workDirectory: tmpdir(),
  environment: {},
};
async function callTool(
  ...[server, tool, args, timeoutMs]: Parameters<OrchestrationLocalMcpInvoker["prepare"]>
) {
  await using prepared = await new OrchestrationLocalMcpInvoker(options).prepare(
    server,
    tool,
    args,
    timeoutMs,
  );
  // Without this await the block would end, and the session be closed, while the call is still
  // pending.
  return await prepared.call();
}
/**
 * As an Error in toThrow the message must match in full, whereas a string would match as a part of
 * it.
 */
const failure = (code: string) => new Error(`ORCHESTRATION_LOCAL_MCP_${code}`);
const csv = { name: "CSV", command: "builtin-mcp://csv-mcp-server", args: [], env: [] };
/**
 * No test contacts this address: the rows that use it fail while the configuration is checked, and
 * the HTTP test replaces the url.
 */
const remote = { name: "remote", type: "http", url: "http://127.0.0.1:9/mcp", headers: [] } as const;
const faulty = (fault: string) => faultyServer(fault).server;

test.concurrent("the port calls a tool of the workspace's server, and needs a script runtime", async () => {
  const resolveLocalOrchestrationMcpServer = async (...ids: string[]) => {
    expect(ids).toEqual(["w1", "s1"]);
    return everythingOverStdio();
  };
  // Without a script runtime in the resources there is no port at all, rather than one whose calls
  // fail later.
  function createPort(requesterV2AgenticNode?: { path: string }) {
    const shell = fakeShell({ userData: tmpdir() });
    const host = new DesktopHost({ shell, identity: {} as never, environment: {}, platform: "linux" });
    host.provide(
      hostProgramResources,
      lazy(() => ({ resourcesRoot: "/resources", requesterV2AgenticNode }) as never),
    );
    return createLocalMcpPort(host, { resolveLocalOrchestrationMcpServer });
  }
  expect(await createPort()).toBeUndefined();
  const port = await createPort({ path: process.execPath });
  await using prepared = await port?.prepare("w1", "s1", "echo", { message: "hi" });
  expect(await prepared?.call()).toMatchObject({
    out: [{ text: "Echo: hi" }],
    is_error: false,
    error: "",
  });
  // As a flow's form gives them.
  await using sum = await port?.prepare("w1", "s1", "get-sum", { a: "1", b: "2.5" });
  // The schema's number type turns "1" and "2.5" into numbers before they are checked; left as
  // texts, they would fail with ARGUMENTS_INVALID.
  expect(JSON.stringify(await sum?.call())).toContain("3.5");
});

test.concurrent("a tool's own error is a result, and a built-in server must be installed", async () => {
  expect(await callTool(csv, "read_csv", { path: "../x" })).toMatchObject({
    is_error: true,
    error: "../x is outside the connector's folder.",
  });
  // An empty text counts as a missing argument, so this rejects in prepare, whereas the path above
  // reached the tool and came back as its result.
  await expect(callTool(csv, "read_csv", { path: "" })).rejects.toThrow(failure("ARGUMENTS_INVALID"));
  // The empty arguments play no part here: the missing entry is noticed before the schema is read.
  const incomplete = new OrchestrationLocalMcpInvoker({ ...options, builtinServerEntry: "/missing.js" });
  await expect(incomplete.prepare(csv, "read_csv", {})).rejects.toThrow(failure("BUILTIN_UNAVAILABLE"));
});

// The order of the checks decides the code: tool name and timeout, then permission, then
// configuration, then the connection. So 999 ms fails before the server matters, while the 1000 ms
// of the last row is accepted and runs out. The header x-key fails because names are checked as
// environment keys unless the metadata calls them literal.
test.concurrent.each<[string, string, McpServerRuntimeConfig, number?]>([
  ["CONFIGURATION_INVALID", "two words", csv],
  ["CONFIGURATION_INVALID", "short-timeout", csv, 999],
  ["CONFIGURATION_INVALID", "bad-builtin", { ...csv, command: "builtin-mcp://--inspect=x" }],
  ["CONFIGURATION_INVALID", "sse", { ...remote, type: "sse" }],
  ["CONFIGURATION_INVALID", "file", { ...remote, url: "file:///etc/passwd" }],
  ["TOOL_NOT_ALLOWED", "off", { ...csv, _meta: { "corvane/disabledTools": ["off"] } }],
  ["ENVIRONMENT_INVALID", "variable", { ...csv, env: [{ name: "A", value: "a\nb" }] }],
  ["ENVIRONMENT_INVALID", "header", { ...remote, headers: [{ name: "x-key", value: "a" }] }],
  ["CONNECTION_FAILED", "no-program", { ...csv, command: "/missing/program" }],
  ["PROTOCOL_INVALID", "old", faulty("old")],
  ["RESULT_INVALID", "loops", faulty("loops")],
  ["TOOL_NOT_FOUND", "unknown", faulty("none")],
  ["REMOTE_ERROR", "refuse", faulty("none")],
  ["RESULT_TOO_LARGE", "flood", faulty("none")],
  ["CONNECTION_CLOSED", "exit", faulty("none")],
  ["TIMEOUT", "hang", faulty("none"), 1000],
])("%s: %s", async (code, tool, server, timeoutMs) => {
  await expect(callTool(server, tool, {}, timeoutMs)).rejects.toThrow(failure(code));
});

test.each([
  [{ id: 0, count: null, any: 1 }, true],
  [{ id: null }, false],
  [{ id: 0, count: 1.5 }, false],
  [{ id: 0, options: [] }, false],
])("the arguments %j are valid: %s", (args, expected) => {
  // The 0 for id counts as given, the null for count is dropped before its type is checked, and
  // any has a list as its type, for which there is no check.
  const properties = { count: { type: "integer" }, options: { type: "object" }, any: { type: ["string"] } };
  expect(validToolArguments(args, { required: ["id"], properties })).toBe(expected);
});

test("over HTTP a call keeps its session, and a faulty response has its own code", async () => {
  const seen: string[] = [];
  // The first page already has the tool, so its cursor must not be followed; a second tools/list
  // would show up in seen.
  const results: Record<string, object> = {
    initialize: { protocolVersion: "2025-06-18" },
    "tools/list": { tools: [{ name: "sum" }], nextCursor: "never read" },
    "tools/call": { content: [], structuredContent: { sum: 3 } },
  };
  const origin = await serve(async (request, response) => {
    const { url, headers } = request;
    if (request.method === "GET") return response.writeHead(405).end();
    if (url === "/moved") return response.writeHead(307, { Location: "/mcp" }).end();
    // A request without a JSON body is recorded under its HTTP method and, having no id, is
    // answered with 202 like a notification.
    const { id, method = request.method } = (await json(request).catch(() => ({}))) as Record<string, string>;
    seen.push(`${method} ${String(headers["mcp-session-id"])} ${String(headers["x-api-key"])}`);
    if (id === undefined) return response.writeHead(202).end();
    response.writeHead(url === "/broken" ? 500 : 200, {
      "Content-Type": url === "/page" ? "text/html" : "application/json",
      "Mcp-Session-Id": url === "/session" ? "two words" : "s1",
    });
    return response.end(JSON.stringify({ jsonrpc: "2.0", id, result: results[method ?? ""] }));
  });
  // The key is configured in the form of an environment variable, and the server receives it as
  // x-api-key.
  const headers = [{ name: "X_API_KEY", value: "tangerine" }];
  const call = (route: string) => callTool({ ...remote, url: origin + route, headers }, "sum", {});

  expect(await call("/mcp")).toMatchObject({ out: { sum: 3 } });
  // The first request has no session id because the server assigns s1 in its answer. The slice
  // leaves out whatever closing the session adds.
  expect(seen.slice(0, 4)).toEqual([
    "initialize undefined tangerine",
    ...["notifications/initialized", "tools/list", "tools/call"].map((method) => `${method} s1 tangerine`),
  ]);
  // A redirect and a status of 500 both mean that the message was not accepted. The HTML page
  // comes with status 200, so the response is at fault, and the space in "two words" makes the
  // session id invalid.
  for (const [route, code] of [
    ["/moved", "CONNECTION_FAILED"],
    ["/broken", "CONNECTION_FAILED"],
    ["/page", "RESULT_INVALID"],
    ["/session", "PROTOCOL_INVALID"],
  ] as const)
    await expect(call(route)).rejects.toThrow(failure(code));
});
