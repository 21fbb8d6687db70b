import { desensitizationRequests } from "../../shared/desensitization/requests.ts";
import { refusePayload } from "../../shared/ipc/payload.ts";
import { requestRows } from "../requestRows.ts";
import type { DesensitizationService } from "./disabledService.ts";
import { invokeDesensitizationFileBatch } from "./gateway.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly desensitization?: DesensitizationService;
  }
}

export const desensitizationRows = requestRows(desensitizationRequests, "desensitization", {
  invokeFileBatch: (_service, context) => (workspaceId, batchId, channel, payload) =>
    payload["workspaceId"] === workspaceId
      ? invokeDesensitizationFileBatch(workspaceId, batchId, channel, () => context.invoke(channel, payload))
      : refusePayload(),
});
