/*
 * Keeps the timeline and subscriptions of work items and turns changes to them into events and
 * notifications. addEntry stores a JSON record per event id and, unless it is a comment, also
 * sends a collaboration event; the query helpers later read those records back, taking the highest
 * position as the latest. Subscribing and notifying are separate steps: notify tells only the ids
 * it is handed, so a caller who wants subscribers told has to pass them in. No function here opens
 * a transaction, so a caller who needs several of these writes to stand or fall together has to
 * hold one.
 */
import { previewText } from "@corvane/client-sdk/text/shorten.ts";
import type { NotificationKind } from "@corvane/client-sdk/inbox/types.ts";
import { WORK_ITEM_AGGREGATE, WORK_ITEM_CHANGED_EVENT } from "@corvane/client-sdk/realtime/events.ts";
import { textExcerpt } from "@corvane/client-sdk/text/excerpt.ts";
import { commentTextKind, type TextKind } from "@corvane/client-sdk/text/textKind.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import type { WorkTimelineEntry, WorkTimelineType } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { Translate } from "@corvane/localization";
import type { Locale } from "@corvane/localization/locales.ts";
import { appendEvent } from "../events/eventLog.ts";
import { COMPUTER_NOTES } from "../executions/services.ts";
import { newId } from "../ids.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { findAppearance, namesOf } from "../workspaces/membership.ts";
import type { NamedActor, Presenter } from "./presenter.ts";
import type { WorkItem } from "./services.ts";
import { currentTime, isVisibleTo, parseRecord } from "./store.ts";

/** What every write leaves behind: events for open pages, the timeline and notifications. */

export const COLLABORATION_AGGREGATE = "work_item_collaboration";
/**
 * Counts for timeline summaries and notification bodies alike, as both go through excerpt.
 */
const SUMMARY_LENGTH = 500;

/**
 * The text is converted before it is shortened, so the limit applies to what readers will get and
 * not to the raw input.
 */
export const excerpt = (text: string): string => previewText(toPlainText(text), SUMMARY_LENGTH);

/**
 * The name is looked up at the time of the call and travels with the actor into stored entries and
 * notification titles. It stays undefined when the member has no appearance in the workspace.
 */
export const callerActor = (plane: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): NamedActor => ({
  type: "MEMBER",
  id: actorId,
  name: findAppearance(plane, workspaceId, actorId)?.displayName,
});

/**
 * Both kinds of event carry the item's id and version and differ only in the aggregate type. The
 * version is taken from the item as handed in and is not read again, so after a change the caller
 * has to pass the changed item. Details are spread last and would replace workItemId or projectId
 * if they used those names.
 */
function announce(
  plane: ControlPlane,
  item: WorkItem,
  aggregateType: string,
  eventType: string,
  details?: object,
): void {
  const { id, tenantId, workspaceId, projectId, version } = item;
  appendEvent(
    plane,
    { tenantId, workspaceId },
    {
      aggregateType,
      aggregateId: id,
      aggregateVersion: version,
      eventType,
      payload: { workItemId: id, projectId, ...details },
    },
  );
}

export const announceChange = (plane: ControlPlane, item: WorkItem, details?: object): void =>
  announce(plane, item, WORK_ITEM_AGGREGATE, WORK_ITEM_CHANGED_EVENT, details);

export const announceCollaboration = (
  plane: ControlPlane,
  item: WorkItem,
  eventType: string,
  details?: object,
): void => announce(plane, item, COLLABORATION_AGGREGATE, eventType, details);

/**
 * The shape of the JSON in the record column of work_timeline. Queries reach into it by name, for
 * summary and occurredAt, so renaming those fields would break them for rows already stored.
 */
export interface StoredEntry {
  readonly eventId: string;
  /** Comments are entered too, under their own ids, so that the last entry is the item's latest activity. */
  readonly type: WorkTimelineType | "COMMENT";
  readonly actor: NamedActor;
  readonly summary: string;
  readonly occurredAt: string;
}

/**
 * Entering an id a second time replaces only the summary: actor, time and position stay as first
 * written. An edited comment therefore keeps its place in the timeline and does not become the
 * latest activity.
 */
export function addEntry(
  plane: ControlPlane,
  item: WorkItem,
  actor: NamedActor,
  type: StoredEntry["type"],
  summary = "",
  eventId = newId(),
): void {
  // A comment's text is first reduced according to who wrote it, since the author's type decides
  // how the text is to be read. Other summaries are only shortened.
  const entry: StoredEntry = {
    eventId,
    type,
    actor,
    summary: excerpt(
      type === "COMMENT" ? textExcerpt(summary, commentTextKind({ authorType: actor.type })) : summary,
    ),
    occurredAt: currentTime(plane),
  };
  plane.sql.run`INSERT INTO work_timeline (id, work_item_id, type, record)
    VALUES (${eventId}, ${item.id}, ${type}, ${JSON.stringify(entry)})
    ON CONFLICT (id) DO UPDATE SET record = json_set(record, '$.summary', ${entry.summary})`;
  // A comment's entry sends no event from here, so whoever saves the comment has to announce it.
  if (type !== "COMMENT") announceCollaboration(plane, item, type, { eventId });
}

