/*
 * Lets members start orchestrations by schedule or by webhook, and starts them when a time or a
 * call comes. A change checks the member's rights first, then writes the trigger's record, its
 * schedule in the shared triggers service and the confirmed version in one transaction. That
 * service calls back through the owner object at the end: to admit a call, to fire, or to report
 * missed times. Runs act as the member in runAsActorId, who may not be the one editing, so that
 * field also decides who reads the calls and who is notified.
 */
import type {
  CreatedOrchestrationTrigger,
  IssuedWebhookSecret,
  OrchestrationTrigger,
  OrchestrationTriggerChange,
  OrchestrationTriggerDraft,
  TriggerDelivery,
  TriggerRunAsBinding,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { redactSecrets } from "@corvane/client-sdk/text/redaction.ts";
import { codeText, runFailureText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { missedTimesText, type MissedTimes } from "@corvane/client-sdk/schedules/missedTimes.ts";
import type { NewNotification } from "../../notifications/services.ts";
import { isFilledText, isOneOf, parseGivenJson, present } from "@corvane/client-sdk/validation/values.ts";
import { foldText } from "../../agents/services.ts";
import { actAs } from "../../executions/queue.ts";
import { recordAudit, WORKSPACE_FROZEN, type AuditDetails } from "../../governance/services.ts";
import { countAttempt } from "../../login/limits.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import type { StrandedWork } from "../../memberships/services.ts";
import { allRows, fragment, joinFragments } from "../../storage/fragments.ts";
import type { NumberedPageRequest } from "../../storage/paging.ts";
import { field, type WorkspaceScope } from "../../storage/records.ts";
import {
  triggers,
  type Occasion,
  type Trigger,
  type TriggerOwner,
  type WebhookDelivery,
} from "../../triggers/services.ts";
import {
  findAppearance,
  findMembership,
  hasStoppedWorking,
  requireMembership,
} from "../../workspaces/membership.ts";
import { notifier } from "../../notifications/services.ts";
import { canEdit, requireEditor, requirePresent } from "../access.ts";
import { requireLauncher } from "../services.ts";
import { confirmCalled, confirmPresent, confirmVersion, pruneConfirmations } from "../confirmations.ts";
import {
  DEFINITION_NOT_FOUND,
  orchestrationTable,
  versionTable,
  type StoredOrchestration,
} from "../store.ts";
import { isAdministrator, isSourceAllowed, workspacePolicy } from "./policy.ts";
import { hasWaitingRun } from "../runs/turnTaking.ts";
import { triggerStateTable, triggerTable, type StoredTrigger, type TriggerState } from "./store.ts";

/**
 * Part of the key a trigger has in the shared service, and the type its owner object answers for.
 * The two must agree, or occasions wouldn't find their way back here.
 */
const TRIGGER_TYPE = "orchestration";
/**
 * Used both for the address shown to members and for the path given to the shared service, so the
 * two can't drift apart.
 */
const WEBHOOK_PATH = "/v1/orchestration-webhooks";
const WEBHOOK_COMPONENT = "native.webhook";
const PREVIEW_LENGTH = 500;
const ORCHESTRATION_DISABLED = "ORCHESTRATION_DISABLED";
const RUN_OVERLAP = "ORCHESTRATION_RUN_OVERLAP";

const triggerOf = ({ id, tenantId, workspaceId }: WorkspaceScope & { readonly id: string }): Trigger => ({
  tenantId,
  workspaceId,
  type: TRIGGER_TYPE,
  id,
});

/**
 * Schedules pass here, as editing rights are enough for them. For a webhook the policy decides:
 * CREATORS means whoever created the orchestration, not the trigger, and SPECIFIED the members
 * listed. With another scope, only administrators are left.
 */
function isConfigurator(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  type: string,
  { createdBy }: Pick<StoredOrchestration, "createdBy">,
): boolean {
  if (type !== "WEBHOOK" || isAdministrator(caller)) return true;
  const { webhookConfigurationScope: scope, webhookMemberIds } = workspacePolicy(plane, caller);
  return (
    (scope === "CREATORS" && createdBy === caller.actorId) ||
    (scope === "SPECIFIED" && webhookMemberIds.includes(caller.actorId))
  );
}

function requireConfigurator(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  type: string,
  orchestration: Pick<StoredOrchestration, "createdBy">,
): void {
  requireEditor(plane, caller);
  if (!isConfigurator(plane, caller, type, orchestration))
    throw new ApiError(403, "ORCHESTRATION_WEBHOOK_CONFIGURATION_ACCESS_DENIED");
}

/** Others don't read the runs, and what has started one is as confidential. */
const readsCalls = (caller: WorkspaceCaller, { runAsActorId }: StoredTrigger): boolean =>
  runAsActorId === caller.actorId || isAdministrator(caller);

/**
 * Without a takeover the runner has answered since the creation. The result is compared as text
 * with a delivery's createdAt, which works because ISO times in UTC sort by time.
 */
const answeredSince = ({ runAsSince, createdAt }: StoredTrigger): string => runAsSince ?? createdAt;

/** Whoever takes a webhook over learns nothing of what it has brought before. */
const isFromBefore = (trigger: StoredTrigger, { createdAt }: WebhookDelivery): boolean =>
  createdAt < answeredSince(trigger);

/** Its run would be read by whoever answers for the webhook now. */
const mayRepeat = (plane: ControlPlane, trigger: StoredTrigger, delivery: WebhookDelivery): boolean =>
  !isFromBefore(trigger, delivery) ||
  findMembership(plane, { actorId: trigger.runAsActorId }, trigger.workspaceId, "ADMIN") !== undefined;

/** The trigger's new fields, once the caller answers for its runs. */
const runAsCaller = (
  plane: ControlPlane,
  { actorId: runAsActorId, locale }: WorkspaceCaller,
  trigger: StoredTrigger,
) => ({
  runAsActorId,
  locale,
  ...(trigger.runAsActorId !== runAsActorId && { runAsSince: new Date(plane.now()).toISOString() }),
});

/** Why nothing of it can start now. */
function obstacleOf(orchestration: StoredOrchestration | undefined): string | undefined {
  // The order decides which code is given: an orchestration that is in the trash and switched off
  // as well counts as not found, not as disabled.
  if (!orchestration || orchestration.deletedAt !== null) return DEFINITION_NOT_FOUND;
  if (!orchestration.enabled) return ORCHESTRATION_DISABLED;
  return orchestration.activeVersion ? undefined : "ORCHESTRATION_NOT_PUBLISHED";
}

/** A schedule that starts nothing would only look like one. */
function requireSchedulable(
  { type, enabled }: Pick<StoredTrigger, "type" | "enabled">,
  orchestration: StoredOrchestration,
): void {
  // A webhook, or a schedule that is off, gives false here and passes, so either can be set up
  // before the orchestration is published.
  const obstacle = type === "CRON" && enabled && obstacleOf(orchestration);
  if (obstacle) throw new ApiError(409, obstacle);
}

/** Call it when a schedule is switched on, or starts something else from now on. */
function requireFilledForm(plane: ControlPlane, caller: WorkspaceCaller, trigger: StoredTrigger): void {
  // Nobody is there to fill in a form when a schedule fires: start sends the default input and no
  // fields. Missing defaults therefore have to come up now, while somebody is editing.
  const { type, enabled, orchestrationId, snapshotId } = trigger;
  if (type === "CRON" && enabled)
    requireLauncher(plane).requireDefaults(caller, orchestrationId, { snapshotId: snapshotId ?? undefined });
}

/** Its schedule follows what the trigger says now. */
function schedule(plane: ControlPlane, trigger: StoredTrigger): void {
  const { type, configuration, timezone: timeZone, misfirePolicy, maxCatchUp, enabled } = trigger;
  // A webhook has no times, so its configuration isn't looked at here.
  if (type !== "CRON") return;
  const { expression } = configuration;
  if (!isFilledText(expression)) throw new ApiError(422, "TRIGGER_SCHEDULE_INVALID");
  const set = (on: boolean) =>
    plane
      .service(triggers)
      .setSchedule(triggerOf(trigger), on ? { expression, timeZone, misfirePolicy, maxCatchUp } : undefined);
  // One that is off must be sound as well.
  set(true);
  // The call above has also set the schedule of a trigger that is off, just to have it checked.
  // This one takes it back, and both callers do it within their transaction, so it never stays in
  // force.
  if (!enabled) set(false);
}

/**
 * The display name is read from the orchestration, because the trigger holds only a folded copy.
 * If the orchestration isn't found, the name is left empty.
 */
function audit(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  action: string,
  { id, orchestrationId }: StoredTrigger,
  payload: AuditDetails = {},
): void {
  recordAudit(plane, caller, {
    action: `orchestration.trigger-${action}`,
    targetType: "orchestration-trigger",
    targetId: id,
    targetDisplayName: orchestrationTable.find(plane, caller, orchestrationId)?.name ?? "",
    riskLevel: "MEDIUM",
    payload: { orchestrationId, ...payload },
  });
}

/**
 * Joins the record with its state, its orchestration and the next due time, and leaves out what is
 * only for storage. The rights in allowedActions are those of the caller, so the same trigger can
 * look different to two members.
 */
async function presentTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  trigger: StoredTrigger,
): Promise<OrchestrationTrigger> {
  const { orchestrationId, name: _name, locale: _locale, runAsSince: _since, snapshotId, ...shown } = trigger;
  const { tenantId: _tenant, workspaceId: _workspace, ...fields } = shown;
  const state = triggerStateTable.find(plane, trigger, trigger.id);
  const orchestration = orchestrationTable.find(plane, trigger, orchestrationId);
  // An obstacle hides the next due time and, while the trigger is enabled, takes the place of the
  // last failure. A trigger whose last run started well shows ORCHESTRATION_DISABLED as soon as
  // its orchestration is switched off.
  const obstacle = obstacleOf(orchestration);
  // Asks what requireConfigurator enforces, but as a yes or no, so that CHANGE isn't offered to
  // somebody whom the policy keeps from webhooks.
  const mayChange =
    orchestration !== undefined &&
    canEdit(plane, caller) &&
    isConfigurator(plane, caller, trigger.type, orchestration);
  return present({
    ...fields,
    definitionId: orchestrationId,
    orchestrationName: orchestration?.name ?? "",
    snapshotId: snapshotId ?? undefined,
    nextDueAt: obstacle ? undefined : plane.service(triggers).nextDueAt(triggerOf(trigger)),
    webhookUrl: trigger.type === "WEBHOOK" ? `${await plane.origin}${WEBHOOK_PATH}/${trigger.id}` : undefined,
    lastFiredAt: state?.lastFiredAt || undefined,
    lastRunId: state?.lastRunId ?? undefined,
    lastFailureCode: (trigger.enabled && obstacle) || (state?.lastFailureCode ?? undefined),
    allowedActions: [
      ...(mayChange ? (["CHANGE"] as const) : []),
      ...(readsCalls(caller, trigger) ? (["READ_CALLS"] as const) : []),
    ],
  });
}

interface PageRequest extends NumberedPageRequest {
  readonly status?: string;
  readonly type?: string;
  readonly sortBy?: string;
  readonly direction?: string;
  readonly query?: string;
  readonly actorId?: string;
  readonly definitionId?: string;
  readonly from?: string;
  readonly to?: string;
}

/**
 * The value ALL and empty ids set no condition. The actorId given is matched with the creator, not
 * with the member the trigger runs as. An unknown sortBy falls back to updatedAt, and the order is
 * descending unless direction is exactly "ascending".
 */
export async function pageTriggers(plane: ControlPlane, caller: WorkspaceCaller, request: PageRequest) {
  const { status = "ALL", type = "ALL", sortBy, direction, query = "", from, to, ...rest } = request;
  const { actorId, definitionId, page, pageSize } = rest;
  // Names are stored folded, so the query has to be folded alike. The first condition is there
  // even without a query, which keeps the joined filter from being empty. The start of the range
  // is included and its end is not, so two adjoining ranges share no trigger.
  const conditions = [
    fragment`holds_words(${field("name")}, ${foldText(query)})`,
    ...(from ? [fragment`${field("updatedAt")} >= ${new Date(from).toISOString()}`] : []),
    ...(to ? [fragment`${field("updatedAt")} < ${new Date(to).toISOString()}`] : []),
  ];
  const found = triggerTable.pageByNumber(
    plane,
    caller,
    { page, pageSize },
    {
      where: {
        enabled: status === "ALL" ? undefined : status === "ENABLED",
        type: type === "ALL" ? undefined : type,
        createdBy: actorId || undefined,
        orchestrationId: definitionId || undefined,
      },
      filter: joinFragments(conditions, " AND "),
      orderBy: isOneOf(sortBy, ["createdAt", "name"] as const) ? sortBy : "updatedAt",
      descending: direction !== "ascending",
    },
  );
  return {
    ...found,
    items: await Promise.all(found.items.map((each) => presentTrigger(plane, caller, each))),
  };
}

/**
 * Everything happens in one transaction, so a schedule or form that is refused at a later step
 * leaves no trigger behind. A secret comes back for a webhook only.
 */
function addTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { definitionId: orchestrationId, ...draft }: OrchestrationTriggerDraft,
): { readonly trigger: StoredTrigger; readonly secret?: string } {
  return plane.transaction(() => {
    const orchestration = requirePresent(plane, caller, orchestrationId);
    requireConfigurator(plane, caller, draft.type, orchestration);
    requireSchedulable(draft, orchestration);
    // Creator and runner begin as the same member. There is no runAsSince yet, so answeredSince
    // goes by createdAt.
    const trigger = triggerTable.create(plane, caller, "OrchestrationTriggerCreated", {
      ...draft,
      orchestrationId,
      name: foldText(orchestration.name),
      runAsActorId: caller.actorId,
      locale: caller.locale,
      snapshotId: null,
      createdBy: caller.actorId,
    });
    schedule(plane, trigger);
    // The caller is the one it will run as, so the confirmation is made in their name.
    confirmPresent(plane, caller, orchestrationId);
    requireFilledForm(plane, caller, trigger);
    audit(plane, caller, "created", trigger, { type: draft.type });
    if (draft.type !== "WEBHOOK") return { trigger };
    // The record doesn't hold the token, so it can't be shown again later. Whoever loses it has to
    // get a new one through rotateSecret.
    const { token } = plane.service(triggers).issueWebhook(triggerOf(trigger), { signed: false });
    return { trigger, secret: token };
  });
}

