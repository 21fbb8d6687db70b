import { WORK_PRIORITIES } from "@corvane/client-sdk/workItems/vocabulary.ts";
import { withoutAccents } from "@corvane/localization/nameSearch.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import type { StrandedWork } from "../memberships/services.ts";
import {
  findProjectRecord,
  projectsSeenBy,
  requireNotArchived,
  visibleProjectIds,
} from "../projects/services.ts";
import { allRows, fragment, type Fragment, type Row } from "../storage/fragments.ts";
import { administeredWorkspaceIds, hasStoppedWorking, isFormerMember } from "../workspaces/membership.ts";
import type { WorkItem } from "./services.ts";

/** Conditions here refer to `work_items` as `item`. */

const NO_DUE_DATE = "9999-99";

export const currentTime = ({ now }: ControlPlane): string => new Date(now()).toISOString();

export const parseRecord = <Parsed = WorkItem>(row: Row): Parsed =>
  JSON.parse(row["record"] as string) as Parsed;

export const among = (values: readonly (string | number)[]): Fragment =>
  fragment`(SELECT value FROM json_each(${JSON.stringify(values)}))`;

export const urgencyOf = (priority: WorkItem["priority"]): number =>
  WORK_PRIORITIES.length - WORK_PRIORITIES.indexOf(priority);

/** An orchestration waits for an answer to it. */
export const isRequest: Fragment = fragment`item.record ->> '$.awaitedActorIds' IS NOT NULL`;

export const isAssignedTo = (actorIds: readonly string[]): Fragment =>
  fragment`EXISTS (SELECT 1 FROM work_assignees WHERE work_item_id = item.id AND +actor_id IN ${among(actorIds)})`;

/** Few items are confidential, and their index names all of them. */
const isConfidentialFrom = (actorId: string | Fragment): Fragment =>
  fragment`EXISTS (SELECT 1 FROM work_items AS closed INDEXED BY work_items_confidential
    WHERE closed.position = item.position AND closed.record ->> '$.isConfidential' AND closed.created_by <> ${actorId}
      AND closed.id NOT IN (SELECT work_item_id FROM work_assignees WHERE actor_id = ${actorId})
      AND NOT EXISTS (SELECT 1 FROM json_each(closed.record, '$.askedActorIds') WHERE value = ${actorId})
      AND closed.workspace_id NOT IN (${administeredWorkspaceIds(actorId)}))`;

/** An item of a private project is also for its own creator and assignees. */
const isVisible = (actorId: string | Fragment, seesProject: Fragment): Fragment =>
  fragment`((item.project_id IS NULL OR ${seesProject}
    OR +item.created_by = ${actorId}
    OR EXISTS (SELECT 1 FROM work_assignees WHERE work_item_id = item.id AND +actor_id = ${actorId})) AND NOT ${isConfidentialFrom(actorId)})`;

/** Membership is checked elsewhere. */
export const isVisibleItem = (actorId: string): Fragment =>
  isVisible(actorId, fragment`+item.project_id IN (${visibleProjectIds(actorId)})`);

/** The same for many people at once. */
export const isHiddenFromAnyOf = (actorIds: readonly string[]): Fragment =>
  fragment`EXISTS (SELECT 1 FROM json_each(${JSON.stringify(actorIds)}) AS person WHERE NOT ${isVisible(
    fragment`person.value`,
    fragment`(person.value, item.project_id) IN (${projectsSeenBy(among(actorIds))})`,
  )})`;

export const selectItems = (plane: ControlPlane, clauses: Fragment): WorkItem[] =>
  allRows(plane, fragment`SELECT record FROM work_items AS item WHERE ${clauses}`).map((row) =>
    parseRecord(row),
  );

/** Checks no access. */
export const loadItem = (plane: ControlPlane, id: string | null | undefined): WorkItem | undefined =>
  id ? selectItems(plane, fragment`id = ${id}`)[0] : undefined;

export const visibleItems = (
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  clauses: Fragment,
): WorkItem[] =>
  selectItems(plane, fragment`+workspace_id = ${workspaceId} AND ${isVisibleItem(actorId)} AND ${clauses}`);

export const findItem = (plane: ControlPlane, caller: WorkspaceCaller, id: string): WorkItem | undefined =>
  visibleItems(plane, caller, fragment`id = ${id}`)[0];

/** Nobody sees an item that is gone. */
export const isVisibleTo = (plane: ControlPlane, actorId: string, id: string): boolean =>
  allRows(plane, fragment`SELECT 1 FROM work_items AS item WHERE id = ${id} AND ${isVisibleItem(actorId)}`)
    .length > 0;

