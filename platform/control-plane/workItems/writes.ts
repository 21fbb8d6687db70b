/*
 * Creates, changes and deletes work items and tells those concerned. A change is merged and
 * validated by applyChange, saved, and then compared with the previous item; the difference
 * decides the timeline entries, the audit record, the notices and which agents stop. createItem
 * sends a blank item through the same validation, and deleteItem detaches children through
 * writeItem. followExecution goes past validation and sets a status directly. The functions keep
 * no state of their own between calls, so their order matters: an item is saved before others hear
 * of it, and agents are stopped last.
 */
import { isOneOf, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkTimelineType } from "@corvane/client-sdk/workItems/collaboration.ts";
import { keepsConversation } from "@corvane/client-sdk/workItems/intents.ts";
import {
  HUMAN_DECISIONS,
  type WorkActor,
  type WorkItemStatus,
} from "@corvane/client-sdk/workItems/vocabulary.ts";
import { descriptionTextKind } from "@corvane/client-sdk/text/textKind.ts";
import { agentDirectory } from "../agents/services.ts";
import { executionQueue, REASSIGNED } from "../executions/services.ts";
import { deleteUnusedFilesOf } from "../files/fileStore.ts";
import { recordAudit, type NewAuditRecord } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { notifier } from "../notifications/services.ts";
import { workspaceRedaction } from "../desensitization/services.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requireLauncher } from "../orchestrations/services.ts";
import { requireNotArchived, requireProject } from "../projects/services.ts";
import { fragment } from "../storage/fragments.ts";
import { findAppearance } from "../workspaces/membership.ts";
import {
  addEntry,
  announceChange,
  announceCollaboration,
  callerActor,
  notify,
  subscribeAutomatically,
  subscriberIds,
} from "./activity.ts";
import { withFullText } from "./fullText.ts";
import { mayDelete, type NamedActor } from "./presenter.ts";
import { mayMoveFrom } from "./relatives.ts";
import { changeWithinRequest } from "./requests.ts";
import {
  COMMENT_FILE_OWNER,
  WORK_ITEM_FILE_OWNER,
  workSquads,
  type AskingRun,
  type WorkItem,
  type WorkItemChange,
} from "./services.ts";
import {
  currentTime,
  isRequest,
  isVisibleTo,
  loadItem,
  projectOf,
  requireItem,
  saveItem,
  selectItems,
} from "./store.ts";
import { changedUserTexts } from "./userTexts.ts";
import { workersSince } from "./workers.ts";

/** All of these run inside their caller's transaction. */

export const unfinishedExecutions = (plane: ControlPlane, { workspaceId, id }: WorkItem, workerId?: string) =>
  plane.service(executionQueue).list({ workspaceId, workItemId: id, workerId, unfinished: true });

/**
 * The same answer whether no squad service is there or the member isn't found in the workspace, so
 * a client can't tell the two apart by the code.
 */
const assigneeUnavailable = () => new ApiError(422, "WORK_ASSIGNEE_UNAVAILABLE");

export function requireSquad(plane: ControlPlane, caller: WorkspaceCaller, squadId: string, task?: string) {
  // Of several services the last one listed is used. With none, at(-1) gives undefined and
  // assigning a squad ends in a 422.
  const squadOf = plane.services(workSquads).at(-1);
  if (!squadOf) throw assigneeUnavailable();
  return squadOf(caller, squadId, task);
}

/**
 * Turns a type and id into the entry that is stored, with the name of the moment. applyChange
 * keeps the entry of whoever is assigned already, so neither the name nor the right to assign is
 * looked up again for them.
 */
