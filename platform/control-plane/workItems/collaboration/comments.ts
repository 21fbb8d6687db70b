/*
 * Creates, previews, edits and deletes comments on work items, along with what follows from them:
 * mentions, subscriptions, notifications and the work of agents and flows. Creation and change
 * each run in one transaction, in which readContent validates the body before anything is stored
 * and recordMentions brings the mention rows in line afterwards. The answered flag in
 * work_mentions links comments over time: a mention leaves it open, and the mentioned member's
 * next comment on the item closes it. A preview works out the same addressees without storing a
 * comment.
 */
import type {
  CommentBody,
  CreatedComment,
} from "@corvane/client-sdk/controlPlane/operations/workCollaboration.ts";
import { storedUserText } from "@corvane/client-sdk/text/namedAddresses.ts";
import type { CommentPreview } from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  commentPlainText,
  extractCommentMentions,
  joinCommentBlocks,
  MAX_COMMENT_LENGTH,
  type CommentMention,
} from "@corvane/client-sdk/workItems/comments.ts";
import { commentIntent } from "@corvane/client-sdk/workItems/intents.ts";
import { agentDirectory } from "../../agents/services.ts";
import { deleteUnusedUploads, requireReadableFile } from "../../files/fileStore.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { requestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { originAssertions } from "../../runtimeIdentity/services.ts";
import { idempotent } from "../../storage/idempotency.ts";
import { findAppearance, hasRole } from "../../workspaces/membership.ts";
import {
  callerActor,
  correctNotifications,
  notify,
  subscribeAutomatically,
  subscriberIds,
} from "../activity.ts";
import { COMMENT_FILE_OWNER } from "../fileOwners.ts";
import { presenter } from "../presenter.ts";
import { requireChangeable } from "../requests.ts";
import { sandboxRuntimeFor, startMentionedFlows } from "../runs/start.ts";
import { addressedWorkers, endWorkOn, stopFor, triggerWorker } from "../runs/triggers.ts";
import type { WorkItem } from "../services.ts";
import { currentTime, findItem, isVisibleTo, requireWritable } from "../store.ts";
import {
  addComment,
  commentFiles,
  commentKey,
  commentNotFound,
  loadComment,
  saveContent,
  toComment,
  type StoredComment,
} from "./commentStore.ts";

const memberIds = (mentions: readonly CommentMention[]) =>
  mentions.filter(({ type }) => type === "MEMBER").map(({ targetId }) => targetId);

/**
 * Kept apart from commentKey, since one comment can give rise to both a mention notice and a
 * general one; changeComment has to correct both.
 */
const mentionKey = (commentId: string) => `work-mention:${commentId}`;

/**
 * Needs both an appearance in the workspace and sight of this item, as a member may lack the
 * latter.
 */
const canBeMentioned = (plane: ControlPlane, item: WorkItem, actorId: string) =>
  findAppearance(plane, item.workspaceId, actorId) !== undefined && isVisibleTo(plane, actorId, item.id);

/** Mentions are taken from the text, so that nobody is addressed without the comment showing it. */
function readContent(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  { blocks, userText, attachmentIds, mentions: claimed }: CommentBody,
  earlier: readonly CommentMention[] = [],
) {
  // The claimed mentions serve only as a count: if the text yields two and the body claims one,
  // the request fails with 422. What is stored comes from the text.
  const mentions = extractCommentMentions(blocks);
  const length = blocks.reduce((total, { text }) => total + text.length, 0);
  // Blank text is accepted if there is an attachment. A body with no blocks and no attachments
  // counts as empty, because every() is true for an empty list. The length is the sum over all
  // blocks, so splitting a text does not raise the limit.
  const isEmpty = attachmentIds.length === 0 && blocks.every(({ text }) => text.trim() === "");
  if (isEmpty || length > MAX_COMMENT_LENGTH || mentions.length !== claimed.length)
    throw new ApiError(422, "COLLAB_COMMENT_INVALID");
  // Members whom the earlier version already mentioned are not checked again. Otherwise an author
  // could no longer correct a comment once somebody named in it had lost sight of the item.
  if (
    memberIds(mentions).some((id) => !memberIds(earlier).includes(id) && !canBeMentioned(plane, item, id))
  ) {
    throw new ApiError(422, "COLLAB_MENTION_NOT_VISIBLE");
  }
  for (const fileId of attachmentIds) requireReadableFile(plane, caller, fileId);
  return {
    blocks,
    mentions,
    userText: storedUserText({ text: joinCommentBlocks(blocks.map((block) => block.text)), userText }),
  };
}

