/*
 * Turns a submitted comment or subscription form into one controller call and a message for the
 * user. The form is first parsed into a typed input, which may then be completed with answers for
 * the orchestrations that a new comment mentions. Anything but a preview is sent through a runner
 * that also refreshes the page. Failures in parsing, uploading or sending end up in the same
 * handler, which logs them and returns readable text.
 */
import { messageOrchestrationInputs } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import {
  COLLABORATION_COMMANDS,
  type WorkCollaborationInput,
} from "@corvane/client-sdk/workItems/collaboration.ts";
import { parseCommentBlocks } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import {
  commentRequest,
  extractCommentMentions,
  MAX_COMMENT_ATTACHMENTS,
  parseCommentAttachmentIds,
} from "@corvane/client-sdk/workItems/comments.ts";
import { parseWorkExecutionLocationOverride } from "@corvane/client-sdk/workItems/vocabulary.ts";
import type { MessageKey } from "@corvane/localization";
import { askEntryAnswer } from "@corvane/product-ui/orchestrations/runs/entry/entryInputs.ts";
import type { WorkActionResult } from "@corvane/product-ui/workItems/detail/ports.ts";
import { readAttachmentSource } from "../../attachments/workAttachmentPort.ts";
import { readableCollaborationError } from "../errorMessages.ts";
import { runDesktopCollaborationMutation } from "../mutationRunners.ts";
import { reportFailure, type ActionContext, type DetailTarget } from "./actionContext.ts";
import { anyText, fail, field, ifPresent, jsonField, version } from "./formFields.ts";

/**
 * The Record type demands an entry for each command, so a new one without a message does not
 * compile.
 */
const MESSAGES: Readonly<Record<WorkCollaborationInput["command"], MessageKey>> = {
  preview: "work.collaboration.notice.previewUpdated",
  create: "work.collaboration.notice.commentPublished",
  reply: "work.collaboration.notice.replyPublished",
  update: "work.collaboration.notice.commentUpdated",
  delete: "work.collaboration.notice.commentDeleted",
  resolve: "work.collaboration.notice.resolved",
  unresolve: "work.collaboration.notice.reopened",
  react: "work.collaboration.notice.reactionAdded",
  unreact: "work.collaboration.notice.reactionRemoved",
  subscribe: "work.collaboration.notice.subscribed",
  unsubscribe: "work.collaboration.notice.unsubscribed",
  retryDecision: "work.task.decision.retryAccepted",
};

/** The host validates what the JSON fields hold. */
function collaborationInput(form: FormData): WorkCollaborationInput {
  const command = field(form, "command");
  if (!isOneOf(command, COLLABORATION_COMMANDS)) return fail("WORK_COLLABORATION_COMMAND_INVALID");
  const isNew = command === "create" || command === "reply";
  // Doubles as the sign that a command carries text: where it is undefined, as for react or
  // delete, blocks and userText are left out too.
  const attachmentIds =
    isNew || command === "preview" || command === "update"
      ? parseCommentAttachmentIds(form.get("attachmentIdsJson"))
      : undefined;
  // What belongs to a new comment is added only for create and reply, so an update whose form
  // still holds a submissionId does not send it.
  return present({
    command,
    decisionEventId: command === "retryDecision" ? field(form, "decisionEventId") : undefined,
    ...(isNew && {
      executionIntent: ifPresent(
        form,
        "executionIntentJson",
        jsonField,
      ) as WorkCollaborationInput["executionIntent"],
      submissionId: ifPresent(form, "submissionId", field),
      cloudPreparationId: ifPresent(form, "cloudPreparationId", field),
      executionLocationOverride: ifPresent(form, "executionLocationOverride", (_, name) =>
        parseWorkExecutionLocationOverride(form.get(name)),
      ),
      orchestrationInputs: ifPresent(
        form,
        "orchestrationInputsJson",
        jsonField,
      ) as WorkCollaborationInput["orchestrationInputs"],
    }),
    commentId: ifPresent(form, "commentId", field),
    expectedVersion: ifPresent(form, "expectedVersion", version),
    blocks: attachmentIds && parseCommentBlocks(form.get("blocksJson"), attachmentIds.length > 0),
    userText: attachmentIds && ifPresent(form, "userText", anyText),
    attachmentIds,
    reactionCode: ifPresent(form, "reactionCode", field),
  });
}

