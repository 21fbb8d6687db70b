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
  compareAttachmentSource:
    (service) =>
    (...values) => {
      const [commentId, attemptId] = values.slice(-2);
      return commentId !== undefined && attemptId !== undefined
        ? refusePayload()
        : service.compareAttachmentSource(...values);
    },
});
