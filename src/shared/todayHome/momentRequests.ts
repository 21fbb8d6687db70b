/*
 * Declares the requests behind the moments page, from the feed and its comments to follows, work
 * actions and notifications. Every request starts with the workspace, and those about one post
 * name it second. Most argument descriptions that several requests need are shared constants, so
 * changing one changes each request that uses it. Work on a work item runs from choices and a
 * draft, through preview and submission, to reads by action id. The group has the same name,
 * "productSettings", as the one in recordRequests.ts.
 */
import type { TodayMomentArtworkContent } from "@corvane/client-sdk/todayHome/moments/artwork.ts";
import type {
  TodayMomentContinuityPage,
  TodayMomentCorrectionMutation,
  TodayMomentCorrectionReceipt,
  TodayMomentEvidence,
} from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import type {
  TodayMomentContext,
  TodayMomentsBodyLanguage,
  TodayMomentsCommentMutation,
  TodayMomentsListQuery,
  TodayMomentsPage,
  TodayMomentsPolicy,
  TodayMomentsPolicyMutation,
  TodayMomentsPreferences,
  TodayMomentsQueryInput,
  TodayMomentsReaction,
} from "@corvane/client-sdk/todayHome/moments/feed.ts";
import type { MomentsPage } from "@corvane/client-sdk/todayHome/moments/fields.ts";
import type {
  TodayMomentPublisherFollow,
  TodayMomentPublisherFollowMutation,
  TodayMomentSourceFollow,
  TodayMomentSourceFollowMutation,
  TodayMomentSourceFollows,
} from "@corvane/client-sdk/todayHome/moments/follows.ts";
import type { TodayMomentImageContent } from "@corvane/client-sdk/todayHome/moments/images.ts";
import type {
  TodayMomentNotificationClaim,
  TodayMomentNotificationReceipt,
} from "@corvane/client-sdk/todayHome/moments/notifications.ts";
import type {
  TodayMomentsComment,
  TodayMomentsPost,
  TodayMomentsWorkAction,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import type { TodayMomentsWorkActionDraft } from "@corvane/client-sdk/todayHome/moments/work.ts";
import type {
  TodayMomentAttachmentChoice,
  TodayMomentChoiceQuery,
  TodayMomentExecutorChoice,
  TodayMomentWorkItemAction,
  TodayMomentWorkItemActionDraft,
  TodayMomentWorkItemActionHistory,
  TodayMomentWorkItemActionPreview,
  TodayMomentWorkItemActionSubmission,
  TodayMomentWorkItemChoice,
  TodayMomentWorkItemExecution,
  TodayMomentWorkItemFiles,
} from "@corvane/client-sdk/todayHome/moments/workItemActions.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { argument, flag, integer, request, requestGroup, text, unchecked } from "../ipc/contract.ts";
import { readNonNegativeInteger } from "../ipc/payload.ts";

/**
 * Comes first in every request of the group. Arguments are positional, so a new request should
 * keep this order to stay consistent with its neighbours.
 */
const workspaceId = text("workspaceId");
/**
 * Where a request takes it, it stands directly after the workspace. Requests about the whole feed,
 * the policy, the publisher or a notification do without it, and so does cancelling an artwork
 * read, which needs only the request id.
 */
const postId = text("postId");
/**
 * Serves two kinds of action: `syncTodayMomentWorkResult` answers with a `TodayMomentsWorkAction`,
 * while the reads of an action, its execution and its files concern a `TodayMomentWorkItemAction`.
 * The argument itself does not tell the two apart, so callers must keep their ids separate.
 */
const actionId = text("actionId");
/**
 * Shared by the three notification requests. Claiming also takes a client request id, and
 * acknowledging takes a claim id and whether the message was delivered, so a claim has to come
 * before its acknowledgement. Delivering takes the message id alone.
 */
const messageId = text("messageId");
/**
 * Used by the three follow updates: publisher, source of a post, and managed source. The policy
 * update has a field of the same name but reads it with `readNonNegativeInteger`, so a change here
 * does not reach it.
 */
const expectedVersion = integer("expectedVersion");
/**
 * The `Locale` type binds callers at compile time only and is no check at run time.
 * `getTodayMoment` does not use this constant: it describes its locale as text, so the two differ
 * in the type that callers see.
 */
const locale = unchecked<Locale>("locale");
/**
 * Shared by the lists of comments, continuity, followed sources, work actions, work item files and
 * action history. The feed itself also has a "query" field, but of the type
 * `TodayMomentsQueryInput`, so an option added to one type does not appear in the other.
 */
const list = unchecked<TodayMomentsListQuery>("query");
/**
 * Has the same field name as `list` but another type, so the two cannot stand in one request
 * without both claiming "query". It serves the choices of work items, executors and attachments;
 * for attachments the target id goes before it.
 */
const choices = unchecked<TodayMomentChoiceQuery>("query");
/**
 * Only the preview takes this draft. `createTodayMomentsWorkAction` also names its field "draft",
 * but with the type `TodayMomentsWorkActionDraft`, so the two drafts are not interchangeable.
 */
const draft = unchecked<TodayMomentWorkItemActionDraft>("draft");
/**
 * The same mutation serves two updates: one reaches the source through a post, the other, for
 * managed sources, names no post. In the second the mutation is all that can identify the source
 * besides the workspace.
 */
const sourceFollow = unchecked<TodayMomentSourceFollowMutation>("mutation");

/** The page of moments. The service parses what the page passes. */
export const todayMomentsRequests = requestGroup("productSettings", {
  listTodayMoments: request(
    workspaceId,
    unchecked<TodayMomentsQueryInput>("query"),
  ).returns<TodayMomentsPage>(),
  getTodayMoment: request(workspaceId, postId, text("locale")).returns<TodayMomentsPost>(),
  markTodayMomentRead: request(workspaceId, postId).returns<{ readonly unreadCount: number }>(),
  /** Has the control plane look for changes now. */
  refreshTodayMoments: request(workspaceId, locale).returns<{ readonly published: number }>(),
  updateTodayMomentsReaction: request(
    workspaceId,
    postId,
    unchecked<TodayMomentsReaction>("reaction"),
  ).returns<Required<TodayMomentsReaction>>(),
  updateTodayMomentsPreferences: request(
    workspaceId,
    postId,
    unchecked<TodayMomentsPreferences>("mutation"),
  ).returns<Required<TodayMomentsPreferences>>(),
  getTodayMomentsPolicy: request(workspaceId).returns<TodayMomentsPolicy>(),
  updateTodayMomentsPolicy: request(
    workspaceId,
    unchecked<TodayMomentsPolicyMutation>("mutation"),
    argument("expectedVersion", readNonNegativeInteger),
  ).returns<TodayMomentsPolicy>(),

  listTodayMomentsComments: request(workspaceId, postId, list).returns<MomentsPage<TodayMomentsComment>>(),
  createTodayMomentsComment: request(
    workspaceId,
    postId,
    unchecked<TodayMomentsCommentMutation>("comment"),
  ).returns<TodayMomentsComment>(),
  loadTodayMomentsContext: request(workspaceId, postId, locale).returns<TodayMomentContext>(),
  loadTodayMomentsBodyLanguage: request(workspaceId, postId, locale).returns<TodayMomentsBodyLanguage>(),
  requestTodayMomentsBodyLanguage: request(workspaceId, postId, locale).returns<TodayMomentsBodyLanguage>(),

  readTodayMomentImageContent: request(
    workspaceId,
    postId,
    text("fileId"),
  ).returns<TodayMomentImageContent>(),
  readTodayMomentArtworkContent: request(
    workspaceId,
    postId,
    text("mediaId"),
    text("requestId"),
  ).returns<TodayMomentArtworkContent>(),
  cancelTodayMomentArtworkRead: request(workspaceId, text("requestId")),

  getTodayMomentEvidence: request(workspaceId, postId).returns<TodayMomentEvidence>(),
  listTodayMomentContinuity: request(workspaceId, postId, list).returns<TodayMomentContinuityPage>(),
  confirmTodayMomentCorrection: request(
    workspaceId,
    postId,
    unchecked<TodayMomentCorrectionMutation>("mutation"),
  ).returns<TodayMomentCorrectionReceipt>(),

  getTodayMomentPublisherFollow: request(workspaceId).returns<TodayMomentPublisherFollow>(),
  updateTodayMomentPublisherFollow: request(
    workspaceId,
    unchecked<TodayMomentPublisherFollowMutation>("mutation"),
    expectedVersion,
  ).returns<TodayMomentPublisherFollow>(),
  getTodayMomentSourceFollows: request(workspaceId, postId).returns<TodayMomentSourceFollows>(),
  updateTodayMomentSourceFollow: request(
    workspaceId,
    postId,
    sourceFollow,
    expectedVersion,
  ).returns<TodayMomentSourceFollow>(),
  listTodayMomentFollowedSources: request(workspaceId, list).returns<MomentsPage<TodayMomentSourceFollow>>(),
  updateTodayMomentManagedSourceFollow: request(
    workspaceId,
    sourceFollow,
    expectedVersion,
  ).returns<TodayMomentSourceFollow>(),

  createTodayMomentsWorkAction: request(
    workspaceId,
    postId,
    unchecked<TodayMomentsWorkActionDraft>("draft"),
  ).returns<TodayMomentsWorkAction>(),
  listTodayMomentsWorkActions: request(workspaceId, postId, list).returns<
    MomentsPage<TodayMomentsWorkAction>
  >(),
  syncTodayMomentWorkResult: request(workspaceId, postId, actionId).returns<TodayMomentsWorkAction>(),

  previewTodayMomentWorkItemAction: request(
    workspaceId,
    postId,
    draft,
  ).returns<TodayMomentWorkItemActionPreview>(),
  listTodayMomentWorkItemChoices: request(workspaceId, postId, choices).returns<
    MomentsPage<TodayMomentWorkItemChoice>
  >(),
  listTodayMomentWorkExecutorChoices: request(workspaceId, postId, choices).returns<
    MomentsPage<TodayMomentExecutorChoice>
  >(),
  listTodayMomentWorkItemAttachmentChoices: request(workspaceId, postId, text("targetId"), choices).returns<
    MomentsPage<TodayMomentAttachmentChoice>
  >(),
  submitTodayMomentWorkItemAction: request(
    workspaceId,
    postId,
    unchecked<TodayMomentWorkItemActionSubmission>("submission"),
  ).returns<TodayMomentWorkItemAction>(),
  getTodayMomentWorkItemAction: request(workspaceId, postId, actionId).returns<TodayMomentWorkItemAction>(),
  getTodayMomentWorkItemExecution: request(
    workspaceId,
    postId,
    actionId,
  ).returns<TodayMomentWorkItemExecution>(),
  listTodayMomentWorkItemFiles: request(
    workspaceId,
    postId,
    actionId,
    list,
  ).returns<TodayMomentWorkItemFiles>(),
  listTodayMomentWorkItemActionHistory: request(
    workspaceId,
    postId,
    list,
  ).returns<TodayMomentWorkItemActionHistory>(),

  claimTodayMomentNotification: request(
    workspaceId,
    messageId,
    text("clientRequestId"),
  ).returns<TodayMomentNotificationClaim>(),
  acknowledgeTodayMomentNotification: request(
    workspaceId,
    messageId,
    text("claimId"),
    flag("delivered"),
  ).returns<TodayMomentNotificationReceipt>(),
  deliverTodayMomentNotification: request(workspaceId, messageId),
});
