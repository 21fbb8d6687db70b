/*
 * Adapts the desktop bridge's work item calls to the ports that the shared interface uses for
 * human requests. The ids are bound when a port is made, so its callers don't pass the workspace.
 */
import type {
  HumanInputAccessPort,
  HumanReplyAttachmentPort,
} from "@corvane/product-ui/workItems/humanInputPorts.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";

type WorkItems = DesktopBridgeApi["workItems"];

export const desktopHumanReplyAttachments = (
  workItems: WorkItems,
  workspaceId: string,
  workItemId: string,
): HumanReplyAttachmentPort => ({
  // The whole file is read into memory before it is sent. A browser gives an empty type for a file
  // it can't identify, hence the general media type.
  upload: async (humanRequestId, file) =>
    workItems.uploadAttachment(workspaceId, workItemId, {
      humanRequestId,
      fileName: file.name,
      mediaType: file.type || "application/octet-stream",
      bytes: new Uint8Array(await file.arrayBuffer()),
    }),
  async remove(requestId, file) {
    await workItems.deleteAttachment(workspaceId, workItemId, file.id, file.version, requestId);
  },
});

export const desktopOrchestrationHumanInputAccess = (
  workItems: WorkItems,
  workspaceId: string,
): HumanInputAccessPort => ({
  // Arguments are passed on as they come, so the port and the bridge must agree on their order
  // after workspaceId.
  load: (...request) => workItems.loadExecutionHumanRequest(workspaceId, ...request),
  loadDraft: (...request) => workItems.loadExecutionHumanRequestDraft(workspaceId, ...request),
  saveDraft: (...draft) => workItems.saveExecutionHumanRequestDraft(workspaceId, ...draft),
  attachments: (workItemId) => desktopHumanReplyAttachments(workItems, workspaceId, workItemId),
});
