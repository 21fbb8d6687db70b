/*
 * Binds the desensitization requests to their service, and lets a page's request run as part of a
 * file batch.
 */
import { desensitizationRequests } from "../../shared/desensitization/requests.ts";
import { refusePayload } from "../../shared/ipc/payload.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { requestRows } from "../requestRows.ts";
import { invokeDesensitizationFileBatch } from "./gateway.ts";
import type { DesktopDesensitizationService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly desensitization?: Lazy<DesktopDesensitizationService>;
  }
}

export const desensitizationRows = requestRows(desensitizationRequests, "desensitization", {
  // The payload has to name the batch's own workspace. With a different one, the request is
  // refused and its channel isn't invoked.
  invokeFileBatch: (_service, context) => (workspaceId, batchId, channel, payload) =>
    payload["workspaceId"] === workspaceId
      ? invokeDesensitizationFileBatch(workspaceId, batchId, channel, () => context.invoke(channel, payload))
      : refusePayload(),
});
