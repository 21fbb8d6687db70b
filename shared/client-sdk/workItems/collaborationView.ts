/*
 * Derives new views from a snapshot when a comment arrives or a reaction changes, and reads dates
 * and subscriptions for the same page. The update functions leave their input untouched and copy
 * only what changes, so they can be chained on whatever view the caller holds. They accept any
 * object with a `comments` page and keep its other fields.
 */
import { isBoolean, isFilledText, isRecord, isString } from "../validation/values.ts";
import type {
  WorkCollaborationSnapshot,
  WorkComment,
  WorkCommentItem,
  WorkItemSubscription,
} from "./collaboration.ts";

/** Keeps a page's snapshot current without loading it again. */

type Comments = Pick<WorkCollaborationSnapshot, "comments">;

interface ExecutionTimes {
  readonly createdAt: string;
  readonly startedAt?: string | undefined;
  readonly lastActivityAt?: string | undefined;
  readonly logs: readonly { readonly occurredAt: string }[];
}

/**
 * Returns the winning timestamp as it was written, not reformatted. `updatedAt` is the starting
 * value, so it is the result when there is nothing later.
 */
export function workItemLastActivityAt(
  { updatedAt }: { readonly updatedAt: string },
  { comments, timeline }: Pick<WorkCollaborationSnapshot, "comments" | "timeline">,
  executions: readonly ExecutionTimes[],
): string {
  return [
    ...comments.items.flatMap(({ comment, resolution }) => [
      comment.createdAt,
      comment.updatedAt,
      resolution?.resolvedAt,
    ]),
    ...timeline.items.map(({ occurredAt }) => occurredAt),
    ...executions.flatMap(({ createdAt, startedAt, lastActivityAt, logs }) => [
      createdAt,
      startedAt,
      lastActivityAt,
      ...logs.map(({ occurredAt }) => occurredAt),
    ]),
  ].reduce<string>((latest, candidate = "") => {
    // A missing date becomes "" and parses to NaN, so it is skipped like any unreadable one. On a
    // tie the earlier candidate stays.
    const time = Date.parse(candidate);
    return Number.isNaN(time) || time <= Date.parse(latest) ? latest : candidate;
  }, updatedAt);
}

const withComments = <View extends Comments>(view: View, items: readonly WorkCommentItem[]): View => ({
  ...view,
  comments: { ...view.comments, items },
});

/**
 * Orders by creation time and then by id, so comments of the same instant keep a fixed order. The
 * comparison is textual and needs timestamps of one format.
 */
const sortKey = ({ comment }: WorkCommentItem) => `${comment.createdAt}\0${comment.id}`;

/** Returns the same view for a comment that is older than the one shown. */
export function upsertCollaborationComment<View extends Comments>(
  view: View,
  comment: Omit<WorkComment, "attachments"> & { readonly attachments?: WorkComment["attachments"] | null },
): View {
  const shown = view.comments.items.find((item) => item.comment.id === comment.id);
  // An equal version still replaces the shown comment; only a lower one is ignored.
  if (shown && shown.comment.version > comment.version) return view;
  // Null or absent attachments mean "not told", so the shown ones stay. An empty list does clear
  // them.
  const attachments = comment.attachments ?? shown?.comment.attachments ?? [];
  // The order of the spreads matters: a known item keeps its reactions, resolution and runs and
  // gets only a new comment, while a new item starts without reactions.
  const entry = { reactions: [], ...shown, comment: { ...comment, attachments } };
  const others = view.comments.items.filter((item) => item !== shown);
  return withComments(
    view,
    [...others, entry].toSorted((one, other) => (sortKey(one) < sortKey(other) ? -1 : 1)),
  );
}

/**
 * `added` is the state wanted, not a flip, so applying the same change twice gives the same result
 * as once.
 */
export function toggleCommentReaction<View extends Comments>(
  view: View,
  { commentId, code, actorId }: Readonly<Record<"commentId" | "code" | "actorId", string>>,
  added: boolean,
): View {
  const toggle = (item: WorkCommentItem): WorkCommentItem => {
    const byCode = new Map(item.reactions.map((reaction) => [reaction.code, new Set(reaction.actorIds)]));
    const actors = byCode.get(code) ?? new Set();
    if (added) byCode.set(code, actors.add(actorId));
    else actors.delete(actorId);
    // A code whose last actor has left disappears. Sorting codes and actors makes the result
    // independent of the order of clicks.
    const reactions = [...byCode]
      .filter(([, ids]) => ids.size > 0)
      .map(([each, ids]) => ({ code: each, actorIds: [...ids].toSorted() }))
      .toSorted((one, other) => one.code.localeCompare(other.code));
    return { ...item, reactions };
  };
  return withComments(
    view,
    view.comments.items.map((item) => (item.comment.id === commentId ? toggle(item) : item)),
  );
}

export function readWorkItemSubscription(value: unknown): WorkItemSubscription | undefined {
  if (!isRecord(value)) return undefined;
  const { workItemId, actorId, automatic, subscribedAt, reason } = value;
  if (
    !isFilledText(workItemId) ||
    !isFilledText(actorId) ||
    !isFilledText(subscribedAt) ||
    !isBoolean(automatic)
  )
    return undefined;
  const subscription = { workItemId, actorId, automatic, subscribedAt };
  // An absent reason is left out and null is kept, but a reason of another type rejects the whole
  // subscription.
  if (reason === undefined) return subscription;
  return reason === null || isString(reason) ? { ...subscription, reason } : undefined;
}
