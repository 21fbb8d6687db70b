/*
 * Keeps each account's pinned resources per workspace, in an order given by a rank. Rows hold only
 * the target's type and id; titles are looked up at each listing, so they stay current and
 * vanished targets drop out. Every write goes through one helper that pairs it with an event.
 */
import {
  MAX_PINS,
  type PinPosition,
  type ResourcePin,
  type ResourceType,
} from "@corvane/client-sdk/navigation/resources.ts";
import { appendEvent } from "../events/eventLog.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { findResource } from "./sources.ts";

export const pinsMigration = `CREATE TABLE resource_pins (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
  actor_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
  target_type TEXT NOT NULL,
  target_id TEXT NOT NULL,
  rank REAL NOT NULL,
  UNIQUE (workspace_id, actor_id, target_type, target_id)
) STRICT`;

/** A pin whose target is gone, or hidden from the caller, is not listed. */
export function listPins(plane: ControlPlane, caller: WorkspaceCaller): ResourcePin[] {
  // Equal ranks fall back to the order of insertion.
  const rows = plane.sql.all`SELECT id, target_type AS targetType, target_id AS targetId, rank
    FROM resource_pins WHERE workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId}
    ORDER BY rank, rowid`;
  return (rows as Omit<ResourcePin, "title">[]).flatMap((pin) => {
    const target = findResource(plane, caller, pin.targetType, pin.targetId);
    if (!target) return [];
    return { ...pin, title: target.title, ...(target.identifier && { identifier: target.identifier }) };
  });
}

/** Notifies the user's other desktops. */
function changePins(plane: ControlPlane, caller: WorkspaceCaller, change: () => void): void {
  const { tenantId, workspaceId, actorId } = caller;
  // Change and event share one transaction, so neither is meant to be stored without the other.
  plane.transaction(() => {
    change();
    appendEvent(
      plane,
      { tenantId, workspaceId, targetUserId: actorId },
      {
        aggregateType: "pin",
        aggregateId: newId(),
        aggregateVersion: 1,
        eventType: "PinsChanged",
        payload: {},
      },
    );
  });
}

export function pinResource(plane: ControlPlane, caller: WorkspaceCaller, type: ResourceType, id: string) {
  if (!findResource(plane, caller, type, id)) throw new ApiError(404, "PIN_TARGET_NOT_FOUND");
  const pins = listPins(plane, caller);
  // Pinning again is no error and raises no event.
  if (pins.some((pin) => pin.targetType === type && pin.targetId === id)) return;
  if (pins.length >= MAX_PINS) throw new ApiError(409, "PIN_LIMIT_REACHED");
  // One past the last listed pin: 0 when there is none, and 3.5 after a last rank of 2.5.
  const rank = (pins.at(-1)?.rank ?? -1) + 1;
  // The insert names no columns, so its values must keep the table's column order.
  changePins(plane, caller, () => {
    plane.sql.run`INSERT INTO resource_pins
      VALUES (${newId()}, ${caller.workspaceId}, ${caller.actorId}, ${type}, ${id}, ${rank})`;
  });
}

export const unpinResource = (plane: ControlPlane, caller: WorkspaceCaller, type: string, id: string) =>
  changePins(plane, caller, () => {
    // Deleting a pin that doesn't exist changes no row, but the event is still appended.
    plane.sql.run`DELETE FROM resource_pins WHERE workspace_id = ${caller.workspaceId}
      AND actor_id = ${caller.actorId} AND target_type = ${type} AND target_id = ${id.toLowerCase()}`;
  });

/** Skips pins that another desktop has removed meanwhile. */
export const reorderPins = (plane: ControlPlane, caller: WorkspaceCaller, order: readonly PinPosition[]) =>
  changePins(plane, caller, () => {
    // Ranks are stored as sent. The conditions on workspace and actor keep a foreign `pinId` from
    // matching, and an unmatched one updates nothing.
    for (const { pinId, rank } of order) {
      plane.sql.run`UPDATE resource_pins SET rank = ${rank}
        WHERE id = ${pinId} AND workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId}`;
    }
  });
