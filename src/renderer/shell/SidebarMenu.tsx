import { primaryDestinationOf } from "@corvane/client-sdk/navigation/routes.ts";
import { isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { MessageKey } from "@corvane/localization";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { routeIcon } from "@corvane/product-ui/shell/routeIcons.ts";
import { SidebarItem, SidebarSection } from "@corvane/product-ui/shell/Sidebar.tsx";
import { use, useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { matchRoute, type PageId } from "../routes/routeTable.ts";
import { productRouteTitle } from "../tabs/titles.ts";
import { useNavigation, useShellState } from "./context.ts";

const MIDDLE_BUTTON = 1;

interface Section {
  readonly title?: MessageKey;
  /** Opened by few people, so it starts folded. */
  readonly folds?: boolean;
  readonly routes: readonly [string, ...string[]];
}

/** An entry is listed when its page exists and the role may see it. */
const SECTIONS: readonly Section[] = [
  { routes: ["/inbox", "/group-chat", "/projects", "/meetings", "/external-todos"] },
  { title: "nav.section.documents", routes: ["/knowledge", "/wiki"] },
  { title: "nav.section.team", routes: ["/digital-employees", "/agents", "/squads", "/skills"] },
  {
    title: "nav.section.processes",
    folds: true,
    routes: ["/orchestrations", "/autopilots", "/value-flows", "/runs"],
  },
  { title: "nav.section.workspace", folds: true, routes: ["/members", "/my-issues", "/runtimes"] },
];

/** Listed once the server has said that the member may use them. */
const GUARDED_PAGES: readonly PageId[] = ["orchestrations"];

const OPEN_SECTIONS_KEY = "corvane.sidebar.openSections";

function readOpenSections(): readonly string[] {
  const stored = parseJson(localStorage.getItem(OPEN_SECTIONS_KEY) ?? "[]");
  return Array.isArray(stored) ? stored.filter(isString) : [];
}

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
  const { activeRoute, badges, access } = useShellState();
  const { navigateWorkspaceMenu, openNewTab } = useNavigation();
  const shownPage = matchRoute(activeRoute ?? "", role)?.page;
  const activePage = shownPage && (PARENT_PAGES[shownPage] ?? shownPage);
  const [openSections, setOpenSections] = useState(readOpenSections);

  function toggle(section: string) {
    const next = openSections.includes(section)
      ? openSections.filter((other) => other !== section)
      : [...openSections, section];
    setOpenSections(next);
    localStorage.setItem(OPEN_SECTIONS_KEY, JSON.stringify(next));
  }

  const isListed = (route: string) => {
    const match = matchRoute(route, role);
    const exists = match && !match.redirect && pages.has(match.page);
    if (match && GUARDED_PAGES.includes(match.page) && !access[match.page]) return false;
    return exists && primaryDestinationOf(route, role) === "collaboration";
  };

  /** A folded section still shows the page that one is on, and pages with news. */
  function entry(route: string, isOpen: boolean) {
    const page = matchRoute(route, role)?.page;
    const active = page === activePage;
    const count = page && badges[page];
    if (!isOpen && !active && !count) return undefined;
    return (
      <SidebarItem
        key={route}
        data-route={route}
        icon={routeIcon(route)}
        label={productRouteTitle(route, t)}
        active={active}
        count={count}
        disabled={activeRoute === undefined}
        onClick={({ ctrlKey, metaKey }) =>
          void (ctrlKey || metaKey ? openNewTab : navigateWorkspaceMenu)(route)
        }
        onAuxClick={({ button }) => button === MIDDLE_BUTTON && void openNewTab(route)}
      />
    );
  }

  return SECTIONS.map(({ title, folds = false, routes }) => {
    const [name] = routes;
    const isOpen = !folds || openSections.includes(name);
    const listed = routes.filter(isListed);
    return (
      listed.length > 0 && (
        <SidebarSection
          key={name}
          title={title && t(title)}
          open={isOpen}
          onToggle={folds ? () => toggle(name) : undefined}
        >
          {listed.map((route) => entry(route, isOpen))}
        </SidebarSection>
      )
    );
  });
}
