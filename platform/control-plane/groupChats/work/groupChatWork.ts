/*
 * Ties what agents do in rooms to the control plane: executions that a member's desktop reports
 * on, orchestration runs, collaborations and task suggestions. A send goes through `register`,
 * which stores the message and, when agents are addressed, inserts an execution for it; later
 * reports go through `update`, which checks key and revision before `save` writes, notifies and
 * announces. A recall reaches `endWorkOn`, which ends what the message had started. The other
 * provided functions pass events of executions and runs on to collaborations and orchestrations,
 * or answer who may read a chat. State is kept in SQL tables.
 */
import { groupChatWorkOperations } from "@corvane/client-sdk/controlPlane/operations/groupChatWork.ts";
import type { RoomSend } from "@corvane/client-sdk/controlPlane/operations/groupChats.ts";
import {
  isSettledExecution,
  observerSnapshot,
  type DesktopSendReceipt,
  type MessageExecutionRecord,
  type MessageExecutionUpdate,
} from "@corvane/client-sdk/groupChats/executions.ts";
import { groupChatMessageIntent } from "@corvane/client-sdk/groupChats/intents.ts";
import { isOwnChat } from "@corvane/client-sdk/groupChats/ownChats.ts";
import type { ParticipantType, RoomKind } from "@corvane/client-sdk/groupChats/records.ts";
import { answerPlaces, chatReaders, type Readers } from "../../audiences/services.ts";
import {
  absenceObservers,
  downtimeObservers,
  executionObservers,
  executionQueue,
  goalNotices,
  standstillObservers,
} from "../../executions/services.ts";
import { isParticipant } from "../access.ts";
import { newId } from "../../ids.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import {
  orchestrationLauncher,
  orchestrationRunFollowers,
  orchestrationRunObservers,
} from "../../orchestrations/services.ts";
import { requestIntentDigest } from "../../runtimeIdentity/digests.ts";
import { originAssertions } from "../../runtimeIdentity/services.ts";
import { provide } from "../../services.ts";
import { announceRoom, requireParticipation, requireReadable } from "../access.ts";
import { postAsWorker, storeMessage } from "../messages.ts";
import { recordedRunsIn } from "../rooms.ts";
import { recallObservers, roomMessageObservers } from "../services.ts";
import { findMessage, participantsOf, type Room } from "../store.ts";
import { collaborationMigrations } from "./collaborationRecords.ts";
import {
  cancelCollaboration,
  endGoalOf,
  followCollaboration,
  giveBackWait,
  startCollaboration,
} from "./collaborations.ts";
import { sendEmployeeMessage } from "./employeeMessages.ts";
import {
  executionView,
  findExecution,
  insertExecution,
  listExecutions,
  messageExecutionMigrations,
  requireExecution,
  saveExecution,
  snapshotOf,
  type StoredExecution,
} from "./executionStore.ts";
import { answerWithRun, followRun, startOrchestrations } from "./orchestrations.ts";
import { notifyOfGoal, notifyOfReport, withdrawReports } from "./roomNotices.ts";
import {
  markSuggestion,
  proposeTask,
  shareRecipients,
  shareTask,
  suggestPrompt,
  suggestTasks,
  talkMigrations,
} from "./talk.ts";
import { findAddressees } from "./triggers.ts";

