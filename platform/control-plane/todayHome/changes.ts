import { TODAY_COMPANION_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import type { TodaySignal } from "@corvane/client-sdk/todayHome/signals.ts";
import { appendEvent, type EventAudience } from "../events/eventLog.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";

/** The parts of the home page that the member's other desktops read again after a change. */
export type TodayArea = TodaySignal | "memory";

export type TodayMember = Pick<WorkspaceCaller, "tenantId" | "workspaceId" | "actorId">;

/** Call it inside the transaction of the write. */
export const announceTodayChange = (
  plane: ControlPlane,
  audience: EventAudience & { readonly targetUserId: string },
  area: TodayArea,
) =>
  appendEvent(plane, audience, {
    aggregateType: "today_home",
    aggregateId: audience.targetUserId,
    aggregateVersion: 0,
    eventType: TODAY_COMPANION_CHANGED_EVENT,
    payload: { area },
  });

export const memberAudience = ({ tenantId, workspaceId, actorId }: TodayMember) => ({
  tenantId,
  workspaceId,
  targetUserId: actorId,
});
