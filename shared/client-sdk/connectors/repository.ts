/*
 * Ties the control plane's connector calls to one tenant, workspace, token and optional agent, so
 * that callers pass only what differs from call to call. Discovery runs outside the repository and
 * hands its result over to be stored as a snapshot.
 */
import type { ControlPlaneClient } from "../controlPlane/client.ts";
import { failureCode } from "../errors/failures.ts";
import { strongVersion } from "../validation/entityTag.ts";
import type { McpConnectorInput, McpConnectorVersion, McpToolDiscovery } from "./records.ts";

/**
 * The tag comes from the version the caller holds, so updates and unbinding name the state they
 * were based on.
 */
const tagOf = ({ version }: McpConnectorVersion) => strongVersion(version, "RUDUZOROR_MCP_INVALID");

/** The user's own connectors, or those of one agent. */
export function createMcpRepository(
  client: ControlPlaneClient,
  tenantId: string,
  workspaceId: string,
  bearer: string,
  agentId?: string,
) {
  const path = [tenantId, workspaceId] as const;
  return {
    load: () => client.listMcpConnectorsV1(...path, agentId, bearer),
    // Without `current` a new connector is created; with it, that one is updated.
    save: (input: McpConnectorInput, current?: McpConnectorVersion) =>
      current
        ? client.updateMcpConnectorV1(...path, current.id, agentId, tagOf(current), input, bearer)
        : client.createMcpConnectorV1(...path, agentId, input, bearer),
    unbind: (current: McpConnectorVersion) =>
      client.unbindMcpConnectorV1(...path, current.id, agentId, tagOf(current), bearer),
    loadToolSnapshot: (id: string) => client.getMcpToolSnapshotV1(...path, id, agentId, bearer),
    // Only the tools are stored. A cursor or the switched-off names in the discovery are left out.
    saveToolSnapshot: (id: string, { tools }: McpToolDiscovery) =>
      client.saveMcpToolSnapshotV1(...path, id, agentId, { tools }, bearer),
  };
}

export async function discoverAndSaveMcpToolSnapshot(
  repository: ReturnType<typeof createMcpRepository>,
  id: string,
  discover: () => Promise<McpToolDiscovery>,
): Promise<McpToolDiscovery> {
  // If discovery fails, the error passes through and the earlier snapshot isn't touched.
  const discovery = await discover();
  await repository.saveToolSnapshot(id, discovery).catch((failure: unknown) => {
    // Whoever may only use a connector sees its tools all the same.
    if (failureCode(failure) !== "RUDUZOROR_MCP_ACCESS_DENIED") throw failure;
  });
  return discovery;
}
