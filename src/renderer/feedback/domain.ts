/*
 * Registers the feedback page and its background service, each imported only when its loader runs.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const feedbackDomain = pageDomain({
  pages: { feedback: async () => (await import("./FeedbackPage.tsx")).FeedbackPage },
  slots: { services: async () => (await import("./UnreadReplies.ts")).UnreadReplies },
});