/**
 * Presenting waits for the plane's origin, so it comes after the synchronous transaction in
 * addTrigger has ended.
 */
export async function createTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  draft: OrchestrationTriggerDraft,
): Promise<CreatedOrchestrationTrigger> {
  const { trigger, secret } = addTrigger(plane, caller, draft);
  return { trigger: await presentTrigger(plane, caller, trigger), ...(secret !== undefined && { secret }) };
}

/** For a graph that starts by webhook. Its trigger stays when later versions are published. */
export function ensureWebhookTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id: orchestrationId, entryComponentKeys }: StoredOrchestration,
) {
  if (!entryComponentKeys.includes(WEBHOOK_COMPONENT)) return undefined;
  // One that is switched off counts too. Calling this again therefore adds no second address and
  // gives out no secret.
  const [existing] = triggerTable.list(plane, caller, { where: { orchestrationId, type: "WEBHOOK" } }, 1);
  if (existing) return { triggerId: existing.id, created: false };
  // This goes through the same checks as a member's own request, so the policy for webhooks can
  // refuse it. Time zone, misfire policy and catch-up only complete the draft, as schedule returns
  // early for a webhook.
  const { trigger, secret } = addTrigger(plane, caller, {
    definitionId: orchestrationId,
    type: "WEBHOOK",
    enabled: true,
    configuration: {},
    timezone: "UTC",
    misfirePolicy: "SKIP",
    maxCatchUp: 1,
  });
  return { triggerId: trigger.id, created: true, ...(secret !== undefined && { secret }) };
}