/**
 * Undefined when the user gives up what the mentioned orchestrations want to know. The files of their forms become
 * attachments of the comment.
 */
async function withEntryInputs(
  input: WorkCollaborationInput,
  { controller, workspaceId, workItemId }: DetailTarget,
): Promise<WorkCollaborationInput | undefined> {
  const { command, blocks = [], orchestrationInputs, attachmentIds = [] } = input;
  // Other kinds of mention map to an empty list and drop out.
  const ids = extractCommentMentions(blocks).flatMap(({ type, targetId }) =>
    type === "ORCHESTRATION" ? targetId : [],
  );
  // Inputs that came with the form are kept, so the user is not asked again.
  if ((command !== "create" && command !== "reply") || orchestrationInputs || ids.length === 0) return input;
  // A name alone asks for what the task says.
  const answer = await askEntryAnswer(ids, commentRequest(blocks), true);
  if (!answer) return undefined;
  // The result mixes ids of files already uploaded, as strings, with files that still have to be.
  const { inputs, files } = messageOrchestrationInputs<File | string>(
    attachmentIds,
    answer.inputs,
    answer.fieldFiles,
  );
  // Checked before the first upload, so a comment with too many files leaves none behind.
  if (files.length > MAX_COMMENT_ATTACHMENTS) return fail("WORK_COLLABORATION_ATTACHMENTS_INVALID");
  const uploaded: string[] = [];
  // One upload at a time, which keeps the ids in the order of the files.
  for (const file of files) {
    if (typeof file === "string") {
      uploaded.push(file);
      continue;
    }
    const source = await readAttachmentSource(file);
    const { id } = await controller.uploadAttachment(workspaceId, workItemId, {
      ...source,
      purpose: "COMMENT",
    });
    uploaded.push(id);
  }
  // The new list replaces the old one, whose ids were handed to messageOrchestrationInputs along
  // with the form's files.
  return { ...input, attachmentIds: uploaded, orchestrationInputs: inputs };
}

/** Every command about comments and subscriptions. */
export async function collaborationAction(page: ActionContext, form: FormData): Promise<WorkActionResult> {
  const { controller, workspaceId, workItemId, t } = page;
  async function refresh() {
    // Both are loaded before either is shown, so if one fails the page keeps its old pair.
    const [snapshot, item] = await Promise.all([
      controller.loadCollaboration(workspaceId, workItemId),
      controller.get(workspaceId, workItemId),
    ]);
    page.showCollaboration(snapshot);
    page.showItem(item);
  }
  try {
    const input = await withEntryInputs(collaborationInput(form), page);
    // Giving up the questions is no failure: nothing is sent or logged, and the message stays
    // empty.
    if (!input) return { kind: "error", message: "" };
    const send = () => controller.collaborate(workspaceId, workItemId, input);
    // A preview is sent alone, without a refresh. For the others a failed refresh is only logged,
    // since the comment has already been accepted by then.
    const result = await (input.command === "preview"
      ? send()
      : runDesktopCollaborationMutation(send, refresh, (failure) =>
          reportFailure("DESKTOP_COLLABORATION_REFRESH_FAILED", failure, page),
        ));
    // The message is set last and replaces one that the result may carry.
    return { ...result, message: t(MESSAGES[input.command]) };
  } catch (failure) {
    reportFailure("DESKTOP_COLLABORATION_SUBMIT_FAILED", failure, page);
    return { kind: "error", message: readableCollaborationError(failure, t) };
  }
}
