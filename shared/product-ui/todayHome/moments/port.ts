/*
 * Declares what the moments views need from their surroundings, as types alone. It all goes
 * through one `MomentsSource`, from pages of posts to the work that comes of them. Calls that load
 * or change something of a single post name it by its id, and those about one work item action add
 * the action's id. Updates of follows and of the policy take a version along, and `onChanged`
 * tells queries when to load again.
 */
import type {
  TodayMomentContinuityPage,
  TodayMomentCorrectionMutation,
  TodayMomentCorrectionReceipt,
  TodayMomentEvidence,
} from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import type {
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
import type {
  TodayMomentsComment,
  TodayMomentsPost,
  TodayMomentsSource,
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
import type { InvalidationSource } from "../../data/invalidation.ts";
import type { AttachmentFile, AttachmentSourcePort } from "../../workAttachments/types.ts";

/**
 * The literal types promise one shape only, but they are gone at run time, so
 * `loadTodayMomentImage` checks the same fields again before it passes a picture on.
 */
export interface MomentPictureContent {
  readonly status: "ready";
  readonly kind: "IMAGE";
  /**
   * Its own `type` has to begin with "image/", or `loadTodayMomentImage` rejects it.
   */
  readonly content: Blob;
  /** "unknown" once the file is no longer the one that the moment was written about. */
  readonly momentImageEvidenceState?: "recorded" | "unknown";
}

/** A link of a notification: `nonce` tells one click from the next. */
export interface RequestedMoment {
  readonly postId: string;
  readonly nonce: string;
}

/** The companion's posts about the member's work, and what the member does with them. */
export interface MomentsSource {
  /** Another one for another member, workspace or language. */
  readonly key: string;
  /**
   * May be absent as well as 0, so a reader has to handle both.
   */
  readonly unreadCount?: number | undefined;
  /**
   * Queries name it in `invalidateOn`, as those for the publisher and for the full list of work
   * actions do.
   */
  readonly onChanged: InvalidationSource;

  /**
   * Callers can't pass a `locale`: the language belongs to the source, and another language means
   * another source with another `key`.
   */
  readonly loadPage: (query: Omit<TodayMomentsQueryInput, "locale">) => Promise<TodayMomentsPage>;
  readonly loadPost: (postId: string) => Promise<TodayMomentsPost>;
  /** Looks for changes in the member's work now. */
  readonly refresh: () => Promise<{ readonly published: number }>;
  /**
   * Resolves to `unknown`, like the two after it, so a caller can't read the new state from the
   * answer and has to load it.
   */
  readonly markRead: (postId: string) => Promise<unknown>;
  readonly updateReaction: (postId: string, reaction: TodayMomentsReaction) => Promise<unknown>;
  readonly updatePreferences: (postId: string, preferences: TodayMomentsPreferences) => Promise<unknown>;
  /** How the translation into the reader's language stands. */
  readonly loadBodyLanguage: (postId: string) => Promise<TodayMomentsBodyLanguage>;
  /**
   * Answers in the same shape as `loadBodyLanguage`, so a view can show either result in the same
   * way.
   */
  readonly requestBodyLanguage: (postId: string) => Promise<TodayMomentsBodyLanguage>;
  readonly openSource: (source: TodayMomentsSource) => void;
  /**
   * `loadTodayMomentImage` looks at the signal again after the answer, so even an implementation
   * that ignores it delivers no picture after an abort.
   */
  readonly loadMomentImage: (
    postId: string,
    fileId: string,
    signal: AbortSignal,
  ) => Promise<MomentPictureContent>;
  /**
   * Takes a media id where `loadMomentImage` takes a file id. Both are plain strings, so the
   * compiler won't notice a mix-up.
   */
  readonly loadMomentArtwork: (
    postId: string,
    mediaId: string,
    signal: AbortSignal,
  ) => Promise<MomentPictureContent>;

  readonly loadComments: (
    postId: string,
    query: TodayMomentsListQuery,
  ) => Promise<MomentsPage<TodayMomentsComment>>;
  readonly addComment: (postId: string, comment: TodayMomentsCommentMutation) => Promise<TodayMomentsComment>;

  readonly getEvidence: (postId: string) => Promise<TodayMomentEvidence>;
  readonly loadContinuity: (
    postId: string,
    query: TodayMomentsListQuery,
  ) => Promise<TodayMomentContinuityPage>;
  readonly confirmCorrection: (
    postId: string,
    mutation: TodayMomentCorrectionMutation,
  ) => Promise<TodayMomentCorrectionReceipt>;

  /**
   * `Publisher` hands this function to its query detached from the source, so an implementation
   * must not depend on `this`.
   */
  readonly loadPublisherFollow: () => Promise<TodayMomentPublisherFollow>;
  /**
   * `version` is that of the record last loaded, or 0 when there is none. The answer has to be the
   * complete new record, since `Publisher` shows it without loading again.
   */
  readonly updatePublisherFollow: (
    value: TodayMomentPublisherFollowMutation,
    version: number,
  ) => Promise<TodayMomentPublisherFollow>;
  readonly loadSourceFollows: (postId: string) => Promise<TodayMomentSourceFollows>;
  readonly updateSourceFollow: (
    postId: string,
    value: TodayMomentSourceFollowMutation,
    version: number,
  ) => Promise<TodayMomentSourceFollow>;
  readonly loadFollowingSources: (
    query: TodayMomentsListQuery,
  ) => Promise<MomentsPage<TodayMomentSourceFollow>>;
  /**
   * Names no post, unlike `updateSourceFollow`, so the mutation itself has to tell which source is
   * meant.
   */
  readonly updateFollowingSource: (
    value: TodayMomentSourceFollowMutation,
    version: number,
  ) => Promise<TodayMomentSourceFollow>;
  readonly loadPolicy: () => Promise<TodayMomentsPolicy>;
  readonly updatePolicy: (value: TodayMomentsPolicyMutation, version: number) => Promise<TodayMomentsPolicy>;

  readonly createWorkAction: (
    postId: string,
    draft: TodayMomentsWorkActionDraft,
  ) => Promise<TodayMomentsWorkAction>;
  /**
   * `MomentWork` asks for these only when the member wants the full list; until then it shows
   * those that the post brought along.
   */
  readonly loadWorkActions: (
    postId: string,
    query: TodayMomentsListQuery,
  ) => Promise<MomentsPage<TodayMomentsWorkAction>>;
  /** Has the companion begin; beginning again shows the same run. */
  readonly startWork: (action: TodayMomentsWorkAction, body: string) => Promise<unknown>;
  /**
   * `CompanionWork` passes an action's `executionRef` as the conversation id.
   */
  readonly openWork: (conversationId: string) => Promise<unknown>;

  readonly loadWorkItemActionPreview: (
    postId: string,
    draft: TodayMomentWorkItemActionDraft,
  ) => Promise<TodayMomentWorkItemActionPreview>;
  readonly submitWorkItemAction: (
    postId: string,
    submission: TodayMomentWorkItemActionSubmission,
  ) => Promise<TodayMomentWorkItemAction>;
  readonly loadWorkItemChoices: (
    postId: string,
    query: TodayMomentChoiceQuery,
  ) => Promise<MomentsPage<TodayMomentWorkItemChoice>>;
  readonly loadWorkExecutorChoices: (
    postId: string,
    query: TodayMomentChoiceQuery,
  ) => Promise<MomentsPage<TodayMomentExecutorChoice>>;
  /**
   * Needs a target besides the post, so there is nothing to list before one is known.
   */
  readonly loadWorkItemAttachmentChoices: (
    postId: string,
    targetId: string,
    query: TodayMomentChoiceQuery,
  ) => Promise<MomentsPage<TodayMomentAttachmentChoice>>;
  /**
   * `MomentWork` uses these entries as a starting point, and each row then renews its own through
   * `loadWorkItemAction`.
   */
  readonly loadWorkItemActionHistory: (
    postId: string,
    query: TodayMomentsListQuery,
  ) => Promise<TodayMomentWorkItemActionHistory>;
  /** As it is now. */
  readonly loadWorkItemAction: (postId: string, actionId: string) => Promise<TodayMomentWorkItemAction>;
  /**
   * `WorkItem` takes the first of `executions` for the latest run, so the newest has to come
   * first.
   */
  readonly loadWorkItemExecution: (postId: string, actionId: string) => Promise<TodayMomentWorkItemExecution>;
  /**
   * `WorkItem` calls this only after the latest run has reached a terminal state.
   */
  readonly loadWorkItemFiles: (
    postId: string,
    actionId: string,
    query: TodayMomentsListQuery,
  ) => Promise<TodayMomentWorkItemFiles>;

  /** The results' files. */
  readonly files: AttachmentSourcePort;
  /**
   * Passed on to the file cards as a bare function, so it too has to work without `this`.
   */
  readonly openFile: (file: AttachmentFile) => void;
}