/** The trigger, for somebody who may change it. */
function requireOwn(plane: ControlPlane, caller: WorkspaceCaller, id: string, tag: string): StoredTrigger {
  // Rights are checked before the version, so somebody who may not change the trigger is told that
  // and not that their tag is stale. The check is on the orchestration it starts now; a move needs
  // another one for the target.
  const trigger = triggerTable.get(plane, caller, id);
  const orchestration = orchestrationTable.get(plane, caller, trigger.orchestrationId);
  requireConfigurator(plane, caller, trigger.type, orchestration);
  requireVersion(tag, trigger.version, "ORCHESTRATION_TRIGGER_VERSION_CONFLICT");
  return trigger;
}

/** Whoever changes what a trigger starts answers for its runs. One that is off starts nothing. */
export function updateTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
  { definitionId, ...change }: OrchestrationTriggerChange,
): Promise<OrchestrationTrigger> {
  const { updated } = plane.transaction(() => {
    const trigger = requireOwn(plane, caller, id, tag);
    const orchestration = definitionId ? requirePresent(plane, caller, definitionId) : undefined;
    // A move takes rights on both sides. With the policy scope CREATORS, a member may be allowed
    // on the old orchestration and not on the new one.
    if (orchestration) requireConfigurator(plane, caller, trigger.type, orchestration);
    // Naming the same orchestration again is no move, so a pinned version stays. A real move drops
    // the pin, since a version belongs to one orchestration.
    const isMoved = orchestration !== undefined && orchestration.id !== trigger.orchestrationId;
    const write = { id, tag, eventType: "OrchestrationTriggerChanged" };
    // Sending enabled as true makes the caller the runner, even if it was on before. If they
    // already were, runAsCaller adds no runAsSince and the earlier one stays.
    const changed = triggerTable.update(plane, caller, write, {
      ...change,
      ...(isMoved && {
        orchestrationId: orchestration.id,
        name: foldText(orchestration.name),
        snapshotId: null,
      }),
      ...(change.enabled && runAsCaller(plane, caller, trigger)),
    });
    // This looks at the merged record, because either the trigger's switch or its orchestration
    // may have changed. Throwing after the write is fine inside the transaction.
    requireSchedulable(changed, orchestrationTable.get(plane, caller, changed.orchestrationId));
    schedule(plane, changed);
    // A version is confirmed in nobody else's name. When a colleague's trigger is switched off, it
    // stays theirs and their confirmations are left alone.
    if (changed.runAsActorId === caller.actorId) confirmPresent(plane, caller, changed.orchestrationId);
    // A new cron expression on a schedule that is already on doesn't ask for the defaults again;
    // switching it on or moving it does.
    if (isMoved || !trigger.enabled) requireFilledForm(plane, caller, changed);
    if (trigger.runAsActorId !== changed.runAsActorId || isMoved) pruneConfirmations(plane, ownerOf(trigger));
    audit(plane, caller, "changed", changed);
    // The notices get the record from before the change, so they reach the former runner. With the
    // changed one, a takeover would be addressed to the caller and then dropped.
    if (change.enabled) tellOfColleague(plane, caller, trigger, "taken");
    else if (trigger.enabled) {
      // The old record also names the orchestration whose runs are waiting, which matters if the
      // same change has moved the trigger.
      endWaiting(plane, trigger);
      tellOfColleague(plane, caller, trigger, "off");
    }
    return { updated: changed };
  });
  return presentTrigger(plane, caller, updated);
}

