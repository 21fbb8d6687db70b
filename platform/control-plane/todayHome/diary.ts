/*
 * Stores a member's diary, one page per day, and lists it from the newest day back. Each page has
 * a version that grows with every save. Saving and deleting look up the current version and check
 * the caller's tag against it in the same transaction, so no other write can come between the
 * check and the change.
 */
import type {
  TodayDiaryContent,
  TodayDiaryEntry,
  TodayDiaryPage,
} from "@corvane/client-sdk/todayHome/diary.ts";
import { diaryDate } from "@corvane/client-sdk/todayHome/diary.ts";
import { ApiError, requireVersion, type ControlPlane } from "../module.ts";
import type { Row } from "../storage/fragments.ts";
import type { TodayMember } from "./changes.ts";

export const diaryMigration = `
  CREATE TABLE today_diary (
    workspace_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    date TEXT NOT NULL,
    title TEXT NOT NULL,
    text TEXT NOT NULL,
    version INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, date),
    FOREIGN KEY (workspace_id, actor_id) REFERENCES memberships ON DELETE CASCADE
  ) STRICT`;

/**
 * Both the default and the upper bound for the size of a page.
 */
const MAX_PAGE = 50;

const toEntry = (row: Row): TodayDiaryEntry => ({
  date: row["date"] as string,
  title: row["title"] as string,
  text: row["text"] as string,
  version: row["version"] as number,
  updatedAt: new Date(row["updated_at"] as number).toISOString(),
});

/**
 * Gives no entry for a day without a page; saving and deleting each decide what that means.
 */
const findEntry = ({ sql }: ControlPlane, { workspaceId, actorId }: TodayMember, date: string) => {
  const row = sql.get`SELECT date, title, text, version, updated_at FROM today_diary
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND date = ${date}`;
  return row && toEntry(row);
};

export function listDiary(
  { sql }: ControlPlane,
  { workspaceId, actorId }: TodayMember,
  before: string | undefined,
  limit: string | undefined,
): TodayDiaryPage {
  // A missing limit, a word or "0" gives 50, "200" is cut to 50, "2.9" becomes 2 and "-3" becomes
  // 1.
  const size = Math.min(Math.max(Math.trunc(Number(limit)) || MAX_PAGE, 1), MAX_PAGE);
  // The day in before is itself left out, so the last date of one page asks for the next. Without
  // it, a text that sorts after every month and day of a four-digit year takes its place. One row
  // more than needed is read, which shows whether others follow without counting them.
  const rows = sql.all`SELECT date, title, text, version, updated_at FROM today_diary
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND date < ${before || "9999-99-99"}
    ORDER BY date DESC LIMIT ${size + 1}`;
  return { items: rows.slice(0, size).map(toEntry), hasMore: rows.length > size };
}

/** A day without a page has version 0. */
export const saveDiaryEntry = (
  plane: ControlPlane,
  caller: TodayMember,
  date: string,
  tag: string,
  { title, text }: TodayDiaryContent,
): TodayDiaryEntry =>
  plane.transaction(() => {
    if (!diaryDate.safeParse(date).success) throw new ApiError(400, "TODAY_DIARY_REQUEST_INVALID");
    // The first save expects version 0 and stores 1, the next expects 1 and stores 2. After a
    // deletion the count starts again.
    const version = findEntry(plane, caller, date)?.version ?? 0;
    requireVersion(tag, version);
    const { workspaceId, actorId } = caller;
    // Replaces the row with the same member and date. The values go by position, so they must keep
    // the order of the table's columns.
    plane.sql.run`INSERT OR REPLACE INTO today_diary
      VALUES (${workspaceId}, ${actorId}, ${date}, ${title}, ${text}, ${version + 1}, ${plane.now()})`;
    return findEntry(plane, caller, date) as TodayDiaryEntry;
  });

export const deleteDiaryEntry = (plane: ControlPlane, caller: TodayMember, date: string, tag: string): void =>
  plane.transaction(() => {
    // The date isn't validated here: a malformed one finds no page and ends like a day already
    // deleted.
    const entry = findEntry(plane, caller, date);
    // Already gone: a repeated request has done what it asks for.
    if (!entry) return;
    requireVersion(tag, entry.version);
    const { workspaceId, actorId } = caller;
    plane.sql.run`DELETE FROM today_diary
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND date = ${date}`;
  });
