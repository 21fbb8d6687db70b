/*
 * Turns the feedback request definitions into rows under the name "feedback", and declares the
 * lazy service of that name as an optional shell dependency.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { feedbackRequests } from "../../shared/feedback/requests.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopFeedbackService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly feedback?: Lazy<DesktopFeedbackService>;
  }
}

export const feedbackRows = requestRows(feedbackRequests, "feedback");
