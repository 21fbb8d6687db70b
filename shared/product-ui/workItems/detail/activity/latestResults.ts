import type {
  WorkCollaborationSnapshot,
  WorkCommentItem,
  WorkOrchestrationRun,
} from "@corvane/client-sdk/workItems/collaboration.ts";

interface LatestResults {
  /** Of each agent, its last one. */
  readonly answers: readonly WorkCommentItem[];
  readonly runs: readonly WorkOrchestrationRun[];
}

/** What agents have brought since work on the item last began or, if none was at it, an orchestration. */
export function latestResults({
  comments,
  timeline,
  orchestrationRuns,
}: Pick<WorkCollaborationSnapshot, "comments" | "timeline" | "orchestrationRuns">): LatestResults {
  const begun = timeline.items.findLast(
    ({ type, summary }) => type === "STATUS_CHANGED" && summary === "IN_PROGRESS",
  );
  const answers = comments.items.filter(
    ({ comment: { answerSource, deleted, createdAt } }) =>
      answerSource && !deleted && Date.parse(createdAt) >= Date.parse(begun?.occurredAt ?? createdAt),
  );
  const latest = [...new Map(answers.map((item) => [item.comment.authorId, item])).values()];
  const finished = orchestrationRuns.filter(
    ({ status, outputPayload, resultSummary }) => status === "COMPLETED" && (outputPayload ?? resultSummary),
  );
  return {
    // Where the beginning is too long ago to have been read, earlier rounds can't be told apart.
    answers: begun ? latest : answers.slice(-1),
    runs: answers.length > 0 ? [] : finished.slice(-1),
  };
}
