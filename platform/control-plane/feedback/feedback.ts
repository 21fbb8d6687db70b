import { feedbackOperations } from "@corvane/client-sdk/controlPlane/operations/feedback.ts";
import {
  PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES,
  PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES,
  type FeedbackCategory,
  type FeedbackStatus,
  type ProductFeedbackItem,
} from "@corvane/client-sdk/feedback/feedback.ts";
import { deleteRepeatedUploads, listFiles, requireReadableFile, updateFile } from "../files/fileStore.ts";
import { fileOwnerKinds, fileReferences, isUploader } from "../files/owners.ts";
import { newId } from "../ids.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { provide } from "../services.ts";
import { allRows, fragment, type Row } from "../storage/fragments.ts";
import { idempotent } from "../storage/idempotency.ts";
import { pageByNumber } from "../storage/paging.ts";

/** The owner of a file is the feedback or the comment that it came with. */
export const FEEDBACK_FILE = "FEEDBACK";
const MAX_NAME_LENGTH = 100;

const migration = `
  CREATE TABLE feedback (
    id TEXT PRIMARY KEY,
    workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
    category TEXT NOT NULL,
    title TEXT NOT NULL,
    message TEXT NOT NULL,
    environment TEXT NOT NULL,
    submitted_at INTEGER NOT NULL,
    status TEXT NOT NULL DEFAULT 'PENDING',
    reply TEXT NOT NULL DEFAULT '',
    reply_at INTEGER,
    reply_read INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE INDEX feedback_by_author ON feedback (workspace_id, actor_id);
  CREATE TABLE feedback_comments (
    id TEXT PRIMARY KEY,
    feedback_id TEXT NOT NULL REFERENCES feedback (id) ON DELETE CASCADE,
    author_name TEXT NOT NULL,
    content TEXT NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX feedback_comments_by_feedback ON feedback_comments (feedback_id);`;

const isoTime = (time: unknown) => new Date(time as number).toISOString();

