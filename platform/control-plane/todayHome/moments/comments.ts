/*
 * Stores and reads the comments under a moment and has the companion reply to them. A member's
 * comment is saved as "pending"; pendingComments finds it later, and it is then either answered,
 * which adds a companion comment and marks the member's as "replied", or left as "unavailable".
 * Both updates demand that the row is still pending, so a comment is settled once. latestComments
 * and addComment take the post id as given, so their callers must have made sure that the caller
 * may use it; the others that serve a member go through requireMoment first.
 */
import type {
  TodayMomentContext,
  TodayMomentsCommentMutation,
} from "@corvane/client-sdk/todayHome/moments/feed.ts";
import type { MomentsPage } from "@corvane/client-sdk/todayHome/moments/fields.ts";
import {
  TODAY_MOMENTS_COMMENT_MAX_LENGTH,
  type TodayMomentsComment,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { allRows, fragment, type Fragment, type Row } from "../../storage/fragments.ts";
import { idempotent } from "../../storage/idempotency.ts";
import { pageByNumber, type NumberedPageRequest } from "../../storage/paging.ts";
import { findAppearance } from "../../workspaces/membership.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { parseSubject, readSubject, saySentence } from "./sources.ts";
import { bodyIn, evidenceOf, iso, requireMoment, textIn, type StoredMoment } from "./store.ts";
import { writeReply } from "./writer.ts";

/** Without the member's name, which may change. */
type StoredComment = Pick<TodayMomentsComment, "authorType" | "body"> & {
  /**
   * Absent on the companion's own comments; toComment then leaves out name and status too.
   */
  readonly memberId?: string;
  readonly replyToCommentId?: string;
  readonly workActionId?: string;
  readonly resultStatus?: string;
};

/**
 * Bounds what goes to the model and into a turn: of a longer thread, the newest twenty count.
 */
const MAX_CONTEXT_COMMENTS = 20;

/**
 * The clauses follow WHERE directly, so they must begin with a condition and may end with ORDER BY
 * and LIMIT.
 */
const selectComments = (plane: ControlPlane, clauses: Fragment): Row[] =>
  allRows(plane, fragment`SELECT * FROM today_moment_comments WHERE ${clauses}`);

const readStored = (row: Row) => JSON.parse(row["comment"] as string) as StoredComment;

/**
 * The name is looked up at each reading, so a new name shows on old comments as well. For a member
 * who can't be found any more, the comment stays, with an empty name and the status REMOVED.
 */
function toComment(plane: ControlPlane, { workspaceId }: WorkspaceCaller, row: Row): TodayMomentsComment {
  const { memberId, ...stored } = readStored(row);
  const member = memberId === undefined ? undefined : findAppearance(plane, workspaceId, memberId);
  return {
    id: row["id"],
    postId: row["post_id"],
    ...stored,
    createdAt: iso(row["created_at"] as number),
    replyState: row["reply_state"],
    ...(memberId !== undefined && {
      memberId,
      memberName: toPlainText(member?.displayName ?? ""),
      memberStatus: member ? "ACTIVE" : "REMOVED",
    }),
  } as TodayMomentsComment;
}

/** The latest three, oldest first, and how many there are. */
export function latestComments(plane: ControlPlane, caller: WorkspaceCaller, postId: string) {
  // Descending order with a limit picks the newest three; turning them round gives reading order.
  // Sorting by id stands for sorting by time here.
  const latest = selectComments(plane, fragment`post_id = ${postId} ORDER BY id DESC LIMIT 3`).toReversed();
  // Fewer than three rows are all there are, so they are counted without a second query. Three
  // rows may stand for 3 or for 40, and only then is the table asked.
  const counted =
    latest.length < 3
      ? latest.length
      : plane.sql.get`SELECT count(*) AS total FROM today_moment_comments WHERE post_id = ${postId}`?.[
          "total"
        ];
  return {
    commentCount: Number(counted),
    comments: latest.map((row) => toComment(plane, caller, row)),
  };
}

export function listComments(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  request: NumberedPageRequest,
): MomentsPage<TodayMomentsComment> {
  const { id } = requireMoment(plane, caller, postId);
  // Newest first, unlike latestComments, so that the first page holds what is new.
  const select = fragment`SELECT * FROM today_moment_comments WHERE post_id = ${id} ORDER BY id DESC`;
  const { items, ...page } = pageByNumber(plane, select, request);
  return { ...page, items: items.map((row) => toComment(plane, caller, row)) };
}

/** Call it inside a transaction. Returns the comment's id. */
export function addComment(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  comment: StoredComment,
  replyState: TodayMomentsComment["replyState"],
): string {
  const id = newId();
  // The values go in by position: id, post, comment, reply state, time. They must keep the order
  // of the table's columns.
  plane.sql.run`INSERT INTO today_moment_comments
    VALUES (${id}, ${postId}, ${JSON.stringify(comment)}, ${replyState}, ${plane.now()})`;
  announceTodayChange(plane, memberAudience(caller), "moments");
  return id;
}

/**
 * Looks the comment up by its id alone. Whoever passes an id from a request has to compare the
 * post as well.
 */
const requireComment = (plane: ControlPlane, caller: WorkspaceCaller, id: string): TodayMomentsComment => {
  const [row] = selectComments(plane, fragment`id = ${id}`);
  if (!row) throw new ApiError(404, "TODAY_MOMENT_COMMENT_NOT_FOUND");
  return toComment(plane, caller, row);
};

/** The companion answers it in the background. */
export function createComment(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  { clientRequestId, body, replyToCommentId }: TodayMomentsCommentMutation,
): TodayMomentsComment {
  const { id } = requireMoment(plane, caller, postId);
  // A comment under another post gets the same answer as one that doesn't exist, so a reply can't
  // cross posts or reveal that the other one is there.
  if (replyToCommentId !== undefined && requireComment(plane, caller, replyToCommentId).postId !== id)
    throw new ApiError(404, "TODAY_MOMENT_COMMENT_NOT_FOUND");
  const comment = {
    authorType: "user",
    body,
    memberId: caller.actorId,
    ...(replyToCommentId !== undefined && { replyToCommentId }),
  } as const;
  // A repeat with the same clientRequestId gets the id of the first comment and adds nothing.
  const created = idempotent(
    plane,
    {
      actorId: caller.actorId,
      operation: "createTodayMomentCommentV1",
      key: clientRequestId,
      input: [id, body, replyToCommentId],
    },
    () => addComment(plane, caller, id, comment, "pending"),
  );
  // Read back from the table, so a repeated request shows the reply state that the comment has
  // reached by now.
  return requireComment(plane, caller, created);
}

/** The state of the moment's subject in fixed words. */
function currentState(plane: ControlPlane, caller: WorkspaceCaller, moment: StoredMoment): string {
  const t = createTranslator(caller.locale);
  const state = readSubject(plane, caller, parseSubject(moment.subject));
  return state
    ? t("todayMoments.reply.now", { state: saySentence(t, state.sentence) })
    : t("todayMoments.reply.gone");
}

export interface PendingComment {
  readonly id: string;
  readonly postId: string;
  readonly workspaceId: string;
  readonly actorId: string;
}

/**
 * A comment's row has no workspace or actor; both come from its moment, and the answer is given in
 * that member's name. Oldest first, at most 100 at a time: the rest come up once these are no
 * longer pending.
 */
export const pendingComments = (plane: ControlPlane): PendingComment[] =>
  plane.sql.all`SELECT comment.id, post_id AS postId, workspace_id AS workspaceId, actor_id AS actorId
    FROM today_moment_comments AS comment JOIN today_moments AS moment ON moment.id = post_id
    WHERE reply_state = 'pending' ORDER BY comment.id LIMIT 100` as unknown as PendingComment[];

export function leaveUnanswered({ sql }: ControlPlane, { id }: PendingComment): void {
  // The second condition keeps a reply that was written in the meantime from being marked as
  // missing.
  sql.run`UPDATE today_moment_comments SET reply_state = 'unavailable' WHERE id = ${id} AND reply_state = 'pending'`;
}

export async function answerComment(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, postId }: PendingComment,
): Promise<void> {
  const moment = requireMoment(plane, caller, postId);
  // Ends with the comment to be answered: later ones are not part of the question. The limit
  // applies to the descending order, so it drops the oldest, and the reversal restores reading
  // order.
  const thread = selectComments(
    plane,
    fragment`post_id = ${postId} AND id <= ${id} ORDER BY id DESC LIMIT ${MAX_CONTEXT_COMMENTS}`,
  ).toReversed();
  const facts = readSubject(plane, caller, parseSubject(moment.subject))?.facts;
  const written = await writeReply(plane, caller, {
    post: textIn(moment.text.locale, moment.text),
    facts: facts ? [facts] : [],
    comments: thread.map((row) => {
      const { authorType, body } = readStored(row);
      return { from: authorType === "user" ? "member" : "you", text: body };
    }),
  });
  // The process ends: the next start answers.
  if (caller.signal.aborted) return;
  // Without a text from the model, the subject's state in fixed words is the reply, so the member
  // gets an answer either way.
  const body = (written ?? currentState(plane, caller, moment)).slice(0, TODAY_MOMENTS_COMMENT_MAX_LENGTH);
  plane.transaction(() => {
    // Writing took a while, and the comment may have been settled since. The row is taken first,
    // and no changed row means that no reply is added.
    const { changes } = plane.sql.run`UPDATE today_moment_comments SET reply_state = 'replied'
      WHERE id = ${id} AND reply_state = 'pending'`;
    if (changes === 0) return;
    // Cutting at the maximum length can split a surrogate pair; toWellFormed replaces the half
    // that is left.
    const reply = { authorType: "companion", body: body.toWellFormed(), replyToCommentId: id } as const;
    // Stored as "replied", since a pending companion comment would be picked up and answered in
    // turn.
    addComment(plane, caller, postId, reply, "replied");
  });
}

/** For the companion's turns. What it holds may be anybody's words. */
export function momentContext(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  locale: Locale,
): TodayMomentContext {
  const moment = requireMoment(plane, caller, postId);
  const comments = selectComments(
    plane,
    fragment`post_id = ${moment.id} ORDER BY id DESC LIMIT ${MAX_CONTEXT_COMMENTS}`,
  ).toReversed();
  // Read with the caller's rights. If it yields nothing, the sources are still named, but without
  // facts.
  const current = readSubject(plane, caller, parseSubject(moment.subject));
  return {
    postId: moment.id,
    body: bodyIn(plane, moment, locale).body,
    kind: moment.kind,
    publishedAt: iso(moment.publishedAt),
    sources: evidenceOf(plane, moment.id).map(({ source }) => ({
      ...source,
      // Only what the member may still see.
      ...(current && { facts: current.facts }),
    })),
    comments: comments.map((row) => {
      const { authorType, body } = readStored(row);
      return { author: authorType, body };
    }),
  };
}