/** Call it when a trigger is off or gone: what it has started, and what hasn't begun, doesn't any more. */
function endWaiting(
  plane: ControlPlane,
  { id, type, tenantId, workspaceId, orchestrationId }: StoredTrigger,
) {
  const of = type === "CRON" ? { scheduleId: id } : "calls";
  const code = "ORCHESTRATION_TRIGGER_DISABLED";
  requireLauncher(plane).endWaiting({ tenantId, workspaceId, orchestrationId, of, code });
}

/**
 * The member comes from the record that is passed. After a takeover, hand over the one from before
 * the change to reach the former runner.
 */
const ownerOf = ({ runAsActorId: actorId, tenantId, workspaceId }: StoredTrigger) => ({
  actorId,
  tenantId,
  workspaceId,
});

/**
 * It checks neither rights nor version, and opens no transaction: deleteTrigger does both first,
 * and a purge has no tag to compare.
 */
function removeTrigger(plane: ControlPlane, trigger: StoredTrigger): void {
  const { id, ...scope } = triggerOf(trigger);
  triggerTable.remove(plane, scope, { id, tag: null, eventType: "OrchestrationTriggerDeleted" });
  // The state is created at the first firing, or when the orchestration is switched off, so a
  // trigger may have none.
  if (triggerStateTable.find(plane, scope, id))
    triggerStateTable.remove(plane, scope, { id, tag: null, eventType: "OrchestrationTriggerDeleted" });
  plane.service(triggers).remove(triggerOf(trigger));
  pruneConfirmations(plane, ownerOf(trigger));
}

export function deleteTrigger(plane: ControlPlane, caller: WorkspaceCaller, id: string, tag: string): void {
  plane.transaction(() => {
    const trigger = requireOwn(plane, caller, id, tag);
    audit(plane, caller, "deleted", trigger);
    endWaiting(plane, trigger);
    tellOfColleague(plane, caller, trigger, "deleted");
    removeTrigger(plane, trigger);
  });
}

const triggersOf = (plane: ControlPlane, scope: WorkspaceScope, orchestrationId: string) =>
  triggerTable.list(plane, scope, { where: { orchestrationId } });