const selectOwn = ({ workspaceId, actorId }: WorkspaceCaller) =>
  fragment`SELECT * FROM feedback WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;

function toItem(plane: ControlPlane, caller: WorkspaceCaller, row: Row): ProductFeedbackItem {
  const attachmentsOf = (ownerId: string) =>
    listFiles(plane, caller, { type: FEEDBACK_FILE, id: ownerId }).map(
      ({ id, fileName, mediaType, length }, ordinal) => ({ id, fileName, mediaType, length, ordinal }),
    );
  const id = row["id"] as string;
  const comments = plane.sql.all`SELECT * FROM feedback_comments WHERE feedback_id = ${id} ORDER BY rowid`;
  return {
    id,
    category: row["category"] as FeedbackCategory,
    title: row["title"] as string,
    message: row["message"] as string,
    status: row["status"] as FeedbackStatus,
    submittedAt: isoTime(row["submitted_at"]),
    reply: row["reply"] as string,
    replyRead: row["reply_read"] === 1,
    ...(row["reply_at"] !== null && { replyAt: isoTime(row["reply_at"]) }),
    attachments: attachmentsOf(id),
    comments: comments.map((comment) => ({
      id: comment["id"] as string,
      authorName: comment["author_name"] as string,
      content: comment["content"] as string,
      createdAt: isoTime(comment["created_at"]),
      attachments: attachmentsOf(comment["id"] as string),
    })),
  };
}

function requireOwn(plane: ControlPlane, caller: WorkspaceCaller, id: string): ProductFeedbackItem {
  const [row] = allRows(plane, fragment`${selectOwn(caller)} AND id = ${id.toLowerCase()}`);
  if (!row) throw new ApiError(404, "FEEDBACK_NOT_FOUND");
  return toItem(plane, caller, row);
}

/** Takes the files over, so that a client that missed the response cannot roll them back. */
function attach(plane: ControlPlane, caller: WorkspaceCaller, ownerId: string, fileIds: readonly string[]) {
  for (const fileId of fileIds) {
    const file = requireReadableFile(plane, caller, fileId);
    const isFreshUpload =
      file.ownerType === "ACTOR" &&
      isUploader(caller, file) &&
      !plane.services(fileReferences).some(({ isInUse }) => isInUse(file));
    const isAllowed =
      PRODUCT_FEEDBACK_ALLOWED_MEDIA_TYPES.includes(file.mediaType) &&
      file.length > 0 &&
      file.length <= PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES;
    if (!isFreshUpload || !isAllowed) throw new ApiError(400, "FEEDBACK_ATTACHMENT_INVALID");
    updateFile(plane, file, { owner: { type: FEEDBACK_FILE, id: ownerId } });
  }
}

interface Sent {
  readonly requestId?: string | undefined;
  readonly attachmentIds: readonly string[];
}

/** Does what a member has sent once, however often it arrives. The files that came with it again are dropped. */
function once<Result>(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { requestId: key, attachmentIds }: Sent,
  operation: string,
  input: unknown,
  action: () => Result,
): Result {
  if (key === undefined) return action();
  const { actorId, workspaceId } = caller;
  const result = idempotent(plane, { actorId, operation, key, input: [workspaceId, input] }, action);
  deleteRepeatedUploads(plane, caller, attachmentIds);
  return result;
}

function nameOf({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): string {
  const member = sql.get`SELECT displayName FROM members WHERE workspace_id = ${workspaceId} AND actorId = ${actorId}`;
  return String(member?.["displayName"]).slice(0, MAX_NAME_LENGTH);
}

export const feedback = controlPlaneModule({
  name: "feedback",
  operations: feedbackOperations,
  migrations: { "create-feedback": migration },
  provides: [
    provide(fileOwnerKinds, () => ({
      type: FEEDBACK_FILE,
      maxBytes: PRODUCT_FEEDBACK_MAX_ATTACHMENT_BYTES,
      canRead: isUploader,
      canDelete: () => false,
    })),
  ],
  handlers: (plane) => ({
    getProductFeedbackContextV1(caller) {
      const workspace = plane.sql.get`SELECT name FROM workspaces WHERE id = ${caller.workspaceId}`;
      const name = String(workspace?.["name"]).slice(0, MAX_NAME_LENGTH);
      return { submitterName: nameOf(plane, caller), organizationName: name, workspaceName: name };
    },

    listMyProductFeedbackV1(caller, _tenantId, _workspaceId, page, pageSize) {
      const own = selectOwn(caller);
      const found = pageByNumber(plane, fragment`${own} ORDER BY rowid DESC`, { page, pageSize });
      const unread = allRows(plane, fragment`${own} AND reply != '' AND reply_read = 0 LIMIT 1`);
      const items = found.items.map((row) => toItem(plane, caller, row));
      return { ...found, items, hasUnreadReply: unread.length > 0 };
    },

    getMyProductFeedbackV1: (caller, _tenantId, _workspaceId, id) => requireOwn(plane, caller, id),

    submitProductFeedbackV1(caller, _tenantId, _workspaceId, submission) {
      const { category, title, message, attachmentIds, requestId: _id, ...environment } = submission;
      const input = [category, title, message];
      const submit = () => {
        const id = newId();
        const now = plane.now();
        plane.sql
          .run`INSERT INTO feedback (id, workspace_id, actor_id, category, title, message, environment, submitted_at)
          VALUES (${id}, ${caller.workspaceId}, ${caller.actorId}, ${category}, ${title}, ${message},
            ${JSON.stringify(environment)}, ${now})`;
        attach(plane, caller, id, attachmentIds);
        return { id, submittedAt: isoTime(now) };
      };
      return once(plane, caller, submission, "submitProductFeedbackV1", input, () =>
        plane.transaction(submit),
      );
    },

    commentProductFeedbackV1(caller, _tenantId, _workspaceId, feedbackId, comment) {
      const { content, attachmentIds } = comment;
      const add = () => {
        const { id, status } = requireOwn(plane, caller, feedbackId);
        if (status === "CLOSED") throw new ApiError(409, "FEEDBACK_CLOSED");
        const commentId = newId();
        plane.sql.run`INSERT INTO feedback_comments
          VALUES (${commentId}, ${id}, ${nameOf(plane, caller)}, ${content}, ${plane.now()})`;
        attach(plane, caller, commentId, attachmentIds);
        return requireOwn(plane, caller, id);
      };
      return once(plane, caller, comment, "commentProductFeedbackV1", [feedbackId, content], () =>
        plane.transaction(add),
      );
    },

    closeProductFeedbackV1(caller, _tenantId, _workspaceId, feedbackId) {
      const item = requireOwn(plane, caller, feedbackId);
      plane.sql.run`UPDATE feedback SET status = 'CLOSED' WHERE id = ${item.id}`;
      return { ...item, status: "CLOSED" };
    },

    markProductFeedbackReplyReadV1(caller, _tenantId, _workspaceId, feedbackId) {
      plane.sql
        .run`UPDATE feedback SET reply_read = 1 WHERE id = ${requireOwn(plane, caller, feedbackId).id}`;
    },
  }),
});
