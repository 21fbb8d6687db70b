/*
 * Tells members when agents that work for them in a room wait for something or have failed. The
 * occasions are goals, in `notifyOfGoal` and `notifyOfFailedGoal`, and changes that desktops
 * report, in `notifyOfReport`; they meet in `notifyMember`, and goals can also be announced as a
 * room event. Notices about a message carry keys made from its id, by which they are completed or
 * withdrawn later.
 */
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { MessageExecutionUpdate } from "@corvane/client-sdk/groupChats/executions.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { workbenchClarificationRounds } from "@corvane/client-sdk/workbench/clarifications.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { notifyInChat } from "../../executions/chatNotices.ts";
import { executionQueue, type TellRequester, type WaitingNotice } from "../../executions/services.ts";
import type { ControlPlane } from "../../module.ts";
import { notifier } from "../../notifications/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { workspaceScopeOf } from "../../workspaces/membership.ts";
import { announceRoom } from "../access.ts";
import { findRoom, participantsOf, type Room } from "../store.ts";
import { selectCollaborations, type StoredCollaboration } from "./collaborationRecords.ts";
import type { StoredExecution } from "./executionStore.ts";

/** What members' agents in rooms need of them, also once they are elsewhere. */

type Told = Pick<WaitingNotice, "about" | "key"> & { readonly body?: string | undefined };

function notifyMember(
  plane: ControlPlane,
  room: Room,
  { actorId, workerId }: { readonly actorId: string; readonly workerId: string | undefined },
  notice: Told,
): void {
  // A worker that isn't among the participants leaves the name empty; the notice goes out all the
  // same.
  const worker = participantsOf(plane, room).find(({ targetId }) => targetId === workerId);
  // The order of the fields matters: a body in the notice replaces the `undefined` before it,
  // while workspace, recipient and target come after and can't be replaced by the notice.
  notifyInChat(plane, {
    body: undefined,
    ...notice,
    workspaceId: room.workspaceId,
    requesterId: actorId,
    agent: worker?.name ?? "",
    subject: room.title,
    target: { type: "GROUP_CHAT", id: room.id },
  });
}

/** Their desktops show it at once, as of agents that they ask in a message. */
function announceGoal(
  plane: ControlPlane,
  room: Room,
  { sourceMessageId, actorId }: StoredCollaboration,
  state: "waiting_input" | "failed",
): void {
  // No member's call leads here, so the scope is made from the room's workspace.
  const scope = workspaceScopeOf(plane, room.workspaceId);
  const payload = { sourceMessageId, actorId, state };
  announceRoom(plane, scope, room, "GROUPCHAT_EXECUTION_UPDATED", payload, actorId);
}

/** An agent that works on a goal waits. The goal itself tells of its failure. */
export const notifyOfGoal =
  (plane: ControlPlane): TellRequester =>
  ({ id, workspaceId, workerId }: ExecutionRecord, notice) => {
    // A goal is found by the execution that is its attempt. Executions that belong to no goal find
    // none and end at the check below.
    const [goal] = selectCollaborations(plane, fragment`attempt_id = ${id}`);
    const room = goal && findRoom(plane, workspaceId, goal.roomId);
    // A failure passed on here would reach the member twice, as `notifyOfFailedGoal` sends a
    // notice of its own.
    if (!room || notice.about === "failed" || notice.about === "review") return;
    notifyMember(plane, room, { actorId: goal.actorId, workerId }, notice);
    // The notice has gone out by now in any case; the room event follows just when the queue says
    // that the execution asks its requester.
    if (plane.service(executionQueue).asksRequester(id)) announceGoal(plane, room, goal, "waiting_input");
  };

export function notifyOfFailedGoal(
  plane: ControlPlane,
  workspaceId: string,
  goal: StoredCollaboration,
  reason: string | undefined,
): void {
  const room = findRoom(plane, workspaceId, goal.roomId);
  if (!room) return;
  // The key is made from the goal, so that failures of different goals in one room stay apart. The
  // reason may be missing, and the notice then has no body.
  const told = { about: "failed", key: `goal-failure:${goal.id}`, body: reason } as const;
  notifyMember(plane, room, { actorId: goal.actorId, workerId: goal.request.coordinatorId }, told);
  announceGoal(plane, room, goal, "failed");
}

/** Without an open question, it is a permission that the conversation waits for. */
function openQuestion(snapshot: string): string | undefined {
  // The snapshot has no fixed shape here: when there is no list under `session.history`, as in
  // `{}`, that counts as no open question.
  const history = valueAt(valueAt(parseJson(snapshot), "session"), "history");
  if (!Array.isArray(history)) return undefined;
  const rounds = workbenchClarificationRounds(history as StructuredHistoryEntry[]);
  // Of three rounds with just the first answered, this gives the question of the third.
  return rounds.findLast(({ answerText }) => answerText === undefined)?.question;
}

/**
 * Two prefixes, because a message can have both notices: completing the request for an answer
 * mustn't touch the one about a failure.
 */
const requestKey = (messageId: string) => `room-request:${messageId}`;
const failureKey = (messageId: string) => `room-failure:${messageId}`;

/** The message that has led to them was taken back. */
export function withdrawReports(plane: ControlPlane, { workspaceId }: Room, messageId: string): void {
  // Both are withdrawn without looking up which of them was sent.
  for (const key of [requestKey(messageId), failureKey(messageId)])
    plane.service(notifier).withdraw(workspaceId, { key });
}

/** A member's desktop reports that their agents wait for them, go on or have failed. */
export function notifyOfReport(
  plane: ControlPlane,
  room: Room,
  { sourceMessageId, actorId, triggers, unasked, state: previous }: StoredExecution,
  { state, snapshot }: Pick<MessageExecutionUpdate, "state" | "snapshot">,
): void {
  // Desktops report many steps within one state. Without this return, each report while waiting
  // would send the notice again. It also keeps a recall quiet when the settled state stays as it
  // was.
  if (state === previous) return;
  const key = requestKey(sourceMessageId);
  // Whatever the new state is, the agents no longer wait, so the request is done. It can't hit a
  // request made just now, as equal states have returned above.
  if (previous === "waiting_input") plane.service(notifier).complete(room.workspaceId, key);
  // With several agents, the first one triggered gives the notice its name.
  const member = { actorId, workerId: triggers[0]?.agentId };
  if (state === "waiting_input") {
    // An empty question counts as none, and the notice then asks for an approval.
    const question = openQuestion(snapshot);
    notifyMember(plane, room, member, { about: question ? "question" : "approval", key, body: question });
  }
  // Nobody waits for an answer that they haven't asked for.
  if (state === "failed" && unasked !== 1)
    notifyMember(plane, room, member, { about: "failed", key: failureKey(sourceMessageId) });
}
