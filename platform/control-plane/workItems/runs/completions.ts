import { appendEvent } from "../../events/eventLog.ts";
import type { ControlPlane } from "../../module.ts";
import type { WorkItem } from "../services.ts";
import { currentTime } from "../store.ts";

/** The results that their requester has not looked at yet. */

const announce = (
  plane: ControlPlane,
  { id, tenantId, workspaceId, version }: WorkItem,
  targetUserId: string,
  eventType: string,
  details?: object,
) =>
  appendEvent(
    plane,
    { tenantId, workspaceId, targetUserId },
    {
      aggregateType: "task_completion_notification",
      aggregateId: id,
      aggregateVersion: version,
      eventType,
      payload: { workItemId: id, ...details },
    },
  );

export function addCompletion(plane: ControlPlane, item: WorkItem, actorId: string): void {
  const eventId = announce(plane, item, actorId, "TASK_COMPLETION_NOTIFICATION");
  plane.sql
    .run`INSERT OR REPLACE INTO work_completions VALUES (${item.id}, ${actorId}, ${eventId}, ${currentTime(plane)})`;
}

/** Everybody's, unless one person is named. */
export function clearCompletions(plane: ControlPlane, item: WorkItem, actorId: string | null = null): void {
  const cleared = plane.sql.all`DELETE FROM work_completions
    WHERE work_item_id = ${item.id} AND actor_id = ifnull(${actorId}, actor_id) RETURNING actor_id, event_id`;
  for (const row of cleared) {
    announce(plane, item, row["actor_id"] as string, "TASK_COMPLETION_NOTIFICATION_INVALIDATED", {
      completionEventId: row["event_id"],
    });
  }
}
