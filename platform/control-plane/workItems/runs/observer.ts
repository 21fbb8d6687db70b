/*
 * Carries what happens to an execution over to the work item it runs for. observeExecutions gets
 * each change with the state before it, where undefined means a new execution: that one is
 * admitted or refused by a thrown error, while later changes move the delegation and the item's
 * status, and then post the result or the files left by a failure. Triggers are released last,
 * once the execution has ended. notifyRequester is a separate path, which tells the requester that
 * a run waits or has failed. Both do nothing if the item can't be loaded.
 */
import {
  isTerminalExecutionState,
  type ExecutionRecord,
  type ExecutionState,
} from "@corvane/client-sdk/executions/records.ts";
import { executionFailureText } from "@corvane/client-sdk/executions/failureTexts.ts";
import { modelFailureCodeIn } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import { toParagraphBlocks } from "@corvane/client-sdk/workItems/commentBlocks.ts";
import { MAX_COMMENT_LENGTH } from "@corvane/client-sdk/workItems/comments.ts";
import { createTranslator } from "@corvane/localization";
import { postedAnswer } from "../../executions/postedAnswers.ts";
import { executionQueue, wasComputerOff, type WaitingNotice } from "../../executions/services.ts";
import { ApiError, type ControlPlane } from "../../module.ts";
import { requireNotArchived } from "../../projects/services.ts";
import { notify, subscriberIds } from "../activity.ts";
import { addComment, commentKey, loadComment } from "../collaboration/commentStore.ts";
import { COMMENT_FILE_OWNER } from "../fileOwners.ts";
import type { WorkItem } from "../services.ts";
import { isVisibleTo, itemNotFound, loadItem, projectOf } from "../store.ts";
import { unfinishedExecutions } from "../writes.ts";
import { addCompletion, clearCompletions } from "./completions.ts";
import { followDelegation } from "./delegations.ts";
import { resultOfRun } from "./results.ts";
import { followStatus, workerOf } from "./status.ts";
import { releaseTriggers } from "./triggers.ts";

/** Pages refuse more. Runs deliver fewer, and name what is left. */
const MAX_RESULT_FILES = 100;

/** Also for retries and direct executions, which reach the queue without passing through this domain. */
function admit(
  plane: ControlPlane,
  item: WorkItem,
  { workspaceId, requesterId, workerId }: ExecutionRecord,
): void {
  // An item of another workspace and one the requester may not see give the same error, which
  // doesn't reveal that the item exists.
  if (item.workspaceId !== workspaceId || !isVisibleTo(plane, requesterId, item.id)) throw itemNotFound();
  requireNotArchived(projectOf(plane, item));
  // The new execution is itself among the unfinished ones, so one is normal; two mean that this
  // worker was already busy with the item.
  if (unfinishedExecutions(plane, item, workerId).length > 1)
    throw new ApiError(409, "WORK_ACTIVE_EXECUTION");
  // Comes after the checks, so a refused execution leaves earlier completions in place.
  clearCompletions(plane, item);
}

/** The language in which the run was asked for, for recipients who have chosen none. */
const localeOf = (plane: ControlPlane, attemptId: string) =>
  plane.service(executionQueue).localeOf(attemptId);

