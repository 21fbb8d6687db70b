/*
 * Supplies the comment composer with its file uploads and with the agents that a draft would
 * start. Files pass from the picker through kept uploads into the draft, which records whether
 * uploads are running. The agents come from the server's preview when the draft mentions somebody
 * or starts a new thread, and are worked out here for a reply without mentions.
 */
import { isAskingExecutionState } from "@corvane/client-sdk/executions/records.ts";
import { MENTION_TOKEN } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WorkComment } from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  extractCommentMentions,
  MAX_COMMENT_ATTACHMENTS,
  type CommentBlock,
} from "@corvane/client-sdk/workItems/comments.ts";
import { useKeptUploads } from "../../../attachments/keptUploads.ts";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { useStore } from "../../../data/store.ts";
import { useQuery } from "../../../data/useQuery.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { uploadErrorText } from "../../../workAttachments/errors.ts";
import type { CommentDraftState } from "../drafts.ts";
import { toForm, useWorkItemPorts } from "../ports.ts";
import { useDetailScope } from "../scope.ts";
import type { Run } from "./executionFeed.ts";

export function useCommentFiles({ key, draft: { files }, change, setFiles }: CommentDraftState) {
  const t = useTranslate();
  const { uploadCommentFile } = useWorkItemPorts();
  const { uploading, add } = useKeptUploads(key, {
    upload: uploadCommentFile,
    // Drops an entry with the same id before adding the file, so a file reported twice is shown
    // once. The update works on the list as it is then, not as it was when the upload began.
    onStored: ({ id, fileName, mediaType }) =>
      setFiles((shown) => [...shown.filter((each) => each.id !== id), { id, fileName, mediaType }]),
    onFailed: (file, failure) =>
      productToast.error(t("work.humanRequest.attachments.uploadFailed", { name: file.name }), {
        description: uploadErrorText(failure, t),
      }),
    onDone: () => change(() => ({ isUploading: undefined })),
  });
  return {
    uploading,
    add: (picked: readonly File[]) => {
      // Counts stored, running and picked files together. If the limit were 10, then 8 stored, 1
      // uploading and 2 picked make 11, and the whole pick is refused, not just the surplus.
      if (files.length + uploading.length + picked.length > MAX_COMMENT_ATTACHMENTS)
        return void productToast.warning(
          t("work.collaboration.tooManyFiles", { limit: MAX_COMMENT_ATTACHMENTS }),
        );
      // Set before the uploads start, and taken back by onDone.
      change(() => ({ isUploading: true }));
      void add(picked);
    },
  };
}

/**
 * The agents that sending the draft would start, so that nobody starts one unawares, and whether it only answers what they
 * have asked. `threadRuns` are those in the thread of a reply.
 */
export function useAddressedAgents(
  blocks: readonly CommentBlock[],
  parent: WorkComment | undefined,
  threadRuns: readonly Run[],
  enabled: boolean,
) {
  const { collaborationAction } = useWorkItemPorts();
  const { workItemId, viewerId, runs } = useDetailScope();
  const executions = useStore(runs.store, (state) => state.executions);
  // Keeps the workers of runs that ask something of the viewer; the questions of other requesters
  // don't count. A worker with two such runs appears twice.
  const askingIn = (some: readonly Run[]) =>
    some.flatMap(({ state, requesterId, workerId }) =>
      isAskingExecutionState(state) && requesterId === viewerId ? [workerId] : [],
    );
  const askingIds = askingIn(executions);
  const mentionedIds = extractCommentMentions(blocks).map(({ targetId }) => targetId);
  // Such a reply addresses whoever the thread implies, so no preview is requested for it.
  const followsParent = parent !== undefined && mentionedIds.length === 0;
  const preview = useQuery({
    // Under the item's key: its status and assignees decide too.
    key: ["workItems", "detail", workItemId, "addressed", mentionedIds, askingIds],
    enabled: enabled && !followsParent,
    async load() {
      // Only the mention tokens are sent, not the words around them. The preview thus depends on
      // the mentions and not on the text, and typing on doesn't change the query's key.
      const tokens = blocks.flatMap(
        ({ kind, text }) => (kind === "PARAGRAPH" && text.match(MENTION_TOKEN)) || [],
      );
      const blocksJson = JSON.stringify([{ kind: "PARAGRAPH", text: `${tokens.join(" ")}.` }]);
      const result = await collaborationAction(undefined, toForm({ command: "preview", blocksJson }));
      return result.preview?.authorizedAgentTriggers ?? [];
    },
  });
  // A reply to an agent's comment addresses that agent. A reply to a member, or to an author
  // without a type, addresses the agents that are asking the viewer in this thread.
  const implied =
    parent && (parent.authorType ?? "MEMBER") !== "MEMBER" ? [parent.authorId] : askingIn(threadRuns);
  // Empty while disabled and until the preview has loaded. The Set drops an agent that asks in
  // several runs of the thread.
  const agentIds = enabled ? (followsParent ? [...new Set(implied)] : (preview.data ?? [])) : [];
  // With no agents isAnswer is true, as every holds for an empty list, so look at agentIds as well
  // before relying on it.
  return {
    agentIds,
    isImplied: mentionedIds.length === 0,
    isAnswer: agentIds.every((id) => askingIds.includes(id)),
  };
}
