/*
 * Shows the directory of agents or digital employees, one worker, or a skill of that worker,
 * depending on the route. AgentsRoutePage reads the route and provides the screen context, which
 * the pages below it need for their kind and navigation. WorkerPage reads its worker through a
 * loader that remembers how much has to be read again, and then chooses between the pending, skill
 * and detail pages. Keys on kind, worker and skill make React start afresh when one of them
 * changes.
 */
import { DIRECTORY_SEGMENTS } from "@corvane/client-sdk/agents/directory.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { routeParameter } from "@corvane/client-sdk/navigation/routes.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import {
  AGENTS,
  AgentsScreenContext,
  directoryRoute,
  useAgentsScreen,
} from "@corvane/product-ui/agents/context.ts";
import { ProductWorkerDetailPage } from "@corvane/product-ui/agents/detail/ProductWorkerDetailPage.tsx";
import { ProductWorkerDirectory } from "@corvane/product-ui/agents/directory/ProductWorkerDirectory.tsx";
import {
  MAX_QUERY_LENGTH,
  readDirectoryScroll,
  readDirectoryView,
  type DirectoryFilters,
} from "@corvane/product-ui/agents/directory/savedView.ts";
import { PendingPage } from "@corvane/product-ui/agents/PendingPage.tsx";
import { createScrollMemory } from "@corvane/product-ui/components/lists/scrollMemory.ts";
import type { InvalidationSource } from "@corvane/product-ui/data/invalidation.ts";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { usePagedView } from "@corvane/product-ui/memberships/PagedTable.tsx";
import {
  hasModelReferenceReturn,
  takeModelReferenceReturn,
} from "@corvane/product-ui/models/usage/referenceReturn.ts";
import { lazyScreen } from "@corvane/product-ui/start/lazyScreen.tsx";
import { useState } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { useRouteState, withRouteState } from "../routes/useRouteState.ts";
import { useRoute, useTabTitle } from "../shell/context.ts";
import { readAgentsRoute } from "./routes.ts";
import { useAgentsScreenValue } from "./useAgentsScreenValue.tsx";
import { createWorkerLoader } from "./workerLoader.ts";

/**
 * Stands in while the code of the skill page is loading. It reads the screen context, so it has to
 * be rendered inside AgentsScreenContext.
 */
function PendingSkill() {
  const { kind, navigate } = useAgentsScreen();
  return <PendingPage error={undefined} onRetry={undefined} onBack={() => navigate(directoryRoute(kind))} />;
}

const ProductAgentOwnedSkillDetailPage = lazyScreen(
  async () =>
    (await import("@corvane/product-ui/agents/skills/ProductAgentOwnedSkillDetailPage.tsx"))
      .ProductAgentOwnedSkillDetailPage,
  <PendingSkill />,
);

/**
 * Codes after which a retry is not offered, and data that was loaded earlier is no longer shown.
 */
const GONE = [
  "WORKER_NOT_FOUND",
  "RUDUZOROR_ACCESS_DENIED",
  "ORGANIZATION_RESOURCE_UNAVAILABLE",
  "DESKTOP_AGENT_ID_INVALID",
];

/**
 * Fires when the window gets the focus or the network comes back, but not while the document is
 * hidden. The function returned removes both listeners.
 */
const onWindowActive: InvalidationSource = (invalidate) => {
  const stops = ["focus", "online"].map((name) => onWindowEvent(name)(() => document.hidden || invalidate()));
  return () => stops.forEach((stop) => stop());
};