export function requireAssignable(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { type, id }: WorkActor,
): WorkItem["assignees"][number] {
  if (type === "ORCHESTRATION") {
    const launcher = requireLauncher(plane);
    // The form itself isn't needed; whatever this call throws ends the assignment before an entry
    // is built.
    launcher.entryForm(caller, id);
    return { type, id, name: launcher.list(caller).find((each) => each.id === id)?.name ?? "" };
  }
  if (type === "SQUAD") return { type, id, name: requireSquad(plane, caller, id).name };
  // The directory's kind is stored, not the type that was asked for, so an id sent with the wrong
  // worker type is still recorded as what it is.
  if (type !== "MEMBER") {
    const { workerKind, name } = plane.service(agentDirectory).require(caller, id, "USE");
    return { type: workerKind, id, name };
  }
  const member = findAppearance(plane, caller.workspaceId, id);
  if (!member) throw assigneeUnavailable();
  return { type, id, name: member.displayName };
}

/**
 * Refuses a parent that would make the item its own ancestor. With A above B above C, putting A
 * under C visits C, B and then A, which throws. An item named as its own parent fails in the first
 * round.
 */
function requireParent(plane: ControlPlane, caller: WorkspaceCaller, id: string, parentId: string): void {
  // Only the new parent is looked up with the caller; the ancestors above it are loaded without,
  // so the climb doesn't stop at one the caller may not see.
  let ancestor: WorkItem | undefined = requireItem(plane, caller, parentId);
  for (; ancestor; ancestor = loadItem(plane, ancestor.parentId)) {
    if (ancestor.id === id) throw new ApiError(422, "WORK_HIERARCHY_CYCLE");
  }
}

/**
 * Cancelled work counts as finished just as done work does: it no longer blocks what depends on
 * it.
 */
const isClosed = ({ status }: Pick<WorkItem, "status">) => isOneOf(status, ["DONE", "CANCELLED"]);

/** Somebody can't go on by themselves. */
const isHandedBack = ({ status }: Pick<WorkItem, "status">) => isOneOf(status, ["IN_REVIEW", "BLOCKED"]);

/** Whoever has asked for the work decides on it, unless they have moved it there themselves. */
const deciderOf = (item: Pick<WorkItem, "status" | "createdBy">, actorId: string): string | undefined =>
  isHandedBack(item) && item.createdBy !== actorId ? item.createdBy : undefined;

/** The item with the change. Only what is new is validated, so that a member who has left blocks no edit. */
function applyChange(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  change: WorkItemChange,
): WorkItem {
  // A null in the change overwrites the old value and is then filtered out, which is how a field
  // is cleared: deleteItem passes parentId null to detach a child.
  const fields = Object.entries({ ...item, ...present(change) }).filter(([, value]) => value !== null);
  const next = Object.fromEntries(fields) as unknown as WorkItem;
  const { projectId, parentId, startDate, dueDate, conversationExecutorId } = next;
  // Compares the merged item, so moving one end is checked against the stored other end. The
  // values are compared as text, and equal ones pass.
  if (startDate && dueDate && startDate > dueDate) throw new ApiError(422, "WORK_ITEM_DATE_RANGE_INVALID");
  // Only switching it on needs the service's consent. An item that has it already stays editable
  // if the answer has changed since.
  const startsRedacting = next.desensitizationEnabled && !item.desensitizationEnabled;
  if (startsRedacting && !plane.service(workspaceRedaction)(caller))
    throw new ApiError(409, "DESENSITIZATION_TENANT_DISABLED");
  // Looked up with the caller's rights only if the project is new to the item. The project that
  // createItem inherits is already in its blank item and so isn't checked here.
  if (projectId && projectId !== item.projectId) requireNotArchived(requireProject(plane, caller, projectId));
  if (parentId && parentId !== item.parentId) requireParent(plane, caller, item.id, parentId);
  // Agents can be put to work without being assignees, as executor of the conversation or as
  // workers of the task, so both places are read for old and new.
  const workersOf = (of: WorkItem) =>
    [of.conversationExecutorId ?? [], of.taskCollaboration?.workerIds ?? []].flat();
  for (const id of workersOf(next)) {
    if (!workersOf(item).includes(id)) plane.service(agentDirectory).require(caller, id, "USE");
  }
  // Ids that differ only in case become one entry: a member "Ab" followed by an agent "ab" leaves
  // "ab" with the type AGENT, since the later type wins.
  const byId = new Map(next.assignees.map(({ type, id }) => [id.toLowerCase(), type]));
  const assignees = [...byId].map(
    ([id, type]) =>
      item.assignees.find((each) => each.id === id) ?? requireAssignable(plane, caller, { type, id }),
  );
  // Ends the conversation only if the change touches the assignees, names no new executor, and the
  // resulting assignees don't keep it. An edit of the title alone never drops the executor.
  const endsConversation =
    change.assignees !== undefined && !change.conversationExecutorId && !keepsConversation(assignees);
  const changed = {
    ...next,
    userTexts: changedUserTexts(item, next, change),
    assignees,
    conversationExecutorId: endsConversation ? undefined : conversationExecutorId,
    deciderId: next.status === item.status ? item.deciderId : deciderOf(next, caller.actorId),
    updatedAt: currentTime(plane),
  };
  // Works on the assignees and executor as settled above, not on those asked for, and uses the
  // same moment as updatedAt.
  return present({ ...changed, workersSince: workersSince(item, changed, changed.updatedAt) });
}

