/*
 * Describes the feedback requests and the facts about client and user that the form works with.
 */
import type { ProductFeedbackInput } from "@corvane/client-sdk/feedback/feedback.ts";
import type { feedbackRequests } from "../../../src/shared/feedback/requests.ts";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";

export type FeedbackActions = InWorkspace<typeof feedbackRequests>;

/** What is sent along, and shown to the user beforehand. */
export interface FeedbackEnvironment extends Pick<
  ProductFeedbackInput,
  "clientVersion" | "systemVersion" | "currentPath"
> {
  /**
   * Both names are for display; the form leaves them out of the request.
   */
  readonly submitterName: string;
  readonly organizationName: string;
}
