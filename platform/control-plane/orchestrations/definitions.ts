/*
 * Creates, renames, stops, restores and purges the orchestrations of a workspace, and keeps what
 * hangs on them in step: graphs, versions, triggers, runs and history. Each change asks for the
 * editor's right, writes the record and leaves an audit entry in the same transaction. The changes
 * of state all pass through one function, which also ends what waits and tells observers when an
 * orchestration stops. Purging is the last step of the order, as it takes a record that is in the
 * trash already. A batch checks everything it is to enable first and then moves its items one by
 * one.
 */
import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { LifecycleAction, LifecycleItem } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { foldText } from "../agents/services.ts";
import { recordAudit } from "../governance/services.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { requireEditor, requirePresent } from "./access.ts";
import { removeConfirmationsOf } from "./confirmations.ts";
import { removeTriggersOf, renameTriggersOf, tellOwnersOfStop } from "./governance/triggers/triggers.ts";
import { graphFacts } from "./graphEdits.ts";
import { deleteHistory } from "./history.ts";
import { deleteRunsOf } from "./runs/store.ts";
import { orchestrationRemovalObservers, orchestrationStopObservers, requireLauncher } from "./services.ts";
import {
  DEFINITION_NOT_FOUND,
  deleteGraph,
  loadGraph,
  orchestrationTable,
  saveGraph,
  versionTable,
  type StoredOrchestration,
} from "./store.ts";
import { graphErrors } from "./validation.ts";

export interface Basics {
  readonly name: string;
  readonly description: string;
}

/**
 * The line break keeps the end of one text and the start of the next from reading as one word.
 */
export const searchTextOf = (...texts: readonly string[]) => foldText(texts.join("\n"));

/**
 * The action is just the last part of the name: "renamed" is recorded as "orchestration.renamed".
 * Callers pass the record itself, so the entry keeps the name it had at that moment.
 */
export function audit(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  action: string,
  { id, name }: Pick<StoredOrchestration, "id" | "name">,
): void {
  recordAudit(plane, caller, {
    action: `orchestration.${action}`,
    targetType: "orchestration",
    targetId: id,
    targetDisplayName: name,
  });
}

/**
 * Without a graph the record gets the facts of an empty one, and no graph is stored. A graph that
 * is given is stored under the id of the record, so the record has to be created first.
 */
export function createOrchestration(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { name, description }: Basics,
  graph?: EditableGraph,
  {
    id = newId(),
    systemTemplateId = null,
  }: { readonly id?: string; readonly systemTemplateId?: string | null } = {},
): StoredOrchestration {
  requireEditor(plane, caller);
  return plane.transaction(() => {
    const fields = {
      name,
      description,
      searchText: searchTextOf(name, description),
      ...graphFacts(graph ?? { nodes: [] }),
      graphVersion: 1,
      publishedGraphVersion: null,
      publications: 0,
      activeVersion: null,
      enabled: true,
      deletedAt: null,
      createdBy: caller.actorId,
      updatedBy: caller.actorId,
      systemTemplateId,
    };
    const created = orchestrationTable.create(plane, caller, "OrchestrationCreated", fields, id);
    // What was selected in the given graph doesn't come along.
    if (graph) saveGraph(plane, caller, created.id, { ...graph, selectedNodeIds: [] });
    audit(plane, caller, "created", created);
    return created;
  });
}

export const renameOrchestration = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
  { name, description }: Basics,
) =>
  plane.transaction(() => {
    requireEditor(plane, caller);
    requirePresent(plane, caller, id);
    const change = {
      name,
      description,
      searchText: searchTextOf(name, description),
      updatedBy: caller.actorId,
    };
    // The tag is the version the caller has seen, in quotes, such as "4" for version 4.
    const write = { id, tag, eventType: "OrchestrationRenamed" };
    const renamed = orchestrationTable.update(plane, caller, write, change);
    // Triggers are told the new name within the same transaction, so the two can't drift apart.
    renameTriggersOf(plane, caller, id, name);
    audit(plane, caller, "renamed", renamed);
    return renamed;
  });

type Move = "deleted" | "restored" | "disabled" | "enabled";

/**
 * The record type makes the compiler ask for an event type as soon as a move is added.
 */
const eventTypes: Readonly<Record<Move, string>> = {
  deleted: "OrchestrationDeleted",
  restored: "OrchestrationRestored",
  disabled: "OrchestrationDisabled",
  enabled: "OrchestrationEnabled",
};

/**
 * A move changes one field and leaves the others alone: an orchestration that was disabled when it
 * went to the trash is still disabled once restored.
 */
