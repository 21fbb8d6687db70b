import {
  parseTodayMomentContinuityPage,
  parseTodayMomentCorrectionMutation,
  parseTodayMomentCorrectionReceipt,
  parseTodayMomentEvidence,
} from "@corvane/client-sdk/todayHome/moments/evidence.ts";
import {
  parseTodayMomentContinuityQuery,
  parseTodayMomentsBodyLanguage,
  parseTodayMomentsCommentMutation,
  parseTodayMomentsComments,
  parseTodayMomentsCommentsQuery,
  parseTodayMomentsLocaleMutation,
  parseTodayMomentSourceFollowQuery,
  parseTodayMomentsPage,
  parseTodayMomentsPolicy,
  parseTodayMomentsPolicyMutation,
  parseTodayMomentsPreferencesMutation,
  parseTodayMomentsQuery,
  parseTodayMomentsReaction,
} from "@corvane/client-sdk/todayHome/moments/feed.ts";
import {
  parseTodayMomentFollowedSources,
  parseTodayMomentPublisherFollow,
  parseTodayMomentPublisherFollowMutation,
  parseTodayMomentSourceFollow,
  parseTodayMomentSourceFollowMutation,
  parseTodayMomentSourceFollows,
} from "@corvane/client-sdk/todayHome/moments/follows.ts";
import {
  parseTodayMomentsComment,
  parseTodayMomentsPost,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import type { MomentsCore } from "./core.ts";

const tagOf = (version: number) => strongVersion(version, "TODAY_MOMENTS_REQUEST_INVALID");

/** What the member reads and does on the page of moments, which the control plane keeps. */
export const momentFeed = ({ scopes: { bound, plain } }: MomentsCore) => ({
  async listTodayMoments(workspaceId: string, value: unknown) {
    const query = parseTodayMomentsQuery(value);
    return plain(workspaceId, async ({ api, options }) =>
      parseTodayMomentsPage(await api.listTodayMomentsV1(query, options)),
    );
  },

  async getTodayMoment(workspaceId: string, postId: string, value: string) {
    const { locale } = parseTodayMomentsLocaleMutation({ locale: value });
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentsPost(await api.getTodayMomentV1(postId, locale, options)),
    );
  },

  markTodayMomentRead: (workspaceId: string, postId: string) =>
    plain(workspaceId, ({ api, options }) => api.markTodayMomentReadV1(postId, options)),

  async refreshTodayMoments(workspaceId: string, value: unknown) {
    parseTodayMomentsQuery({ locale: value });
    return plain(workspaceId, ({ api, options }) => api.refreshTodayMomentsV1(options));
  },

  async updateTodayMomentsReaction(workspaceId: string, postId: string, value: unknown) {
    const reaction = parseTodayMomentsReaction(value);
    return plain(workspaceId, ({ api, options }) =>
      api.updateTodayMomentReactionV1(postId, reaction, options),
    );
  },

  async updateTodayMomentsPreferences(workspaceId: string, postId: string, value: unknown) {
    const preferences = parseTodayMomentsPreferencesMutation(value);
    return plain(workspaceId, ({ api, options }) =>
      api.updateTodayMomentPreferencesV1(postId, preferences, options),
    );
  },

  getTodayMomentsPolicy: (workspaceId: string) =>
    plain(workspaceId, async ({ api, options }) =>
      parseTodayMomentsPolicy(await api.getTodayMomentsPolicyV1(options)),
    ),

  async updateTodayMomentsPolicy(workspaceId: string, value: unknown, version: number) {
    const policy = parseTodayMomentsPolicyMutation(value);
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentsPolicy(await api.updateTodayMomentsPolicyV1(tagOf(version), policy, options)),
    );
  },

  async listTodayMomentsComments(workspaceId: string, postId: string, value: unknown) {
    const query = parseTodayMomentsCommentsQuery(value);
    return plain(workspaceId, async ({ api, options }) =>
      parseTodayMomentsComments(await api.listTodayMomentCommentsV1(postId, query, options)),
    );
  },

  async createTodayMomentsComment(workspaceId: string, postId: string, value: unknown) {
    const comment = parseTodayMomentsCommentMutation(value);
    return plain(workspaceId, async ({ api, options }) =>
      parseTodayMomentsComment(await api.createTodayMomentCommentV1(postId, comment, options)),
    );
  },

  async loadTodayMomentsContext(workspaceId: string, postId: string, value: unknown) {
    const { locale } = parseTodayMomentsQuery({ locale: value });
    return plain(workspaceId, ({ api, options }) => api.getTodayMomentContextV1(postId, locale, options));
  },

  async loadTodayMomentsBodyLanguage(workspaceId: string, postId: string, value: unknown) {
    const { locale } = parseTodayMomentsLocaleMutation({ locale: value });
    return plain(workspaceId, async ({ api, options }) =>
      parseTodayMomentsBodyLanguage(await api.getTodayMomentBodyV1(postId, locale, options)),
    );
  },

  async requestTodayMomentsBodyLanguage(workspaceId: string, postId: string, value: unknown) {
    const { locale } = parseTodayMomentsLocaleMutation({ locale: value });
    return plain(workspaceId, async ({ api, options }) =>
      parseTodayMomentsBodyLanguage(await api.requestTodayMomentBodyV1(postId, locale, options)),
    );
  },

  getTodayMomentEvidence: (workspaceId: string, postId: string) =>
    bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentEvidence(await api.getTodayMomentEvidenceV1(postId, options), postId),
    ),

  async listTodayMomentContinuity(workspaceId: string, postId: string, value: unknown) {
    const query = parseTodayMomentContinuityQuery(value);
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentContinuityPage(await api.listTodayMomentContinuityV1(postId, query, options), postId),
    );
  },

  async confirmTodayMomentCorrection(workspaceId: string, postId: string, value: unknown) {
    const mutation = parseTodayMomentCorrectionMutation(value);
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentCorrectionReceipt(
        await api.confirmTodayMomentCorrectionV1(postId, mutation, options),
        postId,
        mutation,
      ),
    );
  },

  getTodayMomentPublisherFollow: (workspaceId: string) =>
    bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentPublisherFollow(await api.getTodayMomentPublisherFollowV1(options)),
    ),

  async updateTodayMomentPublisherFollow(workspaceId: string, value: unknown, version: number) {
    const follow = parseTodayMomentPublisherFollowMutation(value);
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentPublisherFollow(
        await api.updateTodayMomentPublisherFollowV1(tagOf(version), follow, options),
      ),
    );
  },

  getTodayMomentSourceFollows: (workspaceId: string, postId: string) =>
    bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentSourceFollows(await api.getTodayMomentSourceFollowsV1(postId, options)),
    ),

  async updateTodayMomentSourceFollow(workspaceId: string, postId: string, value: unknown, version: number) {
    const follow = parseTodayMomentSourceFollowMutation(value);
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentSourceFollow(
        await api.updateTodayMomentSourceFollowV1(postId, tagOf(version), follow, options),
      ),
    );
  },

  async listTodayMomentFollowedSources(workspaceId: string, value: unknown) {
    const query = parseTodayMomentSourceFollowQuery(value);
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentFollowedSources(await api.listTodayMomentFollowedSourcesV1(query, options)),
    );
  },

  async updateTodayMomentManagedSourceFollow(workspaceId: string, value: unknown, version: number) {
    const follow = parseTodayMomentSourceFollowMutation(value);
    return bound(workspaceId, async ({ api, options }) =>
      parseTodayMomentSourceFollow(
        await api.updateTodayMomentManagedSourceFollowV1(tagOf(version), follow, options),
      ),
    );
  },
});