/** A repeated message, also one whose response was lost, returns the same execution. */
function register(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  { originAssertion, ...body }: RoomSend,
): DesktopSendReceipt {
  // The message, the use of its assertion and the execution belong to one transaction, so that a
  // step that throws further down doesn't leave a message behind that nobody works on.
  return plane.transaction<DesktopSendReceipt>(() => {
    // The last sequence has to be read before the message is stored, as it tells a new message
    // from a repeated one below. With 41 here, a new message gets 42 and counts as new, while a
    // repeat that returns message 40 doesn't. Read after storing, it would already include the new
    // one.
    const { latestSequence } = requireReadable(plane, caller, roomId).room;
    const receipt = storeMessage(plane, caller, roomId, body);
    const { message } = receipt;
    // Above it was enough to be able to read the room; from here on the caller has to take part.
    // The room is also read anew, so that addressees are found in it as it stands after storing.
    const { room } = requireParticipation(plane, caller, roomId);
    // A repeated message comes with an assertion of its own, which then has nothing left to vouch for.
    if (originAssertion) {
      // The assertion was taken out of the body in the parameter list, as it can't be part of the
      // intent that it is bound to. The intent covers the workspace, the room and the rest of the
      // body.
      const intent = groupChatMessageIntent(requestIntentDigest, caller.workspaceId, roomId, body);
      plane.service(originAssertions).consume(caller, originAssertion, intent);
    }
    if (message.sequence > latestSequence) {
      const answered =
        message.replyTo === undefined ? undefined : findMessage(plane, room.id, message.replyTo);
      // False also when nothing is replied to or the message isn't found, and when members reply
      // to themselves.
      const repliesToMember = answered?.senderType === "MEMBER" && answered.senderId !== caller.actorId;
      const { triggers, unasked } = findAddressees(
        room,
        participantsOf(plane, room),
        message,
        repliesToMember,
      );
      // Without triggers no execution comes into being, and the lookup below then answers with
      // `null`.
      if (triggers.length > 0)
        insertExecution(plane, room, message, { executionKey: newId(), triggers, unasked });
    }
    // Looked up instead of taken from the insertion, so that a first send and a repeated one build
    // their response in the same way.
    const execution = findExecution(plane, room.id, message.id);
    if (!execution) return { receipt, execution: null };
    return {
      receipt: { ...receipt, agentTriggers: [...execution.triggers] },
      execution: executionView(plane, execution, caller.actorId),
    };
  });
}

/**
 * Writes a change and tells of it. `execution` has to be the record from before the change, since
 * both `notifyOfReport` and the comparison below hold its state against the new one; a record read
 * again after saving would make each change look like none.
 */
function save(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  room: Room,
  execution: StoredExecution,
  change: Pick<MessageExecutionUpdate, "revision" | "state" | "snapshot">,
): void {
  saveExecution(plane, execution, change);
  notifyOfReport(plane, room, execution, change);
  // Whoever looks at a running one reads it again anyway, and nobody else needs to know each step.
  if (change.state !== execution.state)
    announceRoom(plane, caller, room, "GROUPCHAT_EXECUTION_UPDATED", {
      sourceMessageId: execution.sourceMessageId,
      actorId: execution.actorId,
      revision: change.revision,
      state: change.state,
      ...(execution.unasked === 1 && { unasked: true }),
    });
}

/** Nobody goes on with what a message had asked for that was taken back, and no step says any more what it has said. */
function endWorkOn(plane: ControlPlane, caller: WorkspaceCaller, room: Room, messageId: string): void {
  const execution = findExecution(plane, room.id, messageId);
  if (execution) {
    // One more than the stored revision makes reports under way late: with 6 stored, this writes
    // 7, and a desktop's own 7 is then turned down in `update`. A settled state stays as it is, so
    // completed work isn't called cancelled, but its snapshot is emptied all the same.
    save(plane, caller, room, execution, {
      revision: execution.revision + 1,
      state: isSettledExecution(execution.state) ? execution.state : "cancelled",
      snapshot: "{}",
    });
    const { actorId } = execution;
    const sentAt = findMessage(plane, room.id, messageId)?.createdAt ?? 0;
    plane.service(executionQueue).takeBack(actorId, recordedRunsIn(room, caller, actorId), sentAt);
  }
  // These steps don't depend on an execution, since a message can also have led to a goal or to
  // orchestration runs without one.
  withdrawReports(plane, room, messageId);
  endGoalOf(plane, caller, room.id, messageId);
  for (const launcher of plane.services(orchestrationLauncher)) launcher.cancel(caller, messageId);
}

/**
 * Takes a report from a desktop on the work for one message. Late reports are no errors: they are
 * answered with the stored record, from which the sender learns where things stand.
 */
