import type { WorkComment } from "@corvane/client-sdk/workItems/collaboration.ts";
import { commentMarkdown, isKnowledgeReference } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import { useState } from "react";
import * as z from "zod/mini";
import { keepFiles } from "../../attachments/keptFiles.ts";
import { moveDrafts, readDraft, useDraft, writeDraft } from "../../data/drafts.ts";
import type { AttachedFile } from "./ports.ts";
import { useDetailScope, type DetailScope } from "./scope.ts";

/** Whose draft it is, and of which item: both are also answered where there is no page of the item. */
export type ItemDraftScope = Pick<DetailScope, "viewerId" | "workspaceId" | "workItemId">;

export const itemDraftKey = ({ viewerId, workspaceId, workItemId }: ItemDraftScope, name: string): string =>
  `work-item:${viewerId}:${workspaceId}:${workItemId}:${name}`;

export const keepEarlierDrafts = (scope: ItemDraftScope): void =>
  moveDrafts(`work-item:${scope.viewerId}:${scope.workItemId}:`, itemDraftKey(scope, ""));

const commentDraftSchema = z.object({
  text: z.string(),
  /** What of it was typed. Drafts of older versions have none. */
  userText: z.optional(z.string()),
  files: z.array(z.object({ id: z.string(), fileName: z.string(), mediaType: z.string() })),
  /** Documents of the knowledge centre. */
  references: z.optional(z.array(z.object({ text: z.string(), title: z.string() }))),
  /** Of the comment that is edited. */
  version: z.optional(z.number()),
  /** Further files are kept under the draft's key until they are uploaded. */
  isUploading: z.optional(z.boolean()),
});

export type CommentDraft = z.infer<typeof commentDraftSchema>;

const replyName = (commentId: string) => `reply:${commentId}`;
const editName = (commentId: string) => `edit:${commentId}`;

const hasDraft = (scope: ItemDraftScope, name: string) =>
  readDraft(itemDraftKey(scope, name), commentDraftSchema) !== undefined;

export const hasReplyDraft = (scope: ItemDraftScope, { id }: WorkComment) => hasDraft(scope, replyName(id));
export const hasEditDraft = (scope: ItemDraftScope, { id }: WorkComment) => hasDraft(scope, editName(id));

/** The draft of a new comment, of a reply or of an edit. */
export function useCommentDraft(parent: WorkComment | undefined, edited: WorkComment | undefined) {
  const name = edited ? editName(edited.id) : parent ? replyName(parent.id) : "comment";
  const key = itemDraftKey(useDetailScope(), name);
  const [base] = useState((): CommentDraft => ({
    text: commentMarkdown(edited?.blocks ?? []),
    userText: edited?.userText,
    files: (edited?.attachments ?? []).map(({ fileId, fileName, mediaType }) => ({
      id: fileId,
      fileName,
      mediaType,
    })),
    references: edited?.blocks.filter(isKnowledgeReference).map(({ text }) => ({ text, title: "" })),
    version: edited?.version,
  }));
  const draft = useDraft(key, commentDraftSchema) ?? base;
  const isBase = ({ text, files, references = [], isUploading }: CommentDraft) =>
    !isUploading &&
    text === base.text &&
    references.map((each) => each.text).join() === (base.references ?? []).map((each) => each.text).join() &&
    files.map(({ id }) => id).join() === base.files.map(({ id }) => id).join();
  /** Also after the composer is gone, as when an upload ends. */
  function change(next: (now: CommentDraft) => Partial<CommentDraft>): void {
    const now = readDraft(key, commentDraftSchema) ?? base;
    const changed = { ...now, ...next(now) };
    writeDraft(key, isBase(changed) ? undefined : changed);
  }
  return {
    key,
    draft,
    isUnchanged: isBase(draft),
    change,
    setFiles: (next: (files: readonly AttachedFile[]) => readonly AttachedFile[]) =>
      change(({ files }) => ({ files: [...next(files)] })),
    discard: () => {
      writeDraft(key, undefined);
      void keepFiles(key, []);
    },
  };
}

export type CommentDraftState = ReturnType<typeof useCommentDraft>;
