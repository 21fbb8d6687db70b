/*
 * Shows an item's comments, runs and changes as one list, followed by its orchestration runs. The
 * collaboration and run stores feed `buildActivityRows`, whose result passes through
 * `useInBatches` before each row is drawn by the memoized `Row`. A link to a comment first loads
 * history up to it and scrolls once every batch is on the page. The identity of the row array
 * carries meaning here: it tells both the batching and the jump when they are done.
 */
import { commentTextKind } from "@corvane/client-sdk/text/textKind.ts";
import { commentMarkdown } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import ChevronsUp from "lucide-react/icons/chevrons-up";
import { memo, startTransition, useEffect, useMemo, useRef, useState } from "react";
import { previewText } from "../../../chats/messages/content.ts";
import { Button } from "../../../components/buttons/Button.tsx";
import { Alert } from "../../../components/feedback/Alert.tsx";
import { LoadingState } from "../../../components/feedback/AsyncView.tsx";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { SkeletonRows } from "../../../components/feedback/Skeleton.tsx";
import { useSaidEntries } from "../../../components/feedback/useSaidEntries.ts";
import { useStore } from "../../../data/store.ts";
import { useMutation } from "../../../data/useMutation.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { DetailSection } from "../DetailSection.tsx";
import { useWorkItemPorts } from "../ports.ts";
import { useDetailScope } from "../scope.ts";
import { useActors } from "./authors.ts";
import { Changes } from "./Changes.tsx";
import { OrchestrationRuns } from "./OrchestrationRuns.tsx";
import { buildActivityRows, type ActivityRow } from "./rows.ts";
import { HumanRequestsContext, RunCard } from "./RunCard.tsx";
import { Thread } from "./Thread.tsx";

/**
 * Gathers the objects a row is drawn from, so that `Row` can compare rows by content. A thread
 * counts its root as well as its replies.
 */
const contentOf = (row: ActivityRow): readonly object[] =>
  row.kind === "run" ? [row.run] : row.kind === "thread" ? [row.root, ...row.entries] : row.entries;

/**
 * Rebuilding the rows may wrap unchanged entries in new row objects, so the comparison looks at
 * the entries by reference. This relies on stores replacing an entry when it changes: one altered
 * in place would not be drawn again. Row data outside `contentOf` does not cause a redraw either.
 */
const Row = memo(
  function Row({ row }: { readonly row: ActivityRow }) {
    if (row.kind === "changes") return <Changes entries={row.entries} />;
    return row.kind === "run" ? <RunCard run={row.run} /> : <Thread root={row.root} entries={row.entries} />;
  },
  (before, after) => {
    const [old, next] = [contentOf(before.row), contentOf(after.row)];
    return old.length === next.length && old.every((each, index) => each === next[index]);
  },
);

const BATCH_ROWS = 5;

/** Adds new rows a few at a time: React renders a transition in slices, but the browser lays it out at once. */
function useInBatches(rows: readonly ActivityRow[]): readonly ActivityRow[] {
  // Starts empty, so the first rows also arrive in batches. With 12 new rows the list grows to 5,
  // then 10, then 12.
  const [shown, setShown] = useState<readonly ActivityRow[]>([]);
  useEffect(() => {
    // Ends the chain of updates. Every `setShown` runs the effect again until the very array
    // passed in is the one shown.
    if (shown === rows) return;
    const known = new Set(shown.map(({ id }) => id));
    let added = 0;
    // Known rows pass without touching the counter, because `||` stops before the increment; just
    // new ones use up the batch. Filtering `rows` rather than `shown` keeps the latest order and
    // content, and drops vanished rows at once.
    const next = rows.filter(({ id }) => known.has(id) || (added += 1) <= BATCH_ROWS);
    // A complete result is replaced by `rows` itself. A filtered copy of equal length would never
    // be identical to it, and the effect would go on forever.
    startTransition(() => setShown(next.length === rows.length ? rows : next));
  }, [shown, rows]);
  return shown;
}

