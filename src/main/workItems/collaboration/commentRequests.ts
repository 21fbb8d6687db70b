/*
 * Checks what the page sends for a comment and turns it into a request, then creates or replies
 * with it. Building the request sends nothing, so it serves previews and updates too. Sending
 * decides whether the control plane needs proof of where execution was started: some comments go
 * without it, some get it at once, and others get it after a first attempt was refused.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { OrchestrationEntryInputs } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkCollaborationInput } from "@corvane/client-sdk/workItems/collaboration.ts";
import {
  extractCommentMentions,
  isExecutingMention,
  MAX_COMMENT_ATTACHMENTS,
} from "@corvane/client-sdk/workItems/comments.ts";
import { commentIntent, type CommentRequest } from "@corvane/client-sdk/workItems/intents.ts";
import { desktopRequestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { requireUuid, type WorkItemContext, type WorkItemsCore } from "../context.ts";
import { BLOCKS_INVALID, blocksSchema, readCollaboration } from "./responses.ts";

/** Narrower than what the request table lets through. */
function requireEntryInputs(inputs: OrchestrationEntryInputs): void {
  // Malformed ids throw the code of requireUuid; limits that are exceeded return false and get the
  // code below.
  const isValid = ([id, { snapshotId, input, fields }]: [string, OrchestrationEntryInputs[string]]) => {
    requireUuid(id);
    requireUuid(snapshotId);
    const named = Object.entries(fields);
    return (
      input.length <= 20_000 &&
      named.length <= 50 &&
      named.every(([name, value]) => name !== "" && name.length <= 120 && value.length <= 8000)
    );
  };
  const entries = Object.entries(inputs);
  // The count is tested first, so an oversized set is refused without checking its entries.
  if (entries.length > 20 || !entries.every(isValid))
    throw new Error("DESKTOP_WORK_ORCHESTRATION_INPUT_INVALID");
}

export function commentRequest(input: WorkCollaborationInput): CommentRequest {
  const {
    userText,
    attachmentIds = [],
    executionIntent,
    submissionId,
    cloudPreparationId,
    executionLocationOverride,
    orchestrationInputs,
  } = input;
  if (attachmentIds.length > MAX_COMMENT_ATTACHMENTS)
    throw new Error("DESKTOP_WORK_COLLABORATION_ATTACHMENTS_INVALID");
  for (const id of attachmentIds) requireUuid(id);
  const blocks = readCollaboration(blocksSchema, input.blocks);
  // Without attachments some block must hold more than white space. An empty list counts as blank,
  // because every is true for it; with one attachment it passes.
  if (attachmentIds.length === 0 && blocks.every(({ text }) => text.trim() === ""))
    throw new Error(BLOCKS_INVALID);
  for (const id of [submissionId, cloudPreparationId]) if (id !== undefined) requireUuid(id);
  if (orchestrationInputs) requireEntryInputs(orchestrationInputs);
  // Taken from the checked blocks, so the mentions agree with the text that is sent.
  const mentions = extractCommentMentions(blocks);
  return present({
    executionIntent,
    submissionId,
    cloudPreparationId,
    executionLocationOverride,
    blocks,
    userText,
    mentions,
    attachmentIds,
    orchestrationInputs,
  });
}

export async function createOrReplyCommentWithOrigin(
  { executionOrigin }: WorkItemsCore,
  { client, bearer, tenantId, workspaceId }: WorkItemContext,
  workItemId: string,
  parentId: string | undefined,
  request: CommentRequest,
) {
  // Leaves the request itself unchanged and adds the proof to a copy, so both attempts below send
  // the same content.
  const send = (originAssertion?: OriginAssertion) =>
    parentId === undefined
      ? client.createWorkItemCommentV1(workItemId, { ...request, originAssertion }, bearer)
      : client.replyWorkItemCommentV1(workItemId, parentId, { ...request, originAssertion }, bearer);
  // Sent without a proof, even if the comment mentions somebody who executes.
  if (request.executionLocationOverride === "CLOUD_SANDBOX") return send();
  if (!request.mentions.some(isExecutingMention)) {
    // A plain comment may still start the item's own agents; the control plane then requires the proof.
    try {
      // The await matters: without it a rejection would leave the function without reaching the
      // catch.
      return await send();
    } catch (failure) {
      // Other failures are passed on. Sending again after one of them could post the comment
      // twice.
      if (failureText(failure) !== "EXECUTION_ORIGIN_ASSERTION_REQUIRED") throw failure;
    }
  }
  // The proof is requested for an intent made from the tenant, work item, parent and request.
  // These must be the values that send uses.
  return executionOrigin.withOriginAssertion(
    workspaceId,
    commentIntent(desktopRequestIntentDigest, tenantId, workItemId, parentId, request),
    send,
  );
}
