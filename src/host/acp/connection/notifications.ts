/*
 * Handles messages from the agent that expect no answer: cancellations of its own requests, and
 * updates of the session. An update must belong to the session at hand; it is then either stored
 * as the command list or parsed, cleared of echoes and queued in `session.updates` for the reader.
 * Other methods are ignored, while malformed parameters throw.
 */
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { SessionUpdate } from "../../../main/agentRuntime/sessionUpdate.ts";
import { cancelRequest } from "../reverseRequests/activeRequests.ts";
import { withdrawPermission } from "../reverseRequests/permissions.ts";
import { ACP_CANCEL_REQUEST_METHOD } from "../protocol.ts";
import { readRpcId, readSessionId, refuse, requireRecord } from "../readers.ts";
import type { AcpSession, AcpTurn } from "../state.ts";
import { parseAvailableCommands } from "../updates/commands.ts";
import { parseSessionUpdate } from "../updates/sessionUpdate.ts";

/** Handles the agent's notifications. An error thrown here closes the connection. */
export function receiveNotification(session: AcpSession, { method, params }: ValueRecord): void {
  if (method === ACP_CANCEL_REQUEST_METHOD) {
    const { requestId } = requireRecord(params, "WORKBENCH_ACP_CANCEL_REQUEST_INVALID");
    const id = readRpcId(requestId);
    // The id may belong to a permission prompt or to another kind of request, so both places are
    // told.
    withdrawPermission(session, id);
    return cancelRequest(session, id);
  }
  if (method !== "session/update") return;
  const { sessionId, update: value } = requireRecord(params, "WORKBENCH_ACP_UPDATE_INVALID");
  const update = requireRecord(value, "WORKBENCH_ACP_UPDATE_INVALID");
  // Comes before any change to the commands or the queue, so an update of another session leaves
  // no trace in them.
  checkSession(session, readSessionId(sessionId));
  if (update["sessionUpdate"] === "available_commands_update") {
    session.commands = parseAvailableCommands(update["availableCommands"]);
    return;
  }
  // The order matters: cloud prompt echoes are restored first, and the turn's filter judges the
  // restored event. Parsing or restoring may yield nothing, and an event that the filter consumes
  // isn't queued either.
  const parsed = parseSessionUpdate(update, session.toolCalls, session.deliveredCloudFiles);
  const event = parsed && session.cloudPromptEchoes.restore(parsed);
  if (event && !session.turn?.finalAnswerEchoes.consume(event))
    session.updates.push(withWorkerKind(event, session.turn));
}

/** A new session may send updates before the response with its id, but never under two ids. */
function checkSession(session: AcpSession, id: string): void {
  // The confirmed id takes precedence over the announced one. While both are empty, the first
  // update's id is accepted and remembered, and the next must match it.
  const known = session.sessionId || session.announcedSession;
  if (known !== "" && known !== id) refuse("WORKBENCH_ACP_SESSION_MISMATCH");
  session.announcedSession = id;
}

/** Runtimes may not know which of the turn's agents are digital employees. */
function withWorkerKind(event: SessionUpdate, turn: AcpTurn | undefined): SessionUpdate {
  const actor = "actor" in event ? event.actor : undefined;
  if (actor?.type !== "AGENT") return event;
  const id = actor.id.toLowerCase();
  // Ids are compared without regard to case, so an actor "AB1" matches a delegate "ab1". Outside a
  // turn there are no delegates, and the event stays as it is.
  const isEmployee = turn?.promptDelegates.some(
    (delegate) => delegate.workerKind === "DIGITAL_EMPLOYEE" && delegate.id.toLowerCase() === id,
  );
  return isEmployee
    ? ({ ...event, actor: { ...actor, workerKind: "DIGITAL_EMPLOYEE" } } as SessionUpdate)
    : event;
}
