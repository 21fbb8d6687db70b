/*
 * Renders the shared connector panel for the current workspace and supplies what it needs.
 * Connector requests go through the workspace-bound skills bridge, so none of them names the
 * workspace here. The route's query seeds the catalog entry, tool and OAuth mode, while trying a
 * connector navigates to the work page with its id and a fresh uuid.
 */
import { createClientUuid } from "@corvane/client-sdk/validation/identifiers.ts";
import type { ManagedMcpOperation } from "@corvane/client-sdk/connectors/managed.ts";
import { canConfigurePersonalMcp } from "@corvane/client-sdk/connectors/records.ts";
import { ProductConnectorsPanel } from "@corvane/product-ui/connectors/ProductConnectorsPanel.tsx";
import type { ConnectorActions } from "@corvane/product-ui/connectors/types.ts";
import { useBridge, useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute } from "../shell/context.ts";
import { connectorActions } from "./actions.ts";

export function McpHubPage() {
  const { app } = useBridge();
  const { skills } = useWorkspaceBridge();
  const { id: workspaceId, role } = useWorkspace();
  // The route serves as the panel's key, so moving to another route mounts a fresh panel that
  // takes the query's initial values again.
  const { route, query } = useRoute();
  const { navigate } = useNavigation();

  // Start and poll concern a single connection, but the request answers with a list, so this takes
  // its first entry. An empty list becomes an error instead of an undefined state.
  async function connection(operation: ManagedMcpOperation, id: string) {
    const [state] = await skills.managedMcp(operation, id);
    if (!state) throw new Error("RUDUZOROR_MCP_STATUS_UNAVAILABLE");
    return state;
  }

  const actions: ConnectorActions = {
    ...connectorActions(skills),
    managed: {
      list: () => skills.managedMcp("list"),
      start: (providerId) => connection("start", providerId),
      poll: (connectionId) => connection("poll", connectionId),
      disconnect: async (connectionId) => skills.managedMcp("disconnect", connectionId),
    },
  };

  return (
    <ProductConnectorsPanel
      key={route}
      actions={actions}
      canCreate={canConfigurePersonalMcp(role)}
      invalidateOn={[onWorkspaceEvents(workspaceId, ["mcp_server"]), app.onManagedAuthorizationCompleted]}
      initialCatalogId={query.get("catalog") ?? undefined}
      initialTool={{ connection: query.get("connection") ?? "", name: query.get("tool") ?? "" }}
      initialOAuth={query.get("mode") === "oauth"}
      onTry={({ id }) => void navigate(`/work?mcp=${id}&try=${createClientUuid()}`)}
      onTryCli={(id) => void navigate(`/work?connector=${id}&try=${createClientUuid()}`)}
    />
  );
}
