/*
 * Keeps what a member follows, and defines the setting for which moments they get. The publisher's
 * follow is a setting; follows of single sources have a table of their own, with a version that
 * rises by one with each save. A change to one source goes through a lookup, a check of the
 * version and saveFollow, all in one transaction, while followPost changes a whole post's sources
 * without a version check.
 */
import type { TodayMomentsPolicy } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import type { MomentsPage } from "@corvane/client-sdk/todayHome/moments/fields.ts";
import type {
  TodayMomentPublisherFollow,
  TodayMomentSourceFollow,
  TodayMomentSourceFollowMutation,
  TodayMomentSourceFollows,
} from "@corvane/client-sdk/todayHome/moments/follows.ts";
import { TODAY_MOMENT_KINDS, type TodayMomentsSource } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { ApiError, requireVersion, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment, type Row } from "../../storage/fragments.ts";
import { pageByNumber, type NumberedPageRequest } from "../../storage/paging.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { readSetting, setting, writeSetting } from "../settings.ts";
import { evidenceOf, publisherOf, requireMoment } from "./store.ts";

/**
 * These values stand until a policy is written. The kinds are copied, so that the setting doesn't
 * share the SDK's own array.
 */
export const momentsPolicy = setting<TodayMomentsPolicy>("moments-policy", {
  enabled: true,
  kinds: [...TODAY_MOMENT_KINDS],
  dailyLimit: 12,
});

const publisherSetting = setting<Omit<TodayMomentPublisherFollow, "publisher">>("moments-publisher", {
  following: true,
});

/**
 * The publisher isn't part of what is stored; it is added at each reading.
 */
export const readPublisherFollow = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
): TodayMomentPublisherFollow => ({
  ...readSetting(plane, caller, publisherSetting),
  publisher: publisherOf(plane, caller),
});

export function writePublisherFollow(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  tag: string,
  { following }: { readonly following: boolean },
): TodayMomentPublisherFollow {
  writeSetting(plane, caller, publisherSetting, tag, { following });
  // Read again, so that the answer has the state after the write, together with the publisher.
  return readPublisherFollow(plane, caller);
}

/**
 * SQLite has no booleans: 1 stands for true, and saveFollow writes it with Number().
 */
const toFollow = (row: Row): TodayMomentSourceFollow => ({
  source: JSON.parse(row["source"] as string) as TodayMomentsSource,
  following: row["following"] === 1,
  version: row["version"] as number,
});

function findFollow(
  { sql }: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  { type, sourceId }: Pick<TodayMomentsSource, "type" | "sourceId">,
): TodayMomentSourceFollow | undefined {
  // Doesn't ask for following = 1. A source that was unfollowed keeps its row, and with it the
  // version that the next change has to name.
  const row = sql.get`SELECT source, following, version FROM today_moment_follows WHERE workspace_id = ${workspaceId}
    AND actor_id = ${actorId} AND type = ${type} AND source_id = ${sourceId}`;
  return row && toFollow(row);
}

/**
 * Version 0 means that there is no row yet, so the first save makes version 1. The source comes
 * after the spread, so the description passed in wins over the stored copy.
 */
const followOf = (plane: ControlPlane, caller: WorkspaceCaller, source: TodayMomentsSource) => ({
  ...(findFollow(plane, caller, source) ?? { following: false, version: 0 }),
  source,
});

export function sourceFollows(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
): TodayMomentSourceFollows {
  const { id } = requireMoment(plane, caller, postId);
  return { items: evidenceOf(plane, id).map(({ source }) => followOf(plane, caller, source)) };
}

export function listFollows(
  plane: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  request: NumberedPageRequest,
): MomentsPage<TodayMomentSourceFollow> {
  // Unfollowed rows stay in the table and are left out here. The source id settles the order of
  // equal titles, which keeps pages from overlapping.
  const select = fragment`SELECT source, following, version FROM today_moment_follows
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND following = 1
    ORDER BY source ->> 'title', source_id`;
  const { items, ...page } = pageByNumber(plane, select, request);
  return { ...page, items: items.map(toFollow) };
}

/** Call it inside a transaction. */
function saveFollow(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  { source, version }: TodayMomentSourceFollow,
  following: boolean,
): TodayMomentSourceFollow {
  const { workspaceId, actorId } = caller;
  // Replaces the row with the same workspace, actor, type and source id, so a member has one row
  // for each source. The values go in by position.
  plane.sql
    .run`INSERT OR REPLACE INTO today_moment_follows VALUES (${workspaceId}, ${actorId}, ${source.type},
    ${source.sourceId}, ${JSON.stringify(source)}, ${Number(following)}, ${version + 1})`;
  announceTodayChange(plane, memberAudience(caller), "moments");
  return { source, following, version: version + 1 };
}

/** Without a post, only what the member has followed before can be changed. */
export const updateSourceFollow = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string | undefined,
  tag: string,
  { following, ...named }: TodayMomentSourceFollowMutation,
): TodayMomentSourceFollow =>
  plane.transaction(() => {
    // With a post, the source must be among its evidence but need not have been followed before.
    // Without one, only a stored row will do.
    const known =
      postId === undefined
        ? findFollow(plane, caller, named)
        : sourceFollows(plane, caller, postId).items.find(
            ({ source }) => source.type === named.type && source.sourceId === named.sourceId,
          );
    if (!known) throw new ApiError(404, "TODAY_MOMENT_SOURCE_NOT_FOUND");
    // In the same transaction as the write, so two changes that name the same version can't both
    // succeed.
    requireVersion(tag, known.version);
    // Saves the source as it is known here. The request only chooses which one it is.
    return saveFollow(plane, caller, known, following);
  });

/** All sources of a post at once. */
export const followPost = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  following: boolean,
): void => {
  // Opens no transaction, so saveFollow's demand for one passes on to the caller. Sources already
  // in the wanted state are skipped: their version stays, and a tag that a client holds for them
  // remains valid.
  for (const follow of sourceFollows(plane, caller, postId).items)
    if (follow.following !== following) saveFollow(plane, caller, follow, following);
};
