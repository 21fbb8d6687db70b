/*
 * Chooses what to show for the current knowledge route. A document, the settings and the recycle
 * bin each take the whole page, while the rest appears as tabs under a shared header. The route is
 * the single source for this choice: switching tabs navigates, and the new route then selects the
 * content. Most screens are loaded on demand behind a loading state.
 */
import {
  KNOWLEDGE_TABS,
  knowledgePlace,
  knowledgeTabRoute,
  type KnowledgeTab,
} from "@corvane/client-sdk/knowledge/places.ts";
import BookOpen from "lucide-react/icons/book-open";
import { useEffect, useRef, type FunctionComponent } from "react";
import { LoadingState } from "../components/feedback/AsyncView.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { Page, PageHeader } from "../components/layout/Page.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { lazyScreen } from "../start/lazyScreen.tsx";
import { useKnowledge, useKnowledgeBootstrap } from "./context.ts";
import { KnowledgeActions } from "./KnowledgeActions.tsx";
import { SearchTab } from "./search/SearchTab.tsx";

/**
 * Call this at module level. A component made during rendering would be a new type each time, so
 * React would remount the screen and drop its state.
 */
const later = <Props extends object>(load: () => Promise<FunctionComponent<Props>>) =>
  lazyScreen(load, <LoadingState />);

const DocumentPage = later(async () => (await import("./document/DocumentPage.tsx")).DocumentPage);

/** The content of each tab. But for the first, its code loads when it is first shown. */
const tabs: Readonly<Record<KnowledgeTab, FunctionComponent>> = {
  search: SearchTab,
  libraries: later(async () => (await import("./libraries/LibrariesTab.tsx")).LibrariesTab),
  personal: later(async () => (await import("./personal/PersonalTab.tsx")).PersonalTab),
  collaborations: later(async () => (await import("./sharing/SharedTab.tsx")).SharedTab),
  reviews: later(async () => (await import("./reviews/ReviewsTab.tsx")).ReviewsTab),
};

/**
 * The keys must equal the view names, as the page component looks screens up here by place.view.
 */
const pages = {
  "recycle-bin": later(async () => (await import("./recycleBin/RecycleBinPage.tsx")).RecycleBinPage),
  settings: later(async () => (await import("./settings/KnowledgeSettingsPage.tsx")).KnowledgeSettingsPage),
};

function TabbedPage({ tab }: { readonly tab: KnowledgeTab }) {
  const t = useTranslate();
  const { route, navigate } = useKnowledge();
  const { data: bootstrap } = useKnowledgeBootstrap();
  // Each tab comes back as it was left.
  const lastRoutes = useRef<{ [Tab in KnowledgeTab]?: string }>({});
  // Kept in a ref because remembering a route needs no new render. If the libraries tab was left
  // inside a folder, coming back to it opens that folder's route. The effect stands above the
  // early return below, since hooks must run in the same order in each render. The memory ends
  // when a document or another whole page replaces this component.
  useEffect(() => {
    lastRoutes.current[tab] = route;
  }, [tab, route]);

  // A link or a tab from before leads here all the same.
  if (bootstrap?.enabled === false)
    return (
      <EmptyState
        icon={BookOpen}
        title={t("knowledgeCenter.disabled")}
        description={t("knowledgeCenter.disabledHint")}
      />
    );
  const Content = tabs[tab];
  const reviews = bootstrap?.pendingReviews ?? 0;
  // Reviews are hidden from a member who can't review and has none pending. With 2 pending, the
  // tab shows and carries the count 2. The open tab stays in the list in any case, so that the
  // selected value has a tab to match, even before the bootstrap has arrived.
  const shown = KNOWLEDGE_TABS.filter(
    (each) => each !== "reviews" || each === tab || bootstrap?.capabilities.review || reviews > 0,
  );
  return (
    <Page>
      <PageHeader title={t("knowledgeCenter.title")} actions={<KnowledgeActions />} />
      <Tabs
        aria-label={t("knowledgeCenter.title")}
        value={tab}
        onValueChange={(next) => navigate(lastRoutes.current[next] ?? knowledgeTabRoute(next))}
        tabs={shown.map((value) => ({
          value,
          label: t(`knowledgeCenter.tab.${value}`),
          count: value === "reviews" && reviews > 0 ? reviews : undefined,
        }))}
      >
        <Content />
      </Tabs>
    </Page>
  );
}

/** Everything below "/knowledge" and "/settings/knowledge". */
export function ProductKnowledgeCenterPage() {
  const { route } = useKnowledge();
  const place = knowledgePlace(route);
  // The key makes React build a new page for another document, so no state is carried from one to
  // the next.
  if (place.view === "document")
    return <DocumentPage key={place.id} id={place.id} isEditing={place.isEditing} />;
  const Whole = place.view === "settings" || place.view === "recycle-bin" ? pages[place.view] : undefined;
  if (Whole) return <Whole />;
  // A view that is no known tab ends at search.
  return <TabbedPage tab={KNOWLEDGE_TABS.find((tab) => tab === place.view) ?? "search"} />;
}