/**
 * The notice of a deletion and that of a failed start afterwards share this key. The time of
 * deletion is part of it, so restoring an orchestration and deleting it again makes a new key and
 * is told anew.
 */
const deletionKey = (orchestrationId: string, deletedAt: string | null) =>
  `orchestration-deleted:${orchestrationId}:${deletedAt}`;

/** Call it when an orchestration is switched off or goes to the trash, where nothing starts it. */
export function tellOwnersOfStop(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, deletedAt }: StoredOrchestration,
): void {
  for (const trigger of triggersOf(plane, caller, id)) {
    // A trigger that is off loses nothing by this, and the caller knows what they have just done.
    if (!trigger.enabled || trigger.runAsActorId === caller.actorId) continue;
    // The next firing is kept quiet in two ways: after a deletion by the shared key, after
    // switching off by the stored failure code, which fire then finds as already known.
    if (deletedAt !== null) {
      tellOfColleague(plane, caller, trigger, "flowDeleted", deletionKey(id, deletedAt));
      continue;
    }
    tellOfColleague(plane, caller, trigger, "flowOff");
    // Its next due time has no news for them.
    keepState(plane, trigger, { lastFailureCode: ORCHESTRATION_DISABLED });
  }
}

/** Call it when an orchestration is purged. */
export function removeTriggersOf(plane: ControlPlane, scope: WorkspaceScope, orchestrationId: string): void {
  for (const trigger of triggersOf(plane, scope, orchestrationId)) removeTrigger(plane, trigger);
}

/** Call it when an orchestration is renamed: lists are sorted by its name. */
export function renameTriggersOf(
  plane: ControlPlane,
  scope: WorkspaceScope,
  orchestrationId: string,
  name: string,
): void {
  // No tag is given, since the rename concerns the triggers at whatever version they are. The name
  // is folded as in addTrigger, or searching and sorting would mix two forms.
  for (const { id } of triggersOf(plane, scope, orchestrationId))
    triggerTable.update(
      plane,
      scope,
      { id, tag: null, eventType: "OrchestrationTriggerChanged" },
      { name: foldText(name) },
    );
}

/**
 * Its runs act under the caller's own membership, and keep to the published version that is given. Without one they
 * follow what the caller confirms, beginning with the active version.
 */
export function bindRunAs(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
  { snapshotId, grantId, grantVersion }: TriggerRunAsBinding,
): Promise<OrchestrationTrigger> {
  const { bound } = plane.transaction(() => {
    const trigger = requireOwn(plane, caller, id, tag);
    // The caller has to name their own membership at its current version: with version 4 stored, a
    // request that says 3 gets a 409. Nobody can bind a trigger to another member this way.
    const { version } = requireMembership(plane, caller, caller.workspaceId);
    if (grantId !== caller.actorId) throw new ApiError(403, "ORCHESTRATION_TRIGGER_GRANT_DENIED");
    if (grantVersion !== version) throw new ApiError(409, "ORCHESTRATION_TRIGGER_GRANT_CHANGED");
    // The pin and the orchestration are passed to the launcher together when it fires, so they
    // have to belong to each other.
    if (snapshotId && versionTable.get(plane, caller, snapshotId).orchestrationId !== trigger.orchestrationId)
      throw new ApiError(404, "ORCHESTRATION_VERSION_NOT_FOUND");
    const write = { id, tag, eventType: "OrchestrationTriggerChanged" };
    // An empty snapshotId counts as none and is stored as null, which also lifts an earlier pin.
    const runAs = { snapshotId: snapshotId || null, ...runAsCaller(plane, caller, trigger) };
    const changed = triggerTable.update(plane, caller, write, runAs);
    const { orchestrationId } = trigger;
    const { activeVersion } = orchestrationTable.get(plane, caller, orchestrationId);
    if (snapshotId) confirmCalled(plane, caller, snapshotId);
    // Without a pin, it is the active version itself that gets confirmed. With a pin, or with
    // nothing published yet, the confirmation is the same as when a trigger is created.
    if (snapshotId || !activeVersion) confirmPresent(plane, caller, orchestrationId);
    else confirmVersion(plane, caller, orchestrationId, activeVersion.snapshotId);
    if (trigger.runAsActorId !== caller.actorId) pruneConfirmations(plane, ownerOf(trigger));
    audit(plane, caller, "bound", changed);
    tellOfColleague(plane, caller, trigger, "taken");
    return { bound: changed };
  });
  return presentTrigger(plane, caller, bound);
}

export function rotateSecret(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
): IssuedWebhookSecret {
  return plane.transaction(() => {
    const trigger = requireOwn(plane, caller, id, tag);
    if (trigger.type !== "WEBHOOK") throw new ApiError(409, "ORCHESTRATION_TRIGGER_HAS_NO_SECRET");
    const write = { id, tag, eventType: "OrchestrationTriggerChanged" };
    // No field changes, because the token isn't part of the record. The update still puts the
    // rotation through the tag and leaves an event, as other changes do.
    triggerTable.update(plane, caller, write, {});
    audit(plane, caller, "secret-rotated", trigger);
    return { secret: plane.service(triggers).issueWebhook(triggerOf(trigger), { signed: false }).token };
  });
}

/**
 * Reading and repeating are separate: isReadable opens the delivery key and the preview, while
 * isRepeatable only decides whether the call is marked as one from before. Status, failure code
 * and times are shown either way.
 */
