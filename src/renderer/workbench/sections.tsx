/*
 * Builds the elements for other domains' pages inside the workbench, keyed by section name. A
 * section holds its own route in state; a link followed in it moves that route if the target
 * belongs to the section, and otherwise goes to the shell's navigation. The page registry decides
 * which sections of the table are offered, while the intelligence section is there regardless.
 */
import {
  INTELLIGENCE_ROUTES,
  normalizeProductIntelligenceRoute,
} from "@corvane/client-sdk/navigation/intelligenceRoutes.ts";
import { desktopWorkspaceRoute } from "@corvane/client-sdk/navigation/routes.ts";
import type { WorkbenchSection } from "@corvane/client-sdk/workbench/ui.ts";
import { use, useCallback, useMemo, useState } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { DesktopIntelligencePage } from "../intelligence/DesktopIntelligencePage.tsx";
import { RegistryContext } from "../routes/registry.tsx";
import { matchRoute, type PageId } from "../routes/routeTable.ts";
import { EmbeddedPage } from "../routes/TabPage.tsx";
import { useNavigation } from "../shell/context.ts";

interface Section {
  readonly name: WorkbenchSection;
  readonly route: string;
  /** The pages that stay inside the section; it is offered when the first exists. */
  readonly pages: readonly [PageId, ...PageId[]];
}

/**
 * The mcpHub page is listed twice on purpose of the lookup in SectionPage: followed from skills, a
 * link to it stays in skills, and it also has a section of its own.
 */
const SECTIONS: readonly Section[] = [
  { name: "skills", route: "/skills", pages: ["skills", "skill", "mcpHub"] },
  { name: "mcpHub", route: "/mcp-hub", pages: ["mcpHub"] },
  { name: "wiki", route: "/wiki", pages: ["wiki", "wikiCopies"] },
  { name: "runtime", route: "/runtimes", pages: ["runtimes", "runtime"] },
  { name: "settings", route: "/settings", pages: ["settings", "usage", "knowledge"] },
];

function SectionPage({ name, route: start, pages }: Section) {
  const { slug, role } = useWorkspace();
  const { navigate } = useNavigation();
  const [route, setRoute] = useState(start);
  const onNavigate = useCallback(
    (href: string) => {
      const target = desktopWorkspaceRoute(href, slug);
      // The role takes part in the match, and no match gives undefined, which leaves the section.
      // In the runtime section a link that matches the wiki page is not among runtimes and
      // runtime, so navigate gets the href as it was written.
      const page = matchRoute(target, role)?.page;
      return page && pages.includes(page) ? setRoute(target) : navigate(href);
    },
    [slug, role, pages, navigate],
  );
  return <EmbeddedPage route={route} bare={name !== "settings"} onNavigate={onNavigate} />;
}

/** Its route outlasts a visit to a conversation. */
function useIntelligenceSection() {
  const { slug } = useWorkspace();
  const { navigate } = useNavigation();
  // The state belongs to the hook's caller and not to the page element, so it stays when that
  // element is unmounted.
  const [route, setRoute] = useState<string>(INTELLIGENCE_ROUTES.digitalEmployees);
  const onNavigate = useCallback(
    (href: string) => {
      const target = normalizeProductIntelligenceRoute(href, slug);
      return target ? setRoute(target) : navigate(href);
    },
    [slug, navigate],
  );
  // Keeps the same element until the route or handler changes; the memo in useWorkbenchSections
  // depends on its identity.
  return useMemo(
    () => <DesktopIntelligencePage route={route} onNavigate={onNavigate} />,
    [route, onNavigate],
  );
}

/** The other domains' pages that open inside the workbench. */
export function useWorkbenchSections() {
  const { pages } = use(RegistryContext);
  const intelligence = useIntelligenceSection();
  return useMemo(
    () => ({
      intelligence,
      ...Object.fromEntries(
        SECTIONS.filter((section) => pages.has(section.pages[0])).map((section) => [
          section.name,
          <SectionPage key={section.name} {...section} />,
        ]),
      ),
    }),
    [pages, intelligence],
  );
}