interface ActivityProps extends Pick<WorkItemResources, "humanRequests"> {
  readonly error: string | undefined;
  readonly highlightCommentId: string | undefined;
  /**
   * Part of the jump target, so a new visit to the same comment scrolls again.
   */
  readonly visit: number;
}

/** Comments, runs and changes in the order in which they happened. */
export const Activity = memo(function Activity({
  error,
  highlightCommentId,
  visit,
  humanRequests,
}: ActivityProps) {
  const t = useTranslate();
  const { reload } = useWorkItemPorts();
  const { collaboration, runs, references, viewerId } = useDetailScope();
  const actorOf = useActors();
  const { comments, timeline, orchestrationRuns, isLoaded } = useStore(collaboration.store, (state) => state);
  // Nothing is passed until the comments have loaded. The viewer's own and deleted comments carry
  // no text; for the others a function is passed, so the preview is built only when it is called.
  useSaidEntries(isLoaded ? comments.items : undefined, ({ comment }) => ({
    id: comment.id,
    text:
      comment.authorId === viewerId || comment.deleted
        ? undefined
        : () =>
            t("common.labelled", {
              label: actorOf(comment).name,
              text: previewText(
                commentMarkdown(comment.blocks),
                commentTextKind(comment),
                t,
                comment.attachments.map(({ fileName }) => fileName),
              ),
            }),
  }));
  const executions = useStore(runs.store, (state) => state.executions);
  // The memo is needed for more than speed: a new array on each render would keep `useInBatches`
  // from ever catching up.
  const latestRows = useMemo(
    () => buildActivityRows({ comments, timeline }, executions),
    [comments, timeline, executions],
  );
  const rows = useInBatches(latestRows);
  const earlier = useMutation(collaboration.loadEarlier, {
    errors: { fallback: "work.collaboration.notice.loadFailed" },
  });
  // What `onMissing` returns becomes the effect's cleanup.
  useEffect(
    () => references.onMissing(() => productToast.warning(t("work.task.referenceUnavailable"))),
    [references, t],
  );

  // Remembers the last target scrolled to, so that rows arriving later do not pull the reader back
  // to it.
  const jumpedTo = useRef<string>(undefined);
  const lookup = useQuery({
    key: ["workItems", "commentLookup", highlightCommentId],
    load: () => collaboration.loadUntil(highlightCommentId ?? ""),
    enabled: isLoaded && highlightCommentId !== undefined,
  });
  // Waits for the lookup and for the last batch. Before that the comment may not be on the page,
  // or rows still to come could push it away.
  const canJump = isLoaded && !lookup.isPending && !lookup.isFetching && rows === latestRows;
  useEffect(() => {
    // Going from visit 1 to visit 2 of comment `c7` changes `c7 1` into `c7 2`, which counts as a
    // new target.
    const target = `${highlightCommentId} ${visit}`;
    if (!canJump || jumpedTo.current === target) return;
    jumpedTo.current = target;
    references.scrollToReference(highlightCommentId);
  }, [canJump, highlightCommentId, visit, references]);

  const retry = (
    <Button size="compact" onClick={reload}>
      {t("common.retry")}
    </Button>
  );
  return (
    <div className="border-t border-line pt-3">
      <DetailSection title={t("work.collaboration.title")}>
        <div className="mt-1 flex flex-col gap-2.5">
          {error && <Alert action={retry}>{error}</Alert>}
          {!isLoaded && !error && (
            <LoadingState>
              <SkeletonRows count={3} />
            </LoadingState>
          )}
          {(comments.hasMore || timeline.hasMore) && (
            <Button
              data-slot="earlier-activity"
              size="compact"
              icon={ChevronsUp}
              busy={earlier.isPending}
              className="self-center"
              onClick={() => earlier.mutate()}
            >
              {t("work.collaboration.earlier")}
            </Button>
          )}
          <HumanRequestsContext value={humanRequests}>
            {rows.map((row) => (
              <Row key={row.id} row={row} />
            ))}
          </HumanRequestsContext>
          <OrchestrationRuns runs={orchestrationRuns} />
        </div>
      </DetailSection>
    </div>
  );
});
