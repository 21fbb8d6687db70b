/*
 * Serves what people do around a work item: comments and their threads, reactions, subscriptions
 * and the timeline. Handlers find the item or comment through the caller first, which is also the
 * access check, and then read a page or make a change. Changes to resolutions, reactions and
 * subscriptions each run in one transaction together with the event or timeline entry they cause.
 * Writing comments is left to the functions of the comments module, to which handlers pass their
 * arguments.
 */
import { workCollaborationOperations } from "@corvane/client-sdk/controlPlane/operations/workCollaboration.ts";
import type { CollaborationPage } from "@corvane/client-sdk/workItems/collaboration.ts";
import { fileReferences } from "../../files/owners.ts";
import { newId } from "../../ids.ts";
import { controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { orchestrationRunsOfSource } from "../../orchestrations/services.ts";
import { recordResourceAccess } from "../../navigation/recent.ts";
import { provide } from "../../services.ts";
import { fragment, type Fragment } from "../../storage/fragments.ts";
import { pageByCursor, type CursorPageRequest } from "../../storage/paging.ts";
import { announceCollaboration, toTimelineEntry, type StoredEntry } from "../activity.ts";
import { presenter } from "../presenter.ts";
import { failedTriggerEntries, retryTrigger } from "../runs/triggers.ts";
import { currentTime, parseRecord, requireItem, requireWritable } from "../store.ts";
import { changeComment, createComment, previewComment, requireComment } from "./comments.ts";
import {
  commentFileReferences,
  commentNotFound,
  saveComment,
  toCommentItem,
  type StoredComment,
} from "./commentStore.ts";

/**
 * Pages run from the newest back, but each page reads from old to new. With positions 1 to 5 and a
 * limit of 2, the first page is 4, 5, the next 2, 3 and the last 1. The source is all that follows
 * FROM, including its own WHERE, and its table needs the columns position and record.
 */
function pageBackwards<Stored, Item>(
  plane: ControlPlane,
  source: Fragment,
  request: CursorPageRequest,
  present: (stored: Stored) => Item,
): CollaborationPage<Item> {
  const { items, nextCursor } = pageByCursor(
    plane,
    fragment`SELECT position, record FROM ${source}`,
    { keys: ["position"], descending: true },
    request,
  );
  return {
    items: items.toReversed().map((row) => present(parseRecord<Stored>(row))),
    hasMore: nextCursor !== undefined,
    nextCursor,
  };
}

/**
 * Resolving any comment resolves its whole thread, because the state is kept on the root alone.
 */
const setResolved = (plane: ControlPlane, caller: WorkspaceCaller, id: string, active: boolean) =>
  plane.transaction(() => {
    // The inner call finds the comment that was named, the outer one its root. This also works for
    // a root itself, which carries its own id as threadRootId.
    const { comment: root, item } = requireComment(
      plane,
      caller,
      requireComment(plane, caller, id).comment.threadRootId,
    );
    // A thread that was never resolved counts as not active, so reopening it does nothing, and
    // repeating a request neither saves nor announces again.
    if ((root.resolution?.active ?? false) === active) return;
    // Reopening does not remove the resolution but writes a new one with active false, so
    // resolvedBy and resolvedAt then tell who reopened the thread and when.
    const resolution = {
      id: newId(),
      threadRootId: root.id,
      resolvedBy: caller.actorId,
      resolvedAt: currentTime(plane),
      active,
    };
    saveComment(plane, item, { ...root, resolution }, active ? "COMMENT_RESOLVED" : "COMMENT_UNRESOLVED");
  });

const setReaction = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  commentId: string,
  code: string,
  added: boolean,
) =>
  plane.transaction(() => {
    const { actorId } = caller;
    const { comment, item } = requireComment(plane, caller, commentId);
    // Deleted comments are still stored and can be found, so they need this check. The answer is
    // the same as for a comment that does not exist.
    if (comment.deleted) throw commentNotFound();
    const { changes } = added
      ? plane.sql.run`INSERT OR IGNORE INTO work_reactions VALUES (${commentId}, ${code}, ${actorId})`
      : plane.sql
          .run`DELETE FROM work_reactions WHERE comment_id = ${commentId} AND code = ${code} AND actor_id = ${actorId}`;
    // Adding a reaction twice changes one row and then none, and so does removing it twice, so
    // only the first request is announced.
    if (changes > 0)
      announceCollaboration(plane, item, added ? "COMMENT_REACTION_ADDED" : "COMMENT_REACTION_REMOVED", {
        commentId,
        code,
        actorId,
      });
  });