function recordMentions(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  { id, author, blocks, mentions }: StoredComment,
): void {
  // Authors who mention themselves are left out. So are members whom readContent let through as
  // already mentioned but who cannot see the item now; the deletion below then drops their rows.
  const to = memberIds(mentions).filter(
    (actorId) => actorId !== author.id && canBeMentioned(plane, item, actorId),
  );
  // Removes whoever is no longer addressed. With an empty list NOT IN holds for every row, so a
  // deleted comment loses all its mentions.
  plane.sql
    .run`DELETE FROM work_mentions WHERE comment_id = ${id} AND actor_id NOT IN (SELECT value FROM json_each(${JSON.stringify(to)}))`;
  for (const actorId of to) {
    // OR IGNORE leaves an existing row as it is, so an edit does not reopen a mention that has
    // been answered.
    plane.sql.run`INSERT OR IGNORE INTO work_mentions (comment_id, actor_id) VALUES (${id}, ${actorId})`;
    subscribeAutomatically(plane, item, actorId, "MENTIONED");
  }
  notify(plane, item, {
    about: "mentioned",
    by: author,
    to,
    body: commentPlainText(blocks),
    key: mentionKey(id),
    context: { commentId: id },
    locale: caller.locale,
  });
}

/** With its item, which the caller may write to. */
export function requireComment(plane: ControlPlane, caller: WorkspaceCaller, id: string) {
  const comment = loadComment(plane, id);
  // A comment on an item that the caller cannot find gives the same 404 as one that does not
  // exist. Only then is the right to write checked, which may fail with an error of its own.
  if (!comment || !findItem(plane, caller, comment.workItemId)) throw commentNotFound();
  return { comment, item: requireWritable(plane, caller, comment.workItemId) };
}

export function previewComment(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  workItemId: string,
  { blocks, executionIntent = { mode: "AUTO" } }: CommentBody,
): CommentPreview {
  const item = requireWritable(plane, caller, workItemId);
  const mentions = extractCommentMentions(blocks);
  const directory = plane.service(agentDirectory);
  const workers = addressedWorkers(plane, caller, item, { blocks, mentions }, undefined, executionIntent);
  // The right to run an agent is asked only of those addressed directly for new work. Workers
  // reached through a squad, or with asksIn set, pass without it; the rest end up among the
  // denied.
  const authorized = workers.filter(
    ({ id, viaSquad, asksIn }) => viaSquad || asksIn !== undefined || directory.mayRun(caller, id),
  );
  // Members who cannot be mentioned are merely left out of a preview, where readContent would
  // reject the comment.
  return {
    blocks,
    visibleMentions: mentions.filter(
      ({ type, targetId }) => type !== "MEMBER" || canBeMentioned(plane, item, targetId),
    ),
    authorizedAgentTriggers: authorized.map(({ id }) => id),
    deniedAgentTriggers: workers.filter((worker) => !authorized.includes(worker)).map(({ id }) => id),
  };
}

/** Those who have asked the author something, and between whoever has asked for the work and who does it, the other side. */
function awaitingWord(
  { sql }: ControlPlane,
  { id, createdBy, assignees }: WorkItem,
  authorId: string,
  parent: StoredComment | undefined,
): string[] {
  // Authors of comments on this item that mention the present author and are still unanswered. The
  // result depends on the answered flag, so this must run before create sets it.
  const asking = sql.all`SELECT author_id FROM work_mentions JOIN work_comments ON id = comment_id
    WHERE work_item_id = ${id} AND actor_id = ${authorId} AND NOT answered`;
  const workers = assignees.map((each) => each.id);
  // Suppose Ann created the item and Ben is assigned: a comment by Ben is awaited by Ann, one by
  // Ann is awaited by Ben, and one by Carl by nobody unless he replies or was asked. The list may
  // name somebody twice, or the author.
  return [
    ...asking.map((row) => String(row["author_id"])),
    ...(parent ? [parent.author.id] : []),
    ...(workers.includes(authorId) ? [createdBy] : []),
    ...(createdBy === authorId ? workers : []),
  ];
}

