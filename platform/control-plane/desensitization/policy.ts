/*
 * Stores and combines the redaction settings of a workspace, its members and their contexts.
 * Workspace and member settings are separate layers, each with its own version, and a save must
 * name the version it was based on. Fields that were never set stay absent, and defaults are
 * filled in on reading, so a later workspace choice still reaches members who chose nothing.
 * Contexts are rows per member, except that a work item carries its own switch. `resolveContext`
 * brings all of this together into the policy for one context.
 */
import type {
  DesensitizationConfiguration,
  DesensitizationPreference,
  DesensitizationResolvedContext,
} from "@corvane/client-sdk/desensitization/governance.ts";
import type {
  DesensitizationContext,
  GovernanceFields,
} from "@corvane/client-sdk/desensitization/governanceCalls.ts";
import { changedValues } from "@corvane/client-sdk/governance/auditChanges.ts";
import {
  desensitizationTypes,
  type DesensitizationStrategy,
} from "@corvane/client-sdk/desensitization/policy.ts";
import { recordAudit, requireAllowed } from "../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { workItemRecords } from "../workItems/services.ts";
import { hasRole } from "../workspaces/membership.ts";
import { countRules, latestVersion, publishVersion } from "./rules.ts";
import {
  announceChange,
  memberLayer,
  readSettings,
  versionConflict,
  workspaceLayer,
  writeSettings,
  type Layer,
  type Member,
} from "./store.ts";

type TypeSettings = DesensitizationPreference["types"];

/**
 * An absent field means "not chosen" and falls through to the next layer or the default. Storing a
 * default value here would stop that.
 */
interface Settings {
  readonly strategy?: DesensitizationStrategy;
  readonly types?: TypeSettings;
  readonly ocrEnabled?: boolean;
}

interface WorkspaceSettings extends Settings {
  readonly enabled?: boolean;
  /** Grows whenever redaction is switched on. */
  readonly epoch?: number;
}

const DEFAULT_STRATEGY = "mask";

/**
 * Throws rather than returning a result, so it must be called before any write.
 */
export const requireManager = ({ role }: Member): void => {
  if (!hasRole(role, "ADMIN")) throw new ApiError(403, "DESENSITIZATION_MANAGEMENT_DENIED");
};

/**
 * A layer without stored settings reads as an empty object. Both kinds of layer share this type,
 * though only the workspace's `enabled` and `epoch` are used here.
 */
function read(plane: ControlPlane, layer: Layer) {
  const { stored, version } = readSettings(plane, layer);
  return { settings: (stored ?? {}) as WorkspaceSettings, version };
}

/** The method of each type stands beside the one for all. */
const valuesOf = ({
  enabled = false,
  strategy = DEFAULT_STRATEGY,
  ocrEnabled = true,
  types,
}: WorkspaceSettings) => ({
  enabled,
  strategy,
  ocrEnabled,
  ...types,
});

type SettingsChange = Omit<GovernanceFields<"common">, "expectedVersion">;

/** Types that the change doesn't name keep their method. */
function merge(stored: Settings, change: SettingsChange): Settings {
  // Compared with undefined, so that an explicit false for `ocrEnabled` is stored and not taken
  // for a missing value.
  const { strategy, types, ocrEnabled } = change;
  return {
    ...stored,
    ...(strategy !== undefined && { strategy }),
    ...(types !== undefined && { types: { ...stored.types, ...types } as TypeSettings }),
    ...(ocrEnabled !== undefined && { ocrEnabled }),
  };
}

/**
 * The defaults appear only in the answer and aren't written back.
 */
export function configuration(plane: ControlPlane, member: Member): DesensitizationConfiguration {
  const { settings, version } = read(plane, workspaceLayer(member));
  const { enabled = false, epoch = 0, strategy = DEFAULT_STRATEGY, types = {}, ocrEnabled = true } = settings;
  return {
    tenant: { enabled, epoch, strategy, types, ocrEnabled, version },
    counts: {
      personal: countRules(plane, memberLayer(member)),
      platform: 0,
      tenant: countRules(plane, workspaceLayer(member)),
    },
  };
}

