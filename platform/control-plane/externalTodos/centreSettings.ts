/*
 * Reads and saves the to-do centre's settings for a workspace, with defaults standing in until the
 * first save. A save runs in one transaction: it looks up the record, checks the caller's tag
 * against its version, updates or creates, and then answers through the same read that everyone
 * else uses.
 */
import type {
  UnifiedTodoSettings,
  UnifiedTodoSettingsInput,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import { findOffering, type Offering } from "../models/offerings.ts";
import { requireVersion, type ControlPlane } from "../module.ts";
import { recordTable, type WorkspaceScope } from "../storage/records.ts";

export const centreTable = recordTable<UnifiedTodoSettingsInput>({
  name: "unified_todo_settings",
  aggregateType: "unified_todo_settings",
  notFoundCode: "UNIFIED_TODO_SETTINGS_NOT_FOUND",
});

const DEFAULTS = { enabled: true, logRetentionDays: 30, suggestionModelProvider: "", suggestionModel: "" };

export function centreSettings(plane: ControlPlane, scope: WorkspaceScope): UnifiedTodoSettings {
  const [stored] = centreTable.list(plane, scope, {}, 1);
  const { enabled, logRetentionDays, suggestionModelProvider, suggestionModel } = stored ?? DEFAULTS;
  // Version 0 means that nothing has been saved yet.
  const version = stored?.version ?? 0;
  return { version, enabled, logRetentionDays, suggestionModelProvider, suggestionModel };
}

export const saveCentreSettings = (
  plane: ControlPlane,
  scope: WorkspaceScope,
  tag: string,
  settings: UnifiedTodoSettingsInput,
): UnifiedTodoSettings =>
  plane.transaction(() => {
    const [stored] = centreTable.list(plane, scope, {}, 1);
    // A first save is checked against 0, so someone who read the defaults before another person's
    // first save is measured against the version it has now.
    requireVersion(tag, stored?.version ?? 0);
    const eventType = "UnifiedTodoSettingsChanged";
    if (stored) centreTable.update(plane, scope, { id: stored.id, tag, eventType }, settings);
    else centreTable.create(plane, scope, eventType, settings);
    return centreSettings(plane, scope);
  });

/** The model that administrators have chosen to write suggestions, if it is still there. */
export function suggestionModel(plane: ControlPlane, scope: WorkspaceScope): Offering | undefined {
  const { suggestionModelProvider, suggestionModel: name } = centreSettings(plane, scope);
  // Without a name there is nothing to look up. A chosen model that can't be found gives undefined
  // too, so callers need to handle only one case.
  return name ? findOffering(plane, scope, "CHAT", suggestionModelProvider, name) : undefined;
}
