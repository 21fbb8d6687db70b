/*
 * Puts a marker with a button below a list and watches when it comes into view. Whenever a fetch
 * ends, the effect starts a new observer, which reports at once if the marker is still visible, so
 * short pages follow one another until the view is full.
 */
import { useEffect, useEffectEvent, useRef } from "react";
import type { CursorQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";

interface LoadMoreProps {
  readonly query: Pick<
    CursorQuery<unknown>,
    "hasMore" | "isFetching" | "isLoadingMore" | "loadMore" | "error"
  >;
}

/** Ends a growing list and loads the next page when it scrolls into view; after a failure only on a click. */
export function LoadMore({ query: { hasMore, isFetching, isLoadingMore, loadMore, error } }: LoadMoreProps) {
  const t = useTranslate();
  const marker = useRef<HTMLDivElement>(null);
  const onVisible = useEffectEvent(loadMore);
  // An error switches the observer off; otherwise a visible marker would repeat a failing request
  // without end.
  const automatic = hasMore && !isFetching && error === undefined;
  useEffect(() => {
    if (!automatic || !marker.current) return;
    const observer = new IntersectionObserver((entries) => {
      // Reports also arrive when the marker leaves the view.
      if (entries.some((entry) => entry.isIntersecting)) onVisible();
    });
    observer.observe(marker.current);
    return () => observer.disconnect();
  }, [automatic]);

  if (!hasMore) return undefined;
  return (
    <div ref={marker} className="flex shrink-0 justify-center py-2">
      <Button tone="ghost" size="compact" className="text-muted" busy={isLoadingMore} onClick={loadMore}>
        {t("common.loadMore")}
      </Button>
    </div>
  );
}
