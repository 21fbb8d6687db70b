/*
 * Searches the tasks for the given text and shows one row per conversation in the sidebar. The
 * hits are reduced to the first of each conversation when they are loaded, so the rendering below
 * can use the session id as a key. Choosing a row hands its hit to `activateSearchResult`.
 */
import { WORKBENCH_SEARCH_RESULT_LIMIT } from "@corvane/client-sdk/workbench/search.ts";
import { ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { SkeletonRows } from "../../components/feedback/Skeleton.tsx";
import { highlightSearchMatches } from "../../components/text/highlightSearchMatches.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { useScreen } from "../state/screen.ts";
import { activateSearchResult } from "../state/searchResults.ts";

/** The sidebar shows two short lines. */
const SNIPPET_LEAD = 16;

export function SearchResults({ query }: { readonly query: string }) {
  const t = useTranslate();
  const locale = useLocale();
  const { screen, props } = useScreen();
  const { data, error, refetch } = useQuery({
    key: ["workbench", props.projectMemoryScope, "search", query],
    async load() {
      // `Map.groupBy` keeps the order in which keys first appear, so hits from conversations A, B,
      // A become the first hit of A and then that of B. Without a search action the list is empty
      // and reads as no results.
      const found = (await props.actions.search?.(query)) ?? [];
      // The best of each conversation comes first.
      return [...Map.groupBy(found, ({ sessionId }) => sessionId).values()].flatMap(([best]) => best ?? []);
    },
    keepPrevious: true,
    staleMs: 0,
  });
  // Tested before the data, so an error replaces rows that an earlier search may have left.
  if (error) return <ErrorState message={props.actions.errorMessage(error)} onRetry={refetch} />;
  // Stands in while there is nothing to show yet; the text under the skeleton has a two-second
  // delay, meant for a slow search.
  if (!data)
    return (
      <LoadingState>
        <SkeletonRows />
        <p className="animate-fade px-2.5 py-2 text-sm text-muted [animation-delay:2s]">
          {t("desktop.workbench.search.preparing")}
        </p>
      </LoadingState>
    );
  if (data.length === 0)
    return (
      <p role="status" className="px-2.5 py-6 text-center text-muted">
        {t("common.noResults")}
      </p>
    );
  // A snippet appears just for a match in the content, since a match in the title is already
  // highlighted there. `SNIPPET_LEAD` is passed for the snippet alone, because the title is a
  // single truncated line.
  return (
    <ul data-slot="task-search-results" className="flex flex-col gap-px">
      {data.map((result) => (
        <li key={result.sessionId}>
          <button
            type="button"
            className="w-full rounded-md px-2.5 py-1.5 text-left -outline-offset-2 hover:bg-fill"
            onClick={() => void activateSearchResult(screen, result)}
          >
            <span className="flex items-center gap-2">
              <span className="grow truncate">
                {highlightSearchMatches({ locale, query, text: result.sessionTitle })}
              </span>
              <RelativeTime value={result.occurredAt} className="shrink-0 text-xs text-muted" />
            </span>
            {result.match === "content" && (
              <span className="line-clamp-2 text-sm text-muted">
                {highlightSearchMatches({ locale, query, text: result.snippet, lead: SNIPPET_LEAD })}
              </span>
            )}
          </button>
        </li>
      ))}
      {data.length >= WORKBENCH_SEARCH_RESULT_LIMIT && (
        <li className="px-2.5 py-2 text-sm text-muted">{t("common.moreResults")}</li>
      )}
    </ul>
  );
}
