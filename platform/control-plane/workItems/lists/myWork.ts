import type { WorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import type { WorkItemMention } from "@corvane/client-sdk/workItems/records.ts";
import { descriptionTextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { awaitsReview } from "../../executions/approvals.ts";
import { notifier } from "../../notifications/services.ts";
import { archivedProjectIds } from "../../projects/services.ts";
import { databaseReader } from "../../storage/databaseReader.ts";
import { allRows, fragment, joinFragments, sqlName, type Fragment } from "../../storage/fragments.ts";
import { latestEntry, toTimelineEntry } from "../activity.ts";
import { commentFiles } from "../collaboration/commentStore.ts";
import { presenter } from "../presenter.ts";
import { among, isRequest, isVisibleItem, parseRecord } from "../store.ts";
import { containsWords } from "./search.ts";

const REASONS = ["mentioned", "created", "approval", "clarification", "shared"] as const;
const MAX_SHOWN_ATTACHMENTS = 4;

const ORDERS = {
  recent: fragment`activity DESC`,
  oldest: fragment`activity`,
  priority: fragment`urgency DESC, activity DESC`,
};

export function listMentions(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  limit: number,
  condition: Fragment = fragment`TRUE`,
): WorkItemMention[] {
  return allRows(
    plane,
    fragment`SELECT item.id AS workItemId, comment_id AS commentId, author_id AS authorId,
        comment.record ->> 'createdAt' AS mentionedAt, answered
      FROM work_mentions AS mention JOIN work_comments AS comment ON comment.id = comment_id
        JOIN work_items AS item ON item.id = comment.work_item_id
      WHERE mention.actor_id = ${actorId} AND +workspace_id = ${workspaceId} AND ${isVisibleItem(actorId)} AND ${condition}
      ORDER BY comment.position DESC LIMIT ${limit}`,
  ).map(({ answered, ...mention }) => ({ ...mention, needsResponse: answered === 0 }) as WorkItemMention);
}

/** Nobody has done anything there since. */
const isUnanswered = (workItemId: Fragment, since: Fragment): Fragment =>
  fragment`NOT EXISTS (SELECT 1 FROM work_timeline AS answer WHERE answer.work_item_id = ${workItemId}
    AND answer.record ->> '$.actor.type' = 'MEMBER' AND answer.record ->> 'occurredAt' > ${since})`;

/**
 * Where agents' work that the member has asked for waits for a decision: what they have brought, and what they couldn't
 * finish or take up. Somebody who was only asked in a comment has left the item's status alone.
 */
const undecidedWork = (actorId: string): Fragment => fragment`
  SELECT id AS item_id, iif(status = 'BLOCKED', 'UNFINISHED', 'RESULT') AS reason
    FROM work_items INDEXED BY work_items_to_decide
    WHERE record ->> '$.deciderId' = ${actorId} AND NOT EXISTS (SELECT 1 FROM executions INDEXED BY unfinished_work
      WHERE work_item_id = work_items.id AND record ->> 'finishedAt' IS NULL)
  UNION ALL SELECT work_item_id, 'UNFINISHED' FROM executions AS failed INDEXED BY unsuccessful_work
    WHERE record ->> 'requesterId' = ${actorId} AND state IN ('FAILED', 'EXPIRED') AND work_item_id IS NOT NULL
      AND NOT EXISTS (SELECT 1 FROM executions AS later WHERE later.work_item_id = failed.work_item_id
        AND later.worker_id = failed.worker_id AND later.position > failed.position)
      AND ${isUnanswered(fragment`failed.work_item_id`, fragment`failed.record ->> 'finishedAt'`)}
  UNION ALL SELECT left_over.work_item_id, 'UNFINISHED' FROM work_triggers AS left_over INDEXED BY work_triggers_failed
      JOIN work_timeline AS entry USING (id)
    WHERE left_over.record ->> '$.requester.actorId' = ${actorId} AND failed
      AND entry.record ->> 'summary' <> 'EXECUTION_CANCELLED'
      AND ${isUnanswered(fragment`left_over.work_item_id`, fragment`entry.record ->> 'occurredAt'`)}`;

/**
 * The items that concern the caller, with a flag for each reason; but not those that they only created, unless these are
 * due by `dueKey` and nobody else's.
 */
function concerningItems({ workspaceId, actorId, role }: WorkspaceCaller, dueKey: string): Fragment {
  // Nobody can do what belongs to an archived project.
  const isOpen = fragment`status NOT IN ('DONE', 'CANCELLED') AND (project_id IS NULL OR project_id NOT IN (${archivedProjectIds(workspaceId)}))`;
  // Viewers can't answer.
  const isAsked = role === "VIEWER" ? fragment`FALSE` : fragment`(assigned AND ${isRequest})`;
  const decision = fragment`item.record ->> '$.humanDecision.status'`;
  // An item has several reasons. These are gathered first, and the rest then comes from an index alone.
  return fragment`
    SELECT id, position, status, urgency, due_key, created, shared, mentioned,
      awaitsApproval OR awaitsDecision AS approval,
      clarification OR awaitsAnswer AS clarification,
      awaitsApproval OR clarification OR awaitsDecision OR awaitsAnswer OR isOpen AND awaitsReading AS pending,
      CASE WHEN isOpen THEN outcome END AS outcome,
      isOpen AND own AND due_key <= ${dueKey} AS due
    FROM (
      SELECT item.id, item.position, status, urgency, due_key, own, shared, mentioned, awaitsApproval, clarification, awaitsReading, outcome,
        (${isOpen}) AS isOpen,
        created_by = ${actorId} AS created,
        ${isAsked} AND ${decision} IS 'PENDING' AS awaitsDecision,
        ${isAsked} AND ${decision} IS NULL AS awaitsAnswer
      FROM (
        SELECT item_id,
          max(reason = 'assigned') AS assigned,
          max(reason IN ('assigned', 'unassigned')) AS own,
          max(reason IN ('assigned', 'subscribed')) AS shared,
          max(reason IN ('mentioned', 'unanswered')) AS mentioned,
          max(reason = 'AWAITING_APPROVAL') AS awaitsApproval,
          max(reason IN ('AWAITING_INPUT', 'AWAITING_INTERVENTION')) AS clarification,
          max(reason IN ('unanswered', 'RESULT', 'UNFINISHED')) AS awaitsReading,
          max(iif(reason IN ('RESULT', 'UNFINISHED'), reason, NULL)) AS outcome
        FROM (
          SELECT work_item_id AS item_id, 'assigned' AS reason FROM work_assignees WHERE actor_id = ${actorId}
          UNION ALL SELECT work_item_id, 'subscribed' FROM work_subscriptions WHERE actor_id = ${actorId} AND active AND reason IS NOT 'CREATOR'
          UNION ALL SELECT work_item_id, 'RESULT' FROM work_completions WHERE actor_id = ${actorId}
          ${role === "VIEWER" ? fragment`` : fragment`UNION ALL ${undecidedWork(actorId)}`}
          UNION ALL SELECT work_item_id, iif(answered, 'mentioned', 'unanswered')
            FROM work_mentions JOIN work_comments ON id = comment_id WHERE actor_id = ${actorId}
          UNION ALL SELECT work_item_id, state FROM executions INDEXED BY executions_due
            WHERE due_at IS NOT NULL AND state GLOB 'AWAITING_*' AND record ->> 'requesterId' = ${actorId}
              AND NOT ${awaitsReview(fragment`executions.id`)}
          UNION ALL SELECT id, 'unassigned' FROM work_items INDEXED BY work_items_due
            WHERE created_by = ${actorId} AND due_key <= ${dueKey} AND status NOT IN ('DONE', 'CANCELLED')
              AND NOT EXISTS (SELECT 1 FROM work_assignees WHERE work_item_id = id)
        ) GROUP BY item_id
      ) CROSS JOIN work_items AS item INDEXED BY work_items_in_brief ON item.id = item_id
      WHERE +workspace_id = ${workspaceId} AND ${isVisibleItem(actorId)}
    )`;
}

/** A request about more items than this would hold up the others. */
const MANY_ITEMS = 1000;

function isLarge({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): boolean {
  const counted = sql.get`SELECT
    (SELECT count(*) FROM (SELECT 1 FROM work_assignees WHERE actor_id = ${actorId} LIMIT ${MANY_ITEMS})) +
    (SELECT count(*) FROM (SELECT 1 FROM work_items WHERE workspace_id = ${workspaceId} AND created_by = ${actorId}
      LIMIT ${MANY_ITEMS})) AS items`;
  return Number(counted?.["items"]) >= MANY_ITEMS;
}

/** A page of the items and the numbers for all scopes, from one pass: somebody can have created 50,000 items. */
async function pageInbox(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { scope, q, statuses, needsResponse, sort, page, pageSize, dueBy, keepsOrder }: WorkInboxQuery,
) {
  const { workspaceId, actorId } = caller;
  const createdItems = fragment`work_items WHERE workspace_id = ${workspaceId} AND created_by = ${actorId}`;
  const conditions = [
    ...(scope === "all" ? [] : [sqlName(scope)]),
    ...(needsResponse ? [fragment`(pending OR due)`] : []),
    ...(statuses.length > 0 ? [fragment`status IN ${among(statuses)}`] : []),
    ...(q === ""
      ? []
      : [fragment`EXISTS (SELECT 1 FROM work_items WHERE position = mine.position AND ${containsWords(q)})`]),
  ];
  const onlyCreated = fragment`UNION ALL SELECT id, position, status, urgency, due_key, TRUE, FALSE, FALSE, FALSE, FALSE, FALSE, NULL, FALSE
    FROM ${createdItems} AND id NOT IN (SELECT id FROM concerning)`;
  const mayBeOnlyCreated = !needsResponse && (scope === "all" || scope === "created");
  const isCounted = conditions.length === 0 || (conditions.length === 1 && scope !== "all");
  const order = dueBy === undefined || keepsOrder ? ORDERS[sort] : fragment`due_key, ${ORDERS[sort]}`;
  // Due times are local ones, to the minute.
  const dueKey = dueBy === undefined ? "" : `${dueBy}T24`;
  const select = fragment`WITH concerning AS MATERIALIZED (${concerningItems(caller, dueKey)}),
      listed AS (
        SELECT * FROM (SELECT * FROM concerning ${mayBeOnlyCreated ? onlyCreated : fragment``}) AS mine
        WHERE ${joinFragments([fragment`TRUE`, ...conditions], " AND ")}
      )
      SELECT counts, ${isCounted ? fragment`NULL` : fragment`(SELECT count(*) FROM listed)`} AS total, shown.*
      FROM (
        SELECT json_object('all', own + count(*) FILTER (WHERE NOT created), 'created', own,
          'pending', ifnull(sum(pending OR due), 0), 'mentioned', ifnull(sum(mentioned), 0), 'approval', ifnull(sum(approval), 0),
          'clarification', ifnull(sum(clarification), 0), 'shared', ifnull(sum(shared), 0)) AS counts
        FROM (SELECT count(*) AS own FROM ${createdItems}) LEFT JOIN concerning ON TRUE
      ) LEFT JOIN (
        SELECT *, (SELECT max(position) FROM work_timeline WHERE work_item_id = listed.id) AS activity
        FROM listed ORDER BY ${order} LIMIT ${pageSize} OFFSET ${(page - 1) * pageSize}
      ) AS shown ON TRUE ORDER BY ${order}`;
  const rows = isLarge(plane, caller)
    ? await plane.service(databaseReader).all(select)
    : allRows(plane, select);
  const counts = JSON.parse(rows[0]?.["counts"] as string) as Record<string, number>;
  return {
    items: rows.filter((row) => row["id"] !== null),
    total: isCounted ? counts[scope] : rows[0]?.["total"],
    page,
    pageSize,
    counts,
  };
}

export async function loadWorkInbox(plane: ControlPlane, caller: WorkspaceCaller, query: WorkInboxQuery) {
  const { sql } = plane;
  const { workspaceId, actorId } = caller;
  const { notificationId = "" } = query;
  const present = presenter(plane, caller);
  const page = await pageInbox(plane, caller, query);
  const notifications = Map.groupBy(
    allRows(
      plane,
      fragment`SELECT id, read, target_id FROM notifications INDEXED BY notifications_of_target
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND archived = 0
          AND target_id IN ${among(page.items.map((row) => row["id"] as string))}`,
    ),
    (row) => row["target_id"],
  );
  const items = page.items.flatMap((flags) => {
    const stored = sql.get`SELECT record FROM work_items WHERE id = ${flags["id"] as string}`;
    // Deleted since the page was read.
    if (!stored) return [];
    const item = present.row(parseRecord(stored));
    const { id, identifier, title, description, status, priority, dueDate, assignees, executionState } = item;
    const { type: kind, eventId, ...activity } = toTimelineEntry(present, latestEntry(plane, id));
    const own = notifications.get(id) ?? [];
    return {
      id,
      identifier,
      title,
      description,
      descriptionKind: descriptionTextKind(item),
      status,
      priority,
      dueDate,
      assignees,
      executionState,
      humanDecision: item.humanDecision,
      projectLabel: item.projectName,
      reasons: REASONS.filter((reason) => flags[reason]),
      needsResponse: Boolean(flags["pending"]),
      outcome: flags["outcome"] ?? undefined,
      commentId: flags["mentioned"]
        ? listMentions(plane, caller, 1, fragment`item.id = ${id}`)[0]?.commentId
        : undefined,
      unread: own.some((row) => row["read"] === 0),
      notificationIds: own.map((row) => row["id"]),
      latestActivity: { ...activity, kind },
      attachments: commentFiles(plane, eventId)
        .slice(0, MAX_SHOWN_ATTACHMENTS)
        .map(({ fileId, ...file }) => ({ objectId: fileId, ...file })),
    };
  });
  const selected = sql.get`SELECT target_id AS selectedWorkItemId, context ->> 'commentId' AS selectedCommentId FROM notifications
    WHERE id = ${notificationId.toLowerCase()} AND workspace_id = ${workspaceId} AND actor_id = ${actorId} AND target_type = 'WORK_ITEM'`;
  return { ...page, ...selected, items, unreadCount: plane.service(notifier).countUnread(caller) };
}
