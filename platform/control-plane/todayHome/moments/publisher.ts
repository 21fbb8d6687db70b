/*
 * Turns logged events into posts for single members. noteChanges reads the log after a stored
 * cursor and leaves one row per member and subject in today_moment_changes, which is the queue
 * between noting and writing. skipQuietChanges clears rows that need no post and hands back the
 * first that does; publishChange then writes that post or withdraws old ones. Both decide through
 * findNews, which looks at the subject as it stands now and not at the event. A row is removed in
 * the transaction that stores its post, so an interruption before that leaves the change due.
 */
import { WORK_ITEM_AGGREGATE } from "@corvane/client-sdk/realtime/events.ts";
import { createForeignAmountTest } from "@corvane/client-sdk/todayHome/brief/validation/numbers.ts";
import type { TodayMomentsPolicy } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import { isRecord, isString, present } from "@corvane/client-sdk/validation/values.ts";
import { eventsAfter, type PositionedEvent } from "../../events/eventLog.ts";
import { newId } from "../../ids.ts";
import { documentReviews } from "../../knowledge/services.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { findProjectRecord } from "../../projects/services.ts";
import { fragment } from "../../storage/fragments.ts";
import { COLLABORATION_AGGREGATE } from "../../workItems/activity.ts";
import { workItemRecords } from "../../workItems/services.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { readSetting } from "../settings.ts";
import { drawArtwork, dropArtwork } from "./artwork.ts";
import { momentsPolicy } from "./follows.ts";
import {
  fingerprintOf,
  parseSubject,
  readSubject,
  subjectKey,
  type Subject,
  type SubjectState,
} from "./sources.ts";
import {
  callerOf,
  evidenceOf,
  freezeFacts,
  iso,
  listMoments,
  textIn,
  type MomentText,
  type StoredEvidence,
  type StoredMoment,
} from "./store.ts";
import { hasWithdrawnMoments, withdrawMoments } from "./withdrawal.ts";
import { writePost } from "./writer.ts";

/**
 * Moments come from the event log. First the members whom a change concerns are noted, together with the
 * cursor; then each of them gets a post, if there is something new to say. A restart goes on where it was.
 */

const BATCH = 200;
const DAY_MS = 24 * 60 * 60_000;
/** For members who haven't looked at their moments for this long, no model is asked. */
const ATTENTION_MS = 7 * DAY_MS;

/**
 * One event can concern two subjects: a work item event whose payload has a projectId also counts
 * as a change of that project, since it may move the project's progress. Event types not named
 * here give an empty list, and the cursor passes over them.
 */
function subjectsOf({ envelope }: PositionedEvent): Subject[] {
  const { aggregateType, aggregateId, payload } = envelope;
  // Payloads are untyped, so a field that is absent or not a string reads as undefined.
  const fieldOf = (name: string) =>
    isRecord(payload) && isString(payload[name]) ? payload[name] : undefined;
  if (aggregateType === WORK_ITEM_AGGREGATE || aggregateType === COLLABORATION_AGGREGATE) {
    const projectId = fieldOf("projectId");
    // The payload's workItemId goes first, because the aggregate of such an event may be something
    // other than the work item itself.
    return [
      { type: "WORK_ITEM", id: fieldOf("workItemId") ?? aggregateId },
      ...(projectId ? [{ type: "PROJECT", id: projectId } as const] : []),
    ];
  }
  if (aggregateType === "project") return [{ type: "PROJECT", id: aggregateId }];
  if (aggregateType === "knowledge_document") return [{ type: "DOCUMENT", id: aggregateId }];
  return aggregateType === "meeting" ? [{ type: "MEETING", id: aggregateId }] : [];
}

/**
 * The result may hold duplicates, null and undefined, and people who are no longer members.
 * noteChanges removes the duplicates with a Set and lets its join with memberships drop the rest.
 */
function concernedMembers(
  plane: ControlPlane,
  workspaceId: string,
  tenantId: string,
  { type, id }: Subject,
  targetUserId: string | undefined,
): readonly (string | null | undefined)[] {
  const followers = plane.sql.all`SELECT actor_id AS id FROM today_moment_follows
    WHERE workspace_id = ${workspaceId} AND type = ${type} AND source_id = ${id} AND following = 1`.map(
    (row) => row["id"] as string,
  );
  // For meetings and documents the followers are not used: news of a meeting goes to the user the
  // event is aimed at, news of a document to its author.
  if (type === "MEETING") return [targetUserId];
  if (type === "DOCUMENT") return [plane.service(documentReviews).authorOf({ tenantId, workspaceId }, id)];
  if (type === "WORK_ITEM") return [...followers, ...plane.service(workItemRecords).subscribers({ id })];
  const project = findProjectRecord(plane, { tenantId, workspaceId }, id);
  return [...followers, project?.createdBy, project?.assigneeId];
}

