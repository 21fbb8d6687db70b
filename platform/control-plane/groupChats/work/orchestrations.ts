/*
 * Starts the orchestrations that a room message mentions and brings back to the room what becomes
 * of them. `startOrchestrations` gathers text, inputs, files and the quoted message, starts the
 * runs and shows them at once; later `followRun` refreshes that progress, and `answerWithRun` also
 * posts the result. What links both directions is the message id, which is given to the runs as
 * their source and from which `roomOf` finds the room again. Progress is built anew from the
 * message's runs at each call, not changed step by step.
 */
import type {
  GroupChatSendBody,
  GroupChatSendReceipt,
  MessageProgress,
  RoomMessage,
} from "@corvane/client-sdk/groupChats/records.ts";
import { wholeTaskCard } from "@corvane/client-sdk/groupChats/work.ts";
import { isFinishedRunStatus, runExecutionState } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import { readableContent, readContent } from "@corvane/client-sdk/messages/content.ts";
import { withoutMentionTokens } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { inputsWithoutOwnFiles } from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { withoutSteps } from "@corvane/client-sdk/results/omissions.ts";
import { addedText } from "@corvane/client-sdk/text/addedText.ts";
import { looksLikeJson } from "@corvane/client-sdk/text/embeddedJson.ts";
import { messageTextKind } from "@corvane/client-sdk/text/textKind.ts";
import { parseGivenJson, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkOrchestrationRun } from "@corvane/client-sdk/workItems/collaboration.ts";
import { rowsTable } from "@corvane/office/text/rowsTable.ts";
import { actAs } from "../../executions/queue.ts";
import { mayReadFile } from "../../files/fileStore.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import {
  filesForStarter,
  orchestrationRunsOfSource,
  repliedToText,
  startMentioned,
  type FinishedRun,
} from "../../orchestrations/services.ts";
import type { WorkspaceScope } from "../../storage/records.ts";
import { isParticipant } from "../access.ts";
import { postAsWorker, updateProgress } from "../messages.ts";
import { fileIdsOf, findMessage, findRoom, type Room } from "../store.ts";
import { describeTaskCard } from "../taskCards.ts";

/** What a message replies to, as its sender reads it, unless it was taken back. */
function findQuoted(plane: ControlPlane, caller: WorkspaceCaller, room: Room, { quoted }: RoomMessage) {
  const message = quoted && findMessage(plane, room.id, quoted.id);
  // Without a quoted message, or with one not found or recalled, the run gets neither its text nor
  // its files.
  if (!message || message.recalledAt !== null) return { fileIds: [] };
  const { content, details, senderType, sequence } = message;
  const card = readContent(content);
  const task =
    card.kind === "task" ? wholeTaskCard(describeTaskCard(plane, caller, room.id, card.taskId)) : "";
  const text = addedText(readableContent(content, details.mentions ?? [], { task })).trim();
  // The files are narrowed down to those that the caller may read, so quoting a message gives a
  // run no file that its starter couldn't open.
  return {
    about: repliedToText(
      caller,
      quoted.senderName,
      text,
      messageTextKind({ senderType, textKind: details.textKind }),
    ),
    fileIds: fileIdsOf(plane, room.id, sequence).filter((id) => mayReadFile(plane, caller, id)),
  };
}

/** Starts the orchestrations that a member's message mentions. */
export function startOrchestrations(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  room: Room,
  message: RoomMessage,
  { userText, fileIds, orchestrationInputs }: GroupChatSendBody,
): GroupChatSendReceipt["orchestrationRuns"] {
  const { id, mentions, content } = message;
  // Keeps the order of the mentions, on which the order of the runs rests. Mentions of other types
  // drop out.
  const ids = mentions.flatMap((mention) => (mention.type === "ORCHESTRATION" ? mention.id : []));
  if (ids.length === 0) return [];
  const quoted = findQuoted(plane, caller, room, message);
  // The message's own files go before quoted ones. "Translate this" without a file, in reply to a
  // letter with one, passes on the letter's file; with a file of its own, it passes on just that.
  const hasFiles = fileIds.length > 0;
  const runs = startMentioned(plane, caller, ids, {
    text: withoutMentionTokens(content),
    userText: userText && withoutMentionTokens(userText),
    about: quoted.about,
    inputs: hasFiles ? orchestrationInputs : inputsWithoutOwnFiles(orchestrationInputs),
    fileIds: hasFiles ? fileIds : quoted.fileIds,
    source: { type: "GROUP_CHAT", id },
  });
  // Has to follow the start, because the runs are read back by the message id.
  showRuns(plane, caller, room, id);
  return runs;
}

