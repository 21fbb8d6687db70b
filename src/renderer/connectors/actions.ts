import type { ConnectorActions } from "@corvane/product-ui/connectors/types.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

/** On one agent's connectors, or without an agent on the user's own. */
export const connectorActions = (
  skills: DesktopBridgeApi["skills"],
  workspaceId: string,
  agentId?: string,
): ConnectorActions => ({
  load: () => skills.listMcpConnectors(workspaceId, agentId),
  discover: (id) => skills.discoverMcpTools(workspaceId, id, agentId),
  loadToolSnapshot: (id) => skills.loadMcpToolSnapshot(workspaceId, id, agentId),
  save: (connector, current) => skills.saveMcpConnector(workspaceId, connector, current, agentId),
  unbind: (current) => skills.unbindMcpConnector(workspaceId, current, agentId),
});
