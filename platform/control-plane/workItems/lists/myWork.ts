import type { WorkInboxQuery } from "@corvane/client-sdk/inbox/workInboxQuery.ts";
import type { WorkItemMention } from "@corvane/client-sdk/workItems/records.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { notifier } from "../../notifications/services.ts";
import { allRows, fragment, sqlName, type Fragment } from "../../storage/fragments.ts";
import { pageByNumber } from "../../storage/paging.ts";
import { latestEntry, toTimelineEntry } from "../activity.ts";
import { commentFiles } from "../collaboration/commentStore.ts";
import { presenter } from "../presenter.ts";
import { among, isVisibleItem, parseRecord } from "../store.ts";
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

/** Every item that concerns the caller, with a flag for each reason. */
function inboxItems({ workspaceId, actorId }: WorkspaceCaller): Fragment {
  const isOpen = fragment`status NOT IN ('DONE', 'CANCELLED')`;
  const isAssigned = fragment`max(reason = 'assigned')`;
  const awaitsDecision = fragment`(${isAssigned} AND ${isOpen} AND item.record ->> '$.humanDecision.status' IS 'PENDING')`;
  return fragment`
    SELECT item.id, item.position, status, urgency,
      created_by = ${actorId} AS created,
      created_by <> ${actorId} AND max(reason IN ('assigned', 'subscribed')) AS shared,
      max(reason IN ('mentioned', 'unanswered')) AS mentioned,
      max(reason = 'AWAITING_APPROVAL') OR ${awaitsDecision} AS approval,
      max(reason IN ('AWAITING_INPUT', 'AWAITING_INTERVENTION')) AS clarification,
      max(reason GLOB 'AWAITING_*') OR ${awaitsDecision} OR (${isOpen} AND max(reason IN ('unanswered', 'completed'))) AS pending
    FROM (
      SELECT id AS item_id, 'created' AS reason FROM work_items WHERE workspace_id = ${workspaceId} AND created_by = ${actorId}
      UNION ALL SELECT work_item_id, 'assigned' FROM work_assignees WHERE actor_id = ${actorId}
      UNION ALL SELECT work_item_id, 'subscribed' FROM work_subscriptions WHERE actor_id = ${actorId} AND active AND reason IS NOT 'CREATOR'
      UNION ALL SELECT work_item_id, 'completed' FROM work_completions WHERE actor_id = ${actorId}
      UNION ALL SELECT work_item_id, iif(answered, 'mentioned', 'unanswered')
        FROM work_mentions JOIN work_comments ON id = comment_id WHERE actor_id = ${actorId}
      UNION ALL SELECT work_item_id, state FROM executions INDEXED BY executions_due
        WHERE due_at IS NOT NULL AND state GLOB 'AWAITING_*' AND record ->> 'requesterId' = ${actorId}
    ) CROSS JOIN work_items AS item ON item.id = item_id
    WHERE +workspace_id = ${workspaceId} AND ${isVisibleItem(actorId)}
    GROUP BY item.position`;
}

export function loadWorkInbox(plane: ControlPlane, caller: WorkspaceCaller, query: WorkInboxQuery) {
  const { sql } = plane;
  const { workspaceId, actorId } = caller;
  const { scope, q, statuses, needsResponse, notificationId = "" } = query;
  const present = presenter(plane, caller);
  const mine = inboxItems(caller);
  const [counts] = allRows(
    plane,
    fragment`SELECT count(*) AS "all", total(pending) AS pending, total(mentioned) AS mentioned, total(created) AS created,
      total(approval) AS approval, total(clarification) AS clarification, total(shared) AS shared FROM (${mine})`,
  );
  const page = pageByNumber(
    plane,
    fragment`SELECT mine.*, (SELECT max(position) FROM work_timeline WHERE work_item_id = mine.id) AS activity
      FROM (${mine}) AS mine
      WHERE ${scope === "all" ? fragment`TRUE` : sqlName(scope)} AND ${needsResponse ? fragment`pending` : fragment`TRUE`}
        AND ${statuses.length > 0 ? fragment`status IN ${among(statuses)}` : fragment`TRUE`}
        AND ${q === "" ? fragment`TRUE` : fragment`EXISTS (SELECT 1 FROM work_items WHERE position = mine.position AND ${containsWords(q)})`}
      ORDER BY ${ORDERS[query.sort]}`,
    query,
  );
  const notifications = Map.groupBy(
    allRows(
      plane,
      fragment`SELECT id, read, target_id FROM notifications
        WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND archived = 0
          AND target_id IN ${among(page.items.map((row) => row["id"] as string))}`,
    ),
    (row) => row["target_id"],
  );
  const items = page.items.map((flags) => {
    const item = present.row(
      parseRecord(sql.get`SELECT record FROM work_items WHERE id = ${flags["id"] as string}` ?? {}),
    );
    const { id, identifier, title, status, priority, dueDate, assignees, executionState } = item;
    const { type: kind, eventId, ...activity } = toTimelineEntry(present, latestEntry(plane, id));
    const own = notifications.get(id) ?? [];
    return {
      id,
      identifier,
      title,
      status,
      priority,
      dueDate,
      assignees,
      executionState,
      projectLabel: item.projectName,
      reasons: REASONS.filter((reason) => flags[reason]),
      needsResponse: Boolean(flags["pending"]),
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
  return { ...page, ...selected, items, counts, unreadCount: plane.service(notifier).countUnread(caller) };
}
