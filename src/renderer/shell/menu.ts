import type { MessageKey } from "@corvane/localization";
import { useWorkspace } from "../data/pageContext.ts";
import { matchRoute, type PageId } from "../routes/routeTable.ts";
import { useHasPage } from "../routes/useHasPage.ts";
import { useShellState } from "./context.ts";

interface MenuSection {
  readonly title?: MessageKey;
  /** Opened by few people, so it starts folded. */
  readonly folds?: boolean;
  readonly routes: readonly [string, ...string[]];
}

/** The sidebar's entries, which the search palette offers too. */
export const MENU_SECTIONS: readonly MenuSection[] = [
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

/** Offered once the server has said that the member may use them. */
const GUARDED_PAGES: readonly PageId[] = ["orchestrations"];

/** Returns the test of whether the member can open an entry. */
export function useIsOffered(): (route: string) => boolean {
  const hasPage = useHasPage();
  const { role } = useWorkspace();
  const { access } = useShellState();
  return (route) => {
    const page = matchRoute(route, role)?.page;
    return hasPage(route) && (!page || (access[page] ?? !GUARDED_PAGES.includes(page)));
  };
}