/**
 * The child's own parentId picks the parent, so for an unlinking the caller must pass the child as
 * it was before. Without a parent nothing is written.
 */
function announceToParent(
  plane: ControlPlane,
  actor: NamedActor,
  child: WorkItem,
  type: "WORK_CHILD_LINKED" | "WORK_CHILD_UNLINKED",
): void {
  const parent = loadItem(plane, child.parentId);
  if (parent) addEntry(plane, parent, actor, type, child.identifier);
}

/**
 * Looks both ways: items that this one blocks and items that block it. One that does both comes
 * back once.
 */
const linkedItems = (plane: ControlPlane, id: string): WorkItem[] =>
  selectItems(
    plane,
    fragment`id IN (SELECT work_item_id FROM work_dependencies WHERE blocker_id = ${id}
      UNION SELECT blocker_id FROM work_dependencies WHERE work_item_id = ${id})`,
  );

/**
 * Two rows are equal if their JSON is, assignee names and order included. The list has to match
 * what relatives show: a field left out here changes without them hearing of it.
 */
const rowOf = ({ title, status, priority, assignees, dueDate }: WorkItem) =>
  JSON.stringify([title, status, priority, assignees, dueDate]);

/** The pages of its parent and of its dependencies show the item as a row. */
function announceToRelatives(plane: ControlPlane, previous: WorkItem, item: WorkItem): void {
  // An edited description, for example, leaves the row as it was and causes no announcements.
  if (rowOf(previous) === rowOf(item)) return;
  for (const relative of [loadItem(plane, item.parentId), ...linkedItems(plane, item.id)])
    if (relative) announceCollaboration(plane, relative, "RELATIVE_CHANGED");
}

/**
 * Reaches only members who weren't on the item before; createItem passes an empty list, so there
 * each assigned member is new.
 */
function welcomeAssignees(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  previous: WorkItem["assignees"],
): void {
  const to = item.assignees
    .filter(({ type, id }) => type === "MEMBER" && !previous.some((each) => each.id === id))
    .map(({ id }) => id);
  // Subscribing comes before the notices, so that a new assignee already follows the item when
  // told of it.
  for (const id of to) subscribeAutomatically(plane, item, id, "ASSIGNEE");
  const notice = {
    by: callerActor(plane, caller),
    body: item.description,
    bodyKind: descriptionTextKind(item),
    locale: caller.locale,
  };
  // An orchestration does nothing until these have answered.
  const isAwaited = (id: string) => item.awaitedActorIds?.includes(id) ?? false;
  // The new members are split in two, so none gets both notices. If m1 and m2 are added and only
  // m1 is awaited, m1 hears "awaited" and m2 "assigned".
  notify(plane, item, { ...notice, about: "awaited", to: to.filter(isAwaited), always: true });
  notify(plane, item, { ...notice, about: "assigned", to: to.filter((id) => !isAwaited(id)) });
}

