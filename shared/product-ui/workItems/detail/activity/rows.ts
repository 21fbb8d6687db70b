/*
 * Builds the rows of the activity view from comments, runs and timeline entries. Comments are
 * first gathered into threads, then runs are put into those threads or get rows of their own, and
 * finally everything is sorted by time and neighbouring changes are joined. Comments have to come
 * oldest first, since a reply finds its thread only if its parent was seen before.
 */
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import type {
  WorkCollaborationSnapshot,
  WorkCommentItem,
  WorkTimelineEntry,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import type { Run } from "./executionFeed.ts";

export type ThreadEntry = WorkCommentItem | Run;

export type ActivityRow = { readonly id: string; readonly at: string } & (
  | { readonly kind: "thread"; readonly root: WorkCommentItem; readonly entries: ThreadEntry[] }
  | { readonly kind: "run"; readonly run: Run }
  | { readonly kind: "changes"; readonly entries: WorkTimelineEntry[] }
);

const timeOf = (entry: ThreadEntry) =>
  Date.parse("comment" in entry ? entry.comment.createdAt : entry.createdAt);

/**
 * One timeline, oldest first. A run stands in the thread of the comment that started it. What is older
 * than the comments read so far waits for them, unless it is a run that has not ended.
 */
export function buildActivityRows(
  { comments, timeline }: Pick<WorkCollaborationSnapshot, "comments" | "timeline">,
  runs: readonly Run[],
): ActivityRow[] {
  const rows: ActivityRow[] = [];
  // By the id of each comment read. A root and its replies share one array, so adding to it under
  // any of their ids extends the same row.
  const threads = new Map<string | undefined, ThreadEntry[]>();
  for (const item of comments.items) {
    const { id, parentId, createdAt } = item.comment;
    // A reply whose parent wasn't read finds no array and becomes the root of its own row.
    const entries = threads.get(parentId) ?? [];
    if (threads.has(parentId)) entries.push(item);
    else rows.push({ kind: "thread", id, at: createdAt, root: item, entries });
    // Set for replies too, so that a reply to a reply, or a run started by one, lands in the same
    // thread.
    threads.set(id, entries);
  }

  // Zero lets everything through, once all comments are read or if there are none.
  const horizon = comments.hasMore && comments.items[0] ? timeOf(comments.items[0]) : 0;
  for (const run of runs) {
    const thread = run.source.type === "WORK_ITEM_COMMENT" ? threads.get(run.source.id) : undefined;
    if (thread) {
      // Goes before the first later entry: a run of second 12 precedes a reply of second 14. At
      // equal times it follows the comment.
      const later = thread.findIndex((entry) => timeOf(entry) > timeOf(run));
      thread.splice(later < 0 ? thread.length : later, 0, run);
    } else if (timeOf(run) >= horizon || !isTerminalExecutionState(run.state)) {
      rows.push({ kind: "run", id: run.id, at: run.createdAt, run });
    }
  }
  const changes = timeline.items
    .filter(({ occurredAt }) => Date.parse(occurredAt) >= horizon)
    .map((entry): ActivityRow => ({
      kind: "changes",
      id: entry.eventId,
      at: entry.occurredAt,
      entries: [entry],
    }));

  const merged: ActivityRow[] = [];
  // The sort is stable and changes are put in first, so at equal times a change precedes a comment
  // or run.
  for (const row of [...changes, ...rows].toSorted(
    (one, other) => Date.parse(one.at) - Date.parse(other.at),
  )) {
    const last = merged.at(-1);
    // The joined row keeps the id and time of its first change. The array that grows was made
    // above, so the snapshot stays untouched.
    if (row.kind === "changes" && last?.kind === "changes") last.entries.push(...row.entries);
    // A deleted comment stays only to hold its replies.
    else if (row.kind !== "thread" || !row.root.comment.deleted || row.entries.length > 0) merged.push(row);
  }
  return merged;
}
