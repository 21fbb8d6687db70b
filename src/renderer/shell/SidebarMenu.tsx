/*
 * Draws the sidebar from MENU_SECTIONS, leaving out routes that are not offered to the member or
 * whose primary destination for the role is not collaboration. The route on screen decides which
 * entry is highlighted, and the counts beside entries come from the shell's badges. Which folding
 * sections stand open is component state, read from localStorage at mount and written back on each
 * toggle.
 */
import { primaryDestinationOf } from "@corvane/client-sdk/navigation/routes.ts";
import { isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { routeIcon } from "@corvane/product-ui/shell/routeIcons.ts";
import { SidebarItem, SidebarSection } from "@corvane/product-ui/shell/Sidebar.tsx";
import { useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { matchRoute, type PageId } from "../routes/routeTable.ts";
import { productRouteTitle } from "../tabs/titles.ts";
import { useNavigation, useShellState } from "./context.ts";
import { MENU_SECTIONS, useIsOffered } from "./menu.ts";

const MIDDLE_BUTTON = 1;

const OPEN_SECTIONS_KEY = "corvane.sidebar.openSections";

/**
 * A missing value or one that is not an array counts as nothing open, and elements that are not
 * strings are dropped, so toggle works on plain names.
 */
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
  wikiCopies: "wiki",
  workflowRecorder: "skills",
  workItem: "inbox",
};

export function SidebarMenu() {
  const t = useTranslate();
  const { role } = useWorkspace();
  const isOffered = useIsOffered();
  const { activeRoute, badges } = useShellState();
  const { navigateWorkspaceMenu, openNewTab } = useNavigation();
  const shownPage = matchRoute(activeRoute ?? "", role)?.page;
  // On a `project` page this gives `projects`, so the list's entry lights up; a page without a
  // parent stands for itself.
  const activePage = shownPage && (PARENT_PAGES[shownPage] ?? shownPage);
  const [openSections, setOpenSections] = useState(readOpenSections);

  function toggle(section: string) {
    const next = openSections.includes(section)
      ? openSections.filter((other) => other !== section)
      : [...openSections, section];
    // State and storage receive the same array, so the next mount starts from what is on screen
    // now.
    setOpenSections(next);
    localStorage.setItem(OPEN_SECTIONS_KEY, JSON.stringify(next));
  }

  // Some roles find a page in the settings instead.
  const isListed = (route: string) =>
    isOffered(route) && primaryDestinationOf(route, role) === "collaboration";

  /** A folded section still shows the page that one is on, and pages with news. */
  function entry(route: string, isOpen: boolean) {
    const page = matchRoute(route, role)?.page;
    const active = page === activePage;
    const count = page && badges[page];
    // With Members on screen and no badges, a folded section shrinks to that one entry. A count of
    // 0 is no news and does not keep an entry visible.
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

  return MENU_SECTIONS.map(({ title, folds = false, routes }) => {
    // The first route doubles as React key and stored name, listed or not. Putting another route
    // first in a folding section orphans the open state that users have saved.
    const [name] = routes;
    const isOpen = !folds || openSections.includes(name);
    // Filtered before folding: a folded section whose entries are all hidden keeps its header,
    // while one with no listed route is left out entirely.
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
