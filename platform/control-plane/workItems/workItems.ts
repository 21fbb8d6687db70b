import { workItemOperations } from "@corvane/client-sdk/controlPlane/operations/workItems.ts";
import { payloadString, WORK_ITEM_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parsedBy } from "@corvane/client-sdk/validation/schemas.ts";
import {
  defaultWorkMonitorQuery,
  parseWorkMonitorQuery,
  type WorkMonitorQuery,
} from "@corvane/client-sdk/workItems/monitorQuery.ts";
import type { TaskCompletionNotice } from "@corvane/client-sdk/workItems/records.ts";
import { answerPlaces, taskReaders } from "../audiences/services.ts";
import {
  executionObservers,
  executionRestrictions,
  taskNews,
  taskNotices,
  taskRenewals,
} from "../executions/services.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { strandedWork } from "../memberships/services.ts";
import { orchestrationRunObservers } from "../orchestrations/services.ts";
import { searchSources } from "../navigation/sources.ts";
import { workInboxSource } from "../notifications/services.ts";
import { realtimeAccessRules, type RealtimeAccessRules, type RealtimeReader } from "../realtime/access.ts";
import { provide } from "../services.ts";
import { allRows, fragment } from "../storage/fragments.ts";
import { pageByCursor, parsePageSize } from "../storage/paging.ts";
import { COLLABORATION_AGGREGATE, latestEntry, toTimelineEntry } from "./activity.ts";
import { decide, duplicateItem, patchItem } from "./commands.ts";
import { listCurrentFiles } from "./files/versions.ts";
import { labelTable, listLabels } from "./labels.ts";
import { listMentions, loadWorkInbox } from "./lists/myWork.ts";
import { workItemSearchSource } from "./lists/palette.ts";
import { idFilter, pageItems, queryFilters, searchItems, type ItemFilter } from "./lists/search.ts";
import { workItemMigrations } from "./migrations.ts";
import { presenter } from "./presenter.ts";
import { readersOfTask, seesTask } from "./readers.ts";
import { createWorkItemRecords } from "./records.ts";
import { dependenciesOf, labelsOf, setDependency, setLabel } from "./relations.ts";
import { clearCompletions } from "./runs/completions.ts";
import { followRun } from "./runs/flows.ts";
import { notifyRequester, observeExecutions } from "./runs/observer.ts";
import { newsOfTask, renewTask } from "./runs/start.ts";
import { workItemRecords, type WorkItem } from "./services.ts";
import {
  among,
  isVisibleTo,
  isVisibleItem,
  loadItem,
  parseRecord,
  requireItem,
  requireWritable,
  strandedTasks,
  visibleItems,
} from "./store.ts";
import { createItem, deleteItem, updateItem } from "./writes.ts";

const MAX_MENTIONS = 200;
const MAX_COMPLETIONS = 500;

function accessRules(plane: ControlPlane): RealtimeAccessRules {
  const mayReceive = ({ actorId }: RealtimeReader, event: EventEnvelopeV1) => {
    const id = payloadString(event, "workItemId");
    return id === undefined || isVisibleTo(plane, actorId, id);
  };
  return {
    events: {
      // Open pages must learn that it is gone.
      [WORK_ITEM_AGGREGATE]: (reader, event) =>
        event.payload?.["deleted"] === true || mayReceive(reader, event),
      [COLLABORATION_AGGREGATE]: mayReceive,
      execution: mayReceive,
    },
  };
}