/** Whoever has asked for the work, and those who needn't go on with it. An orchestration tells itself how it ends. */
const awaitingEnd = ({ originType, status, createdBy, assignees }: WorkItem): string[] =>
  originType === "ORCHESTRATION_RUN"
    ? []
    : [createdBy, ...(status === "CANCELLED" ? assignees.map(({ id }) => id) : [])];

/** Whether somebody waited for somebody else before the change, or does now. */
const changesTurn = (previous: WorkItem, item: WorkItem): boolean =>
  item.status !== previous.status && [item, previous].some((each) => isHandedBack(each) || isClosed(each));

/** Those who work on it, or have asked for it, learn whose turn it is. */
function tellOfTurn(plane: ControlPlane, caller: WorkspaceCaller, previous: WorkItem, item: WorkItem): void {
  if (!changesTurn(previous, item)) return;
  // Those added by this very change are left out, as welcomeAssignees has told them already.
  const stay = previous.assignees.filter(({ id }) => item.assignees.some((each) => each.id === id));
  const involved = [item.createdBy, ...stay.map(({ id }) => id)];
  notify(plane, item, {
    about: "moved",
    by: callerActor(plane, caller),
    to: subscriberIds(plane, item).filter((id) => involved.includes(id)),
    context: { desktopEligible: true },
    locale: caller.locale,
  });
}

/** Whoever is taken off it stops, and whoever has asked for it learns that somebody has left it. */
function tellOfLeaving(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  previous: WorkItem,
  item: WorkItem,
): void {
  // Agents, squads and orchestrations get no notice here; stopDismissedAgents deals with them.
  const left = previous.assignees
    .filter(({ type, id }) => type === "MEMBER" && !item.assignees.some((each) => each.id === id))
    .map(({ id }) => id);
  // On a closed item there is nothing left to hand over, and writeItem tells of the closing
  // separately.
  if (left.length === 0 || isClosed(item)) return;
  // Who hears of the change anyway, or gets the work, needs no second notice.
  const knows = changesTurn(previous, item) || item.assignees.some(({ id }) => id === item.createdBy);
  // If m2 takes themselves off an item that m1 created, both are addressed. If m1 takes m2 off,
  // only m2 is, because m1 did it. The body lists who has the item now and is empty if nobody
  // does.
  notify(plane, item, {
    about: "reassigned",
    by: callerActor(plane, caller),
    to: left.includes(caller.actorId) && !knows ? [...left, item.createdBy] : left,
    body: item.assignees.map(({ name }) => name).join(", "),
    // Nobody works for them any more.
    awaitedBy: [item.createdBy],
    locale: caller.locale,
  });
}

/** Those whose work has waited for this item alone. What is deleted is named to nobody. */
function tellOfFreed(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  blocker: WorkItem,
  isDeleted = false,
): void {
  // If X waits for A and B, closing A frees nobody while B is open; closing B then frees X. The
  // blocker is excluded by id and not by status, because deleteItem calls this while it is still
  // stored as open.
  const freed = selectItems(
    plane,
    fragment`id IN (SELECT work_item_id FROM work_dependencies WHERE blocker_id = ${blocker.id})
      AND status NOT IN ('DONE', 'CANCELLED') AND NOT EXISTS (SELECT 1 FROM work_dependencies AS other
        JOIN work_items AS open ON open.id = other.blocker_id
        WHERE other.work_item_id = item.id AND open.id <> ${blocker.id} AND open.status NOT IN ('DONE', 'CANCELLED'))`,
  );
  for (const item of freed) {
    // With no member assigned, the notice goes to whoever created the waiting item.
    const members = item.assignees.filter(({ type }) => type === "MEMBER").map(({ id }) => id);
    // Seeing the waiting item isn't enough: the body names the blocker, so whoever may not see
    // that one is left out.
    notify(plane, item, {
      about: "freed",
      by: callerActor(plane, caller),
      to: (members.length > 0 ? members : [item.createdBy]).filter((id) =>
        isVisibleTo(plane, id, blocker.id),
      ),
      body: isDeleted ? "" : `${blocker.identifier} ${blocker.title}`,
      context: { desktopEligible: true },
      locale: caller.locale,
    });
  }
}

