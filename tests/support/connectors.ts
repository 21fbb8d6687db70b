/*
 * Supplies connectors for tests: one function saves a connector through the application, the other
 * only builds the fields of a built-in one. Fields given as a change replace the defaults, which
 * start a program over stdio.
 */
import type { McpConnectorInput, McpConnectorRecord } from "@corvane/client-sdk/connectors/records.ts";
import { everythingOverStdio } from "@corvane/mcp/testing/servers.ts";
import type { SignedInApplication } from "./signedInApplication.ts";

/** By default the protocol's reference server, as a program. */
export function addConnector(
  app: SignedInApplication,
  change?: Partial<McpConnectorInput>,
  agentId?: string,
) {
  const { name, command, args } = everythingOverStdio();
  const input = {
    name,
    transport: "STDIO",
    command,
    arguments: args,
    environmentReferences: {},
    timeoutMs: 60_000,
    ...change,
  };
  // Without an agentId the call has one argument fewer, instead of a trailing undefined.
  return app.invoke<McpConnectorRecord>(
    "skills.saveMcpConnector",
    app.workspace.id,
    input,
    null,
    ...(agentId ? [agentId] : []),
  );
}

export const builtinConnector = (catalogId: string, configurationValues: Record<string, string>) => ({
  name: catalogId,
  catalogId,
  command: `builtin-mcp://${catalogId}`,
  arguments: [],
  configurationValues,
});
