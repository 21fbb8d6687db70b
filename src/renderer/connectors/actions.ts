/*
 * Translates the shared panel's connector actions into requests on the skills bridge, closing over
 * one optional agent id that each of them passes last, so a single object can't mix two owners.
 */
import type { ConnectorActions } from "@corvane/product-ui/connectors/types.ts";
import type { WorkspaceBridgeApi } from "../../bridge/api.ts";

/** On one agent's connectors, or without an agent on the user's own. */
export const connectorActions = (
  skills: WorkspaceBridgeApi["skills"],
  agentId?: string,
): ConnectorActions => ({
  load: () => skills.listMcpConnectors(agentId),
  discover: (id) => skills.discoverMcpTools(id, agentId),
  loadToolSnapshot: (id) => skills.loadMcpToolSnapshot(id, agentId),
  save: (connector, current) => skills.saveMcpConnector(connector, current, agentId),
  unbind: (current) => skills.unbindMcpConnector(current, agentId),
});
