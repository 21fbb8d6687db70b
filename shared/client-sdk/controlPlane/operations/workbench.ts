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
};