/**
 * Flattens the stored actor into three fields. The name comes from the presenter, and an empty one
 * becomes undefined so that it counts as missing.
 */
export function toTimelineEntry(present: Presenter, { actor, ...entry }: StoredEntry): WorkTimelineEntry {
  return {
    ...entry,
    actorId: actor.id,
    actorKind: actor.type,
    actorName: present.actor(actor).displayName || undefined,
  };
}

/** Whether somebody has done any of this there since that time. */
export const hasEntriesSince = (
  { sql }: ControlPlane,
  { id }: Pick<WorkItem, "id">,
  since: string,
  types: readonly WorkTimelineType[],
): boolean =>
  sql.get`SELECT 1 FROM work_timeline WHERE work_item_id = ${id}
    AND type IN (SELECT value FROM json_each(${JSON.stringify(types)})) AND record ->> 'occurredAt' > ${since}` !==
  undefined;

/** When its description was last written. */
export function describedAt({ sql }: ControlPlane, { id, createdAt }: WorkItem): string {
  // An item whose description was never changed has no such entry and falls back to its creation
  // time.
  const change = sql.get`SELECT record FROM work_timeline
    WHERE work_item_id = ${id} AND type = 'DESCRIPTION_CHANGED' ORDER BY position DESC LIMIT 1`;
  return change ? parseRecord<StoredEntry>(change).occurredAt : createdAt;
}

/**
 * Creation belongs in this list and in the one for the status: an item that was never changed
 * still needs an entry for latestChange to find.
 */
const CHANGES: readonly WorkTimelineType[] = [
  "WORK_ITEM_CREATED",
  "TITLE_CHANGED",
  "STATUS_CHANGED",
  "PRIORITY_CHANGED",
  "ASSIGNEE_CHANGED",
  "DUE_DATE_CHANGED",
];

const STATUS_CHANGES: readonly WorkTimelineType[] = ["WORK_ITEM_CREATED", "STATUS_CHANGED"];

/** The latest change to what lists and news tell of it, or to its status alone. */
export const latestChange = (
  { sql }: ControlPlane,
  { id }: Pick<WorkItem, "id">,
  ofStatus: boolean,
): StoredEntry =>
  parseRecord(
    sql.get`SELECT record FROM work_timeline WHERE work_item_id = ${id}
      AND type IN (SELECT value FROM json_each(${JSON.stringify(ofStatus ? STATUS_CHANGES : CHANGES)})) ORDER BY position DESC LIMIT 1` ??
      {},
  );

/** An item always has one, its creation. */
export const latestEntry = ({ sql }: ControlPlane, workItemId: string): StoredEntry =>
  parseRecord(
    sql.get`SELECT record FROM work_timeline WHERE work_item_id = ${workItemId} ORDER BY position DESC LIMIT 1` ??
      {},
  );

/** Whoever has unsubscribed stays so. */
export function subscribeAutomatically(
  plane: ControlPlane,
  item: WorkItem,
  actorId: string,
  reason: "CREATOR" | "ASSIGNEE" | "COMMENTER" | "MENTIONED",
): void {
  // A row that is already there wins, whether active or not, so the first reason stays as well: a
  // creator who later comments is still listed as CREATOR.
  plane.sql
    .run`INSERT OR IGNORE INTO work_subscriptions VALUES (${item.id}, ${actorId}, ${reason}, 1, ${currentTime(plane)})`;
}

/**
 * Unsubscribed people keep their row with active set to 0, so the filter on active is what leaves
 * them out.
 */
export const subscriberIds = ({ sql }: ControlPlane, { id }: Pick<WorkItem, "id">): string[] =>
  sql.all`SELECT actor_id FROM work_subscriptions WHERE work_item_id = ${id} AND active`.map(
    (row) => row["actor_id"] as string,
  );

/**
 * Each key is also the last part of a translation key for the title, so a new one needs its text
 * under workItems.notifications. The literal keys give WorkNotification its list of allowed
 * subjects, while satisfies checks the kinds.
 */
