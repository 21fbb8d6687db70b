import { workbenchUsageReportSchema } from "../../workbench/usageFacts.ts";
import { body, operation } from "../operation.ts";

export const workbenchOperations = {
  getAgentRuntimeStepPolicyV1: operation(
    "GET /v1/workspaces/{workspaceId}/product-settings/agent-runtime-step-policy",
    "workspaceId",
  ).returns<unknown>(),
  reportWorkbenchUsageV1: operation(
    "POST /v1/tenants/{tenantId}/workspaces/{workspaceId}/usage/workbench",
    "tenantId",
    "workspaceId",
    body(workbenchUsageReportSchema),
  ).role("VIEWER"),
  /** For a conversation that was deleted: what its agents did elsewhere goes, too, and what the inbox says of it. Repeatable. */
  forgetWorkbenchSessionV1: operation(
    "DELETE /v1/workspaces/{workspaceId}/workbench-sessions/{sessionId}",
    "workspaceId",
    "sessionId",
  ).role("VIEWER"),
};
