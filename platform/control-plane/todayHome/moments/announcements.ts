/*
 * Turns unannounced moments into companion messages and lets desktops compete for showing each as
 * a notification. The announcer goes through members with fresh, unread moments, posts at most one
 * message for each and marks all their moments as announced. A desktop then claims the message
 * with claimNotice and reports the outcome with acknowledgeNotice. The claim row in
 * today_moment_notices carries the state between these two calls.
 */
import type {
  TodayMomentNotificationClaim,
  TodayMomentNotificationReceipt,
} from "@corvane/client-sdk/todayHome/moments/notifications.ts";
import { createTranslator } from "@corvane/localization/translator.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment } from "../../storage/fragments.ts";
import type { TodayMember } from "../changes.ts";
import { postCompanionMessage } from "../services.ts";
import { isQuietHour, readCompanionPolicy } from "../settings.ts";
import { readPublisherFollow } from "./follows.ts";
import { callerOf, iso, listMoments, textIn } from "./store.ts";

/** The companion tells of new moments, when its member wants to hear of them. One of the desktops then shows it. */

const CATEGORY = "moment";
const DAY_MS = 24 * 60 * 60_000;
/** What is older is no news. */
const NEWS_MS = 12 * 60 * 60_000;
/**
 * How long a desktop may take to show a notice before another one can claim it.
 */
const CLAIM_MS = 60_000;
const MINUTE_MS = 60_000;

/**
 * Counts over the last 24 hours and not since midnight, so the daily limit frees up gradually.
 */
function messagesToday({ sql, now }: ControlPlane, { workspaceId, actorId }: TodayMember): number {
  const row = sql.get`SELECT count(*) AS total FROM today_companion_messages WHERE workspace_id = ${workspaceId}
    AND actor_id = ${actorId} AND created_at > ${now() - DAY_MS} AND message ->> 'category' = ${CATEGORY}`;
  return Number(row?.["total"]);
}

/** Whether it's the time to do so. */
function announceTo(plane: ControlPlane, caller: WorkspaceCaller): boolean {
  const policy = readCompanionPolicy(plane, caller);
  const wantsTo = policy.categories.includes(CATEGORY) && readPublisherFollow(plane, caller).following;
  // False means that the moments stay open and are looked at again later. A member who doesn't
  // want them gets past this line, so that theirs are closed at any hour.
  if (wantsTo && isQuietHour(policy, plane.now())) return false;
  // Posting and marking belong together: if either fails, neither is kept, and the next round
  // starts from the same moments.
  plane.transaction(() => {
    const isOpen = fragment`announced = 0 ORDER BY id DESC LIMIT 1`;
    const [newest] = listMoments(plane, caller, isOpen);
    if (!newest) return;
    // At the limit nothing is posted, but the moments are still marked below, so they aren't made
    // up for once the limit allows more.
    if (wantsTo && messagesToday(plane, caller) < policy.dailyLimit)
      plane.service(postCompanionMessage)(caller, {
        category: CATEGORY,
        title: createTranslator(caller.locale)("todayMoments.notificationTitle"),
        body: textIn(caller.locale, newest.text),
        sourceRef: { postId: newest.id, subject: newest.subject },
      });
    const { workspaceId, actorId } = caller;
    // Covers the older ones as well as the newest. It also runs for a member who doesn't follow,
    // so following later doesn't bring up a backlog.
    plane.sql.run`UPDATE today_moments SET announced = 1
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND announced = 0`;
  });
  return true;
}

