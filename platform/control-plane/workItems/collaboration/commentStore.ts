/*
 * Keeps the comments of work items as JSON records in work_comments and turns them into the shapes
 * that clients receive. A new comment passes from addComment through saveContent to saveComment,
 * which together write the record, its file references, its timeline entry and the announcement;
 * none of them opens a transaction, so the caller has to. For reading, toComment and toCommentItem
 * join a stored record with names, attachments, reactions and started work. The rows of
 * work_comment_files also feed the item's file list and the answers on whether a file is in use or
 * readable.
 */
import type {
  CommentAttachment,
  CommentReaction,
  CommentResolution,
  WorkComment,
  WorkCommentItem,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import { isFilledText } from "@corvane/client-sdk/validation/values.ts";
import { commentPlainText } from "@corvane/client-sdk/workItems/comments.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import { findFile, listFiles } from "../../files/fileStore.ts";
import type { FileReferences } from "../../files/owners.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { orchestrationRunsOfSource } from "../../orchestrations/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { hasRole } from "../../workspaces/membership.ts";
import { addEntry, announceCollaboration } from "../activity.ts";
import type { NamedActor, Presenter } from "../presenter.ts";
import { WORK_ITEM_FILE_OWNER } from "../fileOwners.ts";
import type { WorkItem } from "../services.ts";
import { currentTime, loadItem, parseRecord, visibleItems } from "../store.ts";

export interface StoredComment extends Omit<
  WorkComment,
  "authorId" | "authorName" | "authorType" | "authorStatus" | "attachments"
> {
  readonly author: NamedActor;
  /**
   * The comment's own id on a root; a reply at any depth copies it from its parent, so a whole
   * thread shares one value.
   */
  readonly threadRootId: string;
  /** What its author has typed of it, unless that is all and names no address. */
  readonly userText?: string | undefined;
  /** Only on the root of a thread. */
  readonly resolution?: CommentResolution | undefined;
  /** It holds what an orchestration has made, or asks about. */
  readonly isDelivery?: boolean | undefined;
  /** Shared by the comments in which several have delivered at once. */
  readonly deliveryId?: string | undefined;
}

/** Of the notifications that quote it. */
export const commentKey = (commentId: string): string => `work-comment:${commentId}`;

export const commentNotFound = () => new ApiError(404, "COLLAB_COMMENT_NOT_FOUND");

/**
 * Accepts an undefined id so that an optional parent id can be passed straight in; without a
 * matching row the result is undefined, not an error.
 */
export function loadComment({ sql }: ControlPlane, id: string | undefined): StoredComment | undefined {
  const row = sql.get`SELECT record FROM work_comments WHERE id = ${id ?? ""}`;
  return row && parseRecord<StoredComment>(row);
}

/**
 * Plain texts in the order of position. Deleted comments are left out by the query, and those that
 * have no text, such as one with only attachments, by the last filter.
 */
export const commentTextsBy = ({ sql }: ControlPlane, itemId: string, authorId: string): string[] =>
  sql.all`SELECT record FROM work_comments
    WHERE work_item_id = ${itemId} AND author_id = ${authorId} AND NOT record ->> 'deleted'
    ORDER BY position`
    .map((row) => commentPlainText(parseRecord<StoredComment>(row).blocks))
    .filter(isFilledText);

/**
 * Inserts or updates by id. On a conflict only the record is replaced, so the columns for item and
 * author keep what the first insert gave them; a change of either in the record would not reach
 * queries that filter by column.
 */
export function saveComment(
  plane: ControlPlane,
  item: WorkItem,
  comment: StoredComment,
  eventType: string,
): void {
  plane.sql.run`INSERT INTO work_comments (id, work_item_id, author_id, record)
    VALUES (${comment.id}, ${item.id}, ${comment.author.id}, ${JSON.stringify(comment)})
    ON CONFLICT (id) DO UPDATE SET record = excluded.record`;
  announceCollaboration(plane, item, eventType, { commentId: comment.id });
}

/** Stores a comment whose content is new, with its files and its place in the item's activity. */
export function saveContent(
  plane: ControlPlane,
  item: WorkItem,
  comment: StoredComment,
  fileIds: readonly string[],
  eventType: string,
): void {
  const { id } = comment;
  saveComment(plane, item, comment, eventType);
  // References are rebuilt from scratch: files dropped by an edit disappear, and an empty list, as
  // passed on deletion, leaves none. The Set keeps a file that is named twice from being inserted
  // twice.
  plane.sql.run`DELETE FROM work_comment_files WHERE comment_id = ${id}`;
  for (const fileId of new Set(fileIds))
    plane.sql.run`INSERT INTO work_comment_files VALUES (${id}, ${fileId})`;
  // The timeline entry carries the comment's id, which is how a deletion finds it.
  if (comment.deleted) plane.sql.run`DELETE FROM work_timeline WHERE id = ${id}`;
  else addEntry(plane, item, comment.author, "COMMENT", commentPlainText(comment.blocks), id);
}

export function addComment(
  plane: ControlPlane,
  item: WorkItem,
  content: Pick<
    StoredComment,
    "author" | "blocks" | "userText" | "mentions" | "answerSource" | "isDelivery" | "deliveryId"
  >,
  fileIds: readonly string[],
  parent?: StoredComment,
): StoredComment {
  // The id is made first because a root names itself as its thread's root. A reply to a comment of
  // depth 1 in thread A gets depth 2 and threadRootId A, with the direct parent kept in parentId.
  // Versions start at 0, the number a first change must present.
  const id = newId();
  const createdAt = currentTime(plane);
  const comment: StoredComment = {
    ...content,
    id,
    workItemId: item.id,
    parentId: parent?.id,
    threadRootId: parent?.threadRootId ?? id,
    depth: parent ? parent.depth + 1 : 0,
    version: 0,
    createdAt,
    updatedAt: createdAt,
    deleted: false,
  };
  saveContent(plane, item, comment, fileIds, parent ? "COMMENT_REPLIED" : "COMMENT_CREATED");
  return comment;
}

/**
 * Sorted by the rowid of the reference, thus in the order in which saveContent inserted them. The
 * inner join drops a reference whose file has no row any more.
 */
export const commentFiles = ({ sql }: ControlPlane, commentId: string) =>
  sql.all`SELECT file_id AS fileId, file_name AS fileName, media_type AS mediaType
    FROM work_comment_files AS reference JOIN files ON id = file_id
    WHERE comment_id = ${commentId} ORDER BY reference.rowid` as unknown as CommentAttachment[];

export function toComment(plane: ControlPlane, present: Presenter, stored: StoredComment): WorkComment {
  // Fields taken out by name here stay inside the server; whatever else is in the record goes to
  // the client through the rest spread. A new internal field of StoredComment must therefore be
  // added to this list. The typed text is put back only for the comment's own author.
  const {
    author,
    resolution: _resolution,
    threadRootId: _threadRootId,
    userText,
    isDelivery: _isDelivery,
    deliveryId: _deliveryId,
    ...comment
  } = stored;
  const { displayName, memberStatus } = present.actor(author);
  return {
    ...comment,
    ...(author.id === present.actorId && userText !== undefined && { userText }),
    authorId: author.id,
    authorName: displayName,
    authorType: author.type as WorkComment["authorType"],
    authorStatus: memberStatus as WorkComment["authorStatus"],
    attachments: commentFiles(plane, comment.id),
  };
}

/**
 * One row for each code, with the actors gathered into a JSON array. The array is aliased as
 * record because that is the column parseRecord reads.
 */
export const reactionsTo = ({ sql }: ControlPlane, { id }: Pick<StoredComment, "id">): CommentReaction[] =>
  sql.all`SELECT code, json_group_array(actor_id) AS record FROM work_reactions
    WHERE comment_id = ${id} GROUP BY code`.map((row) => ({
    code: row["code"] as string,
    actorIds: parseRecord<string[]>(row),
  }));

export function toCommentItem(
  plane: ControlPlane,
  present: Presenter,
  stored: StoredComment,
): WorkCommentItem {
  const started = plane.sql
    .all`SELECT worker_id AS agentId, id AS attemptId FROM executions WHERE source_id = ${stored.id}`;
  // The item is needed only to look up orchestration runs, so it is loaded just for comments that
  // mention an orchestration; for others the orchestrationRuns key is absent.
  const hasAskedFlows = stored.mentions.some(({ type }) => type === "ORCHESTRATION");
  const item = hasAskedFlows ? loadItem(plane, stored.workItemId) : undefined;
  return {
    ...(item && { orchestrationRuns: plane.service(orchestrationRunsOfSource)(item, stored.id) }),
    ...(started.length > 0 && { executionRequests: started as { agentId: string; attemptId: string }[] }),
    comment: toComment(plane, present, stored),
    resolution: stored.resolution,
    reactions: reactionsTo(plane, stored),
  };
}

/**
 * Viewers are refused even for files they own; beyond them, the owner or an administrator
 * qualifies.
 */
export const mayManageFile = ({ actorId, role }: WorkspaceCaller, file: WorkItemFile): boolean =>
  role !== "VIEWER" && (file.ownerAccountId === actorId || hasRole(role, "ADMIN"));

/** The item's own files, then those that only its comments refer to. */
export function listItemFiles(plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem): WorkItemFile[] {
  // Maps each file to the rows of the comments that refer to it, in comment order. It serves
  // twice: its keys are the candidates beyond the item's own files, and its rows become
  // commentIds.
  const references = Map.groupBy(
    plane.sql.all`SELECT file_id, comment_id FROM work_comments JOIN work_comment_files ON comment_id = id
      WHERE work_item_id = ${item.id} ORDER BY position`,
    (row) => row["file_id"] as string,
  );
  const own = listFiles(plane, item, { type: WORK_ITEM_FILE_OWNER, id: item.id });
  const referenced = [...references.keys()]
    .filter((id) => !own.some((file) => file.id === id))
    .flatMap((id) => findFile(plane, id) ?? []);
  // A file that no comment refers to gets undefined commentIds. Files that are only referred to
  // have another owner than the item, so canManage is false for them whatever the caller's role.
  return [...own, ...referenced].map((file) => ({
    ...file,
    commentIds: references.get(file.id)?.map((row) => row["comment_id"] as string),
    canManage: file.ownerId === item.id && mayManageFile(caller, file),
  }));
}

export const commentFileReferences = (plane: ControlPlane): FileReferences => ({
  // Deleted comments do not count, since saveContent has removed their rows.
  isInUse: ({ id }) => plane.sql.get`SELECT 1 FROM work_comment_files WHERE file_id = ${id}` !== undefined,
  // One visible item with a comment that refers to the file is enough, hence the LIMIT 1 at the
  // end of the condition.
  canRead: (caller, { id }) =>
    visibleItems(
      plane,
      caller,
      fragment`id IN (SELECT work_item_id FROM work_comment_files JOIN work_comments ON id = comment_id WHERE file_id = ${id}) LIMIT 1`,
    ).length > 0,
});