/** As a comment, which addresses nobody: what a model writes must not start further agents. */
function publishResult(plane: ControlPlane, item: WorkItem, execution: ExecutionRecord): void {
  const { id, source, requesterId } = execution;
  const by = workerOf(execution);
  const { response: answer, omissions, files } = resultOfRun(plane, item, execution);
  // The item is passed with the requester as the actor, so the answer is posted on behalf of
  // whoever asked, though the comment's author is the agent.
  const { text: response, fileIds } = postedAnswer(
    plane,
    { ...item, actorId: requesterId },
    { type: COMMENT_FILE_OWNER, id: item.id },
    { text: toPlainText(answer), omissions, locale: localeOf(plane, id) },
    MAX_COMMENT_LENGTH,
  );
  // Files from the answer's text come first, so the limit cuts the run's own files: 1 and 120
  // leave the first and 99 of the others. A run that a comment started is answered below that
  // comment.
  const comment = addComment(
    plane,
    item,
    { author: by, blocks: toParagraphBlocks(response), mentions: [], answerSource: { attemptId: id } },
    [...fileIds, ...files.map((file) => file.id)].slice(0, MAX_RESULT_FILES),
    source.type === "WORK_ITEM_COMMENT" ? loadComment(plane, source.id) : undefined,
  );
  const notice = {
    by,
    body: response,
    bodyKind: "markdown" as const,
    key: commentKey(comment.id),
    locale: localeOf(plane, id),
    context: { commentId: comment.id, attemptId: id },
  };
  // The completion below raises the system notification, which leads straight to the item.
  const context = { ...notice.context, type: "TASK_COMPLETION", desktopEligible: false };
  notify(plane, item, { ...notice, context, about: "finished", to: [requesterId] });
  // The requester has just been told that the run finished and would otherwise hear of the same
  // comment twice.
  notify(plane, item, {
    ...notice,
    about: "commented",
    to: subscriberIds(plane, item).filter((each) => each !== requesterId),
  });
  addCompletion(plane, item, requesterId);
}

/** What an agent has made before it gave up. */
function deliverUnfinished(plane: ControlPlane, item: WorkItem, execution: ExecutionRecord): void {
  const { id, source } = execution;
  const fileIds = plane
    .service(executionQueue)
    .result(id)
    .files.map((file) => file.id);
  const content = { author: workerOf(execution), blocks: [], mentions: [], isDelivery: true };
  const parent = source.type === "WORK_ITEM_COMMENT" ? loadComment(plane, source.id) : undefined;
  // A delivery has no text, so without files there is nothing to post.
  if (fileIds.length > 0) addComment(plane, item, content, fileIds.slice(0, MAX_RESULT_FILES), parent);
}

export const notifyRequester =
  (plane: ControlPlane) => (execution: ExecutionRecord, waiting: WaitingNotice) => {
    const { id, requesterId } = execution;
    const item = loadItem(plane, execution.workItemId);
    if (!item) return;
    const notice = {
      ...waiting,
      by: workerOf(execution),
      to: [requesterId],
      locale: localeOf(plane, id),
      context: { attemptId: id },
    };
    if (waiting.about !== "failed") {
      // A waiting run passes on the members it waits for along with the notice.
      const reviewerIds = plane.service(executionQueue).awaitedMembers(id);
      return notify(plane, item, { ...notice, bodyKind: "markdown", reviewerIds });
    }
    const { failureCode, failureSafeMessage: message = "" } = execution;
    // An automation leaves it to the task to tell of failures, but tells itself that its computer was off.
    const always = plane.service(executionQueue).isUnwatched(id);
    if (always && wasComputerOff(failureCode)) return;
    // What to do, without the codes and the provider's words that stand beside it in the run.
    const modelFailure = modelFailureCodeIn(message);
    // The translated text needs both a known model failure and a locale; otherwise the message is
    // passed on unchanged.
    const body =
      modelFailure && notice.locale
        ? executionFailureText(modelFailure, createTranslator(notice.locale))
        : message;
    notify(plane, item, { ...notice, body, always });
  };

export const observeExecutions =
  (plane: ControlPlane) => (execution: ExecutionRecord, previous: ExecutionState | undefined) => {
    const item = loadItem(plane, execution.workItemId);
    if (!item) return;
    // Throws before followDelegation, so a refused execution doesn't set a failed part running
    // again.
    if (previous === undefined) admit(plane, item, execution);
    // New executions pass through here too, because a retry or a comment may resume a part.
    // Nothing below concerns them.
    followDelegation(plane, item, execution, previous === undefined);
    if (previous === undefined) return;
    const { state } = execution;
    // The status follows every later change, whereas a comment is posted for success or failure
    // alone; a cancelled run posts none.
    followStatus(plane, item, execution);
    if (state === "SUCCEEDED") publishResult(plane, item, execution);
    if (state === "FAILED") deliverUnfinished(plane, item, execution);
    if (isTerminalExecutionState(state)) releaseTriggers(plane, item, execution);
  };