const presentDelivery = (
  delivery: WebhookDelivery,
  isReadable: boolean,
  isRepeatable: boolean,
): TriggerDelivery => {
  const { id, deliveryKey, failureCode, body, replayCount, createdAt, updatedAt } = delivery;
  return present({
    id,
    deliveryKey: (isReadable && deliveryKey) || undefined,
    status: failureCode === null ? "ACCEPTED" : "REJECTED",
    failureCode: failureCode ?? undefined,
    preview: isReadable ? redactSecrets(body.slice(0, PREVIEW_LENGTH)) : undefined,
    isFromBefore: isRepeatable ? undefined : true,
    replayCount,
    createdAt,
    updatedAt,
  });
};

export function pageDeliveries(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  { query, ...paging }: NumberedPageRequest & { readonly query?: string },
) {
  requireEditor(plane, caller);
  const trigger = triggerTable.get(plane, caller, id);
  // Administrators read all calls, and the runner those since they began to answer for the
  // trigger. Other editors get the rows without key and preview.
  const isReadable = (delivery: WebhookDelivery) =>
    readsCalls(caller, trigger) && (isAdministrator(caller) || !isFromBefore(trigger, delivery));
  // Whether anything was found would tell others what a call has brought.
  const since = isAdministrator(caller) ? "" : answeredSince(trigger);
  // The time goes along with the text, so a new runner can't find an earlier call by searching for
  // what was in it.
  const search = query ? { text: query, since } : undefined;
  const found = plane.service(triggers).listDeliveries(triggerOf(trigger), paging, search);
  // The total has to be emptied along with the items, as a count alone would confirm a guess.
  // Without a query, the same member does get the rows and their number.
  if (query && !readsCalls(caller, trigger)) return { ...found, items: [], total: 0 };
  const items = found.items.map((delivery) =>
    presentDelivery(delivery, isReadable(delivery), mayRepeat(plane, trigger, delivery)),
  );
  return { ...found, items };
}

export function replayDelivery(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  deliveryId: string,
  tag: string,
  reason: string,
): void {
  // This asks for the rights and the tag of a change, though the trigger's record isn't written.
  // The check on the delivery goes along as a function, because the service is what looks the
  // delivery up.
  const trigger = requireOwn(plane, caller, id, tag);
  plane
    .service(triggers)
    .replayDelivery(triggerOf(trigger), deliveryId, (delivery) => mayRepeat(plane, trigger, delivery));
  audit(plane, caller, "delivery-replayed", trigger, { deliveryId, reason: reason.trim() });
}

/**
 * Looks through all workspaces for enabled triggers whose runner has stopped working there. SQLite
 * reads a JSON true as 1, hence the comparison. The actorId given back is the runner's, and the
 * kind is "schedule" for webhooks as well.
 */
export const strandedTriggers = (plane: ControlPlane): StrandedWork[] =>
  allRows(
    plane,
    fragment`SELECT data FROM orchestration_triggers AS own WHERE data ->> '$.enabled' = 1
      AND ${hasStoppedWorking(fragment`own.workspace_id`, fragment`own.data ->> '$.runAsActorId'`)}`,
  ).map((row) => {
    const {
      id,
      tenantId,
      workspaceId,
      runAsActorId: actorId,
      orchestrationId,
    } = JSON.parse(String(row["data"])) as StoredTrigger;
    const name = orchestrationTable.find(plane, { tenantId, workspaceId }, orchestrationId)?.name ?? "";
    return { id, workspaceId, actorId, kind: "schedule", name };
  });

/** Nobody noted yet when somebody took one over; it can't have been later than its last change. */
export const noteTakenTriggers = `UPDATE orchestration_triggers
  SET data = json_set(data, '$.runAsSince', data ->> '$.updatedAt')
  WHERE data ->> '$.runAsActorId' <> data ->> '$.createdBy'`;

/** Those from before owners confirmed versions go on with what they start now. */
export function confirmVersionsOfTriggers(plane: ControlPlane): void {
  // This covers all workspaces and also triggers that are off. Each confirmation is made for the
  // trigger's runner, as there is no caller here.
  for (const row of plane.sql.all`SELECT data FROM orchestration_triggers`) {
    const trigger = JSON.parse(String(row["data"])) as StoredTrigger;
    confirmPresent(plane, ownerOf(trigger), trigger.orchestrationId);
  }
}

/** What a graph's entry gets of the occasion. */
function payloadOf(occasion: Occasion): unknown {
  if (occasion.kind === "SCHEDULE") return { scheduledAt: occasion.dueAt };
  // Trimmed of a byte order mark, too.
  const body = occasion.body.trim();
  // An empty body becomes an empty object, JSON its parsed value, and anything else stays text:
  // {"a":1} arrives as an object, hello as the string "hello". The body null arrives as the text
  // "null", since the fallback applies to it too.
  return body === "" ? {} : (parseGivenJson(body) ?? body);
}

/**
 * Runs under the runner's membership with the locale stored in the trigger, since no member is
 * signed in at that moment. It throws if the launcher refuses, and fire decides what becomes of
 * that.
 */
