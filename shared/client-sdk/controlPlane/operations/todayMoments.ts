/*
 * Describes the HTTP operations on the moments feed: reading and reacting to posts, follow
 * settings, comments, evidence, and the work that a post leads to. The schemas come from the
 * moments modules, and the table joins them to paths and result types. Two kinds of work start
 * from a post: work actions, which are created, bound and then reported on, and work item actions,
 * which can be previewed before they are submitted. Notices are claimed and acknowledged by the id
 * of a companion message. Only the policy and follow settings carry entity tags.
 */
import * as z from "zod/mini";
import { originAssertionSchema } from "../../runtimeIdentity/records.ts";
import type {
  TodayMomentContinuityPage,
  TodayMomentCorrectionReceipt,
  TodayMomentEvidence,
} from "../../todayHome/moments/evidence.ts";
import { correctionMutationSchema } from "../../todayHome/moments/evidence.ts";
import {
  commentMutationSchema,
  policyMutationSchema,
  preferencesSchema,
  reactionSchema,
  type TodayMomentContext,
  type TodayMomentsBodyLanguage,
  type TodayMomentsPage,
  type TodayMomentsPolicy,
  type TodayMomentsPreferences,
  type TodayMomentsQuery,
  type TodayMomentsReaction,
} from "../../todayHome/moments/feed.ts";
import type { MomentsPage } from "../../todayHome/moments/fields.ts";
import {
  publisherFollowSchema,
  sourceFollowSchema,
  type TodayMomentPublisherFollow,
  type TodayMomentSourceFollow,
  type TodayMomentSourceFollows,
} from "../../todayHome/moments/follows.ts";
import {
  acknowledgementSchema,
  claimMutationSchema,
  type TodayMomentNotificationClaim,
  type TodayMomentNotificationReceipt,
} from "../../todayHome/moments/notifications.ts";
import type {
  TodayMomentsComment,
  TodayMomentsPost,
  TodayMomentsWorkAction,
} from "../../todayHome/moments/posts.ts";
import { desktopWorkResultSchema, workBindingSchema, workDraftSchema } from "../../todayHome/moments/work.ts";
import {
  workItemDraftSchema,
  workItemSubmissionSchema,
  type TodayMomentAttachmentChoice,
  type TodayMomentExecutorChoice,
  type TodayMomentWorkItemAction,
  type TodayMomentWorkItemActionHistory,
  type TodayMomentWorkItemActionPreview,
  type TodayMomentWorkItemChoice,
  type TodayMomentWorkItemExecution,
  type TodayMomentWorkItemFiles,
} from "../../todayHome/moments/workItemActions.ts";
import { body, entityTag, operation, query } from "../operation.ts";
import type { FileContentRecord } from "./files.ts";

/**
 * A segment after /moments/ stands for a post id. Refreshing the whole feed therefore uses a
 * colon, as in /today/moments:refresh, which can't be mistaken for a post.
 */
const MOMENTS = "/v1/workspaces/{workspaceId}/today/moments";
/**
 * A sibling of the feed and not a path below it, because /moments/settings would have the same
 * shape as a post's path. Source follows exist in both places: here they are listed for the
 * workspace page by page, and below a post they are read for that post alone. Both updates take
 * the same schema and return the same type.
 */
const SETTINGS = "/v1/workspaces/{workspaceId}/today/moments-settings";
/**
 * Lies below companion-messages, so these operations name messageId and no postId. The commands
 * follow a colon: the claim goes to /notice:claim and the acknowledgement to /notice:acknowledge,
 * each with a body schema of its own.
 */
const NOTICE = "/v1/workspaces/{workspaceId}/today/companion-messages/{messageId}/notice";
/**
 * A path, not the HTTP method, though the two stand side by side: `POST ${POST}/body` becomes
 * "POST /v1/workspaces/{workspaceId}/today/moments/{postId}/body". Without as const the template
 * would be a plain string and its placeholders would be lost to the type.
 */
const POST = `${MOMENTS}/{postId}` as const;
/**
 * One action is addressed by adding {actionId}, and its commands come right after that:
 * /work-actions/{actionId}:bind and /work-actions/{actionId}:report. Creating, binding and
 * reporting each return the action, so a caller can replace its copy after every step. All three
 * are open to viewers.
 */
const WORK = `${POST}/work-actions` as const;
/**
 * Kept apart from the work actions above: both use the name actionId, but their records have
 * different types. The preview and the submission are the two writes in this table that don't set
 * the VIEWER role, and adding it would let viewers make work items. The submission is wrapped in
 * an object, because an optional originAssertion can travel beside it.
 */
const ITEM_ACTIONS = `${POST}/work-item-actions` as const;

/**
 * Used only as a type argument of query, where no schema is passed. It shapes what callers may
 * write at compile time, and limits on the numbers aren't set here.
 */
