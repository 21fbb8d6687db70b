/*
 * Registers the feedback service as a lazy value: the signed-in client is taken at once, while the
 * service's code and the optional office preview wait for the first load.
 */
import type { FeedbackOfficePreview } from "../../main/feedback/service.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";

/** Without it, Markdown attachments come without an office viewer. */
export const feedbackOfficePreview = serviceToken<FeedbackOfficePreview>("IPC_CAPABILITY_UNAVAILABLE");

export const feedback: StartStep = {
  name: "feedback",
  run(host) {
    const { client, service: identity, baseUrl } = host.use(desktopAuth);
    host.services.feedback = lazy(async () => {
      const { DesktopFeedbackService } = await import("../../main/feedback/service.ts");
      // Looked up during loading, so a step that runs after this one can still provide the
      // preview.
      const officePreview = host.find(feedbackOfficePreview);
      return new DesktopFeedbackService({ client, identity, baseUrl, fetchImpl: fetch, officePreview });
    });
  },
};