function start(plane: ControlPlane, trigger: StoredTrigger, occasion: Occasion): string {
  const { orchestrationId, runAsActorId: actorId, workspaceId, locale, snapshotId } = trigger;
  const caller = actAs(plane, { actorId, workspaceId, locale });
  const launcher = requireLauncher(plane);
  // A pinned version is asked for by its id; otherwise the launcher picks the one for unattended
  // runs.
  const form = snapshotId
    ? launcher.entryForm(caller, orchestrationId, snapshotId)
    : launcher.unattendedForm(caller, orchestrationId);
  // A webhook run names its delivery as the source, so it can be traced to the call. A scheduled
  // run names the trigger, and it alone gets a time zone and a due time.
  const { runId } = launcher.start(caller, {
    orchestrationId,
    entryInput: { snapshotId: form.snapshotId, input: form.defaultInput, fields: {} },
    isUnattended: true,
    ...(occasion.kind === "SCHEDULE" && { timeZone: trigger.timezone, dueAt: occasion.dueAt }),
    fileIds: [],
    source: {
      type: "TRIGGER_DELIVERY",
      id: occasion.kind === "WEBHOOK" ? occasion.deliveryId : trigger.id,
    },
    payload: payloadOf(occasion),
    isWebhook: occasion.kind === "WEBHOOK",
    isOrder: occasion.kind === "WEBHOOK",
  });
  return runId;
}

/**
 * Fields left out of the change keep their value. That is how switching off an orchestration can
 * set a failure code without making it look as if the trigger had fired.
 */
function keepState(
  plane: ControlPlane,
  { id, tenantId, workspaceId }: StoredTrigger,
  change: Partial<TriggerState>,
): void {
  const scope = { tenantId, workspaceId };
  const eventType = "OrchestrationTriggerFired";
  if (triggerStateTable.find(plane, scope, id))
    triggerStateTable.update(plane, scope, { id, tag: null, eventType }, change);
  else {
    // The first change fills up an empty state, which is stored under the trigger's own id.
    const state = { lastFiredAt: "", lastRunId: null, lastFailureCode: null, ...change };
    triggerStateTable.create(plane, scope, eventType, state, id);
  }
}

/**
 * A failed attempt counts as a firing too, so lastFiredAt moves with each outcome.
 */
const remember = (
  plane: ControlPlane,
  trigger: StoredTrigger,
  outcome: Omit<TriggerState, "lastFiredAt">,
): void => keepState(plane, trigger, { lastFiredAt: new Date(plane.now()).toISOString(), ...outcome });

function fire(plane: ControlPlane, { id, ...scope }: Trigger, occasion: Occasion): void {
  // The record is read anew, because the trigger may have been switched off or deleted since the
  // occasion was planned.
  const trigger = triggerTable.find(plane, scope, id);
  if (!trigger?.enabled) {
    // Somebody is waiting for an answer to a call, so it gets an error. A due time has nobody to
    // tell and just passes.
    if (occasion.kind === "WEBHOOK") throw new ApiError(409, "ORCHESTRATION_TRIGGER_DISABLED");
    return;
  }
  // Only a schedule gives way to a run that is still waiting. With CATCH_UP, and for calls, runs
  // queue up instead.
  const isCrowded =
    occasion.kind === "SCHEDULE" && trigger.misfirePolicy !== "CATCH_UP" && hasWaitingRun(plane, id);
  if (isCrowded) return skipTime(plane, trigger, occasion.dueAt);
  try {
    // The state is written outside this transaction. A start that fails can be undone as a whole
    // while its failure is still remembered below.
    const { lastRunId } = plane.transaction(() => ({ lastRunId: start(plane, trigger, occasion) }));
    remember(plane, trigger, { lastRunId, lastFailureCode: null });
  } catch (failure) {
    // A refused call is kept with its delivery.
    if (occasion.kind === "WEBHOOK") throw failure;
    // An ApiError is an expected refusal whose code is enough. Anything else is logged in full,
    // because the owner only gets a general code.
    if (!(failure instanceof ApiError))
      console.error(`[control-plane] The orchestration of trigger ${id} failed to start.`, failure);
    const code = failure instanceof ApiError ? failure.message : "ORCHESTRATION_START_FAILED";
    // Read this before remember overwrites the code. Two failures in a row with the same code
    // bring one notice; a start in between sets the code to null, so the next failure is told
    // again.
    const isKnown = triggerStateTable.find(plane, scope, id)?.lastFailureCode === code;
    remember(plane, trigger, { lastRunId: null, lastFailureCode: code });
    // Each time lost to a frozen workspace is recorded as missed, even when the owner has already
    // been told and gets no further notice.
    if (code === WORKSPACE_FROZEN) {
      const { orchestrationId, runAsActorId, locale } = trigger;
      const times = { first: occasion.dueAt, last: occasion.dueAt, count: 1 };
      const start = { ...scope, triggerId: id, orchestrationId, runAsActorId, locale };
      requireLauncher(plane).recordMissed({ ...start, times, reason: code });
    }
    if (isKnown) return;
    const deletedAt = orchestrationTable.find(plane, scope, trigger.orchestrationId)?.deletedAt;
    tellOwner(
      plane,
      trigger,
      "orchestration.runNotification.notStarted",
      (translate) => codeText(code, translate),
      // Whoever has heard of the deletion knows.
      deletedAt ? deletionKey(trigger.orchestrationId, deletedAt) : undefined,
    );
  }
}

/** One run of the schedule is at work, and another waits for its turn: more would only be later and later. */
function skipTime(plane: ControlPlane, trigger: StoredTrigger, dueAt: string): void {
  // The time is recorded as missed and the trigger's state stays as it was, since nothing was
  // attempted. The notice's key ends in the UTC day, so further overlaps on that day share it.
  const { id: triggerId, tenantId, workspaceId, orchestrationId, runAsActorId, locale } = trigger;
  const times = { first: dueAt, last: dueAt, count: 1 };
  const start = { tenantId, workspaceId, triggerId, orchestrationId, runAsActorId, locale, times };
  requireLauncher(plane).recordMissed({ ...start, reason: RUN_OVERLAP });
  tellOwner(
    plane,
    trigger,
    "orchestration.runNotification.missed",
    (translate) => runFailureText(RUN_OVERLAP, translate),
    `overlaps:${triggerId}:${new Date(plane.now()).toISOString().slice(0, 10)}`,
  );
}

