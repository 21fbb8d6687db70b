/*
 * Shows a member what a post rests on and which posts are linked to it, and records that one post
 * corrects another. readEvidence hands out two digests, one of the post and one of its subject as
 * it stands now. confirmCorrection computes both again for both posts and goes ahead only if all
 * four match, so a client has to read the evidence of both posts first. Follow-ups and corrections
 * share one table of links, which listContinuity reads in both directions.
 */
import { hash } from "node:crypto";
import type {
  TodayMomentContinuityPage,
  TodayMomentCorrectionMutation,
  TodayMomentCorrectionReceipt,
  TodayMomentEvidence,
} from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import { newId } from "../../ids.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { fragment, type Row } from "../../storage/fragments.ts";
import { idempotent } from "../../storage/idempotency.ts";
import { pageByNumber, type NumberedPageRequest } from "../../storage/paging.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { momentPresenter } from "./presenter.ts";
import { fingerprintOf, parseSubject, readSubject } from "./sources.ts";
import { evidenceOf, iso, momentDigest, requireMoment, type StoredMoment } from "./store.ts";

/**
 * Covers the subject as this caller can read it now, not the recorded evidence. Where it can't be
 * read, null takes the fingerprint's place, so a subject that disappears changes the digest too.
 */
const sourcesDigest = (plane: ControlPlane, caller: WorkspaceCaller, { subject }: StoredMoment): string => {
  const state = readSubject(plane, caller, parseSubject(subject));
  return hash("sha256", JSON.stringify([subject, state ? fingerprintOf(state) : null]));
};

/** The digests name what the member has seen, for a correction that they confirm. */
const digestsOf = (plane: ControlPlane, caller: WorkspaceCaller, moment: StoredMoment) => ({
  postDigest: momentDigest(plane, moment),
  currentSourcesDigest: sourcesDigest(plane, caller, moment),
});

/**
 * Mixes two times on purpose: the sources are as recorded with the post, while
 * currentSourcesDigest is computed at this call.
 */
export function readEvidence(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
): TodayMomentEvidence {
  const moment = requireMoment(plane, caller, postId);
  return {
    postId: moment.id,
    ...digestsOf(plane, caller, moment),
    sources: evidenceOf(plane, moment.id).map((evidence) => ({ ...evidence, evidenceState: "recorded" })),
  };
}

/**
 * The reason column alone tells the two relations apart. Null means a follow-up that came from a
 * change of the source; a text means that a member confirmed a correction.
 */
const linkOf = (row: Row) => {
  const reason = row["reason"] as string | null;
  const link = {
    id: row["id"] as string,
    previousPostId: row["previous_id"] as string,
    nextPostId: row["next_id"] as string,
    createdAt: iso(row["created_at"] as number),
  };
  return reason === null
    ? { ...link, relationType: "FOLLOW_UP" as const, establishedBy: "SOURCE_CHANGE" as const }
    : { ...link, relationType: "CORRECTION" as const, establishedBy: "USER_CONFIRMED" as const, reason };
};

/** What came before and after a post, latest link first. */
export function listContinuity(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  request: NumberedPageRequest,
): TodayMomentContinuityPage {
  const { id } = requireMoment(plane, caller, postId);
  const select = fragment`SELECT * FROM today_moment_links WHERE previous_id = ${id} OR next_id = ${id} ORDER BY id DESC`;
  // The page size is taken out only to narrow its type; its value goes back in unchanged.
  const { items, pageSize, ...page } = pageByNumber(plane, select, request);
  const present = momentPresenter(plane, caller, caller.locale);
  return {
    ...page,
    pageSize: pageSize as TodayMomentContinuityPage["pageSize"],
    items: items.map((row) => {
      const link = linkOf(row);
      // Picks the other end of the link. For a link from A to B, a request about A gets B, and one
      // about B gets A.
      const related = link.previousPostId === id ? link.nextPostId : link.previousPostId;
      return { ...link, relatedPost: present(requireMoment(plane, caller, related)) };
    }),
  };
}

/**
 * The key and the confirmation are taken out, so the input that is compared for repeats is the
 * post and the rest of the mutation. The post's id is in lower case there, so that its spelling
 * doesn't make a repeat look like another request.
 */
export const confirmCorrection = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  { clientRequestId, confirmed: _confirmed, ...mutation }: TodayMomentCorrectionMutation,
): TodayMomentCorrectionReceipt =>
  idempotent(
    plane,
    {
      actorId: caller.actorId,
      operation: "confirmTodayMomentCorrectionV1",
      key: clientRequestId,
      input: [postId.toLowerCase(), mutation],
    },
    () => {
      // This runs for a new key only. A repeat gets the first receipt, and no second link is made.
      const previous = requireMoment(plane, caller, postId);
      const next = requireMoment(plane, caller, mutation.nextPostId);
      // Compares the ids of the posts that were found, not the two strings of the request.
      if (previous.id === next.id) throw new ApiError(400, "TODAY_MOMENTS_REQUEST_INVALID");
      const [before, after] = [digestsOf(plane, caller, previous), digestsOf(plane, caller, next)];
      const isAsSeen =
        before.postDigest === mutation.expectedPreviousPostDigest &&
        before.currentSourcesDigest === mutation.expectedPreviousSourcesDigest &&
        after.postDigest === mutation.expectedNextPostDigest &&
        after.currentSourcesDigest === mutation.expectedNextSourcesDigest;
      // One digest that differs is enough: the member confirmed something that no longer looks
      // that way and has to see it again.
      if (!isAsSeen) throw new ApiError(409, "TODAY_MOMENT_CORRECTION_CHANGED");
      const { sql, now } = plane;
      const id = newId();
      sql.run`INSERT INTO today_moment_links
        VALUES (${id}, ${previous.id}, ${next.id}, ${mutation.reason}, ${now()})`;
      announceTodayChange(plane, memberAudience(caller), "moments");
      return {
        id,
        previousPostId: previous.id,
        nextPostId: next.id,
        createdAt: iso(now()),
        relationType: "CORRECTION",
        establishedBy: "USER_CONFIRMED",
        reason: mutation.reason,
      };
    },
  );