/**
 * The title goes into the record as text, so a deleted item can still be recognized in the log.
 */
const audit = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { id, identifier, title }: WorkItem,
  record: Omit<NewAuditRecord, "targetType" | "targetId">,
) =>
  recordAudit(plane, caller, {
    targetType: "work-item",
    targetId: id,
    targetDisplayName: `${identifier} ${title}`,
    ...record,
  });

/**
 * Unless it names another project, an item stays in that of its parent, or of the item of which it is a copy. Whoever
 * works on one of those may not see the project itself.
 */
export function createItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  fields: WorkItemChange & Pick<WorkItem, "title">,
  original?: WorkItem,
): WorkItem {
  const { tenantId, workspaceId, actorId } = caller;
  const parent = fields.parentId ? requireItem(plane, caller, fields.parentId) : undefined;
  // The first of the two that exists decides alone. A copy of an item without a project inherits
  // none, even if its parent has one.
  const { projectId } = original ?? parent ?? {};
  // Counts per workspace in a single statement: the first item gets 1, and later ones the last
  // number plus one. With the prefix "AB" the third item is "AB-3". Deleting an item doesn't lower
  // the counter, so its number isn't given again.
  const { number, prefix } = plane.sql.get`INSERT INTO work_item_numbers VALUES (${workspaceId}, 1)
    ON CONFLICT DO UPDATE SET last = last + 1
    RETURNING last AS number, (SELECT work_item_prefix FROM workspaces WHERE id = ${workspaceId}) AS prefix` as {
    number: number;
    prefix: string;
  };
  const createdAt = currentTime(plane);
  // The starting point against which applyChange compares, so whatever the fields add counts as
  // new and is validated. An inherited project already stands here, which spares the caller the
  // check on seeing it.
  const blank: WorkItem = {
    id: newId(),
    tenantId,
    workspaceId,
    number,
    identifier: `${prefix}-${number}`,
    title: fields.title,
    description: "",
    status: "TODO",
    priority: "NONE",
    assignees: [],
    acceptanceCriteria: [],
    ...(projectId && { projectId }),
    // It may tell what its parent does.
    ...(parent?.isConfidential && { isConfidential: true }),
    executionLocationPreference: "LOCAL_RUNTIME",
    createdBy: actorId,
    version: 0,
    createdAt,
    updatedAt: createdAt,
  };
  // Fields override the defaults, a named project the inherited one included.
  const created = applyChange(plane, caller, blank, fields);
  // applyChange checks only a project that differs from the inherited one, so an archived project
  // is refused here for both.
  requireNotArchived(projectOf(plane, created));
  const item = withFullText(plane, created);
  const actor = callerActor(plane, caller);
  saveItem(plane, item);
  subscribeAutomatically(plane, item, actorId, "CREATOR");
  announceChange(plane, item, { created: true });
  addEntry(plane, item, actor, "WORK_ITEM_CREATED", item.title);
  announceToParent(plane, actor, item, "WORK_CHILD_LINKED");
  // Comes after saving and the creation entry, so a notice refers to an item that is stored.
  welcomeAssignees(plane, caller, item, []);
  audit(plane, caller, item, { action: "work-item.created" });
  return item;
}

type Summary = (item: WorkItem, plane: ControlPlane) => string | undefined;