interface ListQuery {
  readonly page: number;
  /**
   * Required like page, so there is no default here for a caller to rely on.
   */
  readonly pageSize: number;
}

/**
 * Serves the three pickers for a work item action: the work items, the executors and the
 * attachments of a chosen work item. The last one also names targetId, since its path lies below
 * that item.
 */
interface ChoiceQuery extends ListQuery {
  /**
   * Not optional: a caller that isn't searching still has to pass a string.
   */
  readonly search: string;
}

/**
 * Images and artwork share this result although they are addressed by different ids, fileId and
 * mediaId, so one piece of code can show both.
 */
interface TodayMomentPicture extends FileContentRecord {
  /**
   * Comes with the record, so the type of the picture is known before its bytes are fetched.
   */
  readonly mediaType: string;
  /**
   * Required, so a picture without recorded evidence says "unknown" outright and a consumer has
   * both cases to handle.
   */
  readonly evidenceState: "recorded" | "unknown";
}

// All of it is the member's own, so viewers may change it too, except for what makes work items.
export const todayMomentsOperations = {
  listTodayMomentsV1: operation(
    `GET ${MOMENTS}`,
    "workspaceId",
    query<TodayMomentsQuery>(),
  ).returns<TodayMomentsPage>(),
  refreshTodayMomentsV1: operation(`POST ${MOMENTS}:refresh`, "workspaceId")
    .role("VIEWER")
    .returns<{ readonly published: number }>(),
  getTodayMomentV1: operation(`GET ${POST}`, "workspaceId", "postId", "locale").returns<TodayMomentsPost>(),
  markTodayMomentReadV1: operation(`POST ${POST}:read`, "workspaceId", "postId")
    .role("VIEWER")
    .returns<{ readonly unreadCount: number }>(),
  updateTodayMomentReactionV1: operation(
    `PATCH ${POST}/reaction`,
    "workspaceId",
    "postId",
    body(reactionSchema),
  )
    .role("VIEWER")
    .returns<Required<TodayMomentsReaction>>(),
  updateTodayMomentPreferencesV1: operation(
    `PATCH ${POST}/preferences`,
    "workspaceId",
    "postId",
    body(preferencesSchema),
  )
    .role("VIEWER")
    .returns<Required<TodayMomentsPreferences>>(),

  getTodayMomentsPolicyV1: operation(`GET ${SETTINGS}/policy`, "workspaceId").returns<TodayMomentsPolicy>(),
  updateTodayMomentsPolicyV1: operation(
    `PUT ${SETTINGS}/policy`,
    "workspaceId",
    entityTag,
    body(policyMutationSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentsPolicy>(),
  getTodayMomentPublisherFollowV1: operation(
    `GET ${SETTINGS}/publisher-follow`,
    "workspaceId",
  ).returns<TodayMomentPublisherFollow>(),
  updateTodayMomentPublisherFollowV1: operation(
    `PUT ${SETTINGS}/publisher-follow`,
    "workspaceId",
    entityTag,
    body(publisherFollowSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentPublisherFollow>(),
  listTodayMomentFollowedSourcesV1: operation(
    `GET ${SETTINGS}/source-follows`,
    "workspaceId",
    query<ListQuery>(),
  ).returns<MomentsPage<TodayMomentSourceFollow>>(),
  updateTodayMomentManagedSourceFollowV1: operation(
    `PUT ${SETTINGS}/source-follows`,
    "workspaceId",
    entityTag,
    body(sourceFollowSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentSourceFollow>(),
  getTodayMomentSourceFollowsV1: operation(
    `GET ${POST}/source-follows`,
    "workspaceId",
    "postId",
  ).returns<TodayMomentSourceFollows>(),
  updateTodayMomentSourceFollowV1: operation(
    `PUT ${POST}/source-follows`,
    "workspaceId",
    "postId",
    entityTag,
    body(sourceFollowSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentSourceFollow>(),

  listTodayMomentCommentsV1: operation(
    `GET ${POST}/comments`,
    "workspaceId",
    "postId",
    query<ListQuery>(),
  ).returns<MomentsPage<TodayMomentsComment>>(),
  createTodayMomentCommentV1: operation(
    `POST ${POST}/comments`,
    "workspaceId",
    "postId",
    body(commentMutationSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentsComment>(),
  getTodayMomentContextV1: operation(
    `GET ${POST}/context`,
    "workspaceId",
    "postId",
    "locale",
  ).returns<TodayMomentContext>(),
  getTodayMomentBodyV1: operation(
    `GET ${POST}/body`,
    "workspaceId",
    "postId",
    "locale",
  ).returns<TodayMomentsBodyLanguage>(),
  requestTodayMomentBodyV1: operation(`POST ${POST}/body`, "workspaceId", "postId", "locale")
    .role("VIEWER")
    .returns<TodayMomentsBodyLanguage>(),

  /** Signed addresses that serve the bytes. */
  getTodayMomentImageV1: operation(
    `GET ${POST}/images/{fileId}`,
    "workspaceId",
    "postId",
    "fileId",
  ).returns<TodayMomentPicture>(),
  getTodayMomentArtworkV1: operation(
    `GET ${POST}/artwork/{mediaId}`,
    "workspaceId",
    "postId",
    "mediaId",
  ).returns<TodayMomentPicture>(),

  getTodayMomentEvidenceV1: operation(
    `GET ${POST}/evidence`,
    "workspaceId",
    "postId",
  ).returns<TodayMomentEvidence>(),
  listTodayMomentContinuityV1: operation(
    `GET ${POST}/continuity`,
    "workspaceId",
    "postId",
    query<ListQuery>(),
  ).returns<TodayMomentContinuityPage>(),
  confirmTodayMomentCorrectionV1: operation(
    `POST ${POST}/corrections`,
    "workspaceId",
    "postId",
    body(correctionMutationSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentCorrectionReceipt>(),

  listTodayMomentWorkActionsV1: operation(`GET ${WORK}`, "workspaceId", "postId", query<ListQuery>()).returns<
    MomentsPage<TodayMomentsWorkAction>
  >(),
  createTodayMomentWorkActionV1: operation(`POST ${WORK}`, "workspaceId", "postId", body(workDraftSchema))
    .role("VIEWER")
    .returns<TodayMomentsWorkAction>(),
  /** Repeating it changes nothing; another binding is refused. */
  bindTodayMomentWorkActionV1: operation(
    `POST ${WORK}/{actionId}:bind`,
    "workspaceId",
    "postId",
    "actionId",
    body(workBindingSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentsWorkAction>(),
  /** The first result stays. */
  submitTodayMomentWorkResultV1: operation(
    `POST ${WORK}/{actionId}:report`,
    "workspaceId",
    "postId",
    "actionId",
    body(desktopWorkResultSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentsWorkAction>(),

  listTodayMomentWorkItemChoicesV1: operation(
    `GET ${POST}/work-item-choices`,
    "workspaceId",
    "postId",
    query<ChoiceQuery>(),
  ).returns<MomentsPage<TodayMomentWorkItemChoice>>(),
  listTodayMomentExecutorChoicesV1: operation(
    `GET ${POST}/executor-choices`,
    "workspaceId",
    "postId",
    query<ChoiceQuery>(),
  ).returns<MomentsPage<TodayMomentExecutorChoice>>(),
  listTodayMomentAttachmentChoicesV1: operation(
    `GET ${POST}/work-item-choices/{targetId}/attachments`,
    "workspaceId",
    "postId",
    "targetId",
    query<ChoiceQuery>(),
  ).returns<MomentsPage<TodayMomentAttachmentChoice>>(),
  previewTodayMomentWorkItemActionV1: operation(
    `POST ${ITEM_ACTIONS}:preview`,
    "workspaceId",
    "postId",
    body(workItemDraftSchema),
  ).returns<TodayMomentWorkItemActionPreview>(),
  submitTodayMomentWorkItemActionV1: operation(
    `POST ${ITEM_ACTIONS}`,
    "workspaceId",
    "postId",
    body(
      z.lazy(() =>
        z.object({
          submission: workItemSubmissionSchema,
          originAssertion: z.optional(originAssertionSchema),
        }),
      ),
    ),
  ).returns<TodayMomentWorkItemAction>(),
  listTodayMomentWorkItemActionsV1: operation(
    `GET ${ITEM_ACTIONS}`,
    "workspaceId",
    "postId",
    query<ListQuery>(),
  ).returns<TodayMomentWorkItemActionHistory>(),
  getTodayMomentWorkItemActionV1: operation(
    `GET ${ITEM_ACTIONS}/{actionId}`,
    "workspaceId",
    "postId",
    "actionId",
  ).returns<TodayMomentWorkItemAction>(),
  getTodayMomentWorkItemExecutionV1: operation(
    `GET ${ITEM_ACTIONS}/{actionId}/execution`,
    "workspaceId",
    "postId",
    "actionId",
  ).returns<TodayMomentWorkItemExecution>(),
  listTodayMomentWorkItemFilesV1: operation(
    `GET ${ITEM_ACTIONS}/{actionId}/files`,
    "workspaceId",
    "postId",
    "actionId",
    query<ListQuery>(),
  ).returns<TodayMomentWorkItemFiles>(),

  claimTodayMomentNotificationV1: operation(
    `POST ${NOTICE}:claim`,
    "workspaceId",
    "messageId",
    body(claimMutationSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentNotificationClaim>(),
  acknowledgeTodayMomentNotificationV1: operation(
    `POST ${NOTICE}:acknowledge`,
    "workspaceId",
    "messageId",
    body(acknowledgementSchema),
  )
    .role("VIEWER")
    .returns<TodayMomentNotificationReceipt>(),
};
