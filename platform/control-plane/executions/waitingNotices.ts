import {
  isTerminalExecutionState,
  type ExecutionRecord,
  type ExecutionSource,
  type ExecutionState,
} from "@corvane/client-sdk/executions/records.ts";
import type { AgentRequest } from "@corvane/client-sdk/inbox/types.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { defaultLocale } from "@corvane/localization/locales.ts";
import { formatMessage } from "@corvane/localization/messageFormat.ts";
import { executionStatusMessages } from "@corvane/localization/messages/executionStatus.ts";
import type { ControlPlane } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import type { ServiceKey } from "../services.ts";
import { fragment } from "../storage/fragments.ts";
import { displayNameOf } from "./access.ts";
import { hindranceOf } from "./computers.ts";
import { isReviewed, pendingApprovalText } from "./approvals.ts";
import { listHumanRequests } from "./humanRequests.ts";
import {
  answeredExecutions,
  chatNotices,
  executionQueue,
  flowNotices,
  goalNotices,
  taskNotices,
  type TellRequester,
  type WaitingNotice,
} from "./services.ts";
import { selectExecutions, taskOf } from "./store.ts";

interface Place {
  readonly tell: ServiceKey<TellRequester>;
  /** Begins the keys of its notices. */
  readonly occasion: string;
}

const TASK: Place = { tell: taskNotices, occasion: "work-request" };

/** Where its requester, who may be anywhere by now, is told that it waits for them or has failed. */
const PLACES: Readonly<Record<ExecutionSource, Place | undefined>> = {
  WORK_ITEM: TASK,
  WORK_ITEM_COMMENT: TASK,
  WORK_DELEGATION: TASK,
  ORCHESTRATION_RUN: { tell: flowNotices, occasion: "orchestration-request" },
  CONVERSATION: { tell: chatNotices, occasion: "conversation-request" },
  GROUP_CHAT_COLLABORATION: { tell: goalNotices, occasion: "goal-request" },
  // The desktop that has started it shows it in a conversation, of which it tells itself.
  DIRECT: undefined,
  // Whoever tries an agent out looks at it.
  AGENT_TEST: undefined,
  // It asks in the messenger.
  ASSISTANT_CHANNEL: undefined,
  // Nobody answers there, and automations tell how their runs end.
  AUTOMATION_RUN: undefined,
};

/** What "My work" shows of a notice. */
export const REQUESTS: Readonly<Record<WaitingNotice["about"], AgentRequest | undefined>> = {
  approval: "PERMISSION",
  review: undefined,
  question: "ANSWER",
  stopped: "ANSWER",
  computer: undefined,
  unready: undefined,
  failed: "FAILURE",
};

const isWaiting = (state: ExecutionState) => state.startsWith("AWAITING_");

function currentNotice(
  plane: ControlPlane,
  execution: ExecutionRecord,
  previous: ExecutionState,
): Omit<WaitingNotice, "key"> | undefined {
  const { id, state, failureSafeMessage } = execution;
  // What somebody else has stopped says so.
  const isStopped = state === "CANCELLED" && failureSafeMessage !== undefined;
  if (state === "FAILED" || state === "EXPIRED" || isStopped)
    return { about: "failed", body: failureSafeMessage };
  const computer = isWaiting(previous) ? plane.service(executionQueue).awaitedComputer(id) : undefined;
  if (computer !== undefined) return { about: "computer", body: computer };
  if (state === "AWAITING_APPROVAL")
    return { about: isReviewed(plane, id) ? "review" : "approval", body: pendingApprovalText(plane, id) };
  if (!isWaiting(state)) return undefined;
  if (plane.services(answeredExecutions).some((isAnswered) => isAnswered(execution))) return undefined;
  const request = listHumanRequests(plane, id).findLast(({ status }) => status === "PENDING");
  return { about: request?.kind === "INTERVENTION" ? "stopped" : "question", body: request?.prompt };
}

const placeOf = ({ workItemId, source }: ExecutionRecord) =>
  workItemId === null ? PLACES[source.type] : TASK;

const keyPrefixOf = ({ occasion }: Place, { id }: ExecutionRecord) => `${occasion}:${id}:`;

