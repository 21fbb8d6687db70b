import type { OrchestrationEntryForm } from "../../orchestrations/entryForm.ts";
import { operation } from "../operation.ts";

export const orchestrationOperations = {
  getOrchestrationEntryInputV1: operation(
    "GET /v1/tenants/{tenantId}/workspaces/{workspaceId}/orchestrations/{orchestrationId}/entry-input",
    "tenantId",
    "workspaceId",
    "orchestrationId",
  ).returns<OrchestrationEntryForm>(),
};
