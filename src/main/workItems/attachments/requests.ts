/*
 * Binds the attachment requests to the lazily provided service and adds that service to the
 * shell's dependencies.
 */
import type { Lazy } from "../../../shared/async/lazy.ts";
import { refusePayload } from "../../../shared/ipc/payload.ts";
import { workItemAttachmentRequests } from "../../../shared/workItems/attachmentRequests.ts";
import { requestRows } from "../../requestRows.ts";
import type { WorkItemAttachmentsService } from "./service.ts";

declare module "../../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly workItemAttachments?: Lazy<WorkItemAttachmentsService>;
  }
}

export const workItemAttachmentRows = requestRows(workItemAttachmentRequests, "workItemAttachments", {
  // A comparison may name a comment, an attempt or neither. Naming both is refused before the
  // service is called.
  compareAttachmentSource: (service) => (input) =>
    input.commentId !== undefined && input.attemptId !== undefined
      ? refusePayload()
      : service.compareAttachmentSource(input),
});
