/*
 * Keeps one policy for each workspace and decides by it who may see or use orchestrations; it also
 * checks callers' addresses against the allowed ranges. Reading lays the stored row over the
 * defaults, and writing and clean-up start from that merged policy. A write compares versions,
 * checks members and address ranges, works out the changed fields and records them, all in one
 * transaction. The audit page later searches these records. Clean-up hands the policy to each
 * module that registered for it and adds up the counts.
 */
import { isIP, BlockList } from "node:net";
import {
  DEFAULT_ORCHESTRATION_POLICY,
  type CleanupResult,
  type OrchestrationPolicySettings,
  type OrchestrationPolicyWrite,
  type OrchestrationWorkspacePolicy,
  type PolicyAuditCategory,
  type PolicyAuditEntry,
  type PolicyChange,
  type PolicyValue,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import { componentNameKey } from "@corvane/client-sdk/orchestrations/components/texts.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { createTranslator, isMessageKey } from "@corvane/localization/translator.ts";
import { foldText } from "../../agents/services.ts";
import { recordAudit } from "../../governance/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { serviceKey } from "../../services.ts";
import { fragment, joinFragments } from "../../storage/fragments.ts";
import type { NumberedPageRequest } from "../../storage/paging.ts";
import { field, type WorkspaceScope } from "../../storage/records.ts";
import { findAppearance, hasRole, namesOf } from "../../workspaces/membership.ts";
import { policyChangeTable, policyTable } from "./store.ts";

/** What holds in a workspace now. A setting that came with a later version has its default. */
export function workspacePolicy(plane: ControlPlane, scope: WorkspaceScope): OrchestrationWorkspacePolicy {
  // The row has the workspace's id as its own, so there is at most one for each workspace.
  const stored = policyTable.find(plane, scope, scope.workspaceId);
  // Reading writes no row. `updatePolicy` takes version 0 as the sign that nothing is stored and
  // creates the row then.
  if (!stored) return DEFAULT_ORCHESTRATION_POLICY;
  const {
    id: _id,
    tenantId: _tenant,
    workspaceId: _workspace,
    createdAt: _created,
    updatedAt: _updated,
    ...policy
  } = stored;
  return { ...DEFAULT_ORCHESTRATION_POLICY, ...policy };
}

export const isAdministrator = ({ role }: Pick<WorkspaceCaller, "role">): boolean => hasRole(role, "ADMIN");

/** Whether the access settings let somebody see orchestrations. */
export function maySeeOrchestrations(plane: ControlPlane, caller: WorkspaceCaller): boolean {
  // Comes before the settings, so that a list without the administrators can't lock them out.
  if (isAdministrator(caller)) return true;
  const { accessScope, accessMemberIds } = workspacePolicy(plane, caller);
  // Any other scope lets administrators alone in, as does SPECIFIED with an empty list.
  return (
    accessScope === "WORKSPACE" || (accessScope === "SPECIFIED" && accessMemberIds.includes(caller.actorId))
  );
}

/** Whether somebody may also work with them. */
export const mayUseOrchestrations = (plane: ControlPlane, caller: WorkspaceCaller): boolean =>
  caller.role !== "VIEWER" && maySeeOrchestrations(plane, caller);

type Setting = keyof OrchestrationPolicySettings;

/**
 * Also serves as the list of settings that `updatePolicy` compares, and its order is that of the
 * recorded changes. The type demands an entry for each setting, so a new one can't be left out of
 * the comparison unnoticed.
 */
const categories: Readonly<Record<Setting, PolicyAuditCategory>> = {
  assistantAllowedModels: "MODEL",
  webhookConfigurationScope: "WEBHOOK",
  webhookMemberIds: "WEBHOOK",
  accessScope: "ACCESS",
  accessMemberIds: "ACCESS",
  allowCreativeMode: "MODEL",
  allowDeepResponse: "MODEL",
  maxOutputLength: "MODEL",
  maxOutputTokens: "MODEL",
  maxReasoningEffort: "MODEL",
  generationPolicyViolationAction: "MODEL",
  defaultTimeoutSeconds: "RUNTIME",
  maxConcurrentRuns: "RUNTIME",
  defaultRetryCount: "RUNTIME",
  allowExternalNetwork: "SECURITY",
  requireDangerousNodeApproval: "SECURITY",
  runRetentionDays: "RETENTION",
  debugRetentionDays: "RETENTION",
  snapshotRetentionDays: "RETENTION",
  maxRunDurationSeconds: "RUNTIME",
  maxNodeCount: "RUNTIME",
  maxLoopIterations: "RUNTIME",
  notifyOnSuccess: "NOTIFICATION",
  notifyOnFailure: "NOTIFICATION",
  notifyOnTimeout: "NOTIFICATION",
  notificationRecipientScope: "NOTIFICATION",
  denyDangerousNodes: "SECURITY",
  externalHostAllowlist: "SECURITY",
  webhooksEnabled: "WEBHOOK",
  webhookRateLimitPerMinute: "WEBHOOK",
  webhookSourceCidrs: "WEBHOOK",
  perRunCostLimitMicros: "COST",
  monthlyCostLimitMicros: "COST",
  costLimitAction: "COST",
  publishManagersOnly: "RELEASE",
  autoActivatePublishedVersion: "RELEASE",
  publishedVersionRetention: "RETENTION",
  assistantEnabled: "MODEL",
  debugEnabled: "RUNTIME",
  debugVisibilityScope: "ACCESS",
  executionDetailDisplay: "RUNTIME",
};

/**
 * Models become text such as "provider/model", so that a record holds plain lists that can be
 * compared and shown.
 */
const toValue = (value: OrchestrationPolicySettings[Setting]): PolicyValue =>
  typeof value === "object"
    ? value.map((item) => (typeof item === "string" ? item : `${item.provider}/${item.model}`))
    : value;

/** Amounts in whole units, and members by their names. */
function auditValueOf(plane: ControlPlane, scope: WorkspaceScope, name: string, value: PolicyValue) {
  // Amounts are kept in millionths: 2_500_000 in a field whose name ends in "Micros" is reported
  // as 2.5. The name of a new setting therefore decides how it is shown.
  if (typeof value === "number") return name.endsWith("Micros") ? value / 1_000_000 : value;
  if (typeof value !== "object") return value;
  return name.endsWith("MemberIds") ? namesOf(plane, scope, value) : value.join(", ");
}

/** Administrators search in their own language. */
function settingNames(name: string): string[] {
  // A change may carry the key of a component in place of a setting's name. Where a language has
  // no text for it, the raw name is used, so the entry can still be found.
  const component = findComponent(name);
  const key = component ? componentNameKey(component) : `orchestration.policy.${name}`;
  return supportedLocales.map((locale) => (isMessageKey(key, locale) ? createTranslator(locale)(key) : name));
}

/** Call it inside the transaction of the write that it reports. */
export function recordPolicyChange(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  changes: readonly PolicyChange[],
): void {
  // The name is copied into the entry, which goes on showing it even if the person is later
  // renamed.
  const actorName = findAppearance(plane, caller.workspaceId, caller.actorId)?.displayName ?? "";
  // Without changes, `categories` is an empty list, and `pagePolicyChanges` relies on that to tell
  // apart the saves that changed nothing.
  policyChangeTable.create(plane, caller, "OrchestrationPolicyChangeRecorded", {
    actorId: caller.actorId,
    actorName,
    searchText: foldText([actorName, ...changes.flatMap(({ field: name }) => settingNames(name))].join("\n")),
    categories: [...new Set(changes.map(({ category }) => category))],
    changes,
  });
}

/** Reads an address or a range, such as "10.0.0.0/8". */
function addRange(ranges: BlockList, text: string): void {
  const [address = "", prefix] = text.split("/");
  const bits = { 4: 32, 6: 128 }[isIP(address)];
  const length = prefix === undefined ? bits : /^\d{1,3}$/.test(prefix) ? Number(prefix) : NaN;
  if (bits === undefined || length === undefined || !(length <= bits))
    throw new ApiError(422, "ORCHESTRATION_POLICY_SOURCE_INVALID", { source: text });
  ranges.addSubnet(address, length, bits === 32 ? "ipv4" : "ipv6");
}

/** Whether a webhook may be called from an address. */
export function isSourceAllowed(sources: readonly string[], address: string): boolean {
  // An empty list means no restriction, not that nobody may call.
  if (sources.length === 0) return true;
  const ranges = new BlockList();
  for (const source of sources) addRange(ranges, source);
  // A server that listens on both families sees IPv4 callers so.
  const plain = address.replace(/^::ffff:(?=\d+\.)/i, "");
  return isIP(plain) !== 0 && ranges.check(plain, isIP(plain) === 6 ? "ipv6" : "ipv4");
}

/**
 * Collects all unknown ids before it throws, so the caller learns of them at once.
 */
function requireMembers(plane: ControlPlane, scope: WorkspaceScope, ids: readonly string[], code: string) {
  const unknown = ids.filter((id) => findAppearance(plane, scope.workspaceId, id) === undefined);
  if (unknown.length > 0) throw new ApiError(422, code, { memberIds: unknown });
}

export function updatePolicy(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { version: expectedVersion, ...given }: OrchestrationPolicyWrite,
): OrchestrationWorkspacePolicy {
  // Reading, comparing and writing share one transaction, so a refusal leaves neither a changed
  // policy nor an entry about it.
  return plane.transaction(() => {
    const { version, ...before } = workspacePolicy(plane, caller);
    if (version !== expectedVersion)
      throw new ApiError(409, "ORCHESTRATION_POLICY_VERSION_CONFLICT", { version });
    // These three may be missing from a write and then keep their value. The other settings are
    // taken as given.
    const settings: OrchestrationPolicySettings = {
      ...given,
      assistantAllowedModels: given.assistantAllowedModels ?? before.assistantAllowedModels,
      webhookConfigurationScope: given.webhookConfigurationScope ?? before.webhookConfigurationScope,
      webhookMemberIds: given.webhookMemberIds ?? before.webhookMemberIds,
    };
    // Somebody who has left since doesn't keep the rest from being saved.
    const added = (name: "accessMemberIds" | "webhookMemberIds") =>
      settings[name].filter((id) => !before[name].includes(id));
    // With [a, b] stored and [b, c] given, c alone is looked up.
    requireMembers(plane, caller, added("accessMemberIds"), "ORCHESTRATION_ACCESS_MEMBER_INVALID");
    requireMembers(plane, caller, added("webhookMemberIds"), "ORCHESTRATION_WEBHOOK_MEMBER_INVALID");
    // Called because it reads each range and throws on a bad one; its answer is dropped. Without
    // this, a mistake would be saved and come up only when an address is checked.
    isSourceAllowed(settings.webhookSourceCidrs, "");
    // Values are compared as JSON, so a list with the same items in another order counts as
    // changed.
    const changes = (Object.keys(categories) as Setting[]).flatMap((name): PolicyChange[] => {
      const [from, to] = [toValue(before[name]), toValue(settings[name])];
      return JSON.stringify(from) === JSON.stringify(to)
        ? []
        : [{ field: name, category: categories[name], before: from, after: to }];
    });
    const { workspaceId: id } = caller;
    const eventType = "OrchestrationPolicyChanged";
    // The versions were compared above in this same transaction, so the update goes without a tag.
    const stored =
      version === 0
        ? policyTable.create(plane, caller, eventType, settings, id)
        : policyTable.update(plane, caller, { id, tag: null, eventType }, settings);
    // Recorded even when nothing differs, which is what the NO_CHANGE filter finds. The general
    // audit below hears of real changes alone, with names and amounts made readable.
    recordPolicyChange(plane, caller, changes);
    if (changes.length > 0)
      recordAudit(plane, caller, {
        action: "orchestration.policy-changed",
        targetType: "orchestration-policy",
        targetId: id,
        riskLevel: "MEDIUM",
        changes: changes.map(({ field: what, before: from, after: to }) => ({
          what,
          before: auditValueOf(plane, caller, what, from),
          after: auditValueOf(plane, caller, what, to),
        })),
      });
    return { ...settings, version: stored.version };
  });
}

export function withdrawPolicyRights(plane: ControlPlane, scope: WorkspaceScope, actorId: string): void {
  const { accessMemberIds, webhookMemberIds } = workspacePolicy(plane, scope);
  // Somebody on neither list causes no write.
  if (![...accessMemberIds, ...webhookMemberIds].includes(actorId)) return;
  const without = (ids: readonly string[]) => ids.filter((id) => id !== actorId);
  // Goes around `updatePolicy`: nobody sends a version here, and no entry is made for the audit
  // page. The other settings aren't part of the write.
  policyTable.update(
    plane,
    scope,
    { id: scope.workspaceId, tag: null, eventType: "OrchestrationPolicyChanged" },
    { accessMemberIds: without(accessMemberIds), webhookMemberIds: without(webhookMemberIds) },
  );
}

interface AuditRequest extends NumberedPageRequest {
  readonly actorId?: string;
  readonly from?: string;
  readonly to?: string;
  readonly query?: string;
  readonly category?: string;
  readonly changeType?: string;
}

const CHANGE_FILTERS = ["CHANGED", "NO_CHANGE"] as const;

/**
 * By default this lists the entries that changed something. A `changeType` other than the two
 * filters, such as "ALL", lists both kinds.
 */
export function pagePolicyChanges(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { actorId, from, to, query = "", category = "ALL", changeType = "CHANGED", ...paging }: AuditRequest,
) {
  // Brings a limit into one UTC form before it is compared with `createdAt`:
  // "2026-05-04T11:00:00+02:00" becomes "2026-05-04T09:00:00.000Z". Text that is no date is
  // answered with 400.
  const instant = (text: string) => {
    const time = Date.parse(text);
    if (Number.isNaN(time)) throw new ApiError(400, "REQUEST_INVALID");
    return new Date(time).toISOString();
  };
  const isChanged = fragment`${field("categories")} <> '[]'`;
  // The start is included and the end isn't, so adjoining periods share no entry. A category is
  // looked for together with its quotes in the stored list, so it matches a whole name and not a
  // part of one.
  const conditions = [
    fragment`holds_words(${field("searchText")}, ${foldText(query)})`,
    ...(from ? [fragment`${field("createdAt")} >= ${instant(from)}`] : []),
    ...(to ? [fragment`${field("createdAt")} < ${instant(to)}`] : []),
    ...(category === "ALL" ? [] : [fragment`instr(${field("categories")}, ${`"${category}"`}) > 0`]),
    ...(isOneOf(changeType, CHANGE_FILTERS)
      ? [changeType === "CHANGED" ? isChanged : fragment`NOT ${isChanged}`]
      : []),
  ];
  const found = policyChangeTable.pageByNumber(plane, caller, paging, {
    where: { actorId: actorId || undefined },
    filter: joinFragments(conditions, " AND "),
    descending: true,
  });
  // Leaves out the search text and the categories, which serve the filters.
  return {
    ...found,
    items: found.items.map(({ id, actorId: by, actorName, createdAt, changes }): PolicyAuditEntry => ({
      id,
      actorId: by,
      actorName,
      createdAt,
      changes,
    })),
  };
}

/** Deletes what the workspace's policy keeps no longer. Provided by each module that keeps such data. */
export const expiredDataCleanup = serviceKey<
  (scope: WorkspaceScope, policy: OrchestrationWorkspacePolicy) => Partial<CleanupResult>
>("expired orchestration data");

/**
 * The policy is read once, so all providers clean up by the same settings.
 */
export function cleanUpExpiredData(plane: ControlPlane, scope: WorkspaceScope): CleanupResult {
  const policy = workspacePolicy(plane, scope);
  const results = plane.services(expiredDataCleanup).map((cleanUp) => cleanUp(scope, policy));
  // A provider names just the counts it has: { purgedRuns: 3 } and {} add up to 3.
  const sum = (name: keyof CleanupResult) =>
    results.reduce((total, result) => total + (result[name] ?? 0), 0);
  return {
    purgedRuns: sum("purgedRuns"),
    clearedAttemptSnapshots: sum("clearedAttemptSnapshots"),
    clearedEventPayloads: sum("clearedEventPayloads"),
  };
}
