/*
 * Turns one click into a chain of page loads that ends at a new match, an error or the last page.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import type { CursorQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

/** Loads one page after the other until the search has found another run. */
export function SearchEarlier({
  view,
  found,
}: {
  readonly view: CursorQuery<unknown>;
  readonly found: number;
}) {
  const t = useTranslate();
  const { hasMore, isFetching, error } = view;
  const [known, setKnown] = useState<number>();
  // With 0 found at the click, known is 0. A page without a match leaves found at 0, so the next
  // is loaded; a page with 2 matches makes it 2 and ends the search.
  const isSearching = found === known && hasMore && error === undefined;
  const loadNext = useEffectEvent(view.loadMore);
  useEffect(() => {
    if (isSearching && !isFetching) loadNext();
  }, [isSearching, isFetching]);
  return (
    hasMore && (
      <div className="flex justify-center py-2">
        <Button size="compact" busy={isSearching} onClick={() => setKnown(found)}>
          {t("runs.searchEarlier")}
        </Button>
      </div>
    )
  );
}