export function saveWorkspaceSettings(
  plane: ControlPlane,
  member: Member,
  { expectedVersion, enabled, ...change }: GovernanceFields<"tenant">,
): DesensitizationConfiguration {
  // The role and the governance policy must both agree, and both are asked before the transaction
  // opens.
  requireManager(member);
  const { workspaceId } = member;
  requireAllowed(plane, member, {
    capability: "desensitization.configure",
    resourceType: "DESENSITIZATION",
    resourceId: workspaceId,
  });
  const layer = workspaceLayer(member);
  return plane.transaction(() => {
    const { settings, version } = read(plane, layer);
    // Checked inside the transaction, together with the write. If two managers both start from
    // version 4, the first save makes it 5 and the second gets a conflict instead of overwriting
    // it.
    if (version !== expectedVersion) throw versionConflict();
    const { enabled: wasEnabled = false, epoch = 0 } = settings;
    // A change that doesn't mention the switch leaves it as it is.
    const isEnabled = enabled ?? wasEnabled;
    // The epoch moves only from off to on: at epoch 2, switching on gives 3, and saving again or
    // switching off keeps 3.
    const next = {
      ...merge(settings, change),
      enabled: isEnabled,
      epoch: isEnabled && !wasEnabled ? epoch + 1 : epoch,
    };
    writeSettings(plane, layer, next, version + 1);
    // Desktops redact only with published rules, be it none.
    if (isEnabled && latestVersion(plane, layer).version === 0) publishVersion(plane, member, layer, 1);
    // Carries the same number as the write above, so the two must change together.
    announceChange(plane, member, layer, "settings", version + 1);
    // Only a real flip of the switch counts as "switched", and only turning redaction off is rated
    // HIGH. The changes are compared with defaults filled in, so storing a value equal to its
    // default isn't a change.
    recordAudit(plane, member, {
      action: isEnabled === wasEnabled ? "desensitization.configured" : "desensitization.switched",
      targetType: "DESENSITIZATION",
      targetId: workspaceId,
      riskLevel: wasEnabled && !isEnabled ? "HIGH" : "MEDIUM",
      changes: changedValues(valuesOf(settings), valuesOf(next)),
    });
    return configuration(plane, member);
  });
}

/** The member's own methods; `enabled` is always false, since redaction is switched on for each context. */
export function preference(plane: ControlPlane, member: Member): DesensitizationPreference {
  const { settings, version } = read(plane, memberLayer(member));
  const workspace = read(plane, workspaceLayer(member)).settings;
  // `strategy` falls back to the workspace's, but `types` holds only what the member chose.
  // Character recognition is on if either side has it on, so a member's false doesn't override a
  // workspace that left it at its default.
  return {
    protocolVersion: 2,
    enabled: false,
    rulesOnly: false,
    strategy: settings.strategy ?? workspace.strategy ?? DEFAULT_STRATEGY,
    types: settings.types ?? {},
    ocrEnabled: (settings.ocrEnabled ?? false) || (workspace.ocrEnabled ?? true),
    version,
  };
}

export function saveMemberSettings(
  plane: ControlPlane,
  member: Member,
  { expectedVersion, ...change }: GovernanceFields<"common">,
): DesensitizationPreference {
  const layer = memberLayer(member);
  // The version is that of the member's layer, so saving here doesn't conflict with a manager who
  // is saving the workspace's settings.
  return plane.transaction(() => {
    const { settings, version } = read(plane, layer);
    if (version !== expectedVersion) throw versionConflict();
    writeSettings(plane, layer, merge(settings, change), version + 1);
    announceChange(plane, member, layer, "settings", version + 1);
    return preference(plane, member);
  });
}

/** The workspace's methods, changed by the member's and those on trial. What the workspace redacts, no member can exclude. */
export function effectivePreference(
  plane: ControlPlane,
  member: Member,
  trial: SettingsChange = {},
): DesensitizationPreference {
  const stored = read(plane, memberLayer(member));
  // The trial is merged in memory only; without one, this is just the member's stored choice.
  const own = merge(stored.settings, trial);
  const workspace = read(plane, workspaceLayer(member));
  const strategy = own.strategy ?? workspace.settings.strategy ?? DEFAULT_STRATEGY;
  // A member's "off" gives way to the workspace's method, or to "inherit" if it set none. Any
  // other choice wins, even over a workspace "off". A type therefore ends up off only if the
  // workspace turned it off and the member chose nothing else.
  const types = desensitizationTypes.map((type) => {
    const required = workspace.settings.types?.[type] ?? "inherit";
    const chosen = own.types?.[type] ?? required;
    return [type, chosen === "off" ? required : chosen] as const;
  });
  // The version is the sum of both layers', so a save in either one raises it: workspace 4 and
  // member 2 give 6, and the member's next save gives 7.
  return {
    protocolVersion: 2,
    enabled: workspace.settings.enabled ?? false,
    rulesOnly: false,
    strategy,
    types: Object.fromEntries(types),
    ocrEnabled: (workspace.settings.ocrEnabled ?? true) || (own.ocrEnabled ?? false),
    version: workspace.version + stored.version,
  };
}