/** Notes whom the next events concern. Returns whether there are more. */
export const noteChanges = (plane: ControlPlane): boolean =>
  plane.transaction(() => {
    const { sql } = plane;
    const cursor = Number(sql.get`SELECT position FROM today_moment_cursor`?.["position"]);
    const events = eventsAfter(plane, cursor, BATCH);
    // Within a batch the last event of a subject wins. Two events about one work item at positions
    // 5 and 9 leave a single entry with position 9, and so one change per member instead of two.
    const latest = new Map<string, readonly [Subject, PositionedEvent]>();
    for (const event of events)
      for (const subject of subjectsOf(event)) latest.set(subjectKey(subject), [subject, event]);
    for (const [key, [subject, { workspaceId, position, envelope }]] of latest) {
      // Without a workspace there are no members to look up. The cursor still moves past such an
      // event.
      if (workspaceId === undefined) continue;
      const { tenantId, targetUserId } = envelope;
      const members = concernedMembers(plane, workspaceId, tenantId, subject, targetUserId);
      // Selecting from memberships makes the insert a no-op for anyone who is not a member of the
      // workspace, and for null, which equals nothing in SQL. A change already noted for the same
      // member and subject just gets the newer position.
      for (const actorId of new Set(members))
        sql.run`INSERT INTO today_moment_changes
          SELECT workspace_id, actor_id, ${key}, ${position} FROM memberships
            WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId ?? null}
          ON CONFLICT DO UPDATE SET position = excluded.position`;
      // What they have read of it may be gone, or hidden from them; so may the items of a project.
      const projectId =
        subject.type === "PROJECT" && envelope.aggregateType === "project" ? subject.id : null;
      // Reaches members who already have a post about the subject, whether or not they are
      // concerned by it now, so that publishChange can withdraw what they may no longer see. For
      // an event of a project itself, posts about its work items are checked too. Otherwise
      // projectId is null, the second SELECT matches nothing, and just the subject's own key
      // remains.
      sql.run`INSERT INTO today_moment_changes
        SELECT DISTINCT workspace_id, actor_id, subject, ${position} FROM today_moments
          WHERE workspace_id = ${workspaceId} AND subject IN (
            SELECT ${key} UNION ALL SELECT 'WORK_ITEM:' || id FROM work_items WHERE project_id = ${projectId})
        ON CONFLICT DO UPDATE SET position = excluded.position`;
    }
    const last = events.at(-1);
    // Moves in the same transaction as the notes above. If it were committed apart from them, a
    // crash in between could lose changes or note them twice.
    if (last) sql.run`UPDATE today_moment_cursor SET position = ${last.position}`;
    // A full batch means there may be more. With exactly 200 events waiting, the next call finds
    // none and returns false.
    return events.length === BATCH;
  });

/**
 * One row of the queue. The position is that of the latest event noted for this member and
 * subject, and settleChange uses it to tell whether the row has changed since it was read.
 */
export interface MomentChange {
  readonly workspaceId: string;
  readonly actorId: string;
  readonly subject: string;
  readonly position: number;
}

export const workspacesWithChanges = ({ sql }: ControlPlane): string[] =>
  sql.all`SELECT DISTINCT workspace_id AS id FROM today_moment_changes`.map((row) => row["id"] as string);

/** Oldest first. */
export const nextChanges = ({ sql }: ControlPlane, workspaceId: string, limit: number): MomentChange[] =>
  sql.all`SELECT workspace_id AS workspaceId, actor_id AS actorId, subject, position
    FROM today_moment_changes WHERE workspace_id = ${workspaceId}
    ORDER BY position LIMIT ${limit}` as unknown as MomentChange[];

