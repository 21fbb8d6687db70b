/*
 * Turns what happens in a workbench turn into inbox events: how it ended, a clarification it waits
 * for, a permission it asks for. `bindInboxTurn` decides for a turn whether it reports at all and
 * leaves a reduced copy of the session on the resident; the outcome and permission functions do
 * nothing without that copy. Everything is recorded through `notifyInbox`, which applies the
 * ownership rule again and keeps a failing inbox from failing the turn. An event key stays the
 * same through the states of one subject, so a later state can be matched to its `PENDING`.
 */
import { present } from "@corvane/client-sdk/validation/values.ts";
import { workbenchClarificationRounds } from "@corvane/client-sdk/workbench/clarifications.ts";
import {
  provisionalWorkbenchSessionTitle,
  visibleWorkbenchTitlePrompt,
} from "@corvane/client-sdk/workbench/titles.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { SESSION_NEWS } from "@corvane/client-sdk/workbench/sessionNews.ts";
import type { InboxEventKind, WorkbenchInboxEvent, WorkbenchRequest } from "../ports.ts";
import { currentWorkbenchUsageSource } from "../usageSource.ts";
import { report } from "./failures.ts";
import type { InboxSession, WorkbenchEngine, WorkbenchResidentSession } from "./state.ts";

/**
 * Either a whole stored session or the reduced copy kept on a resident. In the copy, fields such
 * as `history` and `prompt` read as undefined, which the functions below allow for.
 */
type InboxSubject = InboxSession & Partial<StoredWorkbenchSession>;

/** Only turns that somebody has started in a conversation, or on the home page, reach the inbox. */
export const inboxTurn = (engine: WorkbenchEngine, request: WorkbenchRequest): boolean =>
  engine.ports.inboxEvents !== undefined &&
  currentWorkbenchUsageSource() === "WORKBENCH" &&
  request.automationRunId === undefined;

const isCompanions = ({ experience }: InboxSubject) => experience === "digital-companion";

/** The title that may leave this machine: never one that merely repeats what the user typed. */
export function inboxSessionTitle(session: InboxSubject): string | undefined {
  const { title, titleStatus, history, prompt } = session;
  if (isCompanions(session)) return undefined;
  // A title set by hand passes even if it equals the prompt; only generated ones are compared with
  // what the user typed.
  if (titleStatus === "manual") return title;
  if (titleStatus !== "generated" || !title) return undefined;
  // The reduced copy has no history, and its title has already passed these checks in
  // `bindInboxTurn`.
  if (!history) return title;
  const first = history.find((entry) => entry.kind === "user-message");
  // If the history doesn't start at sequence 1, the first user message found may not be the one
  // that opened the conversation. The comparison would prove nothing, so the title is withheld.
  if (!first || history[0]?.sequence !== 1) return undefined;
  const repeats = (text?: string) =>
    !!text &&
    (title === provisionalWorkbenchSessionTitle(text) || title === visibleWorkbenchTitlePrompt(text));
  return repeats(prompt) || repeats(first.text) ? undefined : title;
}

const reachesInbox = ({ ownerScope, remoteRecord }: InboxSubject) =>
  ownerScope !== undefined && !remoteRecord;

export function bindInboxTurn(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  session: StoredWorkbenchSession,
  request: WorkbenchRequest,
): void {
  const { id, workspaceId, ownerScope, titleStatus, experience } = session;
  const title = inboxSessionTitle(session);
  const isReported = inboxTurn(engine, request) && reachesInbox(session);
  // Assigned in both cases, so a turn that doesn't report clears the copy left by the turn before
  // it.
  resident.inboxSession = isReported
    ? {
        ...present({ id, workspaceId, ownerScope, experience }),
        ...(title !== undefined && { title, titleStatus }),
      }
    : undefined;
}

export function notifyInbox(
  engine: WorkbenchEngine,
  session: InboxSubject,
  { kind, ...event }: Pick<WorkbenchInboxEvent, "eventKey" | "state"> & { readonly kind: InboxEventKind },
): void {
  if (!session.ownerScope || !reachesInbox(session)) return;
  try {
    engine.ports.inboxEvents?.record(
      session.ownerScope,
      present({
        sessionId: session.id,
        kind: isCompanions(session) ? (`COMPANION_${kind}` as const) : kind,
        ...event,
        sessionTitle: inboxSessionTitle(session),
      }),
    );
  } catch (error) {
    // The report isn't awaited: the caller is synchronous and goes on as if the event had been
    // recorded.
    void report(engine, session.workspaceId, "WORKBENCH_INBOX_EVENT_FAILED", error);
  }
}

/** How a turn has ended, unless its user has ended it. What the companion has done stands on the home page. */
export function notifyOutcome(
  engine: WorkbenchEngine,
  { inboxSession, submittedUserMessageSequence: sequence }: WorkbenchResidentSession,
  session: StoredWorkbenchSession,
): void {
  const news = SESSION_NEWS[session.state];
  if (!inboxSession || news === undefined) return;
  if (news === "CLARIFICATION") return notifyClarification(engine, session, "PENDING");
  const isDone = news === "COMPLETED" || news === "DEGRADED";
  // The sequence of the user's message is the key: a degraded turn for message 12 gives kind
  // `COMPLETION`, key "12" and state `DEGRADED`. A companion's turn is left out only when it is
  // done; its other news still goes out as `COMPANION_COMPLETION`.
  if (sequence !== undefined && !(isDone && isCompanions(session)))
    notifyInbox(engine, session, { kind: "COMPLETION", eventKey: String(sequence), state: news });
}

export function notifyClarification(
  engine: WorkbenchEngine,
  session: StoredWorkbenchSession,
  state: "PENDING" | "HANDLED" | "CANCELLED",
): void {
  // To record `HANDLED` or `CANCELLED`, a caller must pass the session as it was while still
  // waiting. Once the state has moved on or the last round has its answer, nothing is sent.
  if (!engine.ports.inboxEvents || session.state !== "waiting_input") return;
  const round = workbenchClarificationRounds(session.history).at(-1);
  if (round && round.answerText === undefined)
    notifyInbox(engine, session, { kind: "CLARIFICATION", eventKey: round.batchId, state });
}

export function openInboxPermission(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  requestId: string,
): void {
  const { inboxSession, inboxPermissions, submittedUserMessageSequence } = resident;
  if (!inboxSession || submittedUserMessageSequence === undefined || inboxPermissions.has(requestId)) return;
  // Request ids repeat after the runtime restarts.
  const eventKey = JSON.stringify([submittedUserMessageSequence, requestId]);
  // Message 7 and request "1" give the key [7,"1"]. It is kept because finishing must use the same
  // key, whatever sequence the resident holds by then.
  inboxPermissions.set(requestId, eventKey);
  notifyInbox(engine, inboxSession, { kind: "AUTHORIZATION", eventKey, state: "PENDING" });
}

export function finishInboxPermission(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  requestId: string,
  state: "HANDLED" | "CANCELLED",
): void {
  const eventKey = resident.inboxPermissions.get(requestId);
  // Removed before the event is sent, and even if the turn doesn't report, so finishing the same
  // request twice records only one event.
  resident.inboxPermissions.delete(requestId);
  if (eventKey !== undefined && resident.inboxSession)
    notifyInbox(engine, resident.inboxSession, { kind: "AUTHORIZATION", eventKey, state });
}
