import { primaryDestinationOf } from "@corvane/client-sdk/navigation/routes.ts";
import type { MessageKey } from "@corvane/localization";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { routeIcon } from "@corvane/product-ui/shell/routeIcons.ts";
import { SidebarItem, SidebarSection } from "@corvane/product-ui/shell/Sidebar.tsx";
import { use } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { matchRoute, type PageId } from "../routes/routeTable.ts";
import { productRouteTitle } from "../tabs/titles.ts";
import { useNavigation, useShellState } from "./context.ts";

const MIDDLE_BUTTON = 1;

/** An entry is listed when its page exists and the role may see it. */
const SECTIONS = [
  { title: undefined, routes: ["/inbox", "/group-chat", "/external-todos", "/projects", "/my-issues"] },
  {
    title: "nav.section.team",
    routes: ["/digital-employees", "/agents", "/squads", "/skills", "/orchestrations", "/autopilots"],
  },
  {
    title: "nav.section.workspace",
    routes: ["/knowledge", "/wiki", "/meetings", "/value-flows", "/members", "/runs", "/runtimes"],
  },
] as const satisfies readonly { title: MessageKey | undefined; routes: readonly string[] }[];

/** Detail pages highlight the entry of their list. */
const PARENT_PAGES: { readonly [Page in PageId]?: PageId } = {
  directChat: "groupChat",
  mcpHub: "skills",
  project: "projects",
  runtime: "runtimes",
  skill: "skills",
  workflowRecorder: "skills",
  workItem: "inbox",
};

export function SidebarMenu() {
  const t = useTranslate();
  const { role } = useWorkspace();
  const { pages } = use(RegistryContext);
  const { activeRoute, badges } = useShellState();
  const { navigateWorkspaceMenu, openNewTab } = useNavigation();
  const shownPage = matchRoute(activeRoute ?? "", role)?.page;
  const activePage = shownPage && (PARENT_PAGES[shownPage] ?? shownPage);

  function entry(route: string) {
    const match = matchRoute(route, role);
    const exists = match && !match.redirect && pages.has(match.page);
    if (!exists || primaryDestinationOf(route, role) !== "collaboration") return [];
    return (
      <SidebarItem
        key={route}
        data-route={route}
        icon={routeIcon(route)}
        label={productRouteTitle(route, t)}
        active={match.page === activePage}
        count={badges[match.page]}
        disabled={activeRoute === undefined}
        onClick={({ ctrlKey, metaKey }) =>
          void (ctrlKey || metaKey ? openNewTab : navigateWorkspaceMenu)(route)
        }
        onAuxClick={({ button }) => button === MIDDLE_BUTTON && void openNewTab(route)}
      />
    );
  }

  return SECTIONS.map(({ title, routes }) => {
    const entries = routes.flatMap(entry);
    return (
      entries.length > 0 && (
        <SidebarSection key={routes[0]} title={title && t(title)}>
          {entries}
        </SidebarSection>
      )
    );
  });
}
