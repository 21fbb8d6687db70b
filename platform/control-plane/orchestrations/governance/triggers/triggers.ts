/*
 * Creates, changes, lists and removes the triggers of orchestrations. Each change runs in one
 * transaction that checks rights, writes the row, and brings the schedule, the confirmed versions,
 * the waiting runs and the audit record in line with it, so a late refusal undoes the earlier
 * steps. The presentation for clients awaits the plane's origin and therefore follows after the
 * transaction. Further functions react to an orchestration being stopped, renamed or purged, and
 * the last ones look after triggers across workspaces.
 */
import type {
  CreatedOrchestrationTrigger,
  IssuedWebhookSecret,
  OrchestrationTrigger,
  OrchestrationTriggerChange,
  OrchestrationTriggerDraft,
  TriggerRunAsBinding,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { isFilledText, isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import { foldText } from "../../../agents/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../../module.ts";
import type { StrandedWork } from "../../../memberships/services.ts";
import { allRows, fragment, joinFragments } from "../../../storage/fragments.ts";
import type { NumberedPageRequest } from "../../../storage/paging.ts";
import { field, type WorkspaceScope } from "../../../storage/records.ts";
import { triggers } from "../../../triggers/services.ts";
import { hasStoppedWorking, requireMembership } from "../../../workspaces/membership.ts";
import { canEdit, requirePresent } from "../../access.ts";
import { requireLauncher } from "../../services.ts";
import { confirmCalled, confirmPresent, confirmVersion, pruneConfirmations } from "../../confirmations.ts";
import { orchestrationTable, versionTable, type StoredOrchestration } from "../../store.ts";
import { triggerStateTable, triggerTable, type StoredTrigger } from "../store.ts";
import { deletionKey, tellOfColleague } from "./owners.ts";
import {
  audit,
  isConfigurator,
  keepState,
  obstacleOf,
  ORCHESTRATION_DISABLED,
  ownerOf,
  readsCalls,
  requireConfigurator,
  requireOwn,
  triggerOf,
  WEBHOOK_PATH,
} from "./trigger.ts";

const WEBHOOK_COMPONENT = "native.webhook";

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

/** A schedule that starts nothing would only look like one. */
function requireSchedulable(
  { type, enabled }: Pick<StoredTrigger, "type" | "enabled">,
  orchestration: StoredOrchestration,
): void {
  // Only a schedule that is switched on is held to this. A webhook may be on while its
  // orchestration can't start, and a schedule that is off may point at an unpublished one.
  const obstacle = type === "CRON" && enabled && obstacleOf(orchestration);
  if (obstacle) throw new ApiError(409, obstacle);
}

/** Call it when a schedule is switched on, or starts something else from now on. */
function requireFilledForm(plane: ControlPlane, caller: WorkspaceCaller, trigger: StoredTrigger): void {
  const { type, enabled, orchestrationId, snapshotId } = trigger;
  if (type === "CRON" && enabled)
    requireLauncher(plane).requireDefaults(caller, orchestrationId, { snapshotId: snapshotId ?? undefined });
}

/** Its schedule follows what the trigger says now. */
function schedule(plane: ControlPlane, trigger: StoredTrigger): void {
  // Call it after the row is written and inside the same transaction: an unusable expression
  // throws, and the row must go back with it. Webhooks have no schedule and return at once.
  const { type, configuration, timezone: timeZone, misfirePolicy, maxCatchUp, enabled } = trigger;
  if (type !== "CRON") return;
  const { expression } = configuration;
  if (!isFilledText(expression)) throw new ApiError(422, "TRIGGER_SCHEDULE_INVALID");
  // Sets the schedule from the trigger's fields, or clears it with undefined. A disabled trigger
  // goes through both: set first, so that the service can refuse its expression, then cleared, so
  // that nothing comes due.
  const set = (on: boolean) =>
    plane
      .service(triggers)
      .setSchedule(triggerOf(trigger), on ? { expression, timeZone, misfirePolicy, maxCatchUp } : undefined);
  // One that is off must be sound as well.
  set(true);
  if (!enabled) set(false);
}

async function presentTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  trigger: StoredTrigger,
): Promise<OrchestrationTrigger> {
  // The underscored names are taken out only to keep them from the answer; whatever else is stored
  // on the trigger reaches the client through the remaining fields. A new internal field has to be
  // taken out here too.
  const { orchestrationId, name: _name, locale: _locale, runAsSince: _since, snapshotId, ...shown } = trigger;
  const { tenantId: _tenant, workspaceId: _workspace, ...fields } = shown;
  const state = triggerStateTable.find(plane, trigger, trigger.id);
  const orchestration = orchestrationTable.find(plane, trigger, orchestrationId);
  const obstacle = obstacleOf(orchestration);
  // An offer to the client, not the check itself: changes are judged again when they are
  // requested. With the orchestration gone, CHANGE isn't offered.
  const mayChange =
    orchestration !== undefined &&
    canEdit(plane, caller) &&
    isConfigurator(plane, caller, trigger.type, orchestration);
  // While the trigger is on, a present obstacle outranks the stored failure code: after a run that
  // went well, a switched-off orchestration still shows as disabled. One that is off shows its
  // last stored failure. No next due time is given as long as an obstacle stands.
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
  /**
   * ALL, the default, sets no condition. ENABLED asks for triggers that are on, and any other
   * value for those that are off.
   */
  readonly status?: string;
  readonly type?: string;
  /**
   * Only createdAt and name are accepted; anything else sorts by updatedAt.
   */
  readonly sortBy?: string;
  /**
   * Descending unless it is exactly "ascending".
   */
  readonly direction?: string;
  /**
   * Searched in the trigger's folded copy of the orchestration's name, so it is folded in the same
   * way first.
   */
  readonly query?: string;
  /**
   * Compared with who created the trigger, not with whom it runs as.
   */
  readonly actorId?: string;
  readonly definitionId?: string;
  /**
   * Together with the end, it bounds the last change, not the creation. This start is inclusive.
   * It must be a date that can be parsed, as toISOString throws on others.
   */
  readonly from?: string;
  /**
   * Exclusive: to cover a whole day, give the start of the next one.
   */
  readonly to?: string;
}

export async function pageTriggers(plane: ControlPlane, caller: WorkspaceCaller, request: PageRequest) {
  const { status = "ALL", type = "ALL", sortBy, direction, query = "", from, to, ...rest } = request;
  const { actorId, definitionId, page, pageSize } = rest;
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
  // Presenting waits on each trigger, and Promise.all keeps the page's order whichever is ready
  // first.
  return {
    ...found,
    items: await Promise.all(found.items.map((each) => presentTrigger(plane, caller, each))),
  };
}

function addTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { definitionId: orchestrationId, ...draft }: OrchestrationTriggerDraft,
): { readonly trigger: StoredTrigger; readonly secret?: string } {
  // The checks at the start need no row; the schedule and the form are judged on the row just
  // created. If either is refused, the transaction takes the new trigger back.
  return plane.transaction(() => {
    const orchestration = requirePresent(plane, caller, orchestrationId);
    requireConfigurator(plane, caller, draft.type, orchestration);
    requireSchedulable(draft, orchestration);
    // The creator is also the first to answer for its runs. No runAsSince is set, so createdAt
    // marks the start of that. The name is a folded copy of the orchestration's, kept for
    // searching and sorting, and must be renewed with every rename.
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
    // Without a snapshot of its own, the trigger follows the version its owner has confirmed, so
    // the caller confirms the present one here.
    confirmPresent(plane, caller, orchestrationId);
    requireFilledForm(plane, caller, trigger);
    audit(plane, caller, "created", trigger, { type: draft.type });
    if (draft.type !== "WEBHOOK") return { trigger };
    // The token leaves through this result only; the presented trigger doesn't contain it. A new
    // one comes from rotating the secret.
    const { token } = plane.service(triggers).issueWebhook(triggerOf(trigger), { signed: false });
    return { trigger, secret: token };
  });
}

