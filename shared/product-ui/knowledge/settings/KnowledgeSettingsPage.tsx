/*
 * Decides from the route what to show in the knowledge settings: a document, a refusal, the
 * settings of one library, or an overview with tabs. The checks run in that order and the first
 * match wins. The route is the only place where the choice is kept, so switching tabs means
 * navigating, and the new route then selects the content.
 */
import { knowledgePlace } from "@corvane/client-sdk/knowledge/places.ts";
import { routeParameter, withRouteParameters } from "@corvane/client-sdk/navigation/routes.ts";
import { useEffect, useRef } from "react";
import { ErrorState } from "../../components/feedback/AsyncView.tsx";
import { Page, PageBody, PageHeader } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useKnowledge, useKnowledgeBootstrap } from "../context.ts";
import { DocumentPage } from "../document/DocumentPage.tsx";
import { ContributionList, SearchFeedbackList } from "./GovernanceLists.tsx";
import { LibraryList } from "./LibraryList.tsx";
import { LibrarySettings } from "./LibrarySettings.tsx";
import { LimitSettings } from "./LimitSettings.tsx";

/**
 * The order here is the order of the tabs. Each name also needs an entry in contents and a text
 * under knowledgeCenter.governance.
 */
const TABS = ["libraries", "limits", "search-feedback", "contributions"] as const;
/**
 * These tabs are scrolled into view when selected, and their tables get the full width instead of
 * the narrow body.
 */
const FAR_TABS: readonly string[] = ["search-feedback", "contributions"];

const contents = {
  libraries: LibraryList,
  limits: LimitSettings,
  "search-feedback": SearchFeedbackList,
  contributions: ContributionList,
};

function Overview() {
  const t = useTranslate();
  const { route, navigate } = useKnowledge();
  const asked = routeParameter(route, "view");
  // A missing or unknown view opens the libraries.
  const tab = TABS.find((each) => each === asked) ?? "libraries";
  const page = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!FAR_TABS.includes(tab)) return;
    // In a narrow window they are beyond the end of the strip.
    const frame = requestAnimationFrame(() =>
      page.current
        ?.querySelector("[role=tab][aria-selected=true]")
        ?.scrollIntoView({ block: "nearest", inline: "nearest" }),
    );
    // Drops the pending scroll if the tab changes or the page goes away before the frame runs.
    return () => cancelAnimationFrame(frame);
  }, [tab]);
  // The capital letter matters: JSX would take a lower-case name for an HTML element.
  const Content = contents[tab];
  return (
    <Page ref={page}>
      <PageHeader
        title={t("knowledgeCenter.title")}
        description={t("knowledgeCenter.settingsHint")}
        className="max-w-212"
      />
      <Tabs
        aria-label={t("knowledgeCenter.title")}
        value={tab}
        onValueChange={(view) => navigate(withRouteParameters("/settings/knowledge", { view }))}
        tabs={TABS.map((value) => ({ value, label: t(`knowledgeCenter.governance.${value}`) }))}
      >
        <PageBody narrow={!FAR_TABS.includes(tab)}>
          <Content />
        </PageBody>
      </Tabs>
    </Page>
  );
}

/** Everything below "/settings/knowledge": the administration of libraries. */
export function KnowledgeSettingsPage() {
  const t = useTranslate();
  const place = knowledgePlace(useKnowledge().route);
  // Undefined until the bootstrap has loaded. The check below compares with false, so nobody is
  // refused while the answer is still on its way.
  const capabilities = useKnowledgeBootstrap().data?.capabilities;
  // A path of libraries, a1, documents, d7 opens document d7; libraries, a1 opens the settings of
  // a1. For other views all four parts are undefined.
  const [collection, libraryId, part, documentId] = place.view === "settings" ? place.path : [];
  if (part === "documents" && documentId !== undefined)
    return <DocumentPage key={documentId} id={documentId} isEditing={false} />;
  // Whoever has lost the right may still have the page in a tab.
  if (capabilities?.manageLibraries === false)
    return (
      <Page>
        <PageHeader title={t("knowledgeCenter.title")} className="max-w-212" />
        <ErrorState message={t("knowledgeCenter.accessDenied")} />
      </Page>
    );
  if (collection !== "libraries" || libraryId === undefined) return <Overview />;
  // The key mounts a fresh page per library, so no state carries over from one to the next.
  return <LibrarySettings key={libraryId} id={libraryId} />;
}