/**
 * Drives both logs: writeItem compares these fields and adds an entry for each that differs, in
 * this order, and auditChange takes the same list. A field without a summary is logged as changed,
 * without its content. Fields not listed can change without a trace in either.
 */
const LOGGED_FIELDS: readonly (readonly [keyof WorkItem, WorkTimelineType, Summary?])[] = [
  ["title", "TITLE_CHANGED", ({ title }) => title],
  ["description", "DESCRIPTION_CHANGED"],
  ["acceptanceCriteria", "ACCEPTANCE_CRITERIA_CHANGED"],
  ["status", "STATUS_CHANGED", ({ status }) => status],
  ["priority", "PRIORITY_CHANGED", ({ priority }) => priority],
  ["assignees", "ASSIGNEE_CHANGED", ({ assignees }) => assignees.map(({ name }) => name).join(", ")],
  ["projectId", "PROJECT_CHANGED", (item, plane) => projectOf(plane, item)?.name],
  ["parentId", "PARENT_CHANGED", ({ parentId }, plane) => loadItem(plane, parentId)?.identifier],
  ["startDate", "START_DATE_CHANGED", ({ startDate }) => startDate],
  ["dueDate", "DUE_DATE_CHANGED", ({ dueDate }) => dueDate],
];

/** Long texts are not repeated in the audit log. */
function auditChange(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  previous: WorkItem,
  item: WorkItem,
  changed: typeof LOGGED_FIELDS,
): void {
  const decision = item.humanDecision?.status;
  // Saving an item again with the decision it already had isn't a second decision.
  const isDecided = isOneOf(decision, HUMAN_DECISIONS) && decision !== previous.humanDecision?.status;
  // A new decision is recorded even if none of the logged fields has changed.
  if (changed.length === 0 && !isDecided) return;
  // A value that is missing becomes null: a first due date shows null before and the date after.
  // Names of projects and parents are looked up now, not as they were at an earlier write.
  const changes = changed.map(([what, , summary]) => ({
    what,
    before: summary ? (summary(previous, plane) ?? null) : "…",
    after: summary ? (summary(item, plane) ?? null) : "…",
  }));
  audit(plane, caller, item, {
    action: isDecided ? "work-item.decided" : "work-item.updated",
    ...(isDecided && { category: "APPROVAL", outcome: decision }),
    changes,
  });
}

/** Cancelling the item stops all its agents, of which its followers hear; taking an agent off it stops that one. */
function stopDismissedAgents(
  plane: ControlPlane,
  { actorId }: WorkspaceCaller,
  previous: WorkItem,
  item: WorkItem,
): void {
  // Matched by id against the new list, so a reordered list dismisses nobody.
  const dismissed = previous.assignees.filter(({ id }) => !item.assignees.some((each) => each.id === id));
  const isCancelled = item.status === "CANCELLED" && previous.status !== "CANCELLED";
  // On cancelling, the assignees from before count, so an orchestration that the same change takes
  // off is cancelled too.
  for (const { type, id } of isCancelled ? previous.assignees : dismissed)
    if (type === "ORCHESTRATION") requireLauncher(plane).cancel(item, item.id, id);
  // A squad's work runs in executions of other workers, whose ids don't match the squad's. Losing
  // a squad therefore stops all delegated executions of the item.
  const lostSquad = dismissed.some(({ type }) => type === "SQUAD");
  if (!isCancelled && dismissed.length === 0) return;
  // Executions belong to the item and not only to its assignees, so cancelling also stops those of
  // a worker who isn't assigned.
  for (const { id, workerId, source } of unfinishedExecutions(plane, item)) {
    if (
      isCancelled ||
      dismissed.some((each) => each.id === workerId) ||
      (lostSquad && source.type === "WORK_DELEGATION")
    ) {
      const queue = plane.service(executionQueue);
      // The reason differs by case, and only a reassignment passes on who caused it.
      if (isCancelled) queue.cancel(id, "WORK_ITEM_CANCELLED");
      else queue.cancel(id, REASSIGNED, actorId);
    }
  }
}