export const isWorkspaceRedacting = (plane: ControlPlane, member: Member): boolean =>
  read(plane, workspaceLayer(member)).settings.enabled ?? false;

/**
 * Gives "42" for "task:42", and undefined for a bare "task:" or any other prefix.
 */
const taskIdOf = (contextId: string) => /^task:(.+)/.exec(contextId)?.[1];

/** A work item's switch is the item's own, and so the same for everybody who sends files there. */
export function findContext(
  plane: ControlPlane,
  member: WorkspaceCaller,
  contextId: string,
): DesensitizationContext {
  const { workspaceId, actorId } = member;
  const taskId = taskIdOf(contextId);
  // An item that isn't found leaves `task` undefined, and the context then reads as disabled.
  const task = taskId === undefined ? undefined : plane.service(workItemRecords).find(member, taskId);
  const row = plane.sql.get`SELECT personal_rules FROM desensitization_contexts
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND id = ${contextId}`;
  // For other contexts the row's existence is the switch; for a work item the row tells only about
  // personal rules. Either way the workspace must have redaction on. Without a row personal rules
  // apply, since only a stored 0 turns them off.
  return {
    contextId,
    enabled:
      (taskId === undefined ? row !== undefined : task?.desensitizationEnabled === true) &&
      isWorkspaceRedacting(plane, member),
    personalRules: row?.["personal_rules"] !== 0,
  };
}

export function enabledContexts(plane: ControlPlane, member: Member, contextIds: readonly string[]) {
  const { workspaceId, actorId } = member;
  // With the workspace off no context can be on, so the query is spared.
  if (!read(plane, workspaceLayer(member)).settings.enabled) return { enabledContextIds: [] };
  // The ids travel as one JSON parameter that `json_each` unfolds, so the statement stays the same
  // for any number of them.
  const rows = plane.sql.all`SELECT id FROM desensitization_contexts
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
      AND id IN (SELECT value FROM json_each(${JSON.stringify(contextIds)}))`;
  return { enabledContextIds: rows.map((row) => row["id"] as string) };
}

export function saveContext(
  plane: ControlPlane,
  member: WorkspaceCaller,
  { contextId, enabled, personalRules = true }: GovernanceFields<"saveContext">["context"],
): DesensitizationContext {
  const { workspaceId, actorId } = member;
  return plane.transaction(() => {
    // Only switching on needs the workspace's consent; a context can still be switched off after
    // the workspace has stopped redacting.
    if (enabled && !isWorkspaceRedacting(plane, member)) {
      throw new ApiError(409, "DESENSITIZATION_TENANT_DISABLED");
    }
    const taskId = taskIdOf(contextId);
    if (taskId !== undefined) {
      const items = plane.service(workItemRecords);
      // The item is fetched for writing even if its switch already matches, but updated only on a
      // difference. A missing value counts as off.
      const item = items.getForWrite(member, taskId);
      if (Boolean(item.desensitizationEnabled) !== enabled)
        items.update(member, item, { desensitizationEnabled: enabled });
    }
    if (enabled) {
      // Saving an enabled context again updates its row, which is how the choice about personal
      // rules changes. It is stored as 1 or 0, the form that `findContext` compares.
      plane.sql.run`INSERT INTO desensitization_contexts (workspace_id, actor_id, id, personal_rules)
        VALUES (${workspaceId}, ${actorId}, ${contextId}, ${Number(personalRules)})
        ON CONFLICT DO UPDATE SET personal_rules = excluded.personal_rules`;
    } else {
      // The choice about personal rules goes with the row, so the context reads as using them
      // again.
      plane.sql.run`DELETE FROM desensitization_contexts
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND id = ${contextId}`;
    }
    announceChange(plane, member, memberLayer(member), "context", 1);
    return findContext(plane, member, contextId);
  });
}

export function resolveContext(
  plane: ControlPlane,
  member: WorkspaceCaller,
  contextId: string,
): DesensitizationResolvedContext {
  // The context's own switch replaces the workspace's in the preference: with the workspace on and
  // the context off, the result is off. The epoch is 0 until the workspace first switches
  // redaction on.
  const { enabled, personalRules } = findContext(plane, member, contextId);
  return {
    preference: { ...effectivePreference(plane, member), enabled },
    personalRules,
    tenantEpoch: read(plane, workspaceLayer(member)).settings.epoch ?? 0,
  };
}