function create(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  parentId: string | undefined,
  body: CommentBody,
): CreatedComment {
  const parent = loadComment(plane, parentId);
  // Covers two cases at once: an unknown parent has an undefined workItemId, and a parent on
  // another item has a different one. Both end in 404.
  if (parentId !== undefined && parent?.workItemId !== item.id) throw commentNotFound();
  const content = readContent(plane, caller, item, body);
  const workers = addressedWorkers(plane, caller, item, content, parent, body.executionIntent);
  const sandbox = sandboxRuntimeFor(item, body.executionLocationOverride);
  // Who only gets an answer goes on where it has begun.
  const isStart = workers.some(({ asksIn }) => asksIn === undefined);
  // An assertion is consumed when work starts outside a sandbox, and also whenever the body brings
  // one. The intent is computed from the item, the parent and the body, which ties the assertion
  // to this very request.
  const desktop =
    (isStart && !sandbox) || body.originAssertion
      ? plane
          .service(originAssertions)
          .consume(
            caller,
            body.originAssertion,
            commentIntent(requestIntentDigest, caller.tenantId, item.id, parentId, body),
          )
      : undefined;

  const author = callerActor(plane, caller);
  // Has to come before the update below, which marks as answered the very mentions that it looks
  // for.
  const awaitedBy = awaitingWord(plane, item, author.id, parent);
  // Any comment by the author settles all mentions of them on this item, not just those in the
  // thread they reply to.
  plane.sql.run`UPDATE work_mentions SET answered = 1
    WHERE actor_id = ${author.id} AND comment_id IN (SELECT id FROM work_comments WHERE work_item_id = ${item.id})`;
  const comment = addComment(plane, item, { ...content, author }, body.attachmentIds, parent);
  // The author is subscribed here and mentioned members in recordMentions, both before the
  // subscribers are read. Mentioned members are then filtered out, as they have already been sent
  // the notice about their mention.
  subscribeAutomatically(plane, item, author.id, "COMMENTER");
  recordMentions(plane, caller, item, comment);
  notify(plane, item, {
    about: "commented",
    by: author,
    to: subscriberIds(plane, item).filter((id) => !memberIds(comment.mentions).includes(id)),
    awaitedBy,
    body: commentPlainText(comment.blocks),
    key: commentKey(comment.id),
    context: { commentId: comment.id },
    locale: caller.locale,
  });
  const { actorId, locale } = caller;
  // The sandbox takes precedence over the desktop runtime; if neither applies, runtimeId is
  // undefined.
  const request = {
    commentId: comment.id,
    requester: { actorId, locale },
    runtimeId: sandbox ?? desktop?.logicalRuntimeId,
  };
  startMentionedFlows(plane, caller, item, comment, body, desktop?.logicalRuntimeId);
  return {
    comment: toComment(plane, presenter(plane, caller), comment),
    agentTriggers: stopFor(plane, caller, item, comment, workers, body.executionIntent).map((worker) =>
      triggerWorker(plane, item, { ...request, worker }),
    ),
  };
}

export function createComment(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  workItemId: string,
  parentId: string | undefined,
  body: CommentBody,
): CreatedComment {
  const item = requireWritable(plane, caller, workItemId);
  const { submissionId: key, blocks, attachmentIds } = body;
  // The transaction sits inside the action, so it wraps each actual creation. Without a
  // submissionId every call stores another comment; with one, the call goes through idempotent,
  // whose input names the item, parent, blocks and attachments.
  const action = () => plane.transaction(() => create(plane, caller, item, parentId, body));
  if (key === undefined) return action();
  return idempotent(
    plane,
    {
      actorId: caller.actorId,
      operation: "createWorkItemCommentV1",
      key,
      input: [workItemId, parentId, blocks, attachmentIds],
    },
    action,
  );
}

/** Replaces the content, or with no body deletes it. Administrators may delete others' comments. */
export const changeComment = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  expectedVersion: string,
  body?: CommentBody,
) =>
  plane.transaction(() => {
    const { comment: previous, item } = requireComment(plane, caller, id);
    // A deleted comment is treated as missing, so it can be neither edited nor deleted a second
    // time.
    if (previous.deleted) throw commentNotFound();
    // A body means an edit, which is for the author alone; an administrator gets 403 for it, too.
    if (previous.author.id !== caller.actorId && (body || !hasRole(caller.role, "ADMIN")))
      throw new ApiError(403, "COLLAB_COMMENT_FORBIDDEN");
    // The caller must name the version they saw. With version 3 stored, "3" is accepted and saved
    // as 4, while "2" gives 409 instead of overwriting the newer text.
    if (String(previous.version) !== expectedVersion)
      throw new ApiError(409, "COLLAB_COMMENT_VERSION_CONFLICT");
    // Files that an orchestration has delivered with its request are a part of that.
    if (previous.isDelivery) requireChangeable(caller, item);
    const content = body
      ? readContent(plane, caller, item, body, previous.mentions)
      : { blocks: [], mentions: [], userText: undefined, deleted: true };
    // Later spreads win, so content replaces the old text, including userText when it is
    // undefined. Id, author, thread and creation time stay, which keeps replies attached to a
    // deleted comment.
    const comment = { ...previous, ...content, version: previous.version + 1, updatedAt: currentTime(plane) };
    // Read before saveContent, which replaces the references; afterwards the list of earlier files
    // would be lost.
    const earlierFiles = commentFiles(plane, id).map(({ fileId }) => fileId);
    saveContent(
      plane,
      item,
      comment,
      body?.attachmentIds ?? [],
      body ? "COMMENT_UPDATED" : "COMMENT_DELETED",
    );
    // A flow that it has started may still read them.
    if (!previous.mentions.some(({ type }) => type === "ORCHESTRATION"))
      deleteUnusedUploads(plane, earlierFiles, COMMENT_FILE_OWNER);
    // Notices already sent get the new text, or an empty one after a deletion. This precedes
    // recordMentions, which then notifies those mentioned under the same mention key.
    for (const key of [mentionKey(id), commentKey(id)])
      correctNotifications(plane, item, key, commentPlainText(comment.blocks));
    recordMentions(plane, caller, item, comment);
    // Reactions and the work begun by the comment end only with a deletion; an edit leaves both
    // alone.
    if (!body) {
      plane.sql.run`DELETE FROM work_reactions WHERE comment_id = ${id}`;
      endWorkOn(plane, caller, item, id);
    }
    return toComment(plane, presenter(plane, caller), comment);
  });