function update(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  roomId: string,
  sourceMessageId: string,
  change: MessageExecutionUpdate,
): MessageExecutionRecord {
  return plane.transaction<MessageExecutionRecord>(() => {
    const { room } = requireParticipation(plane, caller, roomId);
    const execution = requireExecution(plane, room.id, sourceMessageId);
    // Both have to match, the member whose execution it is and the key made in `register`, so
    // taking part in the room and knowing the message id don't suffice to report on it.
    if (execution.actorId !== caller.actorId || execution.executionKey !== change.executionKey)
      throw new ApiError(403, "GROUPCHAT_EXECUTION_SCOPE_DENIED");
    // With revision 5 stored, 4 and 5 are late and 6 is taken, but nothing is taken any more once
    // the execution is completed or cancelled. A failed one can still go on with a newer revision.
    const isLate =
      change.revision <= execution.revision || ["completed", "cancelled"].includes(execution.state);
    if (isLate) return executionView(plane, execution, caller.actorId);
    // Replies are posted before the state is saved, so `completed` is announced when they are
    // already in the room. An agent that isn't among the triggers makes the whole report fail,
    // including replies posted before it in this loop.
    for (const { agentId, content, fileIds } of change.state === "completed" ? change.replies : []) {
      const trigger = execution.triggers.find((each) => each.agentId === agentId);
      if (!trigger) throw new ApiError(403, "GROUPCHAT_EXECUTION_SCOPE_DENIED");
      postAsWorker(plane, caller, room.id, {
        type: trigger.targetType as "AGENT",
        id: agentId,
        content,
        fileIds,
        replyTo: execution.sourceMessageId,
        key: execution.sourceMessageId,
      });
    }
    save(plane, caller, room, execution, change);
    // Read again, because `execution` still holds what was stored before the change.
    return executionView(plane, requireExecution(plane, room.id, sourceMessageId), caller.actorId);
  });
}

/**
 * The id may be that of a message or of a collaboration; the union finds the room for both.
 * `undefined` means that it is neither, which differs from a chat that everybody may read.
 */
function readersOfChat({ sql }: ControlPlane, messageOrCollaborationId: string): Readers | undefined {
  const room = sql.get`SELECT id, kind FROM chat_rooms
    WHERE id IN (SELECT room_id FROM chat_messages WHERE id = ${messageOrCollaborationId}
      UNION ALL SELECT room_id FROM chat_collaborations WHERE id = ${messageOrCollaborationId})`;
  if (!room) return undefined;
  const participants = sql.all`SELECT type FROM chat_participants WHERE room_id = ${room["id"] as string}`;
  const types = participants.map(({ type }) => type as ParticipantType);
  return isOwnChat({ kind: room["kind"] as RoomKind }, types) ? "member" : "everybody";
}

