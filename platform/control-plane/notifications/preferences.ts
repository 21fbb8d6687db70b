/*
 * Keeps which channels a member wants for each kind of notification in a workspace, with a version
 * that prevents lost updates. Reading falls back to defaults when nothing is stored. Updating
 * checks the expected version, replaces the whole set and appends an event for that person, all in
 * one transaction.
 */
import { sortedChannels } from "@corvane/client-sdk/inbox/notifications.ts";
import {
  byNotificationKind,
  type EnabledChannels,
  type NotificationPreferences,
} from "@corvane/client-sdk/inbox/types.ts";
import { appendEvent } from "../events/eventLog.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";

export const preferencesMigration = `
  CREATE TABLE notification_preferences (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    enabled_channels TEXT NOT NULL,
    version INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

const DEFAULT_CHANNELS: EnabledChannels = byNotificationKind(() => ["DESKTOP", "IN_APP"]);

export function readPreferences(
  { sql }: ControlPlane,
  workspaceId: string,
  actorId: string,
): NotificationPreferences {
  const row = sql.get`SELECT enabled_channels, version FROM notification_preferences
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  // Version 0 stands for nothing stored, so a first update has to expect 0 and writes version 1.
  if (!row) return { enabledChannels: DEFAULT_CHANNELS, version: 0 };
  return {
    enabledChannels: JSON.parse(row["enabled_channels"] as string) as EnabledChannels,
    version: row["version"] as number,
  };
}

export function updatePreferences(
  plane: ControlPlane,
  { tenantId, workspaceId, actorId }: WorkspaceCaller,
  channels: EnabledChannels,
  expectedVersion: number,
): NotificationPreferences {
  return plane.transaction(() => {
    // If a client has read version 3 and another has since saved version 4, the first gets a 409
    // instead of overwriting it. The check shares the transaction with the write, so nothing can
    // be saved in between.
    if (readPreferences(plane, workspaceId, actorId).version !== expectedVersion) {
      throw new ApiError(409, "NOTIFICATION_PREFERENCES_VERSION_CONFLICT");
    }
    // Built anew from the known kinds, so other keys in the input aren't stored.
    const enabledChannels = byNotificationKind((kind) => sortedChannels(channels[kind]));
    const version = expectedVersion + 1;
    plane.sql.run`INSERT OR REPLACE INTO notification_preferences
      VALUES (${workspaceId}, ${actorId}, ${JSON.stringify(enabledChannels)}, ${version})`;
    appendEvent(
      plane,
      { tenantId, workspaceId, targetUserId: actorId },
      {
        aggregateType: "notification_preferences",
        aggregateId: actorId,
        aggregateVersion: version,
        eventType: "NOTIFICATION_PREFERENCES_CHANGED",
      },
    );
    return { enabledChannels, version };
  });
}
