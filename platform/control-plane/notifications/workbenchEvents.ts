/*
 * Turns what happens in a workbench turn into notifications for the caller alone. A report from
 * the desktop is parsed and then either raises a notification or completes the one raised earlier
 * under the same key, while a digital employee's answer raises one that is complete from the
 * start. Both paths build the key from the actor, the session and what sets the event apart.
 */
import type { AgentRequest } from "@corvane/client-sdk/inbox/types.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString } from "@corvane/client-sdk/validation/schemas.ts";
import type { WorkbenchNotificationRequest } from "@corvane/client-sdk/workbench/notificationRequests.ts";
import { matchLocale } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { agentDirectory } from "../agents/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { notifier } from "./services.ts";

const eventSchema = z.lazy(() => {
  const common = {
    sessionId: boundedString(256, 1),
    eventKey: boundedString(1024, 1),
    sessionTitle: z.optional(z.string()),
  };
  // Each kind admits its own states, so a companion's completion reported as COMPLETED or DEGRADED
  // matches no branch and is refused with 400.
  return z.union([
    z.object({
      ...common,
      kind: z.enum(["AUTHORIZATION", "CLARIFICATION", "COMPANION_AUTHORIZATION", "COMPANION_CLARIFICATION"]),
      state: z.enum(["PENDING", "HANDLED", "CANCELLED"]),
    }),
    z.object({
      ...common,
      kind: z.literal("COMPLETION"),
      state: z.enum(["COMPLETED", "DEGRADED", "FAILED", "STOPPED"]),
    }),
    z.object({ ...common, kind: z.literal("COMPANION_COMPLETION"), state: z.enum(["FAILED", "STOPPED"]) }),
  ]);
});

/**
 * Looked up by the subject worked out below: the kind while an event is pending, the state once
 * the turn has ended. Undefined means that nothing is asked of the user.
 */
const REQUESTS = {
  AUTHORIZATION: "PERMISSION",
  CLARIFICATION: "ANSWER",
  COMPLETED: undefined,
  DEGRADED: undefined,
  FAILED: "FAILURE",
  STOPPED: "FAILURE",
} as const satisfies Record<string, AgentRequest | undefined>;

const COMPANION = "COMPANION_";

/** A desktop's report that a turn needs its user or has ended. */
export function recordWorkbenchEvent(plane: ControlPlane, caller: WorkspaceCaller, body: unknown): void {
  const event = tryParse(eventSchema, body);
  if (!event) throw new ApiError(400, "NOTIFICATION_EVENT_INVALID");
  const { workspaceId, actorId, locale } = caller;
  const { sessionId, kind, eventKey, state, sessionTitle } = event;
  const isCompanion = kind.startsWith(COMPANION);
  // The state stays out of the key, so HANDLED finds what PENDING raised. An array in JSON keeps
  // the parts apart whatever characters they contain.
  const key = JSON.stringify(["workbench", actorId, sessionId, kind, eventKey]);
  if (state === "HANDLED" || state === "CANCELLED") {
    return plane.service(notifier).complete(workspaceId, key, { state });
  }
  // A pending COMPANION_AUTHORIZATION becomes AUTHORIZATION and asks for PERMISSION; a COMPLETION
  // that is FAILED becomes FAILED and asks for FAILURE. HANDLED and CANCELLED have returned by
  // now, which is why the cast holds.
  const subject = (state === "PENDING" ? kind.replace(COMPANION, "") : state) as keyof typeof REQUESTS;
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [actorId],
    kind: "EXECUTION",
    source: "WORKBENCH",
    // The || also replaces a title of nothing but blanks, which trim turns into an empty string.
    title: (t) =>
      sessionTitle?.trim() || t(`workbenchNotification.${isCompanion ? "companion" : "untitled"}`),
    body: (t) => t(`workbenchNotification.${subject}`),
    currentLocale: locale,
    target: { type: isCompanion ? "TODAY_COMPANION" : "WORKBENCH_SESSION", id: sessionId },
    // The desktop that ran the turn has shown a system notification of its own.
    context: { type: "WORKBENCH_SESSION", workspaceId, sessionId, kind, state, desktopEligible: false },
    key,
    completed: state !== "PENDING",
    asks: REQUESTS[subject],
  });
}

/**
 * A digital employee's answer is announced under its name, as a colleague's would be, and only to whoever
 * asked. An agent's is part of the turn, whose completion is reported anyway.
 */
export function evaluateWorkerAnswer(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { sessionId, sourceSequence, workerId, locale }: WorkbenchNotificationRequest,
): void {
  const { workspaceId, actorId } = caller;
  const worker = plane.service(agentDirectory).find(caller, workerId);
  // An unknown worker, one of another kind or one that the caller may not view ends here without
  // an error.
  if (worker?.workerKind !== "DIGITAL_EMPLOYEE" || !worker.allowedActions.includes("VIEW")) return;
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [actorId],
    kind: "EXECUTION",
    source: "WORKBENCH",
    title: (t) => t("workbenchNotification.answered", { name: worker.name }),
    currentLocale: locale ? matchLocale([locale]) : caller.locale,
    target: { type: "WORKBENCH_SESSION", id: sessionId },
    context: { type: "WORKBENCH_SESSION", workspaceId, sessionId, workerId, desktopEligible: false },
    key: JSON.stringify(["workbench", actorId, sessionId, worker.id, sourceSequence]),
    completed: true,
  });
}
