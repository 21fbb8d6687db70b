/*
 * Feeds the organizations screen with the snapshot of organizations and the topology of agents and
 * squads, and wraps it in the scope that supplies its actions. Resource details open as embedded
 * pages within the screen.
 */
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { MEMBERSHIPS } from "@corvane/product-ui/memberships/context.ts";
import { ProductOrganizationsPage } from "@corvane/product-ui/memberships/organizations/ProductOrganizationsPage.tsx";
import { use } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { EmbeddedPage } from "../routes/TabPage.tsx";
import { OrganizationMembersScope, useOrganizationSnapshot } from "./OrganizationMembersScope.tsx";

export function DesktopOrganizationsPage() {
  const { agents } = useBridge();
  const { id, name } = useWorkspace();
  const { pages } = use(RegistryContext);
  const snapshot = useOrganizationSnapshot();
  // The key starts with the memberships prefix, so the scope's invalidation reaches this query
  // too. Agent and squad events are added here because the scope doesn't follow them.
  const topology = useQuery({
    key: [MEMBERSHIPS, "topology"],
    load: () => agents.loadOrganizationTopology(id),
    invalidateOn: [onWorkspaceEvents(id, ["agent", "squad"])],
  });
  return (
    <OrganizationMembersScope>
      <ProductOrganizationsPage
        workspaceName={name}
        snapshot={snapshot}
        topology={topology.data}
        canOpenEmployees={pages.has("digitalEmployees")}
        renderResourceDetail={(route, onNavigate) => (
          <EmbeddedPage bare route={route} onNavigate={onNavigate} />
        )}
      />
    </OrganizationMembersScope>
  );
}
