/*
 * Shows the sections of the intelligence overview as tabs around an embedded page. The route comes
 * from the owner and no copy of it is kept: choosing a tab, following a link and navigation by the
 * embedded page itself all go through onNavigate, and the view changes once a new route comes
 * back. Links that lead out of the overview keep their ordinary behaviour.
 */
import {
  INTELLIGENCE_ROUTES,
  INTELLIGENCE_SECTIONS,
  normalizeProductIntelligenceRoute,
  productIntelligenceSectionFromRoute,
} from "@corvane/client-sdk/navigation/intelligenceRoutes.ts";
import { Tabs } from "@corvane/product-ui/components/layout/Tabs.tsx";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { use, type MouseEvent } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { EmbeddedPage } from "../routes/TabPage.tsx";

interface DesktopIntelligencePageProps {
  readonly route: string;
  /** Keep its identity stable. */
  readonly onNavigate: (href: string) => void | Promise<void>;
}

/** The link that a plain click follows. React also passes on the clicks of drawers, which lie elsewhere. */
function clickedHref(event: MouseEvent<HTMLElement>): string | undefined {
  const { target, currentTarget, defaultPrevented, button, metaKey, ctrlKey, shiftKey, altKey } = event;
  // Clicks with another button or a modifier key stay with the browser, which may open the link in
  // a new tab or window.
  if (defaultPrevented || button !== 0 || metaKey || ctrlKey || shiftKey || altKey) return undefined;
  if (!(target instanceof Element) || !currentTarget.contains(target)) return undefined;
  // The click may have landed on an icon or a span within the link, hence the search upwards.
  const link = target.closest("a[href]");
  return link?.matches(':not([target="_blank"], [download])') ? (link.getAttribute("href") ?? "") : undefined;
}

/** The workbench's overview of the workforce: the ordinary pages, with their links kept inside it. */
export function DesktopIntelligencePage({ route, onNavigate }: DesktopIntelligencePageProps) {
  const t = useTranslate();
  const { slug } = useWorkspace();
  const { pages } = use(RegistryContext);
  // Undefined for a route of no section; the agents tab and its page are then shown instead.
  const section = productIntelligenceSectionFromRoute(route);

  function keepLinkInside(event: MouseEvent<HTMLElement>) {
    const href = clickedHref(event);
    // The address only has to belong to the overview of this workspace. It is passed on as the
    // link has it, not in its normalized form.
    if (href === undefined || !normalizeProductIntelligenceRoute(href, slug)) return;
    // Happens in the capture phase, before the link's own click handler runs, so a handler that
    // respects defaultPrevented doesn't navigate a second time.
    event.preventDefault();
    void onNavigate(href);
  }
  // Only sections whose page is registered get a tab.
  return (
    <Tabs
      aria-label={t("desktop.workbench.section.intelligence")}
      className="h-full pt-3"
      value={section ?? "agents"}
      onValueChange={(next) => void onNavigate(INTELLIGENCE_ROUTES[next])}
      tabs={INTELLIGENCE_SECTIONS.filter((each) => pages.has(each)).map((value) => ({
        value,
        label: t(`nav.${value}`),
      }))}
    >
      <div
        className="desktop-intelligence-page -mt-2 min-h-0 grow overflow-y-auto"
        data-slot="desktop-intelligence-page"
        data-tab-scroll-root="local-workbench-intelligence"
        onClickCapture={keepLinkInside}
      >
        <EmbeddedPage bare route={section ? route : INTELLIGENCE_ROUTES.agents} onNavigate={onNavigate} />
      </div>
    </Tabs>
  );
}