export async function createTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  draft: OrchestrationTriggerDraft,
): Promise<CreatedOrchestrationTrigger> {
  // A schedule has no secret, and the field is then missing rather than undefined.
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
  // Any webhook trigger counts, even one that is switched off, so publishing again neither adds a
  // second nor switches it on. No secret is returned for it.
  const [existing] = triggerTable.list(plane, caller, { where: { orchestrationId, type: "WEBHOOK" } }, 1);
  if (existing) return { triggerId: existing.id, created: false };
  // The schedule's fields have to be filled but do nothing for a webhook. The caller's right to
  // configure webhooks is still checked on this way.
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

/** Whoever changes what a trigger starts answers for its runs. One that is off starts nothing. */
export function updateTrigger(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
  { definitionId, ...change }: OrchestrationTriggerChange,
): Promise<OrchestrationTrigger> {
  // The trigger from before and the changed row are both needed to the end: the first tells who
  // and what is left behind, the second what holds from now on.
  const { updated } = plane.transaction(() => {
    const trigger = requireOwn(plane, caller, id, tag);
    const orchestration = definitionId ? requirePresent(plane, caller, definitionId) : undefined;
    // Asked again for the new target, because the right to configure a webhook may depend on who
    // created that orchestration.
    if (orchestration) requireConfigurator(plane, caller, trigger.type, orchestration);
    // Naming the orchestration the trigger already has is no move, and so keeps its snapshot.
    const isMoved = orchestration !== undefined && orchestration.id !== trigger.orchestrationId;
    const write = { id, tag, eventType: "OrchestrationTriggerChanged" };
    // A move drops the snapshot, which is a version of the former orchestration. Sending enabled
    // as true makes the caller the run-as actor even if the trigger was on already; switching it
    // off leaves the actor as it was.
    const changed = triggerTable.update(plane, caller, write, {
      ...change,
      ...(isMoved && {
        orchestrationId: orchestration.id,
        name: foldText(orchestration.name),
        snapshotId: null,
      }),
      ...(change.enabled && runAsCaller(plane, caller, trigger)),
    });
    // Judged on the row as written, so that a new target and a new enabled state count together.
    requireSchedulable(changed, orchestrationTable.get(plane, caller, changed.orchestrationId));
    schedule(plane, changed);
    // Somebody who switches off a colleague's trigger doesn't answer for its runs, and confirms
    // nothing.
    if (changed.runAsActorId === caller.actorId) confirmPresent(plane, caller, changed.orchestrationId);
    // Other changes to a schedule that is already on start the same thing as before, so its form
    // isn't asked about again.
    if (isMoved || !trigger.enabled) requireFilledForm(plane, caller, changed);
    // The old row names the actor whose confirmations may have lost their purpose: if B takes over
    // A's trigger, A's are pruned. After a move this holds for an unchanged owner as well.
    if (trigger.runAsActorId !== changed.runAsActorId || isMoved) pruneConfirmations(plane, ownerOf(trigger));
    audit(plane, caller, "changed", changed);
    if (change.enabled) tellOfColleague(plane, caller, trigger, "taken");
    else if (trigger.enabled) {
      // Takes the old row, as what still waits was started for the orchestration the trigger had
      // until now, even if the same change moves it.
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
  // A schedule's runs have the trigger's id as their source and can be found by it. A call's run
  // has its delivery's id instead, so it is asked for as one of the orchestration's calls.
  const of = type === "CRON" ? { scheduleId: id } : "calls";
  const code = "ORCHESTRATION_TRIGGER_DISABLED";
  requireLauncher(plane).endWaiting({ tenantId, workspaceId, orchestrationId, of, code });
}

/**
 * Needs a transaction around it to be all or nothing. It checks no rights and tells nobody; that
 * is up to its callers.
 */
function removeTrigger(plane: ControlPlane, trigger: StoredTrigger): void {
  const { id, ...scope } = triggerOf(trigger);
  triggerTable.remove(plane, scope, { id, tag: null, eventType: "OrchestrationTriggerDeleted" });
  // The state exists only once something was noted, so a trigger that never fired may have none.
  if (triggerStateTable.find(plane, scope, id))
    triggerStateTable.remove(plane, scope, { id, tag: null, eventType: "OrchestrationTriggerDeleted" });
  plane.service(triggers).remove(triggerOf(trigger));
  // Comes after the removal, so that the trigger no longer counts among those of its owner.
  pruneConfirmations(plane, ownerOf(trigger));
}

export function deleteTrigger(plane: ControlPlane, caller: WorkspaceCaller, id: string, tag: string): void {
  plane.transaction(() => {
    // Audit, waiting runs and notice all work with this copy, so they are done for the trigger as
    // it was, and are undone together if the removal fails.
    const trigger = requireOwn(plane, caller, id, tag);
    audit(plane, caller, "deleted", trigger);
    endWaiting(plane, trigger);
    tellOfColleague(plane, caller, trigger, "deleted");
    removeTrigger(plane, trigger);
  });
}

const triggersOf = (plane: ControlPlane, scope: WorkspaceScope, orchestrationId: string) =>
  triggerTable.list(plane, scope, { where: { orchestrationId } });

/** Call it when an orchestration is switched off or goes to the trash, where nothing starts it. */
export function tellOwnersOfStop(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, deletedAt }: StoredOrchestration,
): void {
  for (const trigger of triggersOf(plane, caller, id)) {
    // Nobody needs telling of their own act, or of a trigger that was off anyway. Their stored
    // state is left alone too.
    if (!trigger.enabled || trigger.runAsActorId === caller.actorId) continue;
    if (deletedAt !== null) {
      // The key is the one a failed start would use later, which marks both as the same news.
      tellOfColleague(plane, caller, trigger, "flowDeleted", deletionKey(id, deletedAt));
      continue;
    }
    // Noting the code makes it a known one: if the next due time fails with the same code, firing
    // updates the state but stops before the notice.
    tellOfColleague(plane, caller, trigger, "flowOff");
    // Its next due time has no news for them.
    keepState(plane, trigger, { lastFailureCode: ORCHESTRATION_DISABLED });
  }
}

/** Call it when an orchestration is purged. */
export function removeTriggersOf(plane: ControlPlane, scope: WorkspaceScope, orchestrationId: string): void {
  // No tags and no rights are asked for, and the owners get no notice from here.
  for (const trigger of triggersOf(plane, scope, orchestrationId)) removeTrigger(plane, trigger);
}

/** Call it when an orchestration is renamed: lists are sorted by its name. */
export function renameTriggersOf(
  plane: ControlPlane,
  scope: WorkspaceScope,
  orchestrationId: string,
  name: string,
): void {
  // Folded as on creation, since searches compare with the folded form. Without this the trigger
  // would go on being found and sorted under the former name.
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
  // The caller can bind a trigger only to themselves. The grant is their own membership, named by
  // their actor id and the version they last saw, and all of it is checked before anything is
  // written.
  const { bound } = plane.transaction(() => {
    const trigger = requireOwn(plane, caller, id, tag);
    const { version } = requireMembership(plane, caller, caller.workspaceId);
    if (grantId !== caller.actorId) throw new ApiError(403, "ORCHESTRATION_TRIGGER_GRANT_DENIED");
    // If the client showed version 3 of the membership and it is now 4, the caller would be
    // agreeing to rights other than those they saw, so they must look again.
    if (grantVersion !== version) throw new ApiError(409, "ORCHESTRATION_TRIGGER_GRANT_CHANGED");
    // The lookup alone would accept a version of another orchestration in the workspace.
    if (snapshotId && versionTable.get(plane, caller, snapshotId).orchestrationId !== trigger.orchestrationId)
      throw new ApiError(404, "ORCHESTRATION_VERSION_NOT_FOUND");
    const write = { id, tag, eventType: "OrchestrationTriggerChanged" };
    // An empty snapshot id is stored as null, which means following confirmed versions. When the
    // caller is already the run-as actor, runAsSince stays untouched, so older deliveries don't
    // become hidden from them.
    const runAs = { snapshotId: snapshotId || null, ...runAsCaller(plane, caller, trigger) };
    const changed = triggerTable.update(plane, caller, write, runAs);
    const { orchestrationId } = trigger;
    const { activeVersion } = orchestrationTable.get(plane, caller, orchestrationId);
    // A given snapshot is confirmed with what it calls, and the orchestration's present state
    // besides. Without one, the active version is confirmed by its snapshot id; if nothing is
    // published yet, the present state is all there is to confirm.
    if (snapshotId) confirmCalled(plane, caller, snapshotId);
    if (snapshotId || !activeVersion) confirmPresent(plane, caller, orchestrationId);
    else confirmVersion(plane, caller, orchestrationId, activeVersion.snapshotId);
    if (trigger.runAsActorId !== caller.actorId) pruneConfirmations(plane, ownerOf(trigger));
    audit(plane, caller, "bound", changed);
    // Given the old row, so that the former owner is the one who hears of it.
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
    // Schedules aren't called from outside and never got a token.
    if (trigger.type !== "WEBHOOK") throw new ApiError(409, "ORCHESTRATION_TRIGGER_HAS_NO_SECRET");
    const write = { id, tag, eventType: "OrchestrationTriggerChanged" };
    // No field changes; the write is made for its event and its check of the tag, and comes before
    // the new token is issued.
    triggerTable.update(plane, caller, write, {});
    audit(plane, caller, "secret-rotated", trigger);
    return { secret: plane.service(triggers).issueWebhook(triggerOf(trigger), { signed: false }).token };
  });
}

/**
 * Finds triggers that are switched on but whose run-as actor has stopped working in the workspace.
 * It looks through all workspaces, not those of one caller. SQLite gives a JSON true as 1 with
 * ->>, hence the comparison with 1.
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
    // The query isn't bound to one workspace, so each lookup takes its scope from the row. A
    // missing orchestration gives an empty name instead of dropping the entry.
    const name = orchestrationTable.find(plane, { tenantId, workspaceId }, orchestrationId)?.name ?? "";
    return { id, workspaceId, actorId, kind: "schedule", name };
  });

/** Nobody noted yet when somebody took one over; it can't have been later than its last change. */
export const noteTakenTriggers = `UPDATE orchestration_triggers
  SET data = json_set(data, '$.runAsSince', data ->> '$.updatedAt')
  WHERE data ->> '$.runAsActorId' <> data ->> '$.createdBy'`;

/** Those from before owners confirmed versions go on with what they start now. */
export function confirmVersionsOfTriggers(plane: ControlPlane): void {
  // Goes through the triggers of all workspaces, including those that are off, and confirms in the
  // name of each one's owner, as there is no caller here.
  for (const row of plane.sql.all`SELECT data FROM orchestration_triggers`) {
    const trigger = JSON.parse(String(row["data"])) as StoredTrigger;
    confirmPresent(plane, ownerOf(trigger), trigger.orchestrationId);
  }
}
