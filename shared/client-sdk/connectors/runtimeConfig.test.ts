/*
 * Checks how a stored connector record becomes a server entry for the agent runtime, which records
 * are refused with which code, and which WeCom addresses are accepted. The cases vary one shared
 * record, which is valid as it stands.
 */
import { expect, test } from "vitest";
import { isWecomMcpEndpointUrl } from "./catalog.ts";
import { localBuiltinMcpRuntimeConfig, workbenchMcpRuntimeConfig } from "./runtimeConfig.ts";

/**
 * A is read from the host's variables and B is a stored value. The two sets must not share a name.
 */
const record = {
  name: "Tools",
  transport: "STDIO",
  command: "npx",
  arguments: ["server"],
  environmentReferences: { A: "env-ref://MINE" },
  resolvedEnvironment: { B: "stored" },
  timeoutMs: 5000,
};
/**
 * EMPTY and the CORVANE_ variable exist here, yet references to them must fail as if they were
 * absent.
 */
const environment = { MINE: "host", EMPTY: "", CORVANE_BRIDGE_TOKEN: "internal" };
/**
 * Referenced values come before stored ones.
 */
const pairs = [
  { name: "A", value: "host" },
  { name: "B", value: "stored" },
];

test("builds the entry for a program, an address and a built-in server", () => {
  // Allowed tools lose duplicates and are sorted, disabled ones are sorted, and `autoApprove`
  // keeps its order.
  const tools = { allowedTools: ["b", "a", "b"], disabledTools: ["z", "y"], autoApprove: ["b", "a"] };
  expect(workbenchMcpRuntimeConfig({ ...record, ...tools }, environment)).toEqual({
    name: "Tools",
    command: "npx",
    args: ["server"],
    env: pairs,
    _meta: {
      "corvane/allowedTools": ["a", "b"],
      "corvane/disabledTools": ["y", "z"],
      "corvane/autoApprove": ["b", "a"],
      "corvane/timeoutMs": 5000,
    },
  });
  const remote = { ...record, transport: "SSE", command: "https://example.com/sse", allowedTools: ["a", 1] };
  expect(workbenchMcpRuntimeConfig(remote, environment)).toEqual({
    name: "Tools",
    type: "sse",
    url: remote.command,
    headers: pairs,
    _meta: { "corvane/allowedTools": [], "corvane/timeoutMs": 5000 },
  });
  // The record still says SSE. The result has a `command` only because a built-in server is
  // switched to STDIO first. Its values are emptied, since A and B are no fields of its catalog
  // entry.
  const builtin = {
    ...remote,
    command: "builtin-mcp://12306-mcp",
    environmentReferences: {},
    resolvedEnvironment: {},
  };
  expect(localBuiltinMcpRuntimeConfig(builtin, {})).toMatchObject({ command: builtin.command });
});

// Each change replaces whole fields. 8193 characters is one over the limit: such a value is
// dropped before validation and then refused when the pairs are built, hence the general code.
test.each([
  [{ disabled: true }, "RUDUZOROR_MCP_DISABLED"],
  [{ environmentReferences: { A: "env-ref://EMPTY" } }, "WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE"],
  [
    { environmentReferences: { A: "env-ref://CORVANE_BRIDGE_TOKEN" } },
    "WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE",
  ],
  [{ environmentReferences: { A: "vault://a" } }, "WORKBENCH_MCP_CREDENTIAL_UNAVAILABLE"],
  [{ resolvedEnvironment: { A: "clash" } }, "WORKBENCH_MCP_UNAVAILABLE"],
  [{ resolvedEnvironment: { B: "x".repeat(8193) } }, "WORKBENCH_MCP_UNAVAILABLE"],
  [{ resolvedEnvironment: undefined }, "WORKBENCH_MCP_UNAVAILABLE"],
  [{ resolvedEnvironment: { B: "a\r\nHost: other" } }, "RUDUZOROR_MCP_ENVIRONMENT_INVALID"],
  [{ transport: "SSE", command: "file:///etc/passwd" }, "RUDUZOROR_MCP_COMMAND_INVALID"],
])("refuses case %#", (change, code) => {
  expect(() => workbenchMcpRuntimeConfig({ ...record, ...change }, environment)).toThrow(code);
});

// The rest is joined directly to the host, so ".example.com" makes a different host and ":8443"
// adds a port.
test.each([
  ["/mcp/bot?key=a%2Fb", true],
  ["/mcp/", false],
  [":8443/mcp/bot", false],
  [".example.com/mcp/bot", false],
  ["/mcp/a%2Fb", false],
  ["/mcp/a/../b", false],
  ["/mcp/bot?key=%0A", false],
  ["/mcp/bot#part", false],
])("WeCom address ending in %s: %s", (rest, isAccepted) => {
  expect(isWecomMcpEndpointUrl(`https://qyapi.weixin.qq.com${rest}`)).toBe(isAccepted);
});