function WorkerPage({
  workerId,
  skillId,
}: {
  readonly workerId: string;
  readonly skillId: string | undefined;
}) {
  const t = useTranslate();
  const { agents } = useBridge();
  const workspace = useWorkspace();
  const [route, changeRoute] = useRouteState();
  const { kind, navigate, onChanges } = useAgentsScreen();
  // The loader has to outlive a render, because it collects what its sources ask for until the
  // next load. It captures the worker and kind of the first render, which holds only because the
  // parents remount this page when either changes.
  const [loader] = useState(() =>
    createWorkerLoader(kind, (executionRefresh) =>
      agents.load(workspace.id, workerId, kind === "DIGITAL_EMPLOYEE", false, executionRefresh),
    ),
  );
  // The role is part of the key, so a changed role makes a different query. `asking` wraps a
  // source so that the loader learns, when that source fires, whether the next load may be limited
  // to activity or must be full.
  const { data, error, refetch } = useQuery({
    key: [AGENTS, "worker", workerId, kind, workspace.role],
    load: () => loader.load(),
    keepPrevious: true,
    invalidateOn: [
      loader.asking(
        "activity",
        onChanges(["memory", "skill", "agent_release", "agent_evaluation"], workerId),
      ),
      // Other workers' changes reach its supervisor and its reports.
      loader.asking("activity", onChanges(["agent"], kind === "AGENT" ? workerId : undefined)),
      loader.asking("full", onChanges(["agent_category", "mcp_server", "organization", "runtime"])),
      loader.asking("full", onWindowActive),
    ],
  });
  useTabTitle(data?.selectedAgent.name);

  const toDirectory = () => navigate(directoryRoute(kind));
  const isGone = GONE.includes(failureCode(error) ?? "");
  // Data kept from an earlier load stays on screen after an ordinary failure, with a retry offered
  // on the detail page. Without data and without an error the worker is still loading, so there is
  // no message.
  if (!data || isGone) {
    const message =
      error === undefined
        ? undefined
        : t(isGone ? "agents.notice.unavailable" : "agents.notice.serviceUnavailable");
    return <PendingPage error={message} onRetry={isGone ? undefined : refetch} onBack={toDirectory} />;
  }
  if (skillId)
    return <ProductAgentOwnedSkillDetailPage key={skillId} worker={data.selectedAgent} skillId={skillId} />;
  const reference = routeParameter(route, "reference");
  // The target is looked up again at the click; if there is none by then, the page stays where it
  // is.
  function returnToModels() {
    const target = takeModelReferenceReturn(workspace.id, reference);
    if (target) navigate(target);
  }
  return (
    <ProductWorkerDetailPage
      key={data.selectedAgent.id}
      onReturnToModels={hasModelReferenceReturn(workspace.id, reference) ? returnToModels : undefined}
      data={data}
      onRetry={error === undefined ? undefined : refetch}
      tab={routeParameter(route, "tab") ?? "overview"}
      onTabChange={(tab) => changeRoute(withRouteState(route, { tab }))}
    />
  );
}

function AgentsRoutePage() {
  const { route, query } = useRoute();
  const { kind, workerId, skillId } = readAgentsRoute(route);
  // An absent `q` gives undefined and leaves the saved query alone, while an empty one counts as a
  // search and clears it.
  const search = query.get("q")?.slice(0, MAX_QUERY_LENGTH);
  const segment = query.get("directorySegment");
  const saved = kind === "AGENT" ? routeParameter(route, "agentDirectory") : undefined;
  const [scrollMemory] = useState(() => createScrollMemory(readDirectoryScroll(saved)));
  // Later spreads win: a search in the route replaces the saved query, and a segment is taken over
  // only for digital employees and if it is a known one.
  const [view, changeView] = usePagedView<DirectoryFilters>({
    ...readDirectoryView(saved),
    ...(kind === "DIGITAL_EMPLOYEE" && isOneOf(segment, DIRECTORY_SEGMENTS) && { segment }),
    ...(search !== undefined && { query: search }),
  });
  // The view above already starts with the first search, so only a later change of `q` is applied
  // here. The state is set during the render, and setAppliedSearch is what ends the repetition:
  // without it the two would differ again on the next pass. When `q` disappears, the view keeps
  // its query.
  const [appliedSearch, setAppliedSearch] = useState(search);
  if (search !== appliedSearch) {
    setAppliedSearch(search);
    if (search !== undefined) changeView({ query: search });
  }
  return (
    <AgentsScreenContext value={useAgentsScreenValue(kind)}>
      {workerId ? (
        <WorkerPage key={workerId} workerId={workerId} skillId={skillId} />
      ) : (
        <ProductWorkerDirectory
          view={view}
          onViewChange={changeView}
          scrollMemory={scrollMemory}
          directoryReturnId={kind === "AGENT" ? undefined : routeParameter(route, "directoryReturn")}
          openCreateOnMount={query.get("create") === "1"}
        />
      )}
    </AgentsScreenContext>
  );
}

/** Agents and digital employees: the directory, a worker, or one of its skills. */
export function DesktopAgentsPage() {
  // Changing between agents and digital employees remounts the page, so that view, scroll memory
  // and applied search of one kind don't carry over to the other.
  return <AgentsRoutePage key={readAgentsRoute(useRoute().route).kind} />;
}
