import { present } from "@corvane/client-sdk/validation/values.ts";
import { workbenchClarificationRounds } from "@corvane/client-sdk/workbench/clarifications.ts";
import {
  provisionalWorkbenchSessionTitle,
  visibleWorkbenchTitlePrompt,
} from "@corvane/client-sdk/workbench/titles.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import type { WorkbenchInboxEvent, WorkbenchRequest } from "../ports.ts";
import { currentWorkbenchUsageSource } from "../usageSource.ts";
import { report } from "./failures.ts";
import type { InboxSession, WorkbenchEngine, WorkbenchResidentSession } from "./state.ts";

type InboxSubject = InboxSession & Partial<StoredWorkbenchSession>;

/** Only turns started from the workbench screen reach the inbox. */
export const inboxTurn = (engine: WorkbenchEngine, request: WorkbenchRequest): boolean =>
  engine.ports.inboxEvents !== undefined &&
  currentWorkbenchUsageSource() === "WORKBENCH" &&
  request.todayHomeTurnToken === undefined &&
  request.automationRunId === undefined &&
  request.experience !== "digital-companion";

/** The title that may leave this machine: never one that merely repeats what the user typed. */
export function inboxSessionTitle({ title, titleStatus, history, prompt }: InboxSubject): string | undefined {
  if (titleStatus === "manual") return title;
  if (titleStatus !== "generated" || !title) return undefined;
  if (!history) return title;
  const first = history.find((entry) => entry.kind === "user-message");
  if (!first || history[0]?.sequence !== 1) return undefined;
  const repeats = (text?: string) =>
    !!text &&
    (title === provisionalWorkbenchSessionTitle(text) || title === visibleWorkbenchTitlePrompt(text));
  return repeats(prompt) || repeats(first.text) ? undefined : title;
}

const reachesInbox = ({ ownerScope, remoteRecord, experience }: InboxSubject) =>
  ownerScope !== undefined && !remoteRecord && experience !== "digital-companion";

export function bindInboxTurn(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  session: StoredWorkbenchSession,
  request: WorkbenchRequest,
): void {
  const { id, workspaceId, ownerScope, titleStatus } = session;
  const title = inboxSessionTitle(session);
  const isReported = inboxTurn(engine, request) && reachesInbox(session);
  resident.inboxSession = isReported
    ? { id, workspaceId, ownerScope, ...(title !== undefined && { title, titleStatus }) }
    : undefined;
}

export function notifyInbox(
  engine: WorkbenchEngine,
  session: InboxSubject,
  event: Pick<WorkbenchInboxEvent, "kind" | "eventKey" | "state">,
): void {
  if (!session.ownerScope || !reachesInbox(session)) return;
  try {
    engine.ports.inboxEvents?.record(
      session.ownerScope,
      present({ sessionId: session.id, ...event, sessionTitle: inboxSessionTitle(session) }),
    );
  } catch (error) {
    void report(engine, session.workspaceId, "WORKBENCH_INBOX_EVENT_FAILED", error);
  }
}

export function notifyClarification(
  engine: WorkbenchEngine,
  session: StoredWorkbenchSession,
  state: "PENDING" | "HANDLED" | "CANCELLED",
): void {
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
  resident.inboxPermissions.delete(requestId);
  if (eventKey !== undefined && resident.inboxSession)
    notifyInbox(engine, resident.inboxSession, { kind: "AUTHORIZATION", eventKey, state });
}