/** Whatever else it does, a member's change leaves alone what an orchestration asks of others. */
export function updateItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  item: WorkItem,
  change: WorkItemChange,
): WorkItem {
  // The default covers only a project that isn't mentioned. A null, which takes the item out of
  // its project, counts as a move and needs the same right.
  const { projectId = item.projectId } = change;
  if (projectId !== item.projectId && !mayMoveFrom(plane, caller, item.projectId))
    throw new ApiError(403, "WORK_AUTHORIZATION_DENIED");
  // The change is first cut to what may be altered on a request; writeItem trusts what it is
  // given.
  return writeItem(plane, caller, item, changeWithinRequest(plane, caller, item, change));
}

/** Ends what a run still asks of people, also once whoever started it is no longer a member. */
export function withdrawRequests(
  plane: ControlPlane,
  { id: runId, startedBy: actorId, tenantId, workspaceId, locale }: AskingRun,
  ids?: readonly string[],
): void {
  // Nothing aborts this signal; it only completes the caller that writeItem expects.
  const { signal } = new AbortController();
  // Acts in the name of whoever started the run without looking up their membership, which works
  // because writeItem checks no rights.
  const caller = { tenantId, workspaceId, locale, actorId, sessionId: "", signal, role: "MEMBER" } as const;
  // Without ids each open request of the run is withdrawn; with an empty list none is. Clearing
  // awaitedActorIds along with the status leaves nobody marked as still awaited.
  for (const item of selectItems(plane, fragment`${isRequest} AND item.record ->> '$.originId' = ${runId}`))
    if (ids?.includes(item.id) ?? true)
      writeItem(plane, caller, item, { status: "CANCELLED", awaitedActorIds: null });
}

const DECIDED = { APPROVED: "approved", REJECTED: "rejected" } as const;

/** Checks no rights. */
export function writeItem(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  previous: WorkItem,
  change: WorkItemChange,
): WorkItem {
  // One step per write, whatever the number of fields: version 4 becomes 5. A change that alters
  // nothing still counts.
  const item = { ...applyChange(plane, caller, previous, change), version: previous.version + 1 };
  const actor = callerActor(plane, caller);
  // Saved before the steps below, some of which load items again and would otherwise find the old
  // state.
  saveItem(plane, item);
  announceChange(plane, item);
  announceToRelatives(plane, previous, item);
  // Compared as JSON, because assignees and criteria are rebuilt as new arrays and would differ by
  // identity even when equal.
  const changed = LOGGED_FIELDS.filter(
    ([name]) => JSON.stringify(item[name]) !== JSON.stringify(previous[name]),
  );
  for (const [, type, summary] of changed) addEntry(plane, item, actor, type, summary?.(item, plane));
  auditChange(plane, caller, previous, item, changed);
  // The old parent is found through the previous item and the new one through the changed item. If
  // either is absent, only the other gets an entry.
  if (item.parentId !== previous.parentId) {
    announceToParent(plane, actor, previous, "WORK_CHILD_UNLINKED");
    announceToParent(plane, actor, item, "WORK_CHILD_LINKED");
  }
  welcomeAssignees(plane, caller, item, previous.assignees);
  tellOfLeaving(plane, caller, previous, item);
  // A closing takes the place of the turn notice, so followers don't get two for one move.
  // Reopening goes to the other branch.
  if (item.status !== previous.status && isClosed(item)) {
    const { status: decision, comment } = item.humanDecision ?? {};
    // An item approved earlier and closed now is announced as "closed"; only a decision that
    // arrives with this change gives "approved" or "rejected" and its comment.
    const isDecided = decision !== previous.humanDecision?.status;
    notify(plane, item, {
      about: isDecided && isOneOf(decision, HUMAN_DECISIONS) ? DECIDED[decision] : "closed",
      by: actor,
      to: subscriberIds(plane, item),
      awaitedBy: awaitingEnd(item),
      ...(isDecided && { body: comment }),
      locale: caller.locale,
    });
    // From DONE to CANCELLED frees nobody again, since the item had stopped blocking at DONE.
    if (!isClosed(previous)) tellOfFreed(plane, caller, item);
  } else tellOfTurn(plane, caller, previous, item);
  // Has to stay last: cancelling may write the item again, and a later step here would work with
  // an outdated copy.
  stopDismissedAgents(plane, caller, previous, item);
  // A stopped execution may have moved the status.
  return loadItem(plane, item.id) ?? item;
}

