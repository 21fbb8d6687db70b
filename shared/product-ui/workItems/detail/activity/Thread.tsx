/*
 * Lays out one conversation: the root comment, then its replies and runs in the order given, then
 * a composer while somebody is replying. Entries are told apart by their fields: a reply has
 * "comment", a run has "state". A resolved thread folds to its root and a line with the count,
 * unless something in it still needs to be seen. One composer serves the whole thread, and the
 * comment being answered decides its draft.
 */
import type { WorkComment, WorkCommentItem } from "@corvane/client-sdk/workItems/collaboration.ts";
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import CircleCheck from "lucide-react/icons/circle-check";
import { useState } from "react";
import { TextButton } from "../../../components/buttons/TextButton.tsx";
import { useStableCallback } from "../../../data/useStableCallback.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { hasReplyDraft } from "../drafts.ts";
import { useDetailScope } from "../scope.ts";
import { Comment } from "./Comment.tsx";
import { CommentComposer } from "./CommentComposer.tsx";
import type { ThreadEntry } from "./rows.ts";
import { RunCard } from "./RunCard.tsx";

/** A comment with its replies and the runs that they started. */
export function Thread({
  root,
  entries,
}: {
  readonly root: WorkCommentItem;
  readonly entries: readonly ThreadEntry[];
}) {
  const t = useTranslate();
  const scope = useDetailScope();
  // The root goes first, so slice(1) below gives just the replies. Runs are left out: a root with
  // two replies and one run is counted as 3.
  const comments = [root, ...entries.filter((entry) => "comment" in entry)];
  // The function runs only on the first render. It opens the composer at the first comment with a
  // kept reply draft, so unfinished text isn't hidden after coming back to the page.
  const [replyingTo, setReplyingTo] = useState(
    () => comments.find(({ comment }) => hasReplyDraft(scope, comment))?.comment,
  );
  // False for a composer that was opened by a kept draft, which therefore doesn't take the focus
  // when the page loads.
  const [isAnswering, setAnswering] = useState(false);
  const [unfolded, setUnfolded] = useState(false);
  // Both values are part of the composer's key. Replying to c1 when its draft is already open
  // changes the key from "c1:false" to "c1:true", so the composer mounts anew and autoFocus takes
  // effect.
  const reply = useStableCallback((comment: WorkComment) => {
    setAnswering(true);
    setReplyingTo(comment);
  });
  const isResolved = root.resolution?.active === true;
  // A resolved thread with a run still going on stays open, so that the run can be followed,
  // answered or stopped.
  const isAtWork = entries.some((entry) => "state" in entry && !isTerminalExecutionState(entry.state));
  // Worked out anew on each render, so a thread folds by itself when it is resolved and its last
  // run ends. A folded thread still renders an empty span with data-reference for each reply,
  // which leaves the page an element to find for a hidden comment.
  const isFolded = isResolved && !unfolded && !isAtWork && !replyingTo;
  return (
    <div
      data-slot="comment-thread"
      className="divide-y divide-line rounded-lg border border-line [contain-intrinsic-height:auto_5rem] [content-visibility:auto]"
    >
      <Comment item={root} isRoot onReply={reply} />
      {isResolved && (
        <div className="relative flex items-center gap-2 px-3 py-1.5 text-sm">
          <CircleCheck aria-hidden="true" className="mx-0.5 size-4 text-success-ink" />
          <TextButton
            aria-expanded={!isFolded}
            disabled={entries.length === 0}
            className="font-normal"
            onClick={() => setUnfolded(isFolded)}
          >
            {t("work.collaboration.resolvedThread", { count: comments.length })}
          </TextButton>
          {isFolded &&
            comments
              .slice(1)
              .map(({ comment: { id } }) => <span key={id} data-reference={id} className="absolute" />)}
        </div>
      )}
      {!isFolded &&
        entries.map((entry) =>
          "comment" in entry ? (
            <Comment
              key={entry.comment.id}
              item={entry}
              parent={
                entry.comment.parentId === root.comment.id
                  ? undefined
                  : comments.find(({ comment }) => comment.id === entry.comment.parentId)?.comment
              }
              onReply={reply}
            />
          ) : (
            <RunCard key={entry.id} run={entry} nested />
          ),
        )}
      {replyingTo && (
        <div className="p-2">
          <CommentComposer
            key={`${replyingTo.id}:${isAnswering}`}
            parent={replyingTo}
            threadRuns={entries.filter((entry) => "state" in entry)}
            autoFocus={isAnswering}
            onDone={() => setReplyingTo(undefined)}
          />
        </div>
      )}
    </div>
  );
}