/**
 * WAITING isn't finished and gives STREAMING. Of the finished ones COMPLETED and CANCELLED keep
 * their names, and whatever else has ended counts as FAILED.
 */
function progressState(status: string): MessageProgress["state"] {
  if (!isFinishedRunStatus(status)) return "STREAMING";
  return status === "COMPLETED" || status === "CANCELLED" ? status : "FAILED";
}

/**
 * An execution state that the run brings along goes before the one derived from its status.
 */
const runProgress = (run: WorkOrchestrationRun): MessageProgress =>
  present({
    state: progressState(run.status),
    executionState: run.executionState ?? runExecutionState(run.status),
    targetType: "ORCHESTRATION",
    targetId: run.orchestrationId,
    attemptId: run.runId,
    workItemId: run.pendingWorkItemId,
  });

/** Shows below a message how the runs that it has started are going. */
function showRuns(
  plane: ControlPlane,
  scope: WorkspaceScope,
  room: Room,
  messageId: string,
): readonly WorkOrchestrationRun[] {
  const runs = plane.service(orchestrationRunsOfSource)(scope, messageId);
  // The order is turned round first: when the service gives runs c, b, a, then a leads and b and c
  // follow under `others`.
  const [first, ...others] = runs.toReversed().map(runProgress);
  // Without runs the message's progress stays untouched.
  if (first)
    updateProgress(plane, scope, room, messageId, { ...first, ...(others.length > 0 && { others }) });
  return runs;
}

function roomOf(plane: ControlPlane, { source, sourceId, workspaceId }: FinishedRun): Room | undefined {
  // The source id is a message's id just for this source, so it mustn't be looked up for others.
  if (source !== "GROUP_CHAT" || !sourceId) return undefined;
  const message = plane.sql.get`SELECT room_id AS roomId FROM chat_messages WHERE id = ${sourceId}`;
  return message && findRoom(plane, workspaceId, message["roomId"] as string);
}

/**
 * Refreshes the progress and posts nothing. Runs that didn't come from a room message are passed
 * over.
 */
export function followRun(plane: ControlPlane, run: FinishedRun): void {
  const room = roomOf(plane, run);
  if (room && run.sourceId) showRuns(plane, run, room, run.sourceId);
}

/** What came of a run stands below the message that asked for it. */
export function answerWithRun(plane: ControlPlane, run: FinishedRun): void {
  const { sourceId, id, orchestrationId, workspaceId, startedBy: actorId, locale } = run;
  const room = roomOf(plane, run);
  if (!room || !sourceId) return;
  // Comes before the checks below, so the progress is brought up to date even when no answer is
  // posted.
  const runs = showRuns(plane, run, room, sourceId);
  const result = runs.find(({ runId }) => runId === id)?.outputPayload;
  // Nothing is posted without an output, or when the member who started the run is no longer in
  // the room, as the answer is posted in their name.
  if (!result || !isParticipant(plane, room.id, actorId)) return;
  // Rows such as `{"bill": 7}` become a table. Text that doesn't look like JSON, and JSON that
  // gives no table, is posted as it stands.
  const table = looksLikeJson(result) ? rowsTable(parseGivenJson(result)) : undefined;
  // A run's end comes without a caller, so one is made from whoever started it. The key holds the
  // run's id, which keeps apart the answers of several runs to one message.
  postAsWorker(plane, actAs(plane, { actorId, workspaceId, locale }), room.id, {
    type: "ORCHESTRATION",
    id: orchestrationId,
    content: table ?? result,
    omissions: withoutSteps(run.omissions),
    fileIds: filesForStarter(plane, run).map((file) => file.id),
    replyTo: sourceId,
    key: `orchestration-run:${id}`,
  });
}
