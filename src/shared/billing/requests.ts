import type { BillingWorkspaceData } from "@corvane/client-sdk/usage/billing.ts";
import { request, requestGroup, text } from "../ipc/contract.ts";

export const billingRequests = requestGroup("billing", {
  load: request(text("workspaceId")).returns<BillingWorkspaceData>(),
});
