/*
 * Offers the calls for work items of a moment: preview, choices, submission, and the state, files
 * and history of actions. Where a caller passes an untyped value, it is parsed first, and the
 * parsed result is what goes on to the API. Most calls then run through scopes.bound, which hands
 * them the API and its options for the workspace. Submission differs: it freezes the scope first,
 * because it must obtain an origin assertion before it can send.
 */
import {
  parseTodayMomentWorkExecutorChoiceQuery,
  parseTodayMomentWorkItemActionDraft,
  parseTodayMomentWorkItemActionSubmission,
  parseTodayMomentWorkItemChoiceQuery,
} from "@corvane/client-sdk/todayHome/moments/workItemActions.ts";
import { parseTodayMomentWorkItemActionQuery } from "@corvane/client-sdk/todayHome/moments/feed.ts";
import { desktopRequestIntentDigest } from "../../runtimeIdentity/digests.ts";
import type { MomentsCore } from "./core.ts";

/** Work items that come of a moment. */
export const momentWorkItemActions = ({ scopes, executionOrigin }: MomentsCore) => ({
  async previewTodayMomentWorkItemAction(workspaceId: string, postId: string, value: unknown) {
    // Parsing inside an async method means that a throw here reaches the caller as a rejected
    // promise, like a failed request.
    const draft = parseTodayMomentWorkItemActionDraft(value);
    return scopes.bound(workspaceId, ({ api, options }) =>
      api.previewTodayMomentWorkItemActionV1(postId, draft, options),
    );
  },

  async listTodayMomentWorkItemChoices(workspaceId: string, postId: string, value: unknown) {
    const query = parseTodayMomentWorkItemChoiceQuery(value);
    return scopes.bound(workspaceId, ({ api, options }) =>
      api.listTodayMomentWorkItemChoicesV1(postId, query, options),
    );
  },

  async listTodayMomentWorkExecutorChoices(workspaceId: string, postId: string, value: unknown) {
    const query = parseTodayMomentWorkExecutorChoiceQuery(value);
    return scopes.bound(workspaceId, ({ api, options }) =>
      api.listTodayMomentExecutorChoicesV1(postId, query, options),
    );
  },

  async listTodayMomentWorkItemAttachmentChoices(
    workspaceId: string,
    postId: string,
    targetId: string,
    value: unknown,
  ) {
    // Takes the same kind of query as the work item choices; targetId is passed on as it came.
    const query = parseTodayMomentWorkItemChoiceQuery(value);
    return scopes.bound(workspaceId, ({ api, options }) =>
      api.listTodayMomentAttachmentChoicesV1(postId, targetId, query, options),
    );
  },

  /** The work may run on this computer, so the request is signed for it. */
  async submitTodayMomentWorkItemAction(workspaceId: string, postId: string, value: unknown) {
    const submission = parseTodayMomentWorkItemActionSubmission(value);
    // Frozen before the wait for the assertion, and used again in inScope, so the request goes out
    // under the scope that was current when the user submitted.
    const scope = await scopes.freeze(workspaceId);
    if (!executionOrigin) throw new Error("TODAY_MOMENTS_WORK_ITEM_ORIGIN_UNAVAILABLE");
    // Ties the assertion to this workspace, post, request and preview. The two ids are lowercased,
    // so "AB" and "ab" give the same digest; the other values count exactly as submitted. The
    // order of the entries is part of the digest too.
    const intent = desktopRequestIntentDigest([
      "TODAY_MOMENT_WORK_ITEM_SUBMIT",
      workspaceId.toLowerCase(),
      postId.toLowerCase(),
      submission.clientRequestId,
      submission.previewDigest,
    ]);
    // Until this computer is ready to vouch, which can take a while after a start, no request is under way.
    return executionOrigin.withOriginAssertion(workspaceId, intent, (originAssertion) =>
      scopes.inScope(scope, ({ api, options }) =>
        api.submitTodayMomentWorkItemActionV1(
          postId,
          { submission, ...(originAssertion && { originAssertion }) },
          options,
        ),
      ),
    );
  },

  // Has no untyped value to parse, so the ids go straight to the API.
  getTodayMomentWorkItemAction: (workspaceId: string, postId: string, actionId: string) =>
    scopes.bound(workspaceId, ({ api, options }) =>
      api.getTodayMomentWorkItemActionV1(postId, actionId, options),
    ),

  getTodayMomentWorkItemExecution: (workspaceId: string, postId: string, actionId: string) =>
    scopes.bound(workspaceId, ({ api, options }) =>
      api.getTodayMomentWorkItemExecutionV1(postId, actionId, options),
    ),

  async listTodayMomentWorkItemFiles(workspaceId: string, postId: string, actionId: string, value: unknown) {
    const query = parseTodayMomentWorkItemActionQuery(value);
    return scopes.bound(workspaceId, ({ api, options }) =>
      api.listTodayMomentWorkItemFilesV1(postId, actionId, query, options),
    );
  },

  async listTodayMomentWorkItemActionHistory(workspaceId: string, postId: string, value: unknown) {
    const query = parseTodayMomentWorkItemActionQuery(value);
    return scopes.bound(workspaceId, ({ api, options }) =>
      api.listTodayMomentWorkItemActionsV1(postId, query, options),
    );
  },
});