/**
 * Each value completes a translation key under orchestration.triggers.told, so a new one needs a
 * text of that name.
 */
type ColleaguesAct = "off" | "deleted" | "flowOff" | "flowDeleted" | "taken";

/** Nobody's trigger stops or changes hands behind their back. */
function tellOfColleague(
  plane: ControlPlane,
  { actorId, workspaceId }: WorkspaceCaller,
  trigger: StoredTrigger,
  what: ColleaguesAct,
  key?: string,
): void {
  // Callers needn't compare the members themselves: whoever acts on their own trigger gets no
  // notice.
  if (trigger.runAsActorId === actorId) return;
  const actor = findAppearance(plane, workspaceId, actorId)?.displayName ?? "";
  // Each act has a title of its own, while the body only tells a takeover from the four ways of
  // stopping.
  const outcome =
    what === "taken" ? "orchestration.triggers.told.theirs" : "orchestration.triggers.told.stopped";
  tellOwner(
    plane,
    trigger,
    `orchestration.triggers.told.${what}`,
    (translate) => translate(outcome, { actor }),
    key,
    actor,
  );
}

/**
 * The notice goes to the runner named in the record that is passed, so callers choose the
 * recipient by handing over the old or the new one.
 */
function tellOwner(
  plane: ControlPlane,
  { workspaceId, orchestrationId, runAsActorId, locale, tenantId }: StoredTrigger,
  title:
    | "orchestration.runNotification.notStarted"
    | "orchestration.runNotification.missed"
    | `orchestration.triggers.told.${ColleaguesAct}`,
  body: NewNotification["title"],
  key?: string,
  actor = "",
): void {
  const name = orchestrationTable.find(plane, { tenantId, workspaceId }, orchestrationId)?.name ?? "";
  // Texts are given as functions, so they can be put into the recipient's language, with the
  // trigger's locale as the fallback. After a deletion the target carries no id, as the
  // orchestration is in the trash.
  plane.service(notifier).notify({
    workspaceId,
    recipientIds: [runAsActorId],
    kind: "EXECUTION",
    source: "AUTOMATION",
    always: true,
    title: (translate) => translate(title, { name, actor }),
    body,
    fallbackLocale: locale,
    target: {
      type: "ORCHESTRATION",
      ...(title !== "orchestration.triggers.told.flowDeleted" && { id: orchestrationId }),
    },
    completed: true,
    ...(key && { key }),
  });
}

/**
 * Handles a whole stretch of missed times with one record and one notice, where skipTime deals
 * with a single one.
 */
function miss(plane: ControlPlane, { id, ...scope }: Trigger, times: MissedTimes): void {
  const trigger = triggerTable.find(plane, scope, id);
  // A flow that is off would have missed nothing.
  if (!trigger?.enabled || obstacleOf(orchestrationTable.find(plane, scope, trigger.orchestrationId))) return;
  const { orchestrationId, runAsActorId, locale, timezone: timeZone } = trigger;
  requireLauncher(plane).recordMissed({
    ...scope,
    triggerId: id,
    orchestrationId,
    runAsActorId,
    locale,
    times,
  });
  // The times are written in the trigger's own time zone, but the key goes by the UTC day.
  tellOwner(
    plane,
    trigger,
    "orchestration.runNotification.missed",
    (translate, format) => missedTimesText(times, translate, format, timeZone),
    `missed:${id}:${new Date(plane.now()).toISOString().slice(0, 10)}`,
  );
}

/** What the workspace's policy says of a call, before anything of it is kept. */
function admit(plane: ControlPlane, trigger: Trigger, address: string): void {
  // The order matters: calls refused by the switch or by their source never reach countAttempt, so
  // they use up nothing of the limit.
  const policy = workspacePolicy(plane, trigger);
  if (!policy.webhooksEnabled) throw new ApiError(403, "ORCHESTRATION_WEBHOOKS_DISABLED");
  if (!isSourceAllowed(policy.webhookSourceCidrs, address))
    throw new ApiError(403, "ORCHESTRATION_WEBHOOK_SOURCE_DENIED");
  // The count is kept for the workspace, not for each webhook. With a maximum of 60, two webhooks
  // with 30 calls each within a minute have used it up together.
  const limit = {
    name: "orchestration-webhooks",
    maximum: policy.webhookRateLimitPerMinute,
    withinMs: 60_000,
    code: "ORCHESTRATION_WEBHOOK_RATE_LIMITED",
  };
  countAttempt(plane, limit, trigger.workspaceId);
}

/**
 * The service passes only a trigger's key, so fire and miss load the record themselves and work
 * with its current fields.
 */
export const orchestrationTriggerOwner = (plane: ControlPlane): TriggerOwner => ({
  type: TRIGGER_TYPE,
  webhookPath: WEBHOOK_PATH,
  admit: (trigger, address) => admit(plane, trigger, address),
  fire: (trigger, occasion) => fire(plane, trigger, occasion),
  miss: (trigger, times) => miss(plane, trigger, times),
});