export const hasChanges = ({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): boolean =>
  sql.get`SELECT 1 FROM today_moment_changes WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}` !==
  undefined;

/** A later change of the same subject stays noted. */
export function settleChange(
  { sql }: ControlPlane,
  { workspaceId, actorId, subject, position }: MomentChange,
): void {
  // If a change was read at position 40 and an event at 57 arrives while its post is being
  // written, the row now says 57. Deleting with position 40 then matches nothing, and the newer
  // change gets its own turn.
  sql.run`DELETE FROM today_moment_changes WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}
    AND subject = ${subject} AND position = ${position}`;
}

function isFollowed(
  { sql }: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  subject: string,
): boolean {
  const { type, id } = parseSubject(subject);
  const row = sql.get`SELECT following FROM today_moment_follows WHERE workspace_id = ${workspaceId}
    AND actor_id = ${actorId} AND type = ${type} AND source_id = ${id}`;
  return row?.["following"] === 1;
}

/**
 * Followers get a post for a new milestone or for any difference in the facts, without a daily
 * limit. Others get one for a new milestone alone, and just as long as they are below the limit.
 */
function isWorthPosting(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  subject: string,
  state: SubjectState,
  last: StoredMoment | undefined,
): boolean {
  const { enabled, kinds, dailyLimit }: TodayMomentsPolicy = readSetting(plane, caller, momentsPolicy);
  // A suppressed last post silences its subject for this member, even for new milestones.
  if (!enabled || !kinds.includes(state.kind) || last?.suppressed) return false;
  // New work items can bring a finished project back to its half-way mark.
  const isBack = state.milestone === "HALF" && last?.milestone === "DONE";

  // Compared with the last post alone: DONE after HALF is new, DONE after DONE is not, and HALF
  // after DONE is held back by isBack. Without an earlier post, any milestone that isn't empty is
  // new.
  const isNew = state.milestone !== "" && state.milestone !== last?.milestone && !isBack;
  if (isFollowed(plane, caller, subject)) {
    // Where there is no earlier post or no stored evidence, the fingerprint is undefined and
    // differs from any hash. So the first change after a member starts following gets a post even
    // without a milestone.
    const [evidence] = last ? evidenceOf(plane, last.id) : [];
    return isNew || evidence?.fingerprint !== fingerprintOf(state);
  }
  const { workspaceId, actorId } = caller;
  // Counts the last 24 hours, not the calendar day, and includes posts about followed subjects.
  // With a limit of 3 and three posts in that time, a fourth has to wait for another change of its
  // subject, because this one is settled as quiet.
  const counted = plane.sql.get`SELECT count(*) AS total FROM today_moments
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND published_at > ${plane.now() - DAY_MS}`;
  return isNew && Number(counted?.["total"]) < dailyLimit;
}

/**
 * A member without a recorded visit counts as last seen at time zero, and so as not attentive.
 */
function isAttentive({ sql, now }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): boolean {
  const row = sql.get`SELECT seen_at FROM today_moment_visits
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
  return Number(row?.["seen_at"] ?? 0) > now() - ATTENTION_MS;
}

/**
 * Must run inside the caller's transaction, since the post, its evidence and its link to the
 * earlier post belong together.
 */
function insertMoment(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  moment: Omit<StoredMoment, "liked" | "saved" | "suppressed">,
  state: SubjectState,
  last: StoredMoment | undefined,
  isOwn: boolean,
): void {
  const { sql } = plane;
  const { id, workspaceId, actorId, subject, milestone, kind, text, images, artwork, publishedAt } = moment;
  // A post about the member's own change is stored with announced = 1 from the start, though it is
  // shown like the others.
  sql.run`INSERT INTO today_moments
      (id, workspace_id, actor_id, subject, milestone, kind, text, images, artwork, published_at, announced)
    VALUES (${id}, ${workspaceId}, ${actorId}, ${subject}, ${milestone}, ${kind}, ${JSON.stringify(text)},
      ${JSON.stringify(images)}, ${artwork ? JSON.stringify(artwork) : null}, ${publishedAt}, ${Number(isOwn)})`;
  const { source, version: sourceVersion, occurredAt, facts } = state;
  if (source) {
    // The fingerprint kept here is what isWorthPosting compares with the next time. It is taken
    // from the same state that the text was written from, so a change made during the writing
    // still shows up as a difference.
    const evidence: StoredEvidence = present({
      source,
      fingerprint: fingerprintOf(state),
      frozenFactsJson: freezeFacts(facts),
      recordedAt: iso(publishedAt),
      sourceVersion,
      occurredAt,
    });
    sql.run`INSERT INTO today_moment_sources
      VALUES (${id}, ${source.type}, ${source.sourceId}, ${JSON.stringify(evidence)})`;
  }
  if (last)
    sql.run`INSERT INTO today_moment_links VALUES (${newId()}, ${last.id}, ${id}, NULL, ${publishedAt})`;
  announceTodayChange(plane, memberAudience(caller), "moments");
}

/** What there is to say about a change, after the last post about its subject; undefined when that is nothing. */
function findNews(plane: ControlPlane, caller: WorkspaceCaller, { subject }: MomentChange) {
  // The state is read as of now, so several events in a row end in one post about the outcome. The
  // post with the highest id counts as the last one.
  const state = readSubject(plane, caller, parseSubject(subject));
  const [last] = listMoments(plane, caller, fragment`subject = ${subject} ORDER BY id DESC LIMIT 1`);
  return state && isWorthPosting(plane, caller, subject, state, last) ? { state, last } : undefined;
}

/** Settles the changes before the first that deserves a post, and returns that one. */
export function skipQuietChanges(
  plane: ControlPlane,
  changes: readonly MomentChange[],
  signal: AbortSignal,
): MomentChange | undefined {
  const hasNews = (change: MomentChange): boolean => {
    try {
      const caller = callerOf(plane, change, signal);
      // Someone who has left the workspace has no caller, and the change is settled without a
      // post. A withdrawal counts as news here, because publishChange has to do the removal.
      return (
        caller !== undefined &&
        (findNews(plane, caller, change) !== undefined || hasWithdrawnMoments(plane, caller, change.subject))
      );
    } catch {
      // Whoever writes the post meets the failure again, and deals with it.
      return true;
    }
  };
  const first = changes.findIndex(hasNews);
  // If the third of four changes is the first with news, the first two are settled, the third is
  // returned and the fourth stays noted for the next call. If none has news, all are settled.
  const quiet = first === -1 ? changes : changes.slice(0, first);
  // Each commit waits for the disk, and all requests wait with it.
  if (quiet.length > 0)
    plane.transaction(() => {
      for (const change of quiet) settleChange(plane, change);
    });
  // When nothing was found the index is -1, which reads as undefined.
  return changes[first];
}

/** Writes the post that a change deserves, if any, or removes those about what is gone. */
export async function publishChange(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  change: MomentChange,
): Promise<void> {
  const { subject } = change;
  // Asked again, although skipQuietChanges has just done so, because the subject or the member's
  // settings may have changed since.
  const news = findNews(plane, caller, change);
  if (!news) {
    if (hasWithdrawnMoments(plane, caller, subject)) withdrawMoments(plane, caller, subject);
    return settleChange(plane, change);
  }

  const { state, last } = news;
  const { kind, milestone, sentence, facts, images, progress } = state;
  const { locale, workspaceId, actorId } = caller;
  // Nobody needs to be told what they have just done themselves.
  const isOwn = state.changedBy(state.milestone !== "" && state.milestone !== last?.milestone) === actorId;
  const earlier = last && textIn(last.text.locale, last.text);
  // Members who don't look at their moments still get a post, made of the fixed sentence.
  const written = isAttentive(plane, caller)
    ? await writePost(plane, caller, { kind, facts, earlier })
    : undefined;
  const amounts = createForeignAmountTest(JSON.stringify(facts));
  // A text with an amount that the facts don't bear out is dropped as a whole, and the fixed
  // sentence takes its place.
  const body = written !== undefined && amounts.isInText(written) ? undefined : written;
  // Returns without settling, so the change is still in the queue after a restart.
  if (caller.signal.aborted) return;
  const text: MomentText = body === undefined ? { locale, sentence } : { locale, body };
  const id = newId();
  // Drawn before the transaction, whose callback is synchronous and can't wait for it. The id is
  // made beforehand because the drawing needs it.
  const artwork = await drawArtwork(plane, caller, id, progress);
  try {
    plane.transaction(() => {
      const publishedAt = plane.now();
      const moment = { id, workspaceId, actorId, subject, milestone, kind, text, images, publishedAt };
      insertMoment(plane, caller, { ...moment, ...(artwork && { artwork }) }, state, last, isOwn);
      // Together with the insert, so that a post is neither written twice nor its change lost.
      settleChange(plane, change);
    });
  } catch (failure) {
    // The rollback covers the database rows but not the artwork made before it, so that is dropped
    // by hand. The failure goes on to the runner, which logs it and gives the change up.
    dropArtwork(plane, artwork);
    throw failure;
  }
}