const NOTIFICATION_KINDS = {
  approval: "EXECUTION",
  approved: "SUBSCRIPTION",
  assigned: "ASSIGNMENT",
  awaited: "EXECUTION",
  closed: "SUBSCRIPTION",
  commented: "SUBSCRIPTION",
  computer: "EXECUTION",
  failed: "EXECUTION",
  finished: "EXECUTION",
  freed: "SUBSCRIPTION",
  mentioned: "MENTION",
  moved: "SUBSCRIPTION",
  question: "EXECUTION",
  reassigned: "SUBSCRIPTION",
  rejected: "SUBSCRIPTION",
  review: "EXECUTION",
  stopped: "EXECUTION",
  unready: "EXECUTION",
} as const satisfies Record<string, NotificationKind>;

/**
 * Shared by sending and correcting, so a corrected body is reduced and cut in the same way as the
 * one it replaces.
 */
const notificationBody = (body: string, kind: TextKind): string => excerpt(textExcerpt(body, kind));

interface WorkNotification {
  readonly about: keyof typeof NOTIFICATION_KINDS;
  readonly by: NamedActor;
  /**
   * Candidates only: notify drops the causer and those who may not see the item.
   */
  readonly to: readonly string[];
  /** Those of them who have waited for it, and are told also outside the window. */
  readonly awaitedBy?: readonly string[];
  /**
   * For computer news this is also offered to the title as the computer's name.
   */
  readonly body?: string | undefined;
  /** Those who can allow the step that the agent waits for. */
  readonly reviewerIds?: readonly string[];
  /** Without it, somebody has typed the body. */
  readonly bodyKind?: TextKind;
  /**
   * The handle by which correctNotifications later finds what was sent, so a body that may be
   * edited needs one.
   */
  readonly key?: string;
  readonly context?: Readonly<Record<string, unknown>>;
  readonly locale?: Locale;
  readonly always?: boolean | undefined;
}

/** Skips whoever caused it and whoever may not see the item. */
export function notify(
  plane: ControlPlane,
  item: WorkItem,
  {
    about,
    by,
    to,
    awaitedBy = [],
    body = "",
    bodyKind = "literal",
    reviewerIds = [],
    context,
    locale,
    key,
    always,
  }: WorkNotification,
): void {
  // Visibility is checked for each person at the time of sending, so a subscriber who has since
  // lost sight of the item hears nothing.
  const recipientIds = to.filter((id) => id !== by.id && isVisibleTo(plane, id, item.id));
  const notice = {
    workspaceId: item.workspaceId,
    kind: NOTIFICATION_KINDS[about],
    source: "WORK_ITEM",
    always,
    // Title and body are functions of a translator, so the same notice can be worded in different
    // languages. The title passes every parameter for every subject, and the chosen text uses
    // those it names.
    title: (translate: Translate) =>
      translate(`workItems.notifications.${about}`, {
        name: by.name ?? "",
        item: `${item.identifier} ${item.title}`,
        computer: body,
        status: translate(`workItems.status.${item.status}`),
      }),
    // The order of the cases matters. An approval skips textExcerpt, which could alter the step; a
    // subject with a fixed note ignores the body; and a review puts the reviewers' names on a
    // first line before the text is cut, so that a long body loses its own end and not the names.
    body(translate: Translate) {
      // A step stands as it would be taken.
      if (about === "approval") return excerpt(body);
      const note = COMPUTER_NOTES.get(about);
      if (note) return translate(note);
      if (about !== "review") return notificationBody(body, bodyKind);
      const names = namesOf(plane, item, reviewerIds);
      return excerpt(`${translate("workItems.notifications.reviewers", { names })}\n${body}`);
    },
    target: { type: "WORK_ITEM", id: item.id },
    context: { workItemId: item.id, ...context },
    ...(key && { key }),
    ...(locale && { fallbackLocale: locale }),
  } as const;
  // Splits the recipients without adding any. With to as a, b and c, by as a, and awaitedBy as b
  // and d, the others are c and the awaiting are b; d was never a recipient and gets nothing.
  const [awaiting, others] = [true, false].map((waits) =>
    recipientIds.filter((id) => awaitedBy.includes(id) === waits),
  ) as [string[], string[]];
  const notices = plane.service(notifier);
  notices.notify({ ...notice, recipientIds: others });
  // Differs from the call before only in its recipients and in desktopEligible, which is spread
  // last so that the caller's context cannot switch it off.
  notices.notify({
    ...notice,
    recipientIds: awaiting,
    context: { ...notice.context, desktopEligible: true },
  });
}

/** Some read nothing but their notifications, where what somebody has typed would stand uncorrected. */
export const correctNotifications = (plane: ControlPlane, item: WorkItem, key: string, body: string): void =>
  plane
    .service(notifier)
    .correct(item.workspaceId, key, notificationBody(body, "literal"), (actorId) =>
      isVisibleTo(plane, actorId, item.id),
    );