export const workItems = controlPlaneModule({
  name: "work-items",
  dependsOn: ["projects", "executions"],
  operations: workItemOperations,
  migrations: { ...workItemMigrations, "create-work-labels": labelTable.createTable() },
  provides: [
    provide(workItemRecords, createWorkItemRecords),
    provide(executionObservers, observeExecutions),
    provide(taskNotices, notifyRequester),
    provide(
      taskRenewals,
      (plane) =>
        (...retried) =>
          renewTask(plane, ...retried),
    ),
    provide(
      taskNews,
      (plane) =>
        (...claimed) =>
          newsOfTask(plane, ...claimed),
    ),
    provide(orchestrationRunObservers, (plane) => (run) => followRun(plane, run)),
    provide(
      executionRestrictions,
      () => (actorId) =>
        fragment`NOT EXISTS (SELECT 1 FROM work_items AS item WHERE item.id = executions.work_item_id AND NOT ${isVisibleItem(actorId)})`,
    ),
    provide(taskReaders, (plane) => (id) => readersOfTask(plane, id)),
    provide(
      answerPlaces,
      (plane) =>
        ({ actorId }, id) =>
          seesTask(plane, actorId, id),
    ),
    provide(strandedWork, (plane) => () => strandedTasks(plane)),
    provide(realtimeAccessRules, accessRules),
    provide(searchSources, workItemSearchSource),
    provide(workInboxSource, (plane) => (caller, query) => loadWorkInbox(plane, caller, query)),
  ],
  handlers: (plane) => {
    const detail = (caller: WorkspaceCaller, item: WorkItem) => presenter(plane, caller).detail(item);
    const write = (caller: WorkspaceCaller, action: () => WorkItem) =>
      detail(caller, plane.transaction(action));
    const list = (caller: WorkspaceCaller, filters: readonly ItemFilter[], cursor: string, limit: string) => {
      const page = pageItems(plane, caller, filters, { cursor, limit });
      return { ...page, items: page.items.map(presenter(plane, caller).row) };
    };
    const listScope =
      (scope: WorkMonitorQuery["scope"]) => (caller: WorkspaceCaller, cursor: string, limit: string) =>
        list(caller, queryFilters(caller, { ...defaultWorkMonitorQuery, scope }), cursor, limit);

    return {
      searchWorkItemsV1: (caller, body) => {
        const query = tryParse(parsedBy(parseWorkMonitorQuery), body);
        if (!query) throw new ApiError(400, "WORK_MONITOR_QUERY_INVALID");
        return searchItems(plane, caller, query);
      },
      listWorkItems: listScope("all"),
      listWorkAssignedToMeV1: listScope("assigned"),
      listWorkCreatedByMeV1: listScope("created"),
      listWorkAssignedToMyWorkersV1: (caller, cursor, limit) => {
        const requested = fragment`SELECT work_item_id FROM executions
          WHERE workspace_id = ${caller.workspaceId} AND record ->> 'requesterId' = ${caller.actorId}`;
        return list(caller, [idFilter(requested)], cursor, limit);
      },
      listWorkMentionedToMeV1: (caller, limit) =>
        listMentions(plane, caller, parsePageSize(limit, { maxSize: MAX_MENTIONS })),
      listLatestWorkItemActivityV1: (caller, ids) => {
        const present = presenter(plane, caller);
        return visibleItems(plane, caller, fragment`id IN ${among(ids.split(","))}`).map(({ id }) => ({
          workItemId: id,
          ...toTimelineEntry(present, latestEntry(plane, id)),
        }));
      },
      listTaskCompletionAttentionV1: ({ actorId }, tenantId) =>
        allRows(
          plane,
          fragment`SELECT event_id AS eventId, work_item_id AS workItemId, occurred_at AS occurredAt
            FROM work_completions JOIN work_items AS item ON item.id = work_item_id JOIN memberships USING (workspace_id, actor_id)
            WHERE actor_id = ${actorId} AND item.record ->> 'tenantId' = ${tenantId} AND ${isVisibleItem(actorId)}
            ORDER BY occurred_at DESC LIMIT ${MAX_COMPLETIONS}`,
        ) as unknown as TaskCompletionNotice[],
      // It touches only the caller's own notice, so there is no access to check.
      markTaskCompletionAttentionReadV1: ({ actorId }, tenantId, id) => {
        const item = loadItem(plane, id);
        if (item?.tenantId === tenantId) plane.transaction(() => clearCompletions(plane, item, actorId));
      },

      getWorkItem: (caller, id) => detail(caller, requireItem(plane, caller, id)),
      quickCreateWorkItem: (caller, { assignee, ...fields }) =>
        write(caller, () => createItem(plane, caller, { ...fields, assignees: assignee && [assignee] })),
      updateWorkItem: (caller, id, version, body) =>
        write(caller, () => patchItem(plane, caller, requireWritable(plane, caller, id, version), body)),
      bulkUpdateWorkItems: (caller, { items }) =>
        plane
          .transaction(() =>
            items.map(({ id, expectedVersion, patch }) =>
              updateItem(plane, caller, requireWritable(plane, caller, id, expectedVersion), patch),
            ),
          )
          .map(presenter(plane, caller).detail),
      decideWorkItemHumanDecision: (caller, id, version, { decision, comment }) =>
        write(caller, () =>
          decide(plane, caller, requireWritable(plane, caller, id, version), decision, comment),
        ),
      duplicateWorkItem: (caller, id, { titleSuffix }) =>
        write(caller, () => duplicateItem(plane, caller, requireItem(plane, caller, id), titleSuffix)),
      deleteWorkItem: (caller, id, version) =>
        plane.transaction(() => deleteItem(plane, caller, requireWritable(plane, caller, id, version))),

      listChildWorkItems: (caller, id, cursor, limit) => {
        requireItem(plane, caller, id);
        const children = fragment`SELECT position, record FROM work_items AS item WHERE parent_id = ${id} AND ${isVisibleItem(caller.actorId)}`;
        const page = pageByCursor(plane, children, { keys: ["position"] }, { cursor, limit });
        const present = presenter(plane, caller);
        return { ...page, items: page.items.map((row) => present.row(parseRecord(row))) };
      },
      getParentWorkItem: (caller, id) =>
        detail(caller, requireItem(plane, caller, requireItem(plane, caller, id).parentId ?? "")),
      listWorkItemDependencies: (caller, id) => dependenciesOf(plane, caller, id),
      linkWorkItemDependency: (caller, id, version, { blockerId }) =>
        setDependency(plane, caller, id, version, blockerId, true),
      unlinkWorkItemDependency: (caller, id, blockerId, version) =>
        setDependency(plane, caller, id, version, blockerId, false),

      listLabelsV1: (caller) => listLabels(plane, caller),
      listWorkItemLabelsV1: (caller, id) => labelsOf(plane, caller, requireItem(plane, caller, id).id),
      attachWorkItemLabelV1: (caller, id, labelId) => setLabel(plane, caller, id, labelId, true),
      detachWorkItemLabelV1: (caller, id, labelId) => setLabel(plane, caller, id, labelId, false),
      listWorkItemFilesV1: (caller, _tenantId, _workspaceId, id) =>
        listCurrentFiles(plane, caller, requireItem(plane, caller, id)),
    };
  },
});
