/*
 * Lists the tools of reference, faulty and built-in servers through the two entrances of tool
 * discovery, and checks the result or the coded error. discover takes a server's runtime
 * configuration, while local handles stored records of built-in servers and the application's own
 * programs. The faulty servers misbehave in a chosen way, and their marker lets a test find the
 * processes that they leave.
 */
import { tmpdir } from "node:os";
import path from "node:path";
import {
  everythingOverStdio,
  faultyServer,
  startEverything,
  TRANSPORTS,
} from "@corvane/mcp/testing/servers.ts";
import { expect, test } from "vitest";
import { processesWith } from "../../../tests/support/application.ts";
import { until } from "../../../tests/support/workbench.ts";
import { connectorToolDiscovery, DesktopLocalMcpToolDiscovery } from "./toolDiscovery.ts";

const options = {
  nodeExecutable: process.execPath,
  builtinServerEntry: path.join(import.meta.dirname, "../../../platform/agent-runtime/mcp/builtin/main.ts"),
  workDirectory: tmpdir(),
  environment: {},
};
const local = new DesktopLocalMcpToolDiscovery(options);
const discover = connectorToolDiscovery({ ...options, fetchImpl: fetch });

test.concurrent.each(TRANSPORTS)("lists the reference server's tools over %s", async (type) => {
  // Disposes of the server at the end of the block, also when an expectation fails.
  using everything = await startEverything(type);
  // Each field that the tool has must be listed here, because the comparison is of whole entries
  // and not of parts.
  expect((await discover(everything.server)).tools).toContainEqual({
    name: "echo",
    title: "Echo Tool",
    description: expect.any(String),
    inputSchema: expect.objectContaining({ required: ["message"] }),
  });
});

test.concurrent("reads every page between rubbish, without the secret", async () => {
  const { server } = faultyServer("none");
  const [all, first] = await Promise.all([discover(server), discover(server, { singlePage: true })]);
  // The secret is replaced in the texts and also in a property name of the schema.
  const leak = {
    name: "leak",
    title: "Uses [REDACTED]",
    description: "## Uses [REDACTED]\nMore.",
    inputSchema: { properties: { "[REDACTED]": {} } },
  };
  // A single page hands its cursor to the caller; the full listing follows it and joins the pages
  // in their order.
  expect(first).toEqual({ status: "ready", tools: [leak], nextCursor: "second" });
  expect(all.tools.map(({ title }) => title)).toEqual([
    leak.title,
    "hang",
    "flood",
    "exit",
    "refuse",
    "garble",
    "nod",
  ]);
});

test.concurrent.each([
  ["hang", "TIMEOUT"],
  ["flood", "PROTOCOL"],
  ["exit", "EXIT"],
  ["refuse", "REMOTE"],
  ["old", "PROTOCOL"],
  ["loops", "PROTOCOL"],
  ["bad-tool", "PROTOCOL"],
  ["leaks-in-cursor", "PROTOCOL"],
])("a server with the fault %s fails with %s and leaves no process", async (fault, code) => {
  // Only this fault has to wait for its timeout, so it gets a short one.
  const { server, marker } = faultyServer(fault, fault === "hang" ? { "corvane/timeoutMs": 1000 } : {});
  // With a single page the cursor would reach the caller, so a secret in it has to fail the
  // listing.
  await expect(discover(server, { singlePage: fault === "leaks-in-cursor" })).rejects.toThrow(
    new Error(`RUDUZOROR_MCP_DISCOVERY_${code}`),
  );
  // Polls, since the error may arrive shortly before the system has removed the processes.
  await until("its processes have ended", () => processesWith(marker).length === 0);
});

test.concurrent("a program that is missing or no server is named as that", async () => {
  const missing = { name: "missing", command: "/no/such/program", args: [], env: [] };
  // Node with an empty script starts and ends at once, which is an exit; the path below cannot be
  // started at all.
  await expect(discover({ ...missing, command: process.execPath, args: ["-e", ""] })).rejects.toThrow(
    "DISCOVERY_EXIT",
  );
  await expect(discover(missing)).rejects.toThrow("DISCOVERY_PROGRAM");
  // The codes of the application's own servers are fixed.
  await expect(local.discoverTrustedStdio({ ...missing, args: ["x"] }, 5000)).rejects.toThrow(
    "DISCOVERY_CONNECTION",
  );
});

test.concurrent("starts only the built-in servers, with their own settings", async () => {
  const record = {
    name: "GitLab",
    transport: "STDIO",
    command: "builtin-mcp://gitlab-mcp-server",
    arguments: [],
    environmentReferences: { ACCESS_TOKEN: "env-ref://MY_TOKEN" },
    resolvedEnvironment: {},
    timeoutMs: 30_000,
    disabledTools: ["create_issue"],
  };
  // The token is a word that the tool's description contains, so [REDACTED] in its place shows
  // that the reference to MY_TOKEN was resolved and its value treated as a secret.
  const environment = { MY_TOKEN: "GitLab" };
  const { tools, disabledTools } = await local.discoverBuiltin(record, environment);
  expect([tools[0]?.description, disabledTools]).toEqual([
    expect.stringContaining("[REDACTED]"),
    ["create_issue"],
  ]);

  await expect(local.discoverBuiltin(record, { MY_TOKEN: "a\nb" })).rejects.toThrow("DISCOVERY_CREDENTIAL");
  // Each row changes one field of a record that was accepted above, so the refusal is due to that
  // field.
  for (const [change, code] of [
    [{ command: "/bin/sh" }, "DISCOVERY_CONFIGURATION"],
    [{ arguments: ["--inspect"] }, "DISCOVERY_CONFIGURATION"],
    [{ resolvedEnvironment: { NODE_OPTIONS: "--import=evil" } }, "ENVIRONMENT_INVALID"],
  ] as const)
    await expect(local.discoverBuiltin({ ...record, ...change }, environment)).rejects.toThrow(code);
  // The server itself is valid, so the timeout of 999 ms is what gets refused.
  await expect(local.discoverTrustedStdio(everythingOverStdio(), 999)).rejects.toThrow(
    "DISCOVERY_CONFIGURATION",
  );
});
