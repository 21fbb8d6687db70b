/*
 * Registers the moments feature of the today home as a control-plane module and maps each client
 * operation to a handler. Listing, unread counts, visits and the read, liked, saved and suppressed
 * flags are worked out here against the today_moments tables; follows, comments, evidence, work
 * actions and notices are passed on to sibling modules with the same plane and caller. A list
 * request records the visit, drops withdrawn moments from the page, then presents the rows in the
 * requested locale. Flag changes run inside a transaction, reload the moment and announce a change
 * to the member. One MomentRunner service is shared by module start, refresh and the handlers
 * wrapped in attended.
 */
import { todayMomentsOperations } from "@corvane/client-sdk/controlPlane/operations/todayMoments.ts";
import type { TodayMomentsPage, TodayMomentsQuery } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { contentGrant, findFile, requireReadableFile } from "../../files/fileStore.ts";
import { fileOwnerKinds, fileReferences } from "../../files/owners.ts";
import { ApiError, controlPlaneModule, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { provide } from "../../services.ts";
import { fragment, type Fragment } from "../../storage/fragments.ts";
import { pageByNumber } from "../../storage/paging.ts";
import { announceTodayChange, memberAudience } from "../changes.ts";
import { readSetting, writeSetting } from "../settings.ts";
import { acknowledgeNotice, claimNotice } from "./announcements.ts";
import { artworkOwnerKind } from "./artwork.ts";
import { createComment, listComments, momentContext } from "./comments.ts";
import { confirmCorrection, listContinuity, readEvidence } from "./evidence.ts";
import {
  followPost,
  listFollows,
  momentsPolicy,
  readPublisherFollow,
  sourceFollows,
  updateSourceFollow,
  writePublisherFollow,
} from "./follows.ts";
import { migrations } from "./migrations.ts";
import { isFollowing, momentPresenter } from "./presenter.ts";
import { MomentRunner, momentRunner } from "./runner.ts";
import { momentNotFound, parseLocale, requireMoment, selectMoments, toMoment } from "./store.ts";
import { readBody, requestBody } from "./translations.ts";
import { hasWithdrawnMoments, withdrawMoments } from "./withdrawal.ts";
import {
  bindWorkAction,
  createWorkAction,
  listWorkActions,
  reportWorkResult,
  resultReferences,
} from "./work.ts";
import {
  attachmentChoices,
  executorChoices,
  listActionFiles,
  listActions,
  previewAction,
  readAction,
  readExecution,
  submitAction,
  workItemChoices,
} from "./workItemActions.ts";

/**
 * Keeps the keys of TodayMomentsQuery but types each value as an optional plain string, so a value
 * such as view has to be checked at run time before it is used as one of the known choices.
 */
type Query = { readonly [Name in keyof TodayMomentsQuery]?: string };

const HOUR_MS = 60 * 60_000;

/**
 * Counts for the whole workspace and member, whatever view is being listed; saved or suppressed
 * flags make no difference. An aggregate without GROUP BY yields one row even when nothing
 * matches, so a member with no moments gets 0.
 */
function countUnread({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): number {
  const row = sql.get`SELECT count(*) AS total FROM today_moments
    WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND read = 0`;
  return Number(row?.["total"]);
}

/**
 * Keeps one visit row up to date without writing on each list call. With a visit stored at 10:00,
 * a list at 10:40 in the same locale changes nothing, one at 11:01 moves seen_at, and a change of
 * locale is written at once. Readers of seen_at must therefore accept a value up to an hour behind
 * the last visit. The insert names no columns, so it depends on their order in the table.
 */
function noteVisit(
  { sql, now }: ControlPlane,
  { workspaceId, actorId }: WorkspaceCaller,
  locale: Locale,
): void {
  sql.run`INSERT INTO today_moment_visits VALUES (${workspaceId}, ${actorId}, ${now()}, ${locale})
    ON CONFLICT DO UPDATE SET seen_at = excluded.seen_at, locale = excluded.locale
    WHERE seen_at < ${now() - HOUR_MS} OR locale <> excluded.locale`;
}

/** A page without what the member may not see any more, which no event may have told. */
function pagePosts(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  condition: Fragment,
  request: Parameters<typeof pageByNumber>[2],
) {
  // Reading again after a withdrawal lets later rows fill the places that were freed, and keeps
  // the paging figures in step with the items. The loop ends only because withdrawMoments is
  // expected to take the affected rows out of the selection, or to make hasWithdrawnMoments false
  // for that subject; if it did neither, the same page would come back forever.
  for (;;) {
    const page = pageByNumber(plane, selectMoments(fragment`${condition} ORDER BY id DESC`, caller), request);
    // Several rows can share a subject, so the set has each subject checked and withdrawn once per
    // pass.
    const subjects = new Set(page.items.map((row) => row["subject"] as string));
    const gone = [...subjects].filter((subject) => hasWithdrawnMoments(plane, caller, subject));
    if (gone.length === 0) return page;
    for (const subject of gone) withdrawMoments(plane, caller, subject);
  }
}

/** Newest first. */
function listPosts(plane: ControlPlane, caller: WorkspaceCaller, query: Query): TodayMomentsPage {
  const { locale: wanted = "", view = "all", ...request } = query;
  const locale = parseLocale(wanted);
  // Each condition is embedded in the query built by selectMoments, so the names in it must
  // resolve there. The following view refers to the outer today_moments row and uses EXISTS rather
  // than a join: a post with two followed sources still appears once, and the page totals stay
  // right.
  const views = {
    all: fragment`TRUE`,
    saved: fragment`saved = 1`,
    following: fragment`EXISTS (SELECT 1 FROM today_moment_sources JOIN today_moment_follows AS follow USING (type, source_id)
      WHERE post_id = today_moments.id AND follow.workspace_id = today_moments.workspace_id
        AND follow.actor_id = today_moments.actor_id AND following = 1)`,
  };
  // An own-property test is needed because a name such as "toString" is inherited by every object
  // literal and would pass a plain lookup. The cast below relies on this check, and as it stands
  // before noteVisit, a rejected view records no visit.
  if (!Object.hasOwn(views, view)) throw new ApiError(400, "REQUEST_INVALID", { field: "view" });
  noteVisit(plane, caller, locale);
  const condition = views[view as keyof typeof views];
  // The paging fields are kept apart from the raw rows, which are presented one by one below. The
  // unread count is taken after this call, so it already reflects whatever pagePosts withdrew.
  const { items, ...page } = pagePosts(plane, caller, condition, request);
  const present = momentPresenter(plane, caller, locale);
  return {
    ...page,
    items: items.map((row) => present(toMoment(row))),
    unreadCount: countUnread(plane, caller),
  };
}

/**
 * Flags whose keys are absent keep their stored value: with liked set and the others clear,
 * passing { saved: true } writes 1, 1, 0. The handlers call this inside a transaction, so that the
 * read, the write and the second read belong together. It announces a change even when the values
 * stay the same.
 */
function setFlags(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  postId: string,
  flags: Readonly<Partial<Record<"liked" | "saved" | "suppressed", boolean | undefined>>>,
) {
  // This lookup ties the post to the caller. The UPDATE below filters by id alone, so it must not
  // run without it.
  const moment = requireMoment(plane, caller, postId);
  const { liked, saved, suppressed } = { ...moment, ...flags };
  plane.sql.run`UPDATE today_moments SET liked = ${Number(liked)}, saved = ${Number(saved)},
    suppressed = ${Number(suppressed)} WHERE id = ${moment.id}`;
  announceTodayChange(plane, memberAudience(caller), "moments");
  return requireMoment(plane, caller, postId);
}

/**
 * Besides the operations and migrations, the module contributes the runner, a file owner kind for
 * artwork and the file references held by work results, under keys that other modules declare.
 */
export const todayMoments = controlPlaneModule({
  name: "today moments",
  dependsOn: ["today home"],
  operations: todayMomentsOperations,
  migrations,
  provides: [
    provide(momentRunner, (plane) => new MomentRunner(plane)),
    provide(fileOwnerKinds, artworkOwnerKind),
    provide(fileReferences, resultReferences),
  ],
  start: (plane) => plane.service(momentRunner).start(),
  handlers: (plane) => {
    // The argument is evaluated before this function runs, so the runner is told to attend only
    // after the wrapped call has returned, and not at all if that call throws. The value passes
    // through unchanged.
    const attended = <Value>(value: Value): Value => {
      plane.service(momentRunner).attend();
      return value;
    };
    // The workspace id argument is ignored by the handlers that name it; the workspace in use is
    // the one carried by the caller.
    return {
      listTodayMomentsV1: (caller, _workspaceId, query) => listPosts(plane, caller, query),
      refreshTodayMomentsV1: (caller) => plane.service(momentRunner).refresh(caller),
      // Fetching a moment does not mark it read here; that is a separate operation.
      getTodayMomentV1: (caller, _workspaceId, postId, locale) =>
        momentPresenter(plane, caller, parseLocale(locale))(requireMoment(plane, caller, postId)),
      markTodayMomentReadV1: (caller, _workspaceId, postId) =>
        plane.transaction(() => {
          const { id } = requireMoment(plane, caller, postId);
          // The read = 0 condition makes repeats harmless: a second call changes no rows, so it
          // sends no announcement and just returns the current count.
          const { changes } = plane.sql.run`UPDATE today_moments SET read = 1 WHERE id = ${id} AND read = 0`;
          if (changes > 0) announceTodayChange(plane, memberAudience(caller), "moments");
          return { unreadCount: countUnread(plane, caller) };
        }),
      updateTodayMomentReactionV1: (caller, _workspaceId, postId, reaction) =>
        plane.transaction(() => {
          const { liked, saved } = setFlags(plane, caller, postId, reaction);
          return { liked, saved };
        }),
      updateTodayMomentPreferencesV1: (caller, _workspaceId, postId, { following, suppressed }) =>
        plane.transaction(() => {
          // The follow is changed first, so that isFollowing reports the new state and the
          // announcement made by setFlags comes after both changes.
          if (following !== undefined) followPost(plane, caller, postId, following);
          // An explicit undefined would override the stored flag when setFlags spreads the
          // objects, so the key is left out instead. The call is still made with no flags, which
          // announces a change that touched only the follow.
          const moment = setFlags(plane, caller, postId, suppressed === undefined ? {} : { suppressed });
          return { following: isFollowing(plane, moment), suppressed: moment.suppressed };
        }),

      getTodayMomentsPolicyV1: (caller) => readSetting(plane, caller, momentsPolicy),
      updateTodayMomentsPolicyV1: (caller, _workspaceId, tag, policy) =>
        writeSetting(plane, caller, momentsPolicy, tag, policy),
      getTodayMomentPublisherFollowV1: (caller) => readPublisherFollow(plane, caller),
      updateTodayMomentPublisherFollowV1: (caller, _workspaceId, tag, follow) =>
        writePublisherFollow(plane, caller, tag, follow),
      listTodayMomentFollowedSourcesV1: (caller, _workspaceId, query) => listFollows(plane, caller, query),
      // Shares updateSourceFollow with the per-post operation below; undefined means the source is
      // not reached through a particular post.
      updateTodayMomentManagedSourceFollowV1: (caller, _workspaceId, tag, follow) =>
        updateSourceFollow(plane, caller, undefined, tag, follow),
      getTodayMomentSourceFollowsV1: (caller, _workspaceId, postId) => sourceFollows(plane, caller, postId),
      updateTodayMomentSourceFollowV1: (caller, _workspaceId, postId, tag, follow) =>
        updateSourceFollow(plane, caller, postId, tag, follow),

      listTodayMomentCommentsV1: (caller, _workspaceId, postId, query) =>
        listComments(plane, caller, postId, query),
      createTodayMomentCommentV1: (caller, _workspaceId, postId, comment) =>
        attended(createComment(plane, caller, postId, comment)),
      getTodayMomentContextV1: (caller, _workspaceId, postId, locale) =>
        momentContext(plane, caller, postId, parseLocale(locale)),
      getTodayMomentBodyV1: (caller, _workspaceId, postId, locale) =>
        readBody(plane, caller, postId, parseLocale(locale)),
      requestTodayMomentBodyV1: (caller, _workspaceId, postId, locale) =>
        attended(requestBody(plane, caller, postId, parseLocale(locale))),

      getTodayMomentImageV1: (caller, _workspaceId, postId, fileId) => {
        const { images } = requireMoment(plane, caller, postId);
        // A file is served only if the moment lists it among its images. A file id from elsewhere
        // gets the same error as a missing moment.
        const image = images.find((each) => isSameId(each.fileId, fileId));
        if (!image) throw momentNotFound();
        const file = requireReadableFile(plane, caller, image.fileId);
        // Compares the hash of the file with the one kept on the moment. A mismatch does not block
        // the image; it is still returned, marked "unknown".
        const evidenceState = file.sha256 === image.sha256 ? "recorded" : "unknown";
        return { ...contentGrant(plane, file), mediaType: image.mediaType, evidenceState };
      },
      getTodayMomentArtworkV1: (caller, _workspaceId, postId, mediaId) => {
        const { artwork } = requireMoment(plane, caller, postId);
        // A moment may have no artwork, in which case the id cannot match and no file is looked
        // up. The id is lower-cased for the lookup, so the case used by the client does not matter
        // there.
        const file = isSameId(artwork?.mediaId, mediaId) ? findFile(plane, mediaId.toLowerCase()) : undefined;
        if (!file) throw momentNotFound();
        return { ...contentGrant(plane, file), mediaType: file.mediaType, evidenceState: "recorded" };
      },

      getTodayMomentEvidenceV1: (caller, _workspaceId, postId) => readEvidence(plane, caller, postId),
      listTodayMomentContinuityV1: (caller, _workspaceId, postId, query) =>
        listContinuity(plane, caller, postId, query),
      confirmTodayMomentCorrectionV1: (caller, _workspaceId, postId, mutation) =>
        confirmCorrection(plane, caller, postId, mutation),

      listTodayMomentWorkActionsV1: (caller, _workspaceId, postId, query) =>
        listWorkActions(plane, caller, postId, query),
      createTodayMomentWorkActionV1: (caller, _workspaceId, postId, draft) =>
        createWorkAction(plane, caller, postId, draft),
      // Binding and reporting a result both take an actionId, so the work action has to exist
      // before either is called.
      bindTodayMomentWorkActionV1: (caller, _workspaceId, postId, actionId, binding) =>
        bindWorkAction(plane, caller, postId, actionId, binding),
      submitTodayMomentWorkResultV1: (caller, _workspaceId, postId, actionId, result) =>
        reportWorkResult(plane, caller, postId, actionId, result),

      // The handlers from here to the file listing go to workItemActions.ts, apart from the
      // work.ts actions above, although both groups use a parameter called actionId.
      listTodayMomentWorkItemChoicesV1: (caller, _workspaceId, postId, query) =>
        workItemChoices(plane, caller, postId, query),
      listTodayMomentExecutorChoicesV1: (caller, _workspaceId, postId, query) =>
        executorChoices(plane, caller, postId, query),
      listTodayMomentAttachmentChoicesV1: (caller, _workspaceId, postId, targetId, query) =>
        attachmentChoices(plane, caller, postId, targetId, query),
      previewTodayMomentWorkItemActionV1: (caller, _workspaceId, postId, draft) =>
        previewAction(plane, caller, postId, draft),
      submitTodayMomentWorkItemActionV1: (caller, _workspaceId, postId, { submission, originAssertion }) =>
        submitAction(plane, caller, postId, submission, originAssertion),
      listTodayMomentWorkItemActionsV1: (caller, _workspaceId, postId, query) =>
        listActions(plane, caller, postId, query),
      getTodayMomentWorkItemActionV1: (caller, _workspaceId, postId, actionId) =>
        readAction(plane, caller, postId, actionId),
      getTodayMomentWorkItemExecutionV1: (caller, _workspaceId, postId, actionId) =>
        readExecution(plane, caller, postId, actionId),
      listTodayMomentWorkItemFilesV1: (caller, _workspaceId, postId, actionId, query) =>
        listActionFiles(plane, caller, postId, actionId, query),

      // Notices are addressed by message id rather than post id. Acknowledging needs a claimId, so
      // a claim comes first, and delivered carries the outcome.
      claimTodayMomentNotificationV1: (caller, _workspaceId, messageId, { clientRequestId }) =>
        claimNotice(plane, caller, messageId, clientRequestId),
      acknowledgeTodayMomentNotificationV1: (caller, _workspaceId, messageId, { claimId, delivered }) =>
        acknowledgeNotice(plane, caller, messageId, claimId, delivered),
    };
  },
});
