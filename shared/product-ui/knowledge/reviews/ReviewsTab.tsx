/*
 * Pages through the knowledge reviews and shows one of them beside the list, or instead of it
 * where the tab is narrow. The route may name a review and a local flag remembers that the pane
 * was closed; useShownRecord takes these with the loaded ids and gives the one id that both the
 * highlighted row and the pane use. Opening and closing go through show, which sets the flag,
 * releases the record and changes the route together. A decision leaves the flag alone, so that
 * another review can be offered.
 */
import { knowledgePlace, knowledgeTabRoute } from "@corvane/client-sdk/knowledge/places.ts";
import type { KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import ClipboardCheck from "lucide-react/icons/clipboard-check";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SplitView } from "../../components/layout/SplitView.tsx";
import { useOwnWidth } from "../../components/layout/useOwnWidth.ts";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { LoadMore } from "../../components/lists/LoadMore.tsx";
import { useShownRecord } from "../../components/lists/useShownRecord.ts";
import { VirtualList } from "../../components/lists/VirtualList.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useCursorQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { KNOWLEDGE, useKnowledge } from "../context.ts";
import { documentLocation } from "../documents/DocumentTable.tsx";
import { knowledgeErrors } from "../errors.ts";
import { ReviewPane } from "./ReviewPane.tsx";
import { KnowledgeFileTypeIcon } from "../documents/KnowledgeFileTypeIcon.tsx";

const LIST_WIDTH = 320;
/**
 * Measured on the tab itself, not on the window: at 899 only the list or the pane is shown, at 900
 * both are.
 */
const BESIDE_FROM = 900;
const PAGE_SIZE = 50;
const ROW_HEIGHT = 56;

/** What waits for the member's decision, beside its changes. */
export function ReviewsTab() {
  const t = useTranslate();
  const { client, route, navigate, changesOf } = useKnowledge();
  const { element, width } = useOwnWidth();
  const place = knowledgePlace(route);
  // Places of other views carry no review, so an id counts only while the route is on this tab.
  const named = place.view === "reviews" ? place.id : undefined;
  const reviews = useCursorQuery({
    key: [KNOWLEDGE, "reviews"],
    invalidateOn: [changesOf(undefined)],
    // The first load has no cursor and so asks for page 1. With 120 reviews, pages 1 and 2 name a
    // next page (50 and 100 are below 120) and page 3 ends the list; with exactly 100, page 2
    // already does.
    async load(page: number | undefined = 1) {
      const { items, total } = await client.api.listKnowledgeReviews(page, PAGE_SIZE);
      return { items, nextCursor: page * PAGE_SIZE < total ? page + 1 : undefined };
    },
  });
  const isNarrow = width < BESIDE_FROM;
  // The pane offers closing only while narrow. Without this flag the first review would open by
  // itself as soon as the tab became wide again.
  const [isClosed, setClosed] = useState(false);
  const shown = useShownRecord({
    chosenId: named,
    ids: reviews.data?.map(({ id }) => id) ?? [],
    offersFirst: !isNarrow && !isClosed,
  });
  const activeId = shown.id;
  const show = (id: string | undefined) => {
    setClosed(id === undefined);
    shown.release();
    navigate(knowledgeTabRoute("reviews") + (id === undefined ? "" : `/${id}`));
  };

  const renderRow = (document: KnowledgeDocument) => (
    <ListRow
      leading={<KnowledgeFileTypeIcon filename={document.fileName} />}
      title={document.title}
      description={[document.owner.displayName, documentLocation(document)].filter(Boolean).join(" · ")}
      meta={<RelativeTime value={document.updatedAt} />}
      active={document.id === activeId}
      onOpen={() => show(document.id)}
    />
  );
  const list = (
    <div className="flex min-h-0 grow flex-col px-3 pt-2">
      <AsyncView
        query={reviews}
        errors={knowledgeErrors}
        empty={<EmptyState icon={ClipboardCheck} title={t("knowledgeCenter.reviewsEmpty")} />}
      >
        {(items) => (
          <VirtualList
            aria-label={t("knowledgeCenter.tab.reviews")}
            items={items}
            itemKey={({ id }) => id}
            estimatedHeight={ROW_HEIGHT}
            footer={<LoadMore query={reviews} />}
          >
            {renderRow}
          </VirtualList>
        )}
      </AsyncView>
    </div>
  );
  // Stays false without an id, which the split view below reads as "show the list". The key gives
  // each review a fresh pane, so nothing entered for one carries over to the next.
  const pane = activeId !== undefined && (
    <div {...shown.workProps} className="flex min-h-0 min-w-0 grow">
      <ReviewPane
        key={activeId}
        id={activeId}
        // The next one takes its place.
        onDecided={() => {
          // Not show(undefined), because that would mark the pane as closed and a wide tab would
          // then offer no further review.
          shown.release();
          navigate(knowledgeTabRoute("reviews"));
        }}
        onClose={isNarrow ? () => show(undefined) : undefined}
      />
    </div>
  );
  return (
    <div ref={element} className="-mt-2 flex min-h-0 grow flex-col">
      <SplitView startWidth={LIST_WIDTH} start={list} narrow={pane ? isNarrow && "detail" : "list"}>
        {pane}
      </SplitView>
    </div>
  );
}