/** Several that have come together, or during the quiet hours, are announced as one. */
export function createMomentAnnouncer(plane: ControlPlane, signal: AbortSignal): () => void {
  /** Quiet hours end with a minute, so until the next one nobody needs to look at these again. */
  const quiet = new Set<string>();
  let minute = 0;
  return () => {
    const current = Math.floor(plane.now() / MINUTE_MS);
    // A member put aside at 07:59:30 is looked at again from 08:00:00, when the number of the
    // minute changes.
    if (current !== minute) quiet.clear();
    minute = current;
    // Moments older than 12 hours don't lead to a message by themselves, but a newer one closes
    // them along with it.
    const members = plane.sql.all`SELECT DISTINCT workspace_id AS workspaceId, actor_id AS actorId
    FROM today_moments WHERE announced = 0 AND read = 0 AND published_at > ${plane.now() - NEWS_MS}`;
    for (const member of members as unknown as Pick<TodayMember, "workspaceId" | "actorId">[]) {
      const key = `${member.workspaceId}:${member.actorId}`;
      if (quiet.has(key)) continue;
      const caller = callerOf(plane, member, signal);
      // A member for whom callerOf finds no caller isn't put aside, so the next round tries again.
      if (caller && !announceTo(plane, caller)) quiet.add(key);
    }
  };
}

/**
 * Times are in milliseconds, and delivered is 0 or 1 as the database stores it.
 */
interface StoredClaim {
  readonly claimId: string;
  readonly claimUntil: number;
  readonly requestId: string;
  readonly delivered: number;
}

const findClaim = ({ sql }: ControlPlane, messageId: string) =>
  sql.get`SELECT claim_id AS claimId, claim_until AS claimUntil, client_request_id AS requestId, delivered
    FROM today_moment_notices WHERE message_id = ${messageId}` as unknown as StoredClaim | undefined;

/** One desktop holds it at a time. What has been shown or read is never claimed again. */
export const claimNotice = (
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  messageId: string,
  requestId: string,
): TodayMomentNotificationClaim =>
  plane.transaction(() => {
    const { sql, now } = plane;
    // Finds nothing if the message is another member's, has been read or is of another category;
    // without a post id the claim is refused.
    const row = sql.get`SELECT message ->> '$.sourceRef.postId' AS postId FROM today_companion_messages
      WHERE id = ${messageId} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}
        AND read = 0 AND message ->> 'category' = ${CATEGORY}`;
    const unavailable = { state: "unavailable", messageId } as const;
    const postId = row?.["postId"] as string | undefined;
    const held = findClaim(plane, messageId);
    // A delivered notice counts as held for good, whatever its end time says.
    const isHeld = held !== undefined && (held.delivered === 1 || held.claimUntil > now());
    // The same request may ask again while its claim runs, for instance when the answer got lost.
    // If r1 claims at second 0, r1 gets the same claim again at second 10, while r2 is refused
    // until second 60.
    if (!postId || (isHeld && (held.requestId !== requestId || held.delivered === 1))) return unavailable;
    // A repeated request keeps the old id and end, so asking again doesn't prolong the claim.
    const claim = isHeld ? held : { claimId: newId(), claimUntil: now() + CLAIM_MS };
    sql.run`INSERT OR REPLACE INTO today_moment_notices
      VALUES (${messageId}, ${claim.claimId}, ${claim.claimUntil}, ${requestId}, 0)`;
    return { state: "claimed", messageId, claimId: claim.claimId, claimUntil: iso(claim.claimUntil), postId };
  });

/** A notice that wasn't shown can be claimed again at once. */
export const acknowledgeNotice = (
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  messageId: string,
  claimId: string,
  delivered: boolean,
): TodayMomentNotificationReceipt =>
  plane.transaction(() => {
    const { sql } = plane;
    // The update below doesn't look at the member, so ownership has to be settled first.
    const isOwn = sql.get`SELECT 1 FROM today_companion_messages
      WHERE id = ${messageId} AND workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
    if (!isOwn) throw new ApiError(404, "TODAY_COMPANION_MESSAGE_NOT_FOUND");
    // The claim id keeps a desktop whose claim has been replaced from changing the new holder's.
    // An end of 0 frees the notice if it wasn't shown; if it was, delivered keeps it closed.
    const { changes } = sql.run`UPDATE today_moment_notices
      SET delivered = ${Number(delivered)}, claim_until = 0
      WHERE message_id = ${messageId} AND claim_id = ${claimId} AND delivered = 0`;
    // False when the claim has been replaced or the notice was already reported as shown.
    return { acknowledged: changes > 0 };
  });
