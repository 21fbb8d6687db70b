/*
 * Shows the newest agent answers and runs from the collaboration feed in one scrolling panel, with
 * an accept button when the viewer is given onAccept. latestResults picks both lists out of the
 * whole activity state, and the panel renders nothing while both are empty. Answers come first,
 * each with its author resolved through useActors, then the runs through OrchestrationRuns.
 */
import { useMemo } from "react";
import { ActorAvatar } from "../../../actors/ActorAvatar.tsx";
import { Button } from "../../../components/buttons/Button.tsx";
import { RelativeTime } from "../../../components/text/RelativeTime.tsx";
import { useStore } from "../../../data/store.ts";
import { useMutation } from "../../../data/useMutation.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { workStatusLabel } from "../../fields/labels.ts";
import { useDetailScope } from "../scope.ts";
import { useActors } from "./authors.ts";
import { CommentBody } from "./Comment.tsx";
import { latestResults } from "./latestResults.ts";
import { OrchestrationRuns } from "./OrchestrationRuns.tsx";

interface ResultToReviewProps {
  /** Undefined for those who may only read. */
  readonly onAccept: (() => Promise<unknown>) | undefined;
}

/** What agents have brought, at the top of the page, where it can be accepted at once. */
export function ResultToReview({ onAccept }: ResultToReviewProps) {
  const t = useTranslate();
  const actorOf = useActors();
  const { collaboration } = useDetailScope();
  const activity = useStore(collaboration.store, (state) => state);
  // The selector above takes the whole state, so any change of the feed renders this again. The
  // memo keeps the picked lists until the state object itself is replaced.
  const { answers, runs } = useMemo(() => latestResults(activity), [activity]);
  // Without onAccept this would resolve with undefined, but the button that calls it isn't
  // rendered then.
  const accept = useMutation(async () => onAccept?.());
  // Has to stay below all the hooks: React needs the same hooks in the same order on each render,
  // also when the first result arrives or the last one goes.
  if (answers.length + runs.length === 0) return null;
  const title = t("myWork.reason.review");
  return (
    <section
      aria-label={title}
      data-slot="result-to-review"
      className="grid shrink-0 rounded-lg border border-accent-ink/40"
    >
      <div className="flex min-h-11 items-center gap-2 py-1.5 pr-2 pl-3.5">
        <h2 className="min-w-0 grow truncate font-semibold">{title}</h2>
        {onAccept && (
          <Button tone="primary" size="compact" busy={accept.isPending} onClick={() => accept.mutate()}>
            {workStatusLabel("DONE", t)}
          </Button>
        )}
      </div>
      <div
        tabIndex={0}
        role="group"
        aria-label={title}
        className="grid max-h-[min(30rem,45vh)] grid-cols-1 gap-3 overflow-y-auto px-3.5 pb-3"
      >
        {answers.map((item) => {
          // Resolved while rendering, so that a changed name or picture shows without touching the
          // comment.
          const author = actorOf(item.comment);
          return (
            <div key={item.comment.id} className="grid grid-cols-1 gap-1.5">
              <p className="flex items-center gap-2 text-sm text-muted">
                <ActorAvatar actor={author} />
                <span className="truncate font-medium text-ink">{author.name}</span>
                <RelativeTime value={item.comment.createdAt} className="shrink-0" />
              </p>
              <CommentBody item={item} />
            </div>
          );
        })}
        <OrchestrationRuns runs={runs} />
      </div>
    </section>
  );
}