export const moveOrchestration = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
  move: Move,
): StoredOrchestration =>
  plane.transaction(() => {
    requireEditor(plane, caller);
    // What is to be restored is in the trash, so it can't be asked to be present.
    if (move !== "restored") requirePresent(plane, caller, id);
    const change = {
      deleted: { deletedAt: new Date(plane.now()).toISOString() },
      restored: { deletedAt: null },
      disabled: { enabled: false },
      enabled: { enabled: true },
    }[move];
    const moved = orchestrationTable.update(
      plane,
      caller,
      { id, tag, eventType: eventTypes[move] },
      { ...change, updatedBy: caller.actorId },
    );
    audit(plane, caller, move, moved);
    // Enabling and restoring end nothing, so they are done after the audit entry.
    if (move === "deleted" || move === "disabled") {
      tellOwnersOfStop(plane, caller, moved);
      const { tenantId, workspaceId, name } = moved;
      // Whoever waits for a deleted one gets the same code as for one that doesn't exist.
      const code = move === "deleted" ? DEFINITION_NOT_FOUND : "ORCHESTRATION_DISABLED";
      requireLauncher(plane).endWaiting({ tenantId, workspaceId, orchestrationId: id, code });
      const stopped = { id, name, isDeleted: move === "deleted" };
      // Observers run inside the transaction, after the record has changed and the waiting runs
      // have been ended.
      for (const tell of plane.services(orchestrationStopObservers)) tell(caller, stopped);
    }
    return moved;
  });

export function purgeOrchestration(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  tag: string,
): void {
  plane.transaction(() => {
    requireEditor(plane, caller);
    // Read directly, since a deleted record doesn't count as present. It is kept for the audit
    // entry, which needs the name after the row is gone.
    const record = orchestrationTable.get(plane, caller, id);
    if (record.deletedAt === null) throw new ApiError(409, "ORCHESTRATION_NOT_DELETED");
    // Those that still work need their graphs to end.
    deleteRunsOf(plane, caller, id);
    orchestrationTable.remove(plane, caller, { id, tag, eventType: "OrchestrationPurged" });
    // Each version has its own graph under its own id, apart from the draft's, which goes below
    // under the orchestration's id.
    for (const version of versionTable.list(plane, caller, { where: { orchestrationId: id } })) {
      versionTable.remove(plane, caller, {
        id: version.id,
        tag: null,
        eventType: "OrchestrationVersionPurged",
      });
      deleteGraph(plane, version.id);
    }
    deleteGraph(plane, id);
    deleteHistory(plane, id);
    removeTriggersOf(plane, caller, id);
    removeConfirmationsOf(plane, id);
    for (const removed of plane.services(orchestrationRemovalObservers)) removed(caller, id);
    // The semicolon comes right after the colon in character order, so the range holds just the
    // ids that start with the prefix. For id "a1" it takes "copies:a1:x", but neither
    // "copies:a12:x" nor "copies:a2:x".
    plane.sql.run`DELETE FROM orchestration_graphs
      WHERE workspace_id = ${caller.workspaceId} AND id >= ${`copies:${id}:`} AND id < ${`copies:${id};`}`;
    audit(plane, caller, "purged", record);
  });
}

/** An orchestration whose published graph has problems by now would only fail its runs. */
function requireEnabling(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  items: readonly LifecycleItem[],
): void {
  // An item that isn't present throws at once. Otherwise each item adds at most its first error,
  // and one that has no active version adds none, so the answer names all blocked items together.
  const failures = items.flatMap(({ id }) => {
    const { name, activeVersion } = requirePresent(plane, caller, id);
    // What it calls may ask for more by now: its runs go on all the same, and say so.
    const [error] = activeVersion
      ? graphErrors(plane, caller, loadGraph(plane, activeVersion.snapshotId), new Map())
      : [];
    if (!error) return [];
    const { code: issueCode, nodeId, componentKey, path } = error;
    return [{ id, code: "ORCHESTRATION_CONFIGURATION_INVALID", name, nodeId, componentKey, path, issueCode }];
  });
  if (failures.length > 0)
    throw new ApiError(409, "ORCHESTRATION_BATCH_ENABLE_BLOCKED", { failures, traceId: newId() });
}

/**
 * Restoring isn't among the batch actions.
 */
const moves = { ENABLE: "enabled", DISABLE: "disabled", DELETE: "deleted" } as const;

export function applyLifecycle(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  action: LifecycleAction,
  items: readonly LifecycleItem[],
): void {
  requireEditor(plane, caller);
  if (action === "ENABLE") requireEnabling(plane, caller, items);
  // One transaction holds all the moves, so a batch goes through as a whole. An expected version
  // of 4 becomes the tag "4" in quotes.
  plane.transaction(() => {
    for (const { id, expectedVersion } of items)
      moveOrchestration(plane, caller, id, `"${expectedVersion}"`, moves[action]);
  });
}
