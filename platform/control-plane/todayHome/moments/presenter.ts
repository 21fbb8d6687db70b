/*
 * Turns stored moments into the posts that a member's client receives. The outer call fixes the
 * member and the language; the function it returns takes one stored moment at a time and joins it
 * with what other tables hold, such as its sources, comments and work actions. These are read at
 * each call, so the follow state is that of now and not of the time of publishing.
 */
import type { TodayMomentsPost } from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { describeArtwork } from "./artwork.ts";
import { latestComments } from "./comments.ts";
import { bodyIn, evidenceOf, iso, publisherOf, workActionsOf, type StoredMoment } from "./store.ts";

/**
 * Posts about meetings and documents have no row in today_moment_sources, so the join finds
 * nothing and they count as not followed. A follow row with following = 0 counts the same as none.
 */
export const isFollowing = ({ sql }: ControlPlane, { id, workspaceId, actorId }: StoredMoment): boolean =>
  sql.get`SELECT 1 FROM today_moment_sources JOIN today_moment_follows USING (type, source_id)
    WHERE post_id = ${id} AND workspace_id = ${workspaceId} AND actor_id = ${actorId} AND following = 1` !==
  undefined;

/** Posts as the member reads them. */
export function momentPresenter(plane: ControlPlane, caller: WorkspaceCaller, locale: Locale) {
  // Looked up once per presenter, so that a whole list of posts shares it.
  const publisher = publisherOf(plane, caller);
  return (moment: StoredMoment): TodayMomentsPost => {
    const { id, kind, publishedAt, images, artwork, liked, saved, suppressed } = moment;
    const {
      body,
      locale: bodyLocale,
      originalBody,
      originalLocale,
      bodyState,
    } = bodyIn(plane, moment, locale);
    return present({
      id,
      body,
      locale: bodyLocale,
      originalBody,
      originalLocale,
      bodyState,
      kind,
      publishedAt: iso(publishedAt),
      publisher,
      sources: evidenceOf(plane, id).map(({ source }) => source),
      images: images.map(({ fileId, fileName, mediaType }) => ({ fileId, fileName, mediaType })),
      artwork: artwork && describeArtwork(artwork, locale),
      liked,
      saved,
      following: isFollowing(plane, moment),
      suppressed,
      ...latestComments(plane, caller, id),
      workActions: workActionsOf(plane, id, 3),
    });
  };
}