const setSubscribed = (plane: ControlPlane, caller: WorkspaceCaller, id: string, active: boolean) =>
  plane.transaction(() => {
    const { actorId } = caller;
    const item = requireItem(plane, caller, id);
    // An explicit choice replaces whatever row was there, and its NULL reason marks it as not
    // automatic. Unsubscribing writes active as 0 instead of deleting the row, because
    // subscribeAutomatically inserts only where there is none and would otherwise subscribe the
    // person again.
    plane.sql
      .run`INSERT OR REPLACE INTO work_subscriptions VALUES (${id}, ${actorId}, NULL, ${Number(active)}, ${currentTime(plane)})`;
    announceCollaboration(plane, item, active ? "WORK_ITEM_SUBSCRIBED" : "WORK_ITEM_UNSUBSCRIBED", {
      actorId,
    });
  });

export const workCollaboration = controlPlaneModule({
  name: "work-collaboration",
  dependsOn: ["work-items"],
  operations: workCollaborationOperations,
  provides: [provide(fileReferences, commentFileReferences)],
  handlers: (plane) => ({
    listWorkItemCommentsV1: (caller, id, cursor, limit) => {
      // Called only for its check, and before the visit is recorded, so that an item the caller
      // cannot open never enters their recent ones.
      requireItem(plane, caller, id);
      // Unlike the item itself, its comments are read only when somebody opens it.
      if (cursor === "") recordResourceAccess(plane, caller, "WORK_ITEM", id);
      const present = presenter(plane, caller);
      return pageBackwards(
        plane,
        fragment`work_comments WHERE work_item_id = ${id}`,
        { cursor, limit },
        (stored: StoredComment) => toCommentItem(plane, present, stored),
      );
    },

    listWorkItemTimelineV1: (caller, id, cursor, limit) => {
      const item = requireItem(plane, caller, id);
      const present = presenter(plane, caller);
      const toEntry = (entry: StoredEntry) => toTimelineEntry(present, entry);
      // Comments share the timeline's table but have a list of their own, so they are filtered out
      // here. The failed trigger entries do not depend on the cursor and come with each page.
      return {
        ...pageBackwards(
          plane,
          fragment`work_timeline WHERE work_item_id = ${id} AND type <> 'COMMENT'`,
          { cursor, limit },
          toEntry,
        ),
        currentDecisions: failedTriggerEntries(plane, item).map(toEntry),
      };
    },

    listWorkItemSubscribersV1: (caller, id) => {
      requireItem(plane, caller, id);
      // The join leaves out people who no longer belong to the caller's workspace, although their
      // subscription rows may remain.
      return plane.sql
        .all`SELECT actor_id, reason, subscribed_at FROM work_subscriptions JOIN memberships USING (actor_id)
        WHERE work_item_id = ${id} AND workspace_id = ${caller.workspaceId} AND active ORDER BY subscribed_at`.map(
        (row) => ({
          workItemId: id,
          actorId: row["actor_id"] as string,
          automatic: row["reason"] !== null,
          reason: row["reason"] as string | null,
          subscribedAt: row["subscribed_at"] as string,
        }),
      );
    },

    listWorkItemOrchestrationRunsV1: (caller, id) =>
      plane.service(orchestrationRunsOfSource)(caller, requireItem(plane, caller, id).id),

    previewWorkItemCommentV1: (caller, id, body) => previewComment(plane, caller, id, body),
    createWorkItemCommentV1: (caller, id, body) => createComment(plane, caller, id, undefined, body),
    replyWorkItemCommentV1: (caller, id, parentId, body) => createComment(plane, caller, id, parentId, body),
    updateCommentV1: (caller, id, version, body) => changeComment(plane, caller, id, version, body),
    // Without a body, changeComment deletes. Its result is dropped, so the caller gets no content
    // back.
    deleteCommentV1: (caller, id, version) => void changeComment(plane, caller, id, version),
    resolveCommentV1: (caller, id) => setResolved(plane, caller, id, true),
    unresolveCommentV1: (caller, id) => setResolved(plane, caller, id, false),
    addCommentReactionV1: (caller, id, { code }) => setReaction(plane, caller, id, code, true),
    removeCommentReactionV1: (caller, id, code) => setReaction(plane, caller, id, code, false),
    subscribeWorkItemV1: (caller, id) => setSubscribed(plane, caller, id, true),
    unsubscribeWorkItemV1: (caller, id) => setSubscribed(plane, caller, id, false),
    // The check that the item may be written to runs in the same transaction as the retry, so its
    // answer still holds when the retry writes.
    retryTaskCollaborationDecisionV1: (caller, id, eventId) =>
      plane.transaction(() => retryTrigger(plane, caller, requireWritable(plane, caller, id), eventId)),
  }),
});