const keysOf = ({ sql }: ControlPlane, workspaceId: string, prefix: string, isOpen: boolean): string[] =>
  sql.all`SELECT DISTINCT occasion FROM notifications
    WHERE workspace_id = ${workspaceId} AND occasion BETWEEN ${prefix} AND ${`${prefix}~`}
      AND completed <= ${Number(!isOpen)}`.map((row) => row["occasion"] as string);

/** With the execution goes what it has said there. */
export function withdrawNotices(plane: ControlPlane, execution: ExecutionRecord): void {
  const place = placeOf(execution);
  const { workspaceId } = execution;
  for (const key of place ? keysOf(plane, workspaceId, keyPrefixOf(place, execution), false) : [])
    plane.service(notifier).withdraw(workspaceId, { key });
}

/** Anybody who sees its task may pause it, and only its requester has it go on. */
export function tellOfPause(plane: ControlPlane, execution: ExecutionRecord, actorId: string): void {
  const { id, version, workspaceId, requesterId } = execution;
  const place = placeOf(execution);
  if (!place || actorId === requesterId) return;
  const locale = plane.service(executionQueue).localeOf(id) ?? defaultLocale;
  const name = displayNameOf(plane, workspaceId, actorId);
  const body = formatMessage(executionStatusMessages["executionStatus.pausedBy"], locale, { name });
  plane.service(place.tell)(execution, {
    about: "stopped",
    body,
    key: `${keyPrefixOf(place, execution)}${version}`,
  });
}

/** Follows each execution: its requester is told that it waits for people until it goes on, and that it has failed. */
export function tellRequester(
  plane: ControlPlane,
  execution: ExecutionRecord,
  previous: ExecutionState | undefined,
): void {
  const { version, workspaceId, state } = execution;
  const place = placeOf(execution);
  if (!place || previous === undefined) return;
  const keyPrefix = keyPrefixOf(place, execution);
  // A pause is told as soon as somebody wants it, while the agent may still be at work.
  const hasGoneOn = isWaiting(previous) || isOneOf(previous, ["QUEUED", "PAUSED"]);
  if (hasGoneOn || isTerminalExecutionState(state))
    for (const key of keysOf(plane, workspaceId, keyPrefix, true))
      plane.service(notifier).complete(workspaceId, key);
  const notice = currentNotice(plane, execution, previous);
  if (notice) plane.service(place.tell)(execution, { ...notice, key: keyPrefix + version });
}

/** Looks come once a minute. After a sleep or an update, what agents need takes a while to start. */
const LOOKS_BEFORE_NOTICE = 10;

/**
 * What people have ordered waits for days. While they are at a computer themselves, they are told once that something
 * there keeps it from beginning, however much they have ordered. Call it once a minute.
 */
export function createHindranceLooks(plane: ControlPlane): () => void {
  let looks = new Map<string, number>();
  return () => {
    const queued = fragment`due_at IS NOT NULL AND state = 'QUEUED' ORDER BY position`;
    const hindered = selectExecutions(plane, queued).flatMap((execution) => {
      const { record } = execution;
      const place = placeOf(record);
      const { isUnwatched, asksForLogins } = taskOf(plane, record.id);
      // Of what a schedule has begun, its automation or flow tells.
      const hindrance = place && (!isUnwatched || asksForLogins) ? hindranceOf(plane, execution) : undefined;
      if (!place || !hindrance) return [];
      const subject = JSON.stringify([record.workspaceId, record.requesterId, hindrance]);
      return { record, place, hindrance, subject, count: (looks.get(record.id) ?? 0) + 1 };
    });
    looks = new Map(hindered.map(({ record, count }) => [record.id, count]));
    const known = new Set(
      hindered.flatMap(({ count, subject }) => (count > LOOKS_BEFORE_NOTICE ? subject : [])),
    );
    for (const { record, place, hindrance, subject, count } of hindered) {
      if (count < LOOKS_BEFORE_NOTICE || known.has(subject)) continue;
      known.add(subject);
      const key = keyPrefixOf(place, record) + record.version;
      plane.transaction(() => plane.service(place.tell)(record, { ...hindrance, key }));
    }
  };
}
