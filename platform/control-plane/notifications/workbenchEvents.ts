import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { notifier } from "./services.ts";

const eventSchema = z.lazy(() => {
  const common = {
    sessionId: boundedString(256, 1),
    eventKey: boundedString(1024, 1),
    sessionTitle: z.optional(z.string()),
  };
  return z.union([
    z.object({
      ...common,
      kind: z.enum(["AUTHORIZATION", "CLARIFICATION"]),
      state: z.enum(["PENDING", "HANDLED", "CANCELLED"]),
    }),
    z.object({ ...common, kind: z.literal("COMPLETION"), state: z.enum(["COMPLETED", "DEGRADED"]) }),
  ]);
});

/** A desktop's report that a turn needs its user or has ended. */
export function recordWorkbenchEvent(plane: ControlPlane, caller: WorkspaceCaller, body: unknown): void {
  const event = tryParse(eventSchema, body);
  if (!event) throw new ApiError(400, "NOTIFICATION_EVENT_INVALID");
  const { workspaceId, actorId, locale } = caller;
  const { sessionId, kind, eventKey, state, sessionTitle } = event;
  const key = JSON.stringify(["workbench", actorId, sessionId, kind, eventKey]);
  if (state === "HANDLED" || state === "CANCELLED") {
    return plane.service(notifier).complete(workspaceId, key, { state });
  }
  const subject = event.kind === "COMPLETION" ? event.state : event.kind;
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [actorId],
    kind: "EXECUTION",
    source: "WORKBENCH",
    title: (t) => sessionTitle?.trim() || t("workbenchNotification.untitled"),
    body: (t) => t(`workbenchNotification.${subject}`),
    fallbackLocale: locale,
    target: { type: "WORKBENCH_SESSION", id: sessionId },
    // The desktop that ran the turn has shown a system notification of its own.
    context: { type: "WORKBENCH_SESSION", workspaceId, sessionId, kind, state, desktopEligible: false },
    key,
    completed: kind === "COMPLETION",
  });
}
