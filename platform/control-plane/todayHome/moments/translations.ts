/*
 * Gives a post's body in the language a reader asks for and keeps the queue of translations still
 * to be made. requestBody puts down a pending row, pendingTranslations hands such rows out
 * together with the member they belong to, and finishTranslation has the text translated and
 * settles the row through saveTranslation. readBody changes nothing and reports how far that has
 * come.
 */
import type { TodayMomentsBodyLanguage } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { bodyIn, requireMoment } from "./store.ts";
import { translatePost } from "./writer.ts";

/** Posts in another language than they were written in. */

export function readBody(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  locale: Locale,
): TodayMomentsBodyLanguage {
  const moment = requireMoment(plane, caller, postId);
  const { bodyState: state, ...body } = bodyIn(plane, moment, locale);
  return { postId: moment.id, ...body, state };
}

/** A failed translation is tried again. */
export function requestBody(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  locale: Locale,
): TodayMomentsBodyLanguage {
  const { id, text } = requireMoment(plane, caller, postId);
  // Fixed sentences and the original language need no row. On a conflict only an unavailable row
  // goes back to pending; a ready or pending one stays untouched, so asking twice doesn't
  // translate twice.
  if (locale !== text.locale && !text.sentence)
    plane.sql.run`INSERT INTO today_moment_translations VALUES (${id}, ${locale}, NULL, 'pending')
      ON CONFLICT DO UPDATE SET state = 'pending' WHERE state = 'unavailable'`;
  return readBody(plane, caller, postId, locale);
}

export interface PendingTranslation {
  readonly postId: string;
  readonly locale: Locale;
  readonly workspaceId: string;
  readonly actorId: string;
}

/**
 * At most 100 at a time; the others stay pending and turn up in a later call.
 */
export const pendingTranslations = ({ sql }: ControlPlane): PendingTranslation[] =>
  sql.all`SELECT post_id AS postId, locale, workspace_id AS workspaceId, actor_id AS actorId
    FROM today_moment_translations JOIN today_moments ON id = post_id
    WHERE state = 'pending' LIMIT 100` as unknown as PendingTranslation[];

/** Without a text there is none. */
export function saveTranslation(
  { sql }: ControlPlane,
  { postId, locale }: PendingTranslation,
  body: string | undefined,
): void {
  sql.run`UPDATE today_moment_translations
    SET body = ${body ?? null}, state = ${body === undefined ? "unavailable" : "ready"}
    WHERE post_id = ${postId} AND locale = ${locale}`;
}

export async function finishTranslation(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  translation: PendingTranslation,
): Promise<void> {
  const { text } = requireMoment(plane, caller, translation.postId);
  const body = await translatePost(plane, caller, translation.locale, text.body ?? "");
  // After an abort the row is left pending, so it is handed out again. Saving here could mark it
  // unavailable merely because the work was cut short.
  if (caller.signal.aborted) return;
  plane.transaction(() => {
    saveTranslation(plane, translation, body);
    announceTodayChange(plane, memberAudience(caller), "moments");
  });
}
