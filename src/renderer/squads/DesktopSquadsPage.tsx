/*
 * Shows the squad list or a single squad, depending on the route's segments, and hands the shared
 * views their desktop services through SquadsContext. Workspace events about squads, agents and
 * the lifecycle of executions invalidate the squad queries, so that open views load again. A
 * worker's page is embedded here with a route of its own, apart from the tab's.
 */
import { desktopWorkspaceRoute, withRouteParameters } from "@corvane/client-sdk/navigation/routes.ts";
import { isRealtimeExecutionLifecycleEvent } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { useInvalidate } from "@corvane/product-ui/data/invalidation.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { SQUADS, SquadsContext, type SquadsScreen } from "@corvane/product-ui/squads/context.ts";
import { ProductSquadDetailPage } from "@corvane/product-ui/squads/detail/ProductSquadDetailPage.tsx";
import { ProductSquadsPage } from "@corvane/product-ui/squads/ProductSquadsPage.tsx";
import { useCallback, useEffect, useState } from "react";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { EmbeddedPage } from "../routes/TabPage.tsx";
import { useNavigation, useRoute, useTabTitle } from "../shell/context.ts";

/** Executions count too: they decide who is working. */
const changesSquads = ({ aggregateType, eventType }: EventEnvelopeV1) =>
  aggregateType === "execution"
    ? isRealtimeExecutionLifecycleEvent(eventType)
    : aggregateType === "squad" || aggregateType === "agent";

/** A worker's page moves among workers in place. Its way back closes it, and other links move the tab. */
function WorkerDetail({ start, onLeave }: { readonly start: string; readonly onLeave: () => void }) {
  const { slug } = useWorkspace();
  const { navigate } = useNavigation();
  // The prop only seeds the route; after that, links inside the page move it.
  const [route, setRoute] = useState(start);
  const onNavigate = useCallback(
    (href: string) => {
      const target = desktopWorkspaceRoute(href, slug);
      // The first value is the whole match and the second is set only if something follows the
      // slash. "/agents/a1" gives "/agents/a" and "/a", which is enough to tell a worker's page;
      // "/agents" gives no worker; "/squads" matches nothing, and the empty array leaves both
      // undefined.
      const [section, worker] = /^\/(?:agents|digital-employees)(\/[^?#])?/.exec(target) ?? [];
      if (worker) return setRoute(target);
      // Any link that is not to a worker closes the embedded page. One to the workers' list stops
      // there, since that is the way back; any other also moves the tab, with the href as it was
      // given.
      onLeave();
      if (!section) void navigate(href);
    },
    [slug, onLeave, navigate],
  );
  return <EmbeddedPage bare route={route} onNavigate={onNavigate} />;
}

function SquadDetail({ squadId }: { readonly squadId: string }) {
  const { squads } = useWorkspaceBridge();
  const { navigate } = useNavigation();
  // If present, the way back leads to /agents with the same value, otherwise to /squads. After a
  // deletion it is /squads in both cases.
  const agentDirectory = useRoute().query.get("agentDirectory");
  const state = useQuery({ key: [SQUADS, "detail", squadId], load: () => squads.load(squadId) });
  useTabTitle(state.data?.selected?.name);
  return (
    <ProductSquadDetailPage
      state={state}
      onBack={() =>
        void navigate(agentDirectory ? withRouteParameters("/agents", { agentDirectory }) : "/squads")
      }
      onDeleted={() => void navigate("/squads")}
    />
  );
}

export function DesktopSquadsPage() {
  const { squads, agents } = useWorkspaceBridge();
  const { id, role } = useWorkspace();
  const { navigate } = useNavigation();
  const [root, squadId] = useRoute().segments;
  const invalidate = useInvalidate();
  // Returns the unsubscribe function as the effect's cleanup, so a change of workspace ends the
  // old subscription before the new one starts. The invalidated key is a prefix of the detail key,
  // so an open squad reloads too.
  useEffect(() => onWorkspaceEvents(id, changesSquads)(() => void invalidate([SQUADS])), [id, invalidate]);
  const screen: SquadsScreen = {
    api: squads,
    canCreate: role !== "VIEWER",
    loadAgentEditorOptions: () => agents.loadEditorOptions("agents"),
    // Encoded so that an id with a slash or a question mark stays one segment of the path.
    openSquad: (opened) => void navigate(`/squads/${encodeURIComponent(opened)}`),
    renderWorkerDetail: (route, onLeave) => <WorkerDetail start={route} onLeave={onLeave} />,
  };
  // The key mounts a new SquadDetail for each squad, so that nothing held for one carries over to
  // the next.
  return (
    <SquadsContext value={screen}>
      {root === "squads" && squadId ? <SquadDetail key={squadId} squadId={squadId} /> : <ProductSquadsPage />}
    </SquadsContext>
  );
}