/** What agents do in rooms, and what grows out of the talk there. */
export const groupChatWork = controlPlaneModule({
  name: "groupChatWork",
  dependsOn: ["groupChats", "executions"],
  operations: groupChatWorkOperations,
  migrations: { ...messageExecutionMigrations, ...talkMigrations, ...collaborationMigrations },
  provides: [
    provide(roomMessageObservers, (plane) => (caller, room, message, body) => ({
      agentTriggers: [],
      orchestrationRuns: startOrchestrations(plane, caller, room, message, body),
    })),
    provide(
      recallObservers,
      (plane) =>
        (...recalled) =>
          endWorkOn(plane, ...recalled),
    ),
    provide(downtimeObservers, ({ sql }) => (lostMs) => {
      // Moving the start keeps downtime out of the time that a collaboration has run: one that
      // started at 1000 counts from 1300 after 300 ms were lost.
      sql.run`UPDATE chat_collaborations SET started_at = started_at + ${lostMs} WHERE state = 'RUNNING'`;
    }),
    provide(absenceObservers, ({ sql }) => ({ id }, awayMs) => {
      // The same shift for a single collaboration, found by the execution that is its attempt and
      // not by its state.
      sql.run`UPDATE chat_collaborations SET started_at = started_at + ${awayMs} WHERE attempt_id = ${id}`;
    }),
    provide(chatReaders, (plane) => (id) => readersOfChat(plane, id)),
    provide(answerPlaces, (plane) => ({ actorId }, id) => {
      // Looks among messages alone, so a collaboration's id finds no row here and gives false,
      // unlike in `readersOfChat`.
      const message = plane.sql.get`SELECT room_id AS roomId FROM chat_messages WHERE id = ${id}`;
      return message !== undefined && isParticipant(plane, message["roomId"] as string, actorId);
    }),
    provide(orchestrationRunFollowers, (plane) => (run) => followRun(plane, run)),
    provide(orchestrationRunObservers, (plane) => (run) => answerWithRun(plane, run)),
    provide(executionObservers, (plane) => (execution, previous) => {
      const { state, startedAt, fencingToken } = execution;
      // Holds for a first lease that hasn't started yet. A later lease carries a higher fencing
      // token, so the wait isn't given back a second time.
      if (state === "LEASED" && startedAt === undefined && fencingToken === 1) giveBackWait(plane, execution);
      // Without a previous record there was no change, so following begins with the first step
      // after that.
      if (previous !== undefined) followCollaboration(plane, execution);
    }),
    provide(goalNotices, notifyOfGoal),
    provide(standstillObservers, (plane) => (execution) => followCollaboration(plane, execution)),
  ],
  // The tenant and workspace arguments stay unread in these handlers. What a call may reach
  // follows from `caller`, so each handler has to hand it on.
  handlers: (plane) => ({
    registerMessageExecutionV1: (caller, _tenant, _workspace, roomId, body) =>
      register(plane, caller, roomId, body),
    listMessageExecutionsV1: (caller, _tenant, _workspace, roomId) =>
      listExecutions(plane, requireReadable(plane, caller, roomId).room.id).map((execution) =>
        executionView(plane, execution, caller.actorId),
      ),
    getMessageExecutionV1(caller, _tenant, _workspace, roomId, sourceMessageId) {
      const { room } = requireReadable(plane, caller, roomId);
      const execution = requireExecution(plane, room.id, sourceMessageId);
      const snapshot = snapshotOf(plane, execution);
      // Whoever owns the execution gets the snapshot whole, other readers of the room just what
      // `observerSnapshot` leaves of it. The list above passes no snapshot at all.
      const isOwn = execution.actorId === caller.actorId;
      return executionView(plane, execution, caller.actorId, isOwn ? snapshot : observerSnapshot(snapshot));
    },
    updateMessageExecutionV1: (caller, _tenant, _workspace, roomId, sourceMessageId, body) =>
      update(plane, caller, roomId, sourceMessageId, body),

    startGroupChatCollaborationV1: (caller, _tenant, _workspace, roomId, body) =>
      startCollaboration(plane, caller, roomId, body),
    cancelGroupChatCollaborationV1: (caller, _tenant, _workspace, roomId, id) =>
      cancelCollaboration(plane, caller, roomId, id),

    sendEmployeeMessageV1: (caller, _tenant, _workspace, body) => sendEmployeeMessage(plane, caller, body),

    suggestRoomTasksV1: (caller, _tenant, _workspace, roomId) => suggestTasks(plane, caller, roomId),
    ignoreTaskSuggestionV1: (caller, _tenant, _workspace, roomId, messageId) =>
      markSuggestion(plane, caller, roomId, messageId),
    // With a work item the mark counts for everybody in the room; the one above, without it,
    // counts for the caller alone.
    markTaskCreatedV1: (caller, _tenant, _workspace, roomId, messageId, { workItemId }) =>
      markSuggestion(plane, caller, roomId, messageId, workItemId),
    proposeRoomTaskV1: (caller, _tenant, _workspace, roomId, { sourceMessageId }) =>
      proposeTask(plane, caller, roomId, sourceMessageId),
    suggestWorkMessagePromptV1: (caller, _tenant, _workspace, body) => suggestPrompt(plane, caller, body),
    listTaskShareRecipientsV1: (caller, _tenant, _workspace, body) => shareRecipients(plane, caller, body),
    shareWorkItemTaskV1: (caller, _tenant, _workspace, body) => shareTask(plane, caller, body),
  }),
});