/**
 * `requesterId` has asked for the work. Keeps the version: an agent that starts or finishes must not turn somebody's open
 * edit into a conflict.
 */
export function followExecution(
  plane: ControlPlane,
  previous: WorkItem,
  worker: NamedActor,
  status: WorkItemStatus,
  requesterId: string,
): void {
  // The requester decides here, not the creator as in applyChange. With another status the field
  // is cleared, so no decider outlasts the hand-back.
  const deciderId = isOneOf(status, ["IN_REVIEW", "BLOCKED"]) ? requesterId : undefined;
  const item = { ...previous, status, deciderId, updatedAt: currentTime(plane) };
  saveItem(plane, item);
  announceChange(plane, item);
  announceToRelatives(plane, previous, item);
  addEntry(plane, item, worker, "STATUS_CHANGED", status);
}

/** Its children stay, without a parent. */
export function deleteItem(plane: ControlPlane, caller: WorkspaceCaller, item: WorkItem): void {
  const { id } = item;
  if (!mayDelete(caller, item)) throw new ApiError(403, "WORK_AUTHORIZATION_DENIED");
  // Checked before anything is written. Running work has to be finished or cancelled first, as
  // deleting doesn't stop it.
  if (unfinishedExecutions(plane, item).length > 0) throw new ApiError(409, "WORK_ACTIVE_EXECUTION");
  // Must run while the dependencies are still stored, since they tell who was waiting. A closed
  // item has freed its dependents already.
  if (!isClosed(item)) tellOfFreed(plane, caller, item, true);
  // Going through writeItem gives each child a new version, a timeline entry and an audit record.
  // The parent has to exist still, because the unlinking is noted on it.
  for (const child of selectItems(plane, fragment`parent_id = ${id}`))
    writeItem(plane, caller, child, { parentId: null });
  // Also before the row goes, as the links are read from the dependencies.
  for (const other of linkedItems(plane, id)) announceChange(plane, other);
  announceToParent(plane, callerActor(plane, caller), item, "WORK_CHILD_UNLINKED");
  // The item was what kept its executions from people outside its project.
  plane.sql
    .run`UPDATE executions SET record = json_set(record, '$.visibility', 'PRIVATE') WHERE work_item_id = ${id}`;
  // Covers delegations in which the item is the origin as well as those in which it is the child.
  plane.sql.run`DELETE FROM work_delegations WHERE workspace_id = ${item.workspaceId}
    AND ${id} IN (data ->> 'workItemId', data ->> 'childWorkItemId')`;
  plane.sql.run`DELETE FROM work_items WHERE id = ${id}`;
  // Else what its files were before would pass for used.
  plane.sql.run`DELETE FROM work_file_versions WHERE work_item_id = ${id}`;
  // Runs after the item and its file versions are gone, so neither still counts as a use of the
  // files.
  for (const type of [WORK_ITEM_FILE_OWNER, COMMENT_FILE_OWNER])
    deleteUnusedFilesOf(plane, item, { type, id });
  plane.service(notifier).withdraw(item.workspaceId, { target: { type: "WORK_ITEM", id } });
  // The raised version marks the deletion as newer than any state of the item announced before.
  announceChange(plane, { ...item, version: item.version + 1 }, { deleted: true });
  audit(plane, caller, item, { action: "work-item.deleted", riskLevel: "MEDIUM" });
}
