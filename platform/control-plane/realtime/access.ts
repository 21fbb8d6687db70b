import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import type { RealtimeScope, RealtimeScopeType } from "@corvane/client-sdk/realtime/scopes.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";

/**
 * A member receives all events of their workspace. A module whose records not every member may read narrows
 * that:
 *
 *     provide(realtimeAccessRules, (plane) => ({
 *       scopes: { group_chat: (reader, roomId) => isParticipant(plane, roomId, reader.actorId) },
 *       events: { group_chat: (reader, { aggregateId }) => isParticipant(plane, aggregateId, reader.actorId) },
 *     }))
 */

export type RealtimeReader = Pick<WorkspaceCaller, "tenantId" | "workspaceId" | "actorId" | "role">;

export interface RealtimeAccessRules {
  /** By scope type: whether a subscription is acknowledged or rejected. It hides no event by itself. */
  readonly scopes?: Partial<Record<RealtimeScopeType, (reader: RealtimeReader, id: string) => boolean>>;
  /**
   * By aggregate type: whether the reader receives the event. Checked on delivery, also for replayed events.
   */
  readonly events?: Readonly<Record<string, (reader: RealtimeReader, event: EventEnvelopeV1) => boolean>>;
}

export const realtimeAccessRules = serviceKey<RealtimeAccessRules>("realtime access rules");

export function canSubscribe(
  plane: ControlPlane,
  reader: RealtimeReader,
  { type, id }: RealtimeScope,
): boolean {
  if (type.startsWith("workspace") && id !== reader.workspaceId) return false;
  return plane.services(realtimeAccessRules).every(({ scopes }) => scopes?.[type]?.(reader, id) ?? true);
}

export const canReceive = (plane: ControlPlane, reader: RealtimeReader, event: EventEnvelopeV1): boolean =>
  plane
    .services(realtimeAccessRules)
    .every(({ events }) => events?.[event.aggregateType]?.(reader, event) ?? true);
