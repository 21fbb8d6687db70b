/*
 * Lists the workspace's projects, with the route as the only holder of filters and paging. A
 * change made in the list is written to the route, the route is parsed into a query, and the query
 * is part of the cache key, so that a new page is loaded. Opening a project and creating one leave
 * through the navigation and the bridge.
 */
import { resourceRoute } from "@corvane/client-sdk/navigation/resources.ts";
import { parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { defaultProjectListQuery } from "@corvane/client-sdk/projects/queries.ts";
import { projectListQueryFromParams } from "@corvane/client-sdk/projects/routes.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { PROJECTS } from "@corvane/product-ui/projects/dialogs.tsx";
import { ProductProjectsListPage } from "@corvane/product-ui/projects/ProductProjectsListPage.tsx";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { useRouteState, withRouteState } from "../routes/useRouteState.ts";
import { useNavigation } from "../shell/context.ts";
import { canWriteWork } from "../workItems/lists/useWorkBrowser.tsx";
import { useWorkChanges } from "../workItems/useWorkChanges.ts";

export function DesktopProjectsPage() {
  const { projects, memberships } = useWorkspaceBridge();
  const { role } = useWorkspace();
  const { navigate } = useNavigation();
  const [route, changeRoute] = useRouteState();
  const query = projectListQueryFromParams(parseRoute(route).searchParams);
  // The whole query is in the key, so two filter settings don't share a result. Project events
  // invalidate the page as well as work events, since this list shows projects.
  const page = useQuery({
    key: [PROJECTS, "page", query],
    load: () => projects.listPage(query),
    invalidateOn: [useWorkChanges({ alsoOn: ({ aggregateType }) => aggregateType === "project" })],
    keepPrevious: true,
  });
  return (
    <ProductProjectsListPage
      page={page}
      query={query}
      onQueryChange={(change) => changeRoute(withRouteState(route, change, defaultProjectListQuery))}
      canCreate={canWriteWork(role)}
      onCreate={projects.create}
      loadSharingOrganizations={async () => (await memberships.loadOrganizationSnapshot()).organizations}
      onOpen={(projectId) => void navigate(resourceRoute("PROJECT", projectId))}
    />
  );
}