export const itemNotFound = () => new ApiError(404, "WORK_ITEM_NOT_FOUND");

export function requireItem(plane: ControlPlane, caller: WorkspaceCaller, id: string): WorkItem {
  const item = findItem(plane, caller, id);
  if (!item) throw itemNotFound();
  return item;
}

export const projectOf = (plane: ControlPlane, item: WorkItem) =>
  item.projectId === undefined ? undefined : findProjectRecord(plane, item, item.projectId);

export function requireWritable(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  expectedVersion?: number | string,
): WorkItem {
  const item = requireItem(plane, caller, id);
  if (caller.role === "VIEWER") throw new ApiError(403, "WORK_AUTHORIZATION_DENIED");
  requireNotArchived(projectOf(plane, item));
  if (expectedVersion !== undefined && String(expectedVersion) !== String(item.version)) {
    throw new ApiError(409, "WORK_VERSION_CONFLICT");
  }
  return item;
}

/** How texts are stored and looked for. */
export const searchKey = (text: string): string => withoutAccents(text.toLowerCase());

export const searchTextOf = ({ identifier, title, description }: WorkItem): string =>
  searchKey(`${identifier} ${title}\n${description}`).toWellFormed();

export function saveItem({ sql }: ControlPlane, item: WorkItem): void {
  const { id } = item;
  sql.run`INSERT INTO work_items
      (id, workspace_id, status, urgency, project_id, parent_id, created_by, due_key, updated_at, search_text, record)
    VALUES (${id}, ${item.workspaceId}, ${item.status}, ${urgencyOf(item.priority)}, ${item.projectId ?? null},
      ${item.parentId ?? null}, ${item.createdBy}, ${item.dueDate ?? NO_DUE_DATE}, ${item.updatedAt}, ${searchTextOf(item)},
      ${JSON.stringify(item)})
    ON CONFLICT (id) DO UPDATE SET
      (status, urgency, project_id, parent_id, due_key, updated_at, search_text, record) =
      (excluded.status, excluded.urgency, excluded.project_id, excluded.parent_id, excluded.due_key,
       excluded.updated_at, excluded.search_text, excluded.record)`;
  sql.run`DELETE FROM work_assignees WHERE work_item_id = ${id}`;
  for (const assignee of item.assignees)
    sql.run`INSERT INTO work_assignees VALUES (${id}, ${assignee.id}, ${assignee.type})`;
}

/**
 * Nobody does these any more, and flows wait for some of them. Viewers may be assigned what others do. An agent's work
 * has stopped with whoever asked for it.
 */
export function strandedTasks(plane: ControlPlane): StrandedWork[] {
  const assignee = [fragment`item.workspace_id`, fragment`work_assignees.actor_id`] as const;
  return allRows(
    plane,
    fragment`SELECT *, EXISTS (SELECT 1 FROM work_assignees
        WHERE work_item_id = stranded.id AND actor_id = stranded.actorId) AS isAssigned
      FROM (SELECT item.id, item.workspace_id AS workspaceId, work_assignees.actor_id AS actorId,
        iif(record ->> '$.originType' = 'ORCHESTRATION_RUN', 'approval', 'task') AS kind,
        record ->> '$.title' AS name, created_by AS createdBy
      FROM work_assignees JOIN work_items AS item ON item.id = work_item_id
      WHERE type = 'MEMBER' AND status NOT IN ('DONE', 'CANCELLED')
        AND iif(${isRequest}, ${hasStoppedWorking(...assignee)}, ${isFormerMember(...assignee)})
      UNION SELECT item.id, item.workspace_id, stopped.record ->> 'requesterId', 'task', item.record ->> '$.title',
        item.created_by
      FROM executions AS stopped JOIN work_items AS item ON item.id = stopped.work_item_id
      WHERE stopped.record ->> 'failureCode' = 'EXECUTION_REQUESTER_LEFT' AND status NOT IN ('DONE', 'CANCELLED')
        AND NOT EXISTS (SELECT 1 FROM executions AS later WHERE later.work_item_id = item.id
          AND later.worker_id = stopped.worker_id AND later.position > stopped.position)) AS stranded`,
  ).map(({ createdBy, ...row }) => ({
    ...row,
    isAssigned: row["isAssigned"] === 1,
    ...(isVisibleTo(plane, String(createdBy), String(row["id"])) && {
      awaited: { by: createdBy, type: "WORK_ITEM" },
    }),
  })) as unknown as StrandedWork[];
}
